// Whether a sender's domain allows the server that its mail came from, and whether the answer makes the mail spam.
#pragma once

#include <optional>

#include "modules/spf/dns_layers.h"
#include "modules/spf/settings.h"

namespace spf {

enum class Result { kPass, kFail, kSoftFail, kNeutral, kUnknown, kError, kNone };

struct Query {
  std::string ip;
  std::string helo;  // may be empty, as the sender may
  std::string sender;
  std::vector<std::string> recipients = {};
};

class CSPFCore {
 public:
  explicit CSPFCore(const Log& log) : log_(log) {}

  HRESULT LoadSettings(const com::Ptr<_Connection>& database);
  // Once, after the first settings: their name server holds from then on.
  void CreateResolver();
  bool has_resolver() const { return server_ != nullptr; }
  const CSPFSettings& settings() const { return settings_; }

  bool IsExcluded(const Query& query) const;
  // Asks name servers, on any number of threads and while settings are loaded. Nothing when the library refuses the
  // query.
  std::optional<Result> Evaluate(const Query& query) const;
  bool IsVerdict(Result result) const;  // whether the rejection level acts on it

  // An entry is an address, "@" and a domain, or a local part.
  static bool MatchAddress(std::string_view recipient, std::string_view entry);

 private:
  void LoadMxLimit();
  bool IsIpExcluded(const std::string& ip) const;
  bool AreRecipientsExcluded(const std::vector<std::string>& recipients) const;
  Owned<SPF_request_t> NewRequest(const Query& query) const;
  Result Ask(SPF_request_t* request, const DnsLayers::Evaluation& evaluation) const;

  const Log& log_;
  CSPFSettings settings_;
  std::atomic<bool> trusts_forwarders_ = false;
  std::atomic<DWORD> most_mx_ = SPF_DEFAULT_MAX_DNS_MX;
  std::optional<DnsLayers> layers_;
  Owned<SPF_server_t> server_;
};

}  // namespace spf
