// Runs a mail through the engine for incoming mail, as if it had just been received, and says in plain words what
// became of it. The file with the mail stays as it is.
#include <cstdio>

#include "mta/mail_parts.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "outside/scanfw/addresses.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

constexpr DWORD kJunkLevel = 9;

// What an action has done with the mail.
constexpr std::pair<DWORD, const char*> kDeeds[] = {
    {QLS_ACTION_MOVE_TO_QUARANTINE, "put into the quarantine"},
    {QLS_ACTION_SAVE_TO_FOLDER, "saved as a file"},
    {QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, "moved to a folder of its recipients' mailboxes"},
    {QLS_ACTION_FORWARD_EMAIL, "forwarded"},
    {QLS_ACTION_SEND_FAKE_NDR, "reported to its sender as undeliverable"},
    {QLS_ACTION_WRITE_CSV_RECORD, "recorded in a CSV file"},
};

template <class... T>
void Say(std::string_view format, const T&... values) {
  std::puts(text::Format(format, values...).c_str());
}

bool HasModules() {
  const std::string settings = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  const std::u16string product = text::FromUtf8(sys::ReadIniValue(settings, "registrykey", "usekey").value_or(""));
  sys::RegKey engines, modules;
  engines.Open(sys::RegRoot::kLocalMachine, product + u"\\Engines");
  const std::u16string engine = engines.Text(text::Format(u"%lu", kSourceSubmission)).value_or(u"");
  modules.Open(sys::RegRoot::kLocalMachine, product + u"\\Engines\\" + engine);
  std::u16string name;
  DWORD type = 0;
  return modules.EnumValue(0, &name, &type) == ERROR_SUCCESS;
}

// The mail's header, for what it says of itself.
com::Ptr<IMimeEntity> Parse(IStream* mail) {
  static const DWORD context = [] {
    DWORD made = 0;
    com::Check(InitW(text::FromUtf8(sys::TempFolder()).c_str(), &made));
    return made;
  }();
  com::Ptr<IMimeMessage> message;
  com::Check(CreateMimeMessage(context, message.Out()));
  com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(message->Load(mail));
  return message.As<IMimeEntity>();
}

// A file has no envelope: the mail's own fields stand in for it.
void Address(MTA_INTERFACE::CMessage* message, IMimeEntity* header) {
  std::string sender = scanfw::AddressIn(FirstHeader(header, "Return-Path").value_or(u""));
  if (sender.empty()) sender = scanfw::AddressIn(FirstHeader(header, "From").value_or(u""));
  message->SetSender(sender.c_str(), 1);
  for (const char* field : {"To", "Cc"}) {
    for (const std::string& recipient : scanfw::AddressesIn(com::Variant(FirstHeader(header, field).value_or(u"")))) {
      message->AddRecipient(recipient.c_str(), 1);
    }
  }
}

class Verdict {
 public:
  Verdict(MTA_INTERFACE::CMessage* message, DWORD flags) : message_(*message), flags_(flags) {}

  void SayWhoDecided() const {
    const std::string module = Module();
    const std::string report = Text(QLS_ACTIONS_PROP_BLOCK_REPORT);
    const std::string reason = report.empty() ? "." : ": " + report;
    if (module.empty()) {
      Say("No module objects to this mail.");
    } else if (short(Number(ORVEL_ASEMSGPROPS_WHITELISTED)) == VARIANT_TRUE) {
      Say("The module \"%s\" trusts this mail%s", module, reason);
    } else {
      Say("The module \"%s\" objects to this mail%s", module, reason);
    }
  }

  void SayWhatHappened(const std::u16string& old_subject, const std::u16string& subject) const {
    const DWORD actions = Number(QLS_ACTIONS_PROP_CURRENT_ACTION);
    std::string deeds;
    for (const auto& [action, deed] : kDeeds) {
      if (actions & action) deeds.append(deeds.empty() ? "" : ", ").append(deed);
    }
    if (!deeds.empty()) Say("It was %s.", deeds);
    if (flags_ & kEngineDelete && Module().empty()) {
      Say("A module has taken it over, as happens with mail for mailing lists.");
    } else if (flags_ & (kEngineDelete | kEngineReject)) {
      Say("Its recipients do not get it.");
    } else if (flags_ & kEngineDelay) {
      Say("Its sender is asked to send it again later.");
    } else if (flags_ & kEngineHasSpamLevel && flags_ >> kEngineSpamLevelShift == kJunkLevel) {
      Say("It is delivered into the folder for junk.");
    } else if (subject != old_subject) {
      Say("It is delivered with the subject \"%S\".", subject);
    } else {
      Say("It is delivered.");
    }
  }

 private:
  com::Variant Get(const char16_t* name) const {
    com::Variant value;
    message_.getProp(name, &value);
    return value;
  }
  // The one with a verdict, if any.
  std::string Module() const {
    const std::string acted = Text(ORVEL_ASEMSGPROPS_MODULE_NAME);
    return acted.empty() ? Text(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME) : acted;
  }
  std::string Text(const char16_t* name) const { return text::ToUtf8(Get(name).Text()); }
  DWORD Number(const char16_t* name) const { return Get(name).ulVal; }

  MTA_INTERFACE::CMessage& message_;
  const DWORD flags_;
};

}  // namespace

int ScanMail(const std::string& content) {
  if (!HasModules()) {
    Say("Engine 1 has no modules yet, so the mail was not scanned.");
    return 1;
  }
  DWORD engine = 0;
  if (FAILED(MTA_INTERFACE::MTA_Init(&engine, kSourceSubmission))) {
    Say("The mail was not scanned: the engine does not start. What is missing stands in the log files in %s.",
        sys::LogFolder());
    return 1;
  }
  const com::Ptr<IStream> stream = com::NewMemoryStream(content);
  LONG result = E_FAIL;
  {
    const com::Ptr<IMimeEntity> header = Parse(stream.get());
    const std::u16string subject = FirstHeader(header.get(), "Subject").value_or(u"");
    MTA_INTERFACE::CMessage message(engine);
    Address(&message, header.get());
    message.SetIStream(stream.get());
    DWORD flags = 0;
    result = message.ProcessMessage(&flags);
    if (SUCCEEDED(result)) {
      const Verdict verdict(&message, flags);
      verdict.SayWhoDecided();
      verdict.SayWhatHappened(subject, FirstHeader(Parse(stream.get()).get(), "Subject").value_or(u""));
    } else {
      com::Variant failed;
      message.getProp(ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME, &failed);
      Say("The mail could not be scanned: \"%S\" failed. It is delivered as it came.", failed.Text());
    }
  }
  MTA_INTERFACE::MTA_Uninit(engine);
  return SUCCEEDED(result) ? 0 : 1;
}
