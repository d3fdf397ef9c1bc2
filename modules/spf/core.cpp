#include "modules/spf/core.h"

#include <bit>

#include "common/ipaddress/ipv4.h"
#include "platform/com/error.h"
#include "platform/system/registry.h"

namespace spf {
namespace {

constexpr DWORD kHighestMxLimit = 20;
constexpr int kLibraryDebugLevel = 2;

// The library has one set of output functions for the process. They write to the log of whoever calls it on a thread.
class LibraryOutput {
 public:
  explicit LibraryOutput(const Log& log) {
    [[maybe_unused]] static const auto kHooked = SPF_warning_handler = SPF_info_handler = SPF_debug_handler = Write;
    log_ = &log;
  }
  ~LibraryOutput() { log_ = nullptr; }

 private:
  static void Write(const char*, int, const char* text) {
    if (log_) log_->Info("%s", text);
  }
  static inline thread_local const Log* log_ = nullptr;
};

SPF_errcode_t SetClient(SPF_request_t* request, const std::string& ip) {
  const std::optional<IPv4Bytes> bytes = ReadIPv4(ip);
  return bytes ? SPF_request_set_ipv4(request, std::bit_cast<in_addr>(*bytes))
               : SPF_request_set_ipv6_str(request, ip.c_str());
}

Result ResultOf(SPF_result_t result, SPF_errcode_t code) {
  switch (result) {
    case SPF_RESULT_PASS:
      return Result::kPass;
    case SPF_RESULT_FAIL:
      return Result::kFail;
    case SPF_RESULT_SOFTFAIL:
      return Result::kSoftFail;
    case SPF_RESULT_NEUTRAL:
      return Result::kNeutral;
    case SPF_RESULT_NONE:
      return Result::kNone;
    case SPF_RESULT_PERMERROR:
      return Result::kUnknown;
    case SPF_RESULT_TEMPERROR:
      return Result::kError;
    default:  // the sender's own record could not be fetched, or not be understood
      return code == SPF_E_DNS_ERROR ? Result::kError : Result::kUnknown;
  }
}

// The library reads these numbers of its server while it evaluates, and other threads may set the same ones.
void SetNumber(int& number, int value) {
  std::atomic_ref(number).store(value, std::memory_order_relaxed);
}

}  // namespace

HRESULT CSPFCore::LoadSettings(const com::Ptr<_Connection>& database) {
  const HRESULT result = settings_.LoadMain(database, log_);
  trusts_forwarders_ = settings_.trusts_forwarders;
  if (SUCCEEDED(result)) LoadMxLimit();
  return result;
}

// A limit stays when its value is removed.
void CSPFCore::LoadMxLimit() {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config") != ERROR_SUCCESS) {
    return log_.Error("CSPFCore::Failed to load Orvel Quillon registry");
  }
  const std::optional<DWORD> limit = key.Number(u"spf_mx_override");
  if (!limit) return log_.Info("CSPFCore::MX Record limit override not found ...");
  log_.Info("CSPFCore::Setting SPF MX record limit override to [%d]", *limit);
  const DWORD most = std::min(*limit, kHighestMxLimit);
  most_mx_ = most;
  if (most == *limit) return log_.Info("CSPFCore::Setting SPF MX record limit override to [%d] ... ok", *limit);
  log_.Error("CSPFCore::Setting SPF MX record limit override failed, using the maximum of %d queries", most);
}

// The library ends the process at a null pointer, so what is not wanted is an empty text. The local policy is its list
// of trusted forwarders, which only a request that asks for it uses.
void CSPFCore::CreateResolver() {
  const LibraryOutput output(log_);
  server_ = Own(SPF_server_new_dns(layers_.emplace(settings_.dns_server, log_).top(), 0));
  SPF_response_t* messages = nullptr;
  const bool has_failed = SPF_server_set_localpolicy(server_.get(), "", true, &messages) ||
                          SPF_server_set_explanation(server_.get(), "", &messages) ||
                          SPF_server_set_rec_dom(server_.get(), "");
  const Owned<SPF_response_t> unread(messages);
  if (!has_failed) return;
  log_.Error("Failed to initialize SPF engine!");
  throw _com_error(E_FAIL);
}

bool CSPFCore::IsExcluded(const Query& query) const {
  return IsIpExcluded(query.ip) || AreRecipientsExcluded(query.recipients);
}

bool CSPFCore::IsVerdict(Result result) const {
  switch (settings_.rejection_level) {
    case 1:
      return result == Result::kFail;
    case 2:
      return result == Result::kFail || result == Result::kSoftFail;
    case 3:
      return result != Result::kPass && result != Result::kError;
    default:
      return false;
  }
}

bool CSPFCore::IsIpExcluded(const std::string& ip) const {
  if (!settings_.excludes_ips) return false;
  log_.Info("IP Whitelist enabled");
  const std::optional<IPv4Bytes> ipv4 = ReadIPv4(ip);
  const auto [a, b, c, d] = ipv4.value_or(IPv4Bytes());
  if (!MatchIPList(ipv4 ? text::Format("%d.%d.%d.%d", a, b, c, d) : ip, settings_.excluded_ips)) return false;
  log_.Info("IP address %s excluded", ip);
  return true;
}

bool CSPFCore::AreRecipientsExcluded(const std::vector<std::string>& recipients) const {
  if (!settings_.excludes_addresses) return false;
  log_.Info("Recip Whitelist enabled");
  const size_t excluded = std::ranges::count_if(recipients, [&](std::string_view recipient) {
    return std::ranges::any_of(settings_.excluded_recipients, std::bind_front(MatchAddress, recipient));
  });
  if (excluded == 0) return false;
  log_.Info("%s recipients excluded (%ld)", excluded == recipients.size() ? "All" : "Some", excluded);
  return excluded == recipients.size();
}

// The list of forwarders can only save a mail: whatever else it brings, the plain fail stands.
std::optional<Result> CSPFCore::Evaluate(const Query& query) const {
  const LibraryOutput output(log_);
  SetNumber(server_->debug, log_.is_on() ? kLibraryDebugLevel : 0);
  SetNumber(server_->max_dns_mx, int(most_mx_));
  const Owned<SPF_request_t> request = NewRequest(query);
  if (!request) return std::nullopt;

  const DnsLayers::Evaluation evaluation;
  const Result result = Ask(request.get(), evaluation);
  if (result != Result::kFail || !trusts_forwarders_) return result;
  request->use_local_policy = true;
  return Ask(request.get(), evaluation) == Result::kPass ? Result::kPass : result;
}

Owned<SPF_request_t> CSPFCore::NewRequest(const Query& query) const {
  Owned<SPF_request_t> request = Own(SPF_request_new(server_.get()));
  const auto check = [&](const char* step, int code) {
    if (code != SPF_E_SUCCESS) log_.Error("%s failed (%ld)", step, code);
    return code == SPF_E_SUCCESS;
  };
  const bool is_taken = check("SPF_set_ip_str", SetClient(request.get(), query.ip)) &&
                        check("SPF_set_helo_dom", SPF_request_set_helo_dom(request.get(), query.helo.c_str())) &&
                        check("SPF_set_env_from", SPF_request_set_env_from(request.get(), query.sender.c_str()));
  return is_taken ? std::move(request) : nullptr;
}

Result CSPFCore::Ask(SPF_request_t* request, const DnsLayers::Evaluation& evaluation) const {
  SPF_response_t* made = nullptr;
  const SPF_errcode_t code = SPF_request_query_mailfrom(request, &made);
  const Owned<SPF_response_t> response = Own(made);
  if (response->header_comment) log_.Info("%s", response->header_comment);
  // In a macro the library passes over a name server's failure, and may go on to a fail.
  const Result result = ResultOf(response->result, code);
  return result != Result::kPass && evaluation.has_failed() ? Result::kError : result;
}

}  // namespace spf
