// One message in the recipient check. Without current settings or anybody to ask it passes, and gets no verdict.
#pragma once

#include "modules/recipcheck/context.h"
#include "modules/recipcheck/core.h"

namespace recipcheck {

// InitMessage has to come first, since it brings the shared context up to date. A mail with
// questions for a directory passes ProcessMessage twice, so its state is kept in the property bag
// and not in this class.
class CRecipientCheckMessage {
 public:
  explicit CRecipientCheckMessage(CRecipientCheckContext& context) : context_(context), log_(context.log()) {}

  HRESULT InitMessage(const VARIANT* channels, DWORD flags, IPropertyBag* bag);
  HRESULT ProcessMessage(DWORD* result, const VARIANT* channels, IPropertyBag* bag);
  void UnInitMessage() const { log_.Info("UnInitMessage (0x%X)", this); }

 private:
  void LogMessageId(IPropertyBag* bag) const;
  bool ReadLocalDomains(const VARIANT* channels) const;
  std::optional<Recipients> GetSmtpRecipients(IPropertyBag* bag) const;
  Verdict VerdictOfServer(IPropertyBag* bag) const;
  Recipients GetRefusedRecipients(IPropertyBag* bag) const;
  bool IsOwn(const text::Address& address) const;
  void LoadTestRecipients(Recipients* recipients) const;
  void Fail(const std::u16string& reason, const VARIANT* channels, IPropertyBag* bag) const;
  void Judge(const Verdict& verdict, DWORD* result, IPropertyBag* bag) const;
  void WriteVerdict(IPropertyBag* bag, const std::u16string& recipient) const;

  // Not owned, so the context must outlive the message. Methods that are const still change it
  // through this reference, as ReadLocalDomains does.
  CRecipientCheckContext& context_;
  const logging::ComponentLog& log_;
};

}  // namespace recipcheck
