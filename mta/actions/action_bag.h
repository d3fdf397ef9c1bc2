// The action bag: what the middle layer has to know in order to carry out a module's actions on a message. Each
// function prepares one action. The names stand in outside/scanfw/actions.h.
#pragma once

#include "mta/actions/action_config.h"
#include "mta/imta_context.h"
#include "mta/message_info.h"
#include "platform/com/interfaces.h"

class ActionBag {
 public:
  // `message` is the message's own property holder.
  ActionBag(CIMTAContext* context, IPropertyBag* message, const CIMessageInfo& info);

  IPropertyBag* get() const { return bag_.get(); }

  void CopyMessageProperties();

  HRESULT DoSendToQuarantine();                                 // fails when the module left out its number
  std::u16string DoSaveToFolder(const std::u16string& folder);  // returns the file's path
  void DoMoveToExchangeFolder(const std::u16string& folder);
  HRESULT DoGlobalAction(const ActionConfig& global);
  void DoForwardEmail(const std::u16string& address);
  void DoTagSubject(const ActionConfig& config);
  void DoWriteCsvRecord(const std::u16string& file, const std::u16string& action);
  // `local_domains` is the set of DOMAIN_LIST, which is read again.
  void DoSendFakeNdr(const std::u16string& report_template, const com::Ptr<_Recordset>& local_domains);

 private:
  void Write(const char16_t* name, com::Variant value);
  void Copy(const char16_t* from, const char16_t* to);

  CIMTAContext* const context_;
  IPropertyBag* const message_;
  const CIMessageInfo& info_;
  com::Ptr<IPropertyBag> bag_;
};
