/*
 * Answers the SPF library's DNS questions through layers that call downwards. A question enters at
 * LookUpInTime, which refuses it once the evaluation on this thread is out of time. Otherwise it
 * goes through the library's cache to LookUp and Ask, which put it to the name server and fill in
 * the library's record. Failures travel back up as TRY_AGAIN and are noted in the thread's
 * Evaluation, so one must be alive on the thread before the library asks.
 */
#include "modules/spf/dns_layers.h"

#include <arpa/inet.h>

#include "platform/com/error.h"
#include "platform/net/dns.h"

namespace spf {
namespace {

// In seconds, as the log shows it; Ask multiplies it by 1000 for AskDns. The limit below is in
// milliseconds already.
constexpr DWORD kQuerySeconds = 5;
constexpr DWORD kEvaluationTime = 20'000;  // RFC 7208, 4.6.4
constexpr int kCacheBits = 8;

// The record types that the library has a use for, by their names in the log.
const std::map<net::DnsType, const char*> kTypes = {{net::DnsType::kA, "A"},
                                                    {net::DnsType::kAaaa, "AAAA"},
                                                    {net::DnsType::kMx, "MX"},
                                                    {net::DnsType::kPtr, "PTR"},
                                                    {net::DnsType::kTxt, "TEXT"}};

// SPF_dns_free goes through the layers and calls destroy on each, so the lambda deletes its own
// layer and leaves layer_below alone.
SPF_dns_server_t* NewLayer(const char* name, SPF_dns_lookup_t lookup, void* owner, SPF_dns_server_t* below) {
  auto* const layer = new SPF_dns_server_t{};
  layer->destroy = [](SPF_dns_server_t* ended) { delete ended; };
  layer->lookup = lookup;
  layer->layer_below = below;
  layer->name = name;
  layer->hook = owner;
  return layer;
}

// With any other status for a failure, the library takes it for "no match" and may go on to a fail.
SPF_dns_rr_t* NewFailure(SPF_dns_server_t* layer, const char* domain, ns_type type) {
  return SPF_dns_rr_new_init(layer, domain, type, 0, TRY_AGAIN);
}

// The library cuts off the domain's first letter when a macro such as %{d2} keeps all of its labels.
std::string WithoutIdleLimits(std::string record, std::string_view domain) {
  const long labels = std::ranges::count(domain, '.') + 1;
  for (size_t at = 0; (at = record.find("%{d", at)) != record.npos;) {
    at += 3;
    const size_t end = record.find_first_not_of("0123456789", at);
    // For "a.b", with 2 labels, "%{d2}" becomes "%{d}", while "%{d1}" stays. A macro without
    // digits reads as 0, below the least count of 1, and is left as it is.
    if (std::strtol(record.c_str() + at, nullptr, 10) >= labels) record.erase(at, end - at);
  }
  return record;
}

void Store(const net::DnsRecord& record, SPF_dns_rr_t* answer) {
  const std::string& text = record.fields.back();
  // The buffer must fit either form: a short IPv6 text may need 4 bytes with its NUL, but
  // inet_pton writes 16.
  if (SPF_dns_rr_buf_realloc(answer, answer->num_rr, std::max(text.size() + 1, sizeof(SPF_dns_rr_data_t)))) {
    throw std::bad_alloc();
  }
  void* const entry = answer->rr[answer->num_rr++];
  if (record.type == net::DnsType::kA || record.type == net::DnsType::kAaaa) {
    inet_pton(record.type == net::DnsType::kA ? AF_INET : AF_INET6, text.c_str(), entry);
  } else {
    std::memcpy(entry, text.c_str(), text.size() + 1);
  }
}

}  // namespace

DnsLayers::DnsLayers(std::string server, const Log& log) : server_(std::move(server)), log_(log) {
  log_.Info("using dnsserver: %s %d", server_, kQuerySeconds);
  const auto put_on_top = [&](SPF_dns_server_t* layer) {
    Owned<SPF_dns_server_t> above = Own(layer);
    // The new layer points to the old top and will free it, so top_ has to let go first, or the
    // assignment would free the layers below. If Own throws, top_ still has them.
    top_.release();
    top_ = std::move(above);
  };
  put_on_top(NewLayer("windns", LookUp, this, nullptr));
  put_on_top(SPF_dns_cache_new(top(), nullptr, 0, kCacheBits));
  put_on_top(NewLayer("limit", LookUpInTime, this, top()));
}

SPF_dns_rr_t* DnsLayers::LookUpInTime(SPF_dns_server_t* layer, const char* domain, ns_type type,
                                      int should_cache) noexcept {
  Evaluation& evaluation = *Evaluation::current_;
  // Checked before a question, not during it: after 19,999 ms one still goes down, after 20,000 it
  // is refused.
  const bool is_late = sys::TickCount() - evaluation.started_at_ >= kEvaluationTime;
  if (is_late) static_cast<const DnsLayers*>(layer->hook)->log_.Info("out of time, not asking for <%s>", domain);
  SPF_dns_rr_t* const answer =
      is_late ? NewFailure(layer, domain, type) : SPF_dns_lookup(layer->layer_below, domain, type, should_cache);
  if (answer && answer->herrno == TRY_AGAIN) evaluation.has_failed_ = true;
  return answer;
}

// The library frees what it is given.
SPF_dns_rr_t* DnsLayers::LookUp(SPF_dns_server_t* layer, const char* domain, ns_type type, int) noexcept {
  // Starts out as a failure, so an exception or an unanswered question in Ask leaves TRY_AGAIN in
  // place.
  SPF_dns_rr_t* const answer = NewFailure(layer, domain, type);
  com::Guard([&] {
    if (answer) static_cast<const DnsLayers*>(layer->hook)->Ask(domain, answer);
    return S_OK;
  });
  return answer;
}

void DnsLayers::Ask(const char* domain, SPF_dns_rr_t* answer) const {
  const auto type = net::DnsType(answer->rr_type);
  if (!*domain || !kTypes.contains(type)) {
    answer->herrno = *domain ? NO_DATA : HOST_NOT_FOUND;
    return;
  }
  log_.Info("dns server: (%s) timeout %d rr %d <%s>", server_, kQuerySeconds, type, domain);
  const net::DnsAnswer found = net::AskDns(domain, type, {.server = server_, .time_out = kQuerySeconds * 1000});
  log_.Info("dns.Query( qDomain ) = %d ]%d[", found.error, found.records.size());
  if (!found.answered) return log_.Info("query failed: err = %d  %s", found.error, found.error_text);

  for (net::DnsRecord record : found.records) {
    if (record.type == type) {
      if (type == net::DnsType::kTxt) record.fields.back() = WithoutIdleLimits(record.fields.back(), domain);
      log_.Info(record.fields.size() > 1 ? "%s: %s %s" : "%s: %s", kTypes.at(type), record.fields.front(),
                record.fields.back());
      Store(record, answer);
    } else if (record.type != net::DnsType::kCname) {
      log_.Info("unexpected rr type: %d   expected: %d", record.type, type);
    }
  }
  // An answer of nothing but aliases leaves num_rr at 0, which gives NO_DATA for a name that
  // exists.
  answer->herrno = answer->num_rr > 0 ? NETDB_SUCCESS : found.exists ? NO_DATA : HOST_NOT_FOUND;
}

}  // namespace spf
