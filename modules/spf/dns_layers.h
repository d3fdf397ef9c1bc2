// How the SPF library's questions reach a name server. From the top: a limit for the time of one evaluation, the
// library's cache, and net::AskDns. The limit stands above the cache, which would otherwise keep its refusal as the
// answer for a name that the next mail needs.
#pragma once

#include <string>

#include "modules/spf/library.h"
#include "modules/spf/log.h"
#include "platform/system/clock.h"

namespace spf {

class DnsLayers {
 public:
  DnsLayers(std::string server, const Log& log);
  DnsLayers(const DnsLayers&) = delete;
  DnsLayers& operator=(const DnsLayers&) = delete;

  SPF_dns_server_t* top() const { return top_.get(); }

  // What the library asks on a thread for one message, as long as this lives there.
  class Evaluation {
   public:
    Evaluation() { current_ = this; }
    ~Evaluation() { current_ = nullptr; }
    Evaluation(const Evaluation&) = delete;
    Evaluation& operator=(const Evaluation&) = delete;

    bool has_failed() const { return has_failed_; }  // a question had no answer or came too late

   private:
    friend DnsLayers;
    static inline thread_local Evaluation* current_ = nullptr;

    const DWORD started_at_ = sys::TickCount();
    bool has_failed_ = false;
  };

 private:
  static SPF_dns_rr_t* LookUpInTime(SPF_dns_server_t* layer, const char* domain, ns_type type,
                                    int should_cache) noexcept;
  static SPF_dns_rr_t* LookUp(SPF_dns_server_t* layer, const char* domain, ns_type type, int) noexcept;
  void Ask(const char* domain, SPF_dns_rr_t* answer) const;

  const std::string server_;
  const Log& log_;
  Owned<SPF_dns_server_t> top_;
};

}  // namespace spf
