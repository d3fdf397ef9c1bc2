// One mail of the mail server's own users, as the caller of listroute.h hands it over.
#pragma once

#include "listrouting/recipients.h"
#include "listrouting/sink_context.h"

namespace listroute {

// One object serves one mail: the envelope is its own, while the context may be shared by many
// routes at once.
class CILRoute final : public LS_LISTROUTE::CLRoute {
 public:
  explicit CILRoute(std::shared_ptr<CLRouteContextSink> context)
      : context_(std::move(context)), log_(context_->GetModuleContext()) {}

  bool SetSender(const char* address, DWORD flags) override;
  bool AddRecipient(const char* address, DWORD flags) override;
  HRESULT ProcessRecipients(DWORD* result) override;
  DWORD GetRecipientFlags(DWORD index) override;
  HRESULT ProcessMessage(IStream* mail, DWORD* result) override;

 private:
  // Raises a _com_error where it fails; ProcessMessage catches it.
  void Submit(IStream* mail);
  std::string SenderAddress();
  std::vector<std::string> ListAddresses();
  std::string MailAddressOf(const std::string& exchange_address);

  // Has to stand before log_, which is initialised through it. Sharing the context keeps it, and
  // the log with it, alive for as long as the route.
  const std::shared_ptr<CLRouteContextSink> context_;
  context::CModuleContext& log_;
  CLRouteRecipients envelope_;
};

}  // namespace listroute
