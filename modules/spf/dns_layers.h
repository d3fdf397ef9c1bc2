// How the SPF library's questions reach a name server. From the top: a limit for the time of one evaluation, the
// library's cache, and net::AskDns. The limit stands above the cache, which would otherwise keep its refusal as the
// answer for a name that the next mail needs.
#pragma once

#include <string>

#include "modules/spf/library.h"
#include "modules/spf/log.h"

namespace spf {

class DnsLayers {
 public:
  DnsLayers(std::string server, const Log& log);
  DnsLayers(const DnsLayers&) = delete;
  DnsLayers& operator=(const DnsLayers&) = delete;

  SPF_dns_server_t* top() const { return top_.get(); }

  void StartEvaluation();
  bool has_failed() const { return has_failed_; }  // since then, a question had no answer or came too late

 private:
  static SPF_dns_rr_t* LookUpInTime(SPF_dns_server_t* layer, const char* domain, ns_type type,
                                    int should_cache) noexcept;
  static SPF_dns_rr_t* LookUp(SPF_dns_server_t* layer, const char* domain, ns_type type, int) noexcept;
  void Ask(const char* domain, SPF_dns_rr_t* answer) const;

  const std::string server_;
  const Log& log_;
  DWORD started_at_ = 0;
  bool has_failed_ = false;
  Owned<SPF_dns_server_t> top_;
};

}  // namespace spf
