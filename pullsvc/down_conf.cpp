#include "pullsvc/down_conf.h"

#include <sys/stat.h>

#include "common/passwords/passwords.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/xml_element.h"

namespace pullsvc {
namespace {

constexpr char kFile[] = "fetchwell.xml";
constexpr char16_t kFolderSetting[] = u"CONFPATH";
constexpr char16_t kDefaultScrambleKey[] = u"Pruvo tandelix";
constexpr size_t kLongestNumber = 10;
constexpr std::array<std::string_view, 3> kDialOptions = {"dial if not connected", "only if connected",
                                                          "dial on demand router"};

// One character stands for each byte of a password.
class Scrambler {
 public:
  explicit Scrambler(const sys::RegKey& settings) : key_(settings.Text(u"ScrambleKey").value_or(kDefaultScrambleKey)) {}

  std::string Scramble(const std::string& password) const {
    return text::ToUtf8(passwords::ScramblePassword(key_, text::NarrowToWide(password)));
  }
  std::string Unscramble(const std::string& stored) const {
    return text::WideToNarrow(passwords::UnscramblePassword(key_, text::FromUtf8(stored)));
  }

 private:
  const std::u16string key_;
};

std::string DayName(size_t day) {
  return "day" + std::to_string(day + 1);
}

bool IsTrue(const XmlElement& element) {
  return element.Text() == "true";
}

void ReadNumber(const XmlElement& element, LONG least, LONG* number) {
  const std::string digits = element.Text();
  if (!digits.empty() && digits.size() <= kLongestNumber) {
    *number = LONG(std::clamp<LONGLONG>(std::atoll(digits.c_str()), least, std::numeric_limits<LONG>::max()));
  }
  if (digits.size() > kLongestNumber || digits != std::to_string(*number)) {
    throw std::runtime_error("Invalid value for '" + element.path() + "'");
  }
}

std::bitset<24> ParseForbiddenHours(const std::string& row) {
  std::bitset<24> hours;
  if (row.size() != hours.size() || row.find_first_not_of("01") != row.npos) {
    throw std::runtime_error("Invalid schedular format");
  }
  for (size_t hour = 0; hour < hours.size(); ++hour) hours[hour] = row[hour] == '0';
  return hours;
}

std::string FormatRow(const std::bitset<24>& forbidden_hours) {
  std::string row;
  for (size_t hour = 0; hour < forbidden_hours.size(); ++hour) row += forbidden_hours[hour] ? '0' : '1';
  return row;
}

void ReadDialUp(const XmlElement& element, const Scrambler& scrambler, DialUp* dialup) {
  dialup->enabled = IsTrue(element.Child("enabled"));
  dialup->profile = element.Child("profile").Text();
  dialup->user = element.Child("user").Text();
  dialup->password = scrambler.Unscramble(element.Child("password").Text());
  const auto option = std::ranges::find(kDialOptions, element.Child("option").Text());
  if (option == kDialOptions.end()) throw std::runtime_error("Invalid value in node 'fetchwell/dialup/option'");
  dialup->option = DialOption(option - kDialOptions.begin());
  const XmlElement schedule = element.Child("schedular");
  for (size_t day = 0; day < dialup->forbidden_hours.size(); ++day) {
    dialup->forbidden_hours[day] = ParseForbiddenHours(schedule.Child(DayName(day)).Text());
  }
}

Mailbox ReadMailbox(const XmlElement& element, const Scrambler& scrambler, const std::string& alternate_sender) {
  Mailbox mailbox;
  mailbox.pop_server = element.Child("pop_server").Text();
  mailbox.login = element.Child("login").Text();
  mailbox.password = scrambler.Unscramble(element.Child("password").Text());
  mailbox.alternate_address = element.Child("alternate_address").Text();
  mailbox.substitute_sender = alternate_sender.empty() ? mailbox.alternate_address : alternate_sender;
  const std::string send_to = element.Child("send_to").Text();
  if (send_to.empty()) throw std::runtime_error("'send to' field error");
  mailbox.send_to_alternate = send_to == "alternate";
  return mailbox;
}

void Read(const XmlElement& root, const sys::RegKey& settings, CDownConf* configuration) {
  const Scrambler scrambler(settings);
  configuration->log_pop = IsTrue(root.Child("logs").Child("log_pop"));
  configuration->log_dialup = IsTrue(root.Child("logs").Child("log_dialup"));
  ReadDialUp(root.Child("dialup"), scrambler, &configuration->dialup);

  const XmlElement pop = root.Child("pop");
  configuration->pop_enabled = IsTrue(pop.Child("enabled"));
  ReadNumber(pop.Child("check_period"), std::numeric_limits<LONG>::min(), &configuration->check_period);
  ReadNumber(pop.Child("max_size"), 0, &configuration->max_size);
  configuration->inform_if_larger = pop.Child("if_larger").Text() != "delete";  // a typing error deletes nothing
  const std::string alternate_sender = text::ToUtf8(settings.Text(u"AlternateSender").value_or(u""));
  for (const XmlElement& list : pop.Children("mailboxes")) {
    for (const XmlElement& mailbox : list.Children("mailbox")) {
      configuration->mailboxes.push_back(ReadMailbox(mailbox, scrambler, alternate_sender));
    }
  }
}

const char* Word(bool flag) {
  return flag ? "true" : "false";
}

void WriteDialUp(const DialUp& dialup, const Scrambler& scrambler, const XmlElement& element) {
  element.Add("enabled", Word(dialup.enabled));
  element.Add("profile", dialup.profile);
  element.Add("user", dialup.user);
  element.Add("password", scrambler.Scramble(dialup.password));
  element.Add("option", std::string(kDialOptions[size_t(dialup.option)]));
  const XmlElement schedule = element.Add("schedular");
  for (size_t day = 0; day < dialup.forbidden_hours.size(); ++day) {
    schedule.Add(DayName(day), FormatRow(dialup.forbidden_hours[day]));
  }
}

void WriteMailbox(const Mailbox& mailbox, const Scrambler& scrambler, const XmlElement& element) {
  element.Add("pop_server", mailbox.pop_server);
  element.Add("login", mailbox.login);
  element.Add("password", scrambler.Scramble(mailbox.password));
  element.Add("alternate_address", mailbox.alternate_address);
  element.Add("send_to", mailbox.send_to_alternate ? "alternate" : "to_field");
}

void Write(const CDownConf& configuration, const Scrambler& scrambler, const XmlElement& root) {
  const XmlElement logs = root.Add("logs");
  logs.Add("log_pop", Word(configuration.log_pop));
  logs.Add("log_dialup", Word(configuration.log_dialup));
  WriteDialUp(configuration.dialup, scrambler, root.Add("dialup"));

  const XmlElement pop = root.Add("pop");
  pop.Add("enabled", Word(configuration.pop_enabled));
  pop.Add("check_period", std::to_string(configuration.check_period));
  pop.Add("max_size", std::to_string(configuration.max_size));
  pop.Add("if_larger", configuration.inform_if_larger ? "inform" : "delete");
  const XmlElement list = pop.Add("mailboxes");
  for (const Mailbox& mailbox : configuration.mailboxes) WriteMailbox(mailbox, scrambler, list.Add("mailbox"));
}

std::string GetFilePath(const sys::RegKey& settings) {
  if (!settings.is_open()) {
    DebugLog(kAlways, "CDownConf::GetFilePath: could not open registry key");
    throw std::runtime_error("CDownConf::ReadConfData: no file path");
  }
  const std::optional<std::u16string> folder = settings.Text(kFolderSetting);
  if (!folder) DebugLog(kAlways, "CDownConf::GetFilePath: could not read registry key");
  return text::ToUtf8(folder.value_or(u""));
}

void SetFilePath(const sys::RegKey& settings, const std::string& folder) {
  if (!settings.is_open()) {
    DebugLog(kAlways, "CDownConf::SetFilePath: Could not open registry key");
  } else if (settings.SetText(kFolderSetting, text::FromUtf8(folder)) != ERROR_SUCCESS) {
    DebugLog(kAlways, "CDownConf::SetFilePath: Could not write registry key");
  }
}

// The new file gets the mode of the old one, which an editor may have widened.
bool KeepFromOthers(const std::string& path) {
  struct stat file;
  if (stat(path.c_str(), &file) != 0 || (file.st_mode & S_IRWXO) == 0) return true;
  return chmod(path.c_str(), file.st_mode & (S_IRWXU | S_IRWXG)) == 0 || sys::FailWithErrno(path);
}

}  // namespace

std::optional<std::string> CDownConf::ReadConfData(const CScheme& scheme) {
  try {
    const sys::RegKey settings = scheme.ServiceKey();
    folder = GetFilePath(settings);
    mailboxes.clear();
    Read(XmlDocument(FilePath()).Top().Child("fetchwell"), settings, this);
    return std::nullopt;
  } catch (const std::runtime_error& error) {
    DebugLog(kAlways, error.what());
    return error.what();
  }
}

void CDownConf::WriteConfData(const CScheme& scheme) const {
  const sys::RegKey settings = scheme.ServiceKey();
  SetFilePath(settings, folder);
  const XmlDocument document;
  Write(*this, Scrambler(settings), document.Top().Add("fetchwell"));
  if (KeepFromOthers(FilePath()) && sys::ReplaceFile(FilePath(), document.IndentedText())) return;
  throw std::runtime_error(text::Format("%s cannot be written: %S", FilePath(), sys::ErrorText(sys::LastError())));
}

std::string CDownConf::FilePath() const {
  return folder.empty() ? kFile : sys::JoinPath(folder, kFile);
}

}  // namespace pullsvc
