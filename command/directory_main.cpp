// ./quillon directory: what an administrator cannot do with SQL. It stores the directory's password, and shows users
// and groups with their identifiers.
#include <cstdio>

#include "command/output.h"
#include "command/password_prompt.h"
#include "common/passwords/passwords.h"
#include "outside/relayproxy/relayproxy.h"
#include "outside/userlocator/ldap_settings.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

constexpr char kCommand[] = "directory";
constexpr char kUsage[] =
    "usage: ./quillon directory find [TEXT]    list the users and groups whose name or address holds the text\n"
    "       ./quillon directory password       ask for the account's password, and store it\n";
constexpr size_t kLongestPassword = 249;

int StorePassword() {
  // Nothing was read, which differs from an empty line: that one passes the checks below and is
  // stored as an empty password.
  const std::optional<std::string> line = ReadPassword();
  if (!line) return Fail(kCommand, "the standard input holds no password");
  const std::u16string password = text::FromAnsi(*line);
  if (password.size() > kLongestPassword || std::ranges::any_of(password, [](char16_t c) { return c > 0xFF; })) {
    return Fail(kCommand, text::Format("a password can have up to %d characters, those of Latin-1", kLongestPassword));
  }
  // What the database gets is the scrambled text, made with the key for the LDAP kind, so whoever
  // reads it needs the same key.
  const std::u16string stored = passwords::ScramblePassword(ScrambleKey(passwords::Kind::kLdap), password);
  ado::NewCommand(ado::OpenConfiguration(), u"UPDATE ldap_settings SET [password] = ? WHERE id = 1")
      ->Execute({com::Variant(stored)});
  // The refresh is asked for after the update, so that whoever reads the settings again because of
  // it finds the new password.
  com::Check(CTriggerRefresh().triggerGlobalRefresh());
  Say("The password is stored.");
  return 0;
}

// Gives the identifier, the mail address and the distinguished name, parted by tabs. A property
// that the entry lacks leaves its column empty, so a group without an address reads "id, tab, tab,
// name" and the columns keep their places.
std::string LineOf(IUserEntry& entry) {
  com::Bstr id;
  com::CheckDescribed(entry.GetId(id.Out()));
  std::u16string line = id.str();
  for (const char16_t* name : {u"mail", u"distinguishedName"}) {
    com::Variant value;
    // Only a missing property is passed over; any other failure ends the command.
    if (const HRESULT read = entry.GetProperty(name, &value); read != kUserPropertyMissing) com::CheckDescribed(read);
    line += u"\t" + value.Text();
  }
  return text::ToUtf8(line);
}

int Find(std::string_view pattern) {
  com::Ptr<IORVELDB> directory;
  com::Check(ORVELULGetObject(u"AD", IORVELDB::kId, directory.OutVoid()));
  com::CheckDescribed(directory->Open(0, u"directoryserver=ad"));
  com::Ptr<IUserEntryEnum> entries;
  // The code is kept, for a success other than S_OK means that the list was cut short.
  const HRESULT found = com::CheckDescribed(directory.As<IUserLookups>()->FindUsers(
      kFindUsers | kFindGroups, text::FromAnsi(pattern).c_str(), entries.Out()));
  bool is_any = false;
  // The flag is set in the loop's last part, thus only after an entry has been printed.
  for (com::Ptr<IUserEntry> entry; entries->Next(1, entry.Out(), nullptr) == S_OK; is_any = true) Say(LineOf(*entry));
  // This is told after the entries, so the user still sees those that came, but the command fails.
  if (found != S_OK) return Fail(kCommand, "there are more than the server shows at a time");
  return is_any ? 0 : Fail(kCommand, "the server shows no such user or group to this account");
}

}  // namespace

int main(int count, char** arguments) {
  const std::string_view job = count > 1 ? arguments[1] : "";
  // A further argument brings the usage text, so a password is not taken from the command line.
  if (job == "password" && count == 2) return RunCommand(kCommand, StorePassword);
  // Without a text, Find gets an empty pattern.
  if (job == "find" && count <= 3) return RunCommand(kCommand, [&] { return Find(count == 3 ? arguments[2] : ""); });
  std::fputs(kUsage, stderr);
  return 2;
}
