/*
 * Takes a mail meant for the robot out of the normal flow and carries out its commands. Process
 * recognizes the mail, looks up the sender's rights and sets the result for the engine; Obey then
 * parses the body, checks the password and runs the commands kind by kind. Along that path false
 * means that the mail has failed and the rest is left undone. why_not_obeyed_ holds the reason for
 * the record, and its last writer wins. bodies_ must stay unchanged while a parser's error is in
 * use, because the error points into it.
 */
#include "modules/dirrobot/processor.h"

#include "common/passwords/passwords.h"
#include "modules/dirrobot/archive.h"
#include "modules/dirrobot/password_mask.h"
#include "modules/dirrobot/reply.h"
#include "modules/dirrobot/rights.h"
#include "modules/framework/admin_notice.h"
#include "mta/deeds.h"
#include "mta/local_domains.h"
#include "mta/mail_parts.h"
#include "mta/module.h"
#include "mta/trial.h"
#include "platform/com/described.h"

namespace dirrobot {
namespace {

constexpr size_t kLongestInsert = 300;  // of an unknown word or a description in a reply

}  // namespace

CMessageProcessor::CMessageProcessor(const CContext& context, IPropertyBag* bag) : context_(context), bag_(bag) {
  com::Variant id;
  if (const HRESULT read = bag_->Read(ORVEL_MTAMSGPROPS_MESSAGE_ID, &id, nullptr); FAILED(read)) {
    log().Error("CMsgProcessor::CMsgProcessor: failed to read message id from the bag with hr = 0x%X", read);
  }
  message_id_ = id.Text();
}

HRESULT CMessageProcessor::Process(DWORD* result, const VARIANT* channels) {
  channels_ = channels;
  log().Info("CMessageProcessor::Process: enter, message-id[%S]", message_id_);
  if (channels[QLCHAN_PICKUP_SUBMITTER].vt == VT_EMPTY) {
    log().Error("CMessageProcessor::Process: PSM channel is empty");
    return E_FAIL;
  }
  log().Info("CMessageProcessor::Process: PSM obtained [0x%X]", channels[QLCHAN_PICKUP_SUBMITTER].punkVal);
  const bool is_trial = IsTrial(bag_.get());
  bool is_obeyed = false;
  const HRESULT ended = com::Guard([&] {
    mail_ = Recognize(context_, bag_.get());
    if (!mail_) return S_OK;
    // With the robot switched off, rights_ keeps its initial 0, so the mail is still taken and
    // Obey can tell the sender.
    if (!context_.settings().is_disabled) {
      rights_ = RightsOf(context_, bag_.get(), channels_[QLCHAN_USERS_UL], mail_->sender);
    }
    // Without an answer about the rights the mail is dropped from this call: result stays
    // untouched and nothing is archived.
    if (!rights_) return mail_.reset(), S_OK;
    *result = kModuleStop | kModuleNoNdr | (mail_->has_other_recipients ? DWORD(0) : kModuleDelete);
    // The result is set before this and the other work that can fail, so an exception further down
    // does not change it. With other recipients it lacks kModuleDelete, and the robot leaves the
    // envelope instead.
    if (mail_->has_other_recipients) TakeRobotOffEnvelope(context_, bag_.get());
    // A trial gets the result and the changed envelope, but no command, reply, deed or archive
    // copy.
    if (is_trial) return S_OK;
    is_obeyed = Obey();
    // Asked even when Obey has returned true, for a command without its right is passed over and
    // only leaves a reason.
    if (!why_not_obeyed_.empty())
      AddDeed(bag_.get(), {.actions = kNotObeyed, .filter = u"Robot", .reason = why_not_obeyed_});
    return S_OK;
  });
  // A failure is logged, and the engine gets S_OK all the same. If Obey threw, is_obeyed is still
  // false and the mail is archived as FAILED.
  if (FAILED(ended)) log().Error("CMessageProcessor::Process: exception occured ( hr = 0x%X )", ended);
  if (mail_ && !is_trial)
    SaveProcessedMessage(log(), *mail_->mime, mail_->sender.text(), is_obeyed ? "SUCCESS" : "FAILED");
  if (is_obeyed) log().Info("CMessageProcessor::Process: leave");
  return S_OK;
}

bool CMessageProcessor::Obey() {
  if (context_.settings().is_disabled) {
    log().Info("CMessageProcessor::Process: processing is disabled, exiting...");
    NotifyUser(context_.strings().Text(u"ids_plugindisabled"));
    // Refuse has to come after NotifyUser, which sets a reason of its own and would replace this
    // one.
    return Refuse(u"the robot is switched off");
  }
  // A sender without rights gets no reply, and the body is not even read.
  if (*rights_ == 0) return Refuse(u"its sender has no rights");
  if (*rights_ == kUnknownRights) return Refuse(u"its sender's rights could not be looked up");
  bodies_ = ReadBodies(log(), &*mail_->mime.As<IMimeEntity>());
  CCmdParser parser;
  if (!parser.Parse(bodies_.text)) {
    ReportSyntaxError(parser.error());
    return Refuse(u"syntax error");
  }
  const Commands& commands = parser.commands();
  // The whole mail has been parsed by now, so a syntax error changes no list. The order goes by
  // kind and not by the mail, and what was done before a failure is not undone here.
  return IsPasswordRight(commands.password) && AddAddress(kBlockCommand, commands.blocked) &&
         AddAddress(kAllowCommand, commands.allowed) && AddKeywords(kBodyCommand, commands.body_words) &&
         AddKeywords(kSubjectCommand, commands.subject_words) && Train(commands.training);
}

bool CMessageProcessor::IsPasswordRight(const std::u16string& password) {
  const Settings& settings = context_.settings();
  if (!settings.needs_password) return true;
  // Tested before the password, so during a pause even the right one is refused.
  if (context_.guesses().IsPause()) {
    NotifyUser(context_.strings().Text(u"ids_toomanyguesses"));
    return Refuse(u"too many wrong passwords within an hour");
  }
  if (!password.empty() && passwords::IsPassword(password, settings.password)) return true;
  log().Info("Missing or incorrect password, exiting...");
  // A forgotten password is refused as well, but does not count as a guess.
  if (!password.empty() && context_.guesses().AddWrong()) TellAdministratorOfGuesses();
  return Refuse(password.empty() ? u"no password" : u"wrong password");
}

void CMessageProcessor::TellAdministratorOfGuesses() const {
  // A guard of its own keeps a failed notice from changing the outcome: the caller still refuses
  // the mail for its wrong password.
  const HRESULT told = com::Guard([&] {
    const auto configuration = com::Variant(channels_[QLCHAN_CONFIGDB_CONN]).Object<_Connection>();
    const auto administrator = configuration->Execute(u"SELECT Object_ID FROM administrator");
    framework::Send({.address = administrator->Field(u"Object_ID").Text(),
                     .subject = context_.strings().Text(u"ids_guessessubject"),
                     .body = context_.strings().Text(u"ids_guessesbody", mail_->sender.text())},
                    bag_.get(), channels_);
    return S_OK;
  });
  if (FAILED(told)) log().Error("The administrator could not be told of wrong passwords ( hr = 0x%X )", told);
}

bool CMessageProcessor::Refuse(const char16_t* why) {
  why_not_obeyed_ = why;
  return false;
}

bool CMessageProcessor::AddAddress(const AddressCommand& command, const std::vector<std::u16string>& addresses) {
  if (addresses.empty()) return true;
  // Two ADDBLIST commands in one mail add neither address, and since this is false, the kinds
  // after it are not tried either.
  if (addresses.size() > 1) {
    NotifyUser(context_.strings().Text(command.repeated));
    return false;
  }
  return Perform(command.name, command.right, [&] {
    const text::Address address(addresses.front());
    // The return leaves only the work, so Perform gives true and the commands after this one still
    // run.
    if (command.right == kMayAllow && IsOwn(address))
      return NotifyUser(context_.strings().Text(u"ids_ownaddress", address.text()));
    PerformAddress(context_, channels_[QLCHAN_CONFIGDB_CONN], command, address);
    log().Info("CMessageProcessor::Process: %S: <%S> command processed", command.name, addresses.front());
    has_changed_list_ = true;
  });
}

// Whoever forged a colleague's name would be welcome.
bool CMessageProcessor::IsOwn(const text::Address& address) const {
  LocalDomains domains;
  domains.Read(com::Variant(channels_[QLCHAN_DOMAINS_LOCALDOMAINS]).Object<_Recordset>());
  return domains.Has(address);
}

bool CMessageProcessor::AddKeywords(const KeywordCommand& command, const std::vector<std::u16string>& words) {
  if (words.empty()) return true;
  return Perform(command.name, kMayAddKeywords, [&] {
    log().Info("CMessageProcessor::Process: processing %S command...", command.name);
    PerformKeywords(context_, channels_[QLCHAN_CONFIGDB_CONN], command, words);
    log().Info("CMessageProcessor::Process: processing %S command...ok", command.name);
    has_changed_list_ = true;
  });
}

bool CMessageProcessor::Train(Training training) {
  if (training == Training::kNone) return true;
  return Perform(NameOf(training), kMayTrain, [&] {
    log().Info("CMessageProcessor::Process: processing %S command...", NameOf(training));
    PerformTraining(context_, training, bodies_);
    log().Info("CMessageProcessor::Process: processing %S command...ok", NameOf(training));
  });
}

bool CMessageProcessor::Perform(const char16_t* command, Right right, const std::function<void()>& work) {
  if (!(*rights_ & right)) {
    NotifyUser(context_.strings().Text(u"ids_notallowedcommand", command));
    // True lets the next command have its turn, as the sender may have the right for that one.
    return true;
  }
  // Only a COM error is told to the sender here. Any other exception leaves Obey and ends at the
  // guard in Process.
  try {
    work();
    return true;
  } catch (const _com_error& error) {
    NotifyUser(context_.strings().Text(u"ids_errorexecutingcmd", command, error.Error(),
                                       com::ReasonOf(error).substr(0, kLongestInsert)));
    return false;
  }
}

void CMessageProcessor::ReportSyntaxError(const SyntaxError& error) {
  // The word is cut while it is still a view into bodies_.text, since the mask finds its place
  // there by pointer. A copy of the word would break this.
  const std::u16string word = MaskPasswords(bodies_.text, error.word.substr(0, kLongestInsert));
  const std::u16string reason = context_.strings().Text(error.key, word);
  NotifyUser(context_.strings().Text(u"ids_syntaxerror", reason, error.line, error.column));
  // The unknown word may be the password, written without its command.
  log().Warning("CMessageProcessor::Process: email contains syntactic errors ( %S ), sender is notified",
                context_.strings().Text(error.key, u"..."));
}

void CMessageProcessor::NotifyUser(const std::u16string& message) {
  // Set before the checks below, so the reason is recorded even when no reply goes out.
  why_not_obeyed_ = u"its sender was told why";
  const text::Address& robot = context_.settings().address;
  if (mail_->sender == robot) {
    log().Warning("NotifyUser: the recipient is the robot itself, ignoring");
    return SaveProcessedMessage(log(), *mail_->mime, robot.text(), "LOOP");
  }
  if (IsAutomatic(&*mail_->mime.As<IMimeEntity>())) {
    return log().Warning("NotifyUser: the mail is an automatic one, and might answer the answer, ignoring");
  }
  log().Info("NotifyUser: the recipient[%S] and robot[%S] are different, proceeding...", mail_->sender.text(),
             robot.text());
  SendReply(context_, channels_, bag_.get(), {mail_->sender, message, bodies_});
}

}  // namespace dirrobot
