/*
 * Runs the address book for a single choice and finds a readable name for an identifier. PickUser
 * takes identifier and display text from the book; when the book has no text, it falls back on
 * ShownNameOf, which asks g_spUserDirectory.
 */
#include "console/common/user_picker.h"

#include "console/common/settings.h"
#include "console/common/unlisted_users.h"
#include "console/common/user_directory.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr int kNoAddressBook = 23801;

}  // namespace

std::optional<PickedUser> PickUser(DWORD flags, const char16_t* failure_log) {
  COrvelAddrBook book;
  if (!book.Initialize(flags, g_consoleSettings.m_userMode)) {
    g_consoleSettings.Log(kError, u"%s", failure_log);
    ui::ShowError(kNoAddressBook);
    return std::nullopt;
  }
  book.AskBeforeNewUsers(AgreesToFirstUsers);
  // Two entries count as no choice, just like none.
  if (!book.Launch() || book.GetNumEntries() != 1 || !book.GetID(0)) return std::nullopt;
  const std::u16string id = *book.GetID(0), shown = book.GetDisplay(0).value_or(u"");
  PickedUser user = {id, shown};
  if (shown.empty()) ui::Loop::Await([&] { user.shown = ShownNameOf(id); });
  return user;
}

std::u16string ShownNameOf(const std::u16string& id) {
  std::u16string shown;
  // The result can be ignored: on failure `shown` holds the identifier.
  LookupUserMail(g_spUserDirectory.get(), id, &shown);
  return shown.empty() ? id : shown;
}

}  // namespace console
