/*
 * Finds the owners of mailboxes whom the recipient check would not know, and asks before a change
 * that would shut them out. Both public questions lead to a comparison by OwnersWithout with a
 * source of users: AgreesToOwnList takes usertable in userlist.mdb, AgreesToRefusals a directory
 * if it is given one. The two treat failure differently: an own list that cannot be read means no,
 * a directory that cannot be asked means yes.
 */
#include "console/common/unlisted_users.h"

#include <set>

#include "common/wildcards/wildcards.h"
#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/list_text.h"
#include "console/common/settings.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/smtp/mailbox.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

enum { kFirstUser = 23802, kUnlisted, kNotInDirectory, kNotAdded, kNotRead = 20003 };
enum { kAdd, kGoOn };  // else nothing changes

com::Ptr<_Connection> OpenOwnList() {
  return ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "userlist.mdb"));
}

bool HasRows(const com::Ptr<_Connection>& connection, std::u16string_view query) {
  return !connection->Execute(query)->Eof();
}

// Those that `is_user` does not know. Nobody where a mail server has the mailboxes, for that one says who exists.
std::vector<std::u16string> OwnersWithout(const std::function<bool(const std::u16string&)>& is_user) {
  std::vector<std::u16string> owners;
  if (g_consoleSettings.HasMailServer()) return owners;
  for (const std::string& owner : smtp::MailboxOwners()) owners.push_back(text::FromUtf8(owner));
  std::erase_if(owners, is_user);
  return owners;
}

// An insert that throws leaves before Commit, and the caller then takes the failure as a no.
bool AddToOwnList(const std::vector<std::u16string>& addresses) {
  return Attempt(u"Error adding the owners of mailboxes to the users (0x%X)", kNotAdded, [&] {
    const com::Ptr<_Connection> list = OpenOwnList();
    ado::Transaction transaction(list);
    const auto insert = ado::NewCommand(list, u"INSERT INTO usertable (mail) VALUES (?)");
    for (const std::u16string& address : addresses) insert->Execute({com::Variant(address)});
    transaction.Commit();
  });
}

// `others` are on their way into the list. The message is for the case that nobody has to be named.
bool AgreesToOwnList(const std::vector<std::u16string>& others, int message = 0) {
  std::vector<std::u16string> unlisted;
  const auto compare = [&] {
    std::set<std::u16string> listed;
    // Both sides go through EntryKey, so owners and users are compared in one form. Those on their
    // way in count as listed, or the person would be asked to add them as well.
    for (const std::u16string& user : others) listed.insert(EntryKey(user));
    for (const auto rows = OpenOwnList()->Execute(u"SELECT mail FROM usertable"); !rows->Eof(); rows->MoveNext())
      listed.insert(EntryKey(rows->Field(u"mail").Text()));
    unlisted = OwnersWithout([&](const std::u16string& owner) { return listed.contains(EntryKey(owner)); });
  };
  if (!Attempt(u"Error comparing the mailboxes with the users (0x%X)", kNotRead, compare)) return false;
  if (unlisted.empty()) return message == 0 || ui::Ask(message);
  const size_t answer =
      ui::host().ShowBox(ui::MakeBox(kUnlisted, ui::Icon::kQuestion, DWORD(unlisted.size()), FirstOf(unlisted)));
  // Adding counts as agreement only if the insert succeeded; an answer other than these two is a
  // no.
  return answer == kGoOn || (answer == kAdd && AddToOwnList(unlisted));
}

}  // namespace

bool AgreesToFirstUsers(const std::vector<std::u16string>& users) {
  bool begins_refusals = false;
  const bool is_known = Attempt(u"Error reading whether the recipient check is on (0x%X)", kNotRead, [&] {
    // Refusals begin with these users only if the check is on, ldap_settings is not enabled, no
    // mail server has the mailboxes, and usertable has no address yet. If a query fails, is_known
    // is false and the users are not to be stored.
    begins_refusals = HasRows(ConfigConnection(), u"SELECT * FROM recipcheck WHERE id = 1 AND enabled = 1") &&
                      !HasRows(ConfigConnection(), u"SELECT * FROM ldap_settings WHERE id = 1 AND enabled <> 0") &&
                      !g_consoleSettings.HasMailServer() &&
                      !HasRows(OpenOwnList(), u"SELECT TOP 1 mail FROM usertable WHERE mail > ''");
  });
  return is_known && (!begins_refusals || AgreesToOwnList(users, kFirstUser));
}

bool AgreesToRefusals(const com::Ptr<IORVELDB>& directory) {
  if (!directory) return AgreesToOwnList({});
  std::vector<std::u16string> unlisted;
  const auto is_user = [lookups = directory.As<IUserLookups>()](const std::u16string& owner) -> bool {
    std::vector<bool> known;
    com::CheckDescribed(lookups->AreRecipients({&owner, 1}, &known));
    // One address was asked for, so one answer is expected; at() throws when none comes, and that
    // counts as a directory that is down.
    return known.at(0);
  };
  // The assignment to `unlisted` comes after the last lookup, so a lookup that throws leaves it
  // empty.
  const bool is_down = FailureOf([&] { ui::Loop::Await([&] { unlisted = OwnersWithout(is_user); }); }).has_value();
  return is_down || unlisted.empty() || ui::Ask(kNotInDirectory, DWORD(unlisted.size()), FirstOf(unlisted));
}

}  // namespace console
