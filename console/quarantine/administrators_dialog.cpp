/*
 * Shows the accounts in QuarantineAdmins, lets the user add others from the address book or remove
 * selected ones, and writes the difference on OK. LoadSettings fills two lists: entries_, which
 * the user edits, and stored_, which stays as it was read. SaveSettings compares them to find what
 * to delete and what to insert. OnAdd and OnRemove set changed_, without which OK saves nothing.
 */
#include "console/quarantine/administrators_dialog.h"

#include "console/addrbook/address_book.h"
#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/remove_question.h"
#include "console/common/settings.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

using Entry = QuarantineAdminEntry;

enum Field { kList = 1497, kGuide = 1498, kListAndButtons = 1499, kAdd = 1120, kRemove = 1121 };
enum Message { kDuplicate = 200, kLoadFailed = 20004, kSaveFailed = 20005 };

// From the last components of a directory's path: "…,OU=Staff,DC=example,DC=com" gives "example.com".
std::u16string DomainOf(std::u16string_view path) {
  constexpr std::u16string_view kComponent = u"DC=";
  std::u16string domain;
  // Components are taken off the end until one is not a DC, so "com" is found first and "example"
  // is then put before it with a dot. What stands before the first comma is never examined.
  for (size_t comma; (comma = path.rfind(u',')) != path.npos; path = path.substr(0, comma)) {
    const std::u16string_view part = text::Trim(path.substr(comma + 1));
    if (!text::EqualNoCase(part.substr(0, kComponent.size()), kComponent)) break;
    domain = std::u16string(part.substr(kComponent.size())) + (domain.empty() ? u"" : u"." + domain);
  }
  return domain;
}

Entry EntryOf(const COrvelAddrBook& book, size_t index) {
  const COrvelAddrBook::SecurityUser user = book.GetSecurityUser(index).value();
  const std::u16string login = book.GetSAMAccount(index).value_or(u"");
  const Entry entry = {DomainOf(user.path) + u"\\" + (login.empty() ? user.name : login),
                       text::EqualNoCase(user.object_class, u"group")};
  g_consoleSettings.Log(kInfo, u"CQuarantineAccessControl::Final Domain User: %s", entry.account);
  return entry;
}

}  // namespace

// The digit in the key keeps a user and a group with the same account name apart, so neither
// counts as a duplicate of the other.
CQuarantineAccessControl::CQuarantineAccessControl()
    : Dialog(1258),
      entries_(*this, kList,
               {.text = [](const Entry& entry, int) { return entry.account; },
                .key = [](const Entry& entry) { return (entry.is_group ? u"1" : u"0") + entry.account; },
                .icon = [](const Entry& entry) { return entry.is_group ? "group" : "user"; }}) {
  On(ui::Event::kClicked, {kAdd}, [this] { OnAdd(); });
  On(ui::Event::kClicked, {kRemove}, [this] { OnRemove(); });
  OnKey(kList, ui::KeyCode::kDelete, [this] { OnRemove(); });
  On(ui::Event::kSelectionChanged, {kList}, [this] { Button(kRemove).Enable(entries_.selected_count() > 0); });
}

// A list that could not be read cannot be changed, and so is never saved.
void CQuarantineAccessControl::OnInitDialog() {
  Button(kRemove).Enable(false);
  const std::optional<Failure> failure = FailureOf([this] { LoadSettings(); });
  if (!failure) return;
  g_consoleSettings.Log(kError, u"Error opening quarantine access control list (0x%X)", failure->code);
  Label(kGuide).SetText(ui::Text(kLoadFailed, failure->reason));
  Item(kListAndButtons).Enable(false);
}

// A failed save leaves the dialog open with its entries, so OK can be tried again.
void CQuarantineAccessControl::OnOK() {
  if (!changed_ || Attempt(u"Error saving quarantine access control list (0x%X)", kSaveFailed,
                           [this] { ChangeConfig([this] { SaveSettings(); }); }))
    EndDialog(ui::kOk);
}

void CQuarantineAccessControl::LoadSettings() {
  g_consoleSettings.Log(kInfo, u"CQuarantineAccessControl:: LoadSettings >>");
  for (const auto rows = OpenConfig(u"SELECT * FROM QuarantineAdmins"); !rows->Eof(); rows->MoveNext())
    stored_.push_back({rows->Field(u"Email").Text(), rows->Field(u"type").Number(0) == 1});
  entries_.AddAll(stored_);
  g_consoleSettings.Log(kInfo, u"CQuarantineAccessControl:: LoadSettings <<");
}

// Only what was changed here, for other consoles change the table too.
void CQuarantineAccessControl::SaveSettings() {
  // IFNULL makes a null type match a user, in step with the Number(0) in LoadSettings. The
  // comparison yields 0 or 1, like the second parameter.
  constexpr char16_t kSame[] = u"FROM QuarantineAdmins WHERE Email = ? AND (IFNULL(type, 0) = 1) = ?";
  const auto values_of = [](const Entry& entry) {
    return std::vector{com::Variant(entry.account), com::Variant(LONG(entry.is_group))};
  };
  for (const Entry& entry : stored_)
    if (!entries_.Contains(entry)) ExecuteConfig(text::Format(u"DELETE %s", kSame), values_of(entry));
  entries_.ForEach([&](const Entry& entry) {
    const std::vector<com::Variant> values = values_of(entry);
    // An entry read at the start is not inserted again, even if another console has deleted it
    // since. A new one is looked up first, so a row that another console has added meanwhile is
    // not doubled.
    if (std::ranges::count(stored_, entry) == 0 && ExecuteConfig(text::Format(u"SELECT * %s", kSame), values)->Eof())
      ExecuteConfig(u"INSERT INTO QuarantineAdmins (Email, type) VALUES (?, ?)", values);
  });
}

void CQuarantineAccessControl::OnAdd() {
  COrvelAddrBook book;
  if (!book.Initialize(COrvelAddrBook::kUsers | COrvelAddrBook::kGroups, u"QUARANTINE"))
    return g_consoleSettings.Log(kError, u"Error initializing address book");
  if (!book.Launch()) return;
  bool has_duplicate = false;
  // The result of Add chooses which flag is set: a new entry marks the dialog as changed, a
  // refused one only leads to the message, which comes once however many were refused.
  for (size_t i = 0; i < book.GetNumEntries(); ++i) (entries_.Add(EntryOf(book, i)) ? changed_ : has_duplicate) = true;
  if (has_duplicate) ui::Inform(kDuplicate);
}

void CQuarantineAccessControl::OnRemove() {
  // The Delete key arrives here without a selection too, for only the button is disabled then.
  if (entries_.selected_count() == 0 || !AskToRemove(entries_)) return;
  entries_.RemoveSelected();
  Button(kRemove).Enable(false);
  changed_ = true;
}

}  // namespace console
