// One message on its way past the robot. A command mail goes no further through the chain, whatever becomes of its
// commands, and is kept in the archive.
#pragma once

#include "modules/dirrobot/commands.h"
#include "modules/dirrobot/recognition.h"

namespace dirrobot {

class CMessageProcessor {
 public:
  CMessageProcessor(const CContext& context, IPropertyBag* bag);

  HRESULT Process(DWORD* result, const VARIANT* channels);

  const logging::ComponentLog& log() const { return context_.log(); }
  const std::u16string& message_id() const { return message_id_; }
  bool has_changed_list() const { return has_changed_list_; }

 private:
  // These are false when the mail has failed, and nothing more of it is done.
  bool Obey();
  bool IsPasswordRight(const std::u16string& password);
  bool AddAddress(const AddressCommand& command, const std::vector<std::u16string>& addresses);
  bool IsOwn(const text::Address& address) const;
  bool AddKeywords(const KeywordCommand& command, const std::vector<std::u16string>& words);
  bool Train(Training training);
  // A missing right is told to the sender, and is no failure.
  bool Perform(const char16_t* command, Right right, const std::function<void()>& work);

  bool Refuse(const char16_t* why);  // false
  void ReportSyntaxError(const SyntaxError& error);
  void TellAdministratorOfGuesses() const;
  void NotifyUser(const std::u16string& message);

  const CContext& context_;
  const com::Ptr<IPropertyBag> bag_;
  std::u16string message_id_;
  const VARIANT* channels_ = nullptr;
  std::optional<CommandMail> mail_;
  std::optional<DWORD> rights_ = 0;  // nothing while a directory is asked; the engine then calls once more
  Bodies bodies_;
  bool has_changed_list_ = false;
  std::u16string why_not_obeyed_;  // or not wholly
};

}  // namespace dirrobot
