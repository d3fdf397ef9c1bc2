/*
 * Opens the source of users that the settings name, and turns a stored identifier into something a
 * person can read. OpenUserDirectory fills g_spUserDirectory and then opens it; LookupUserMail
 * takes whatever directory it is handed, finds the user by identifier and reads his properties.
 */
#include "console/common/user_directory.h"

#include "console/common/failure.h"
#include "console/common/settings.h"
#include "outside/linkspec/linkspec.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr int kDirectoryFailed = 325;

// A null directory ends as E_NOINTERFACE, and a lookup that succeeds without a user as E_FAIL, so
// the caller gets a user or an exception.
com::Ptr<IUserEntry> OpenUser(const com::Ptr<IUnknown>& directory, const std::u16string& id) {
  const com::Ptr<IUserLookups> lookups = directory ? directory.As<IUserLookups>() : nullptr;
  if (!lookups) throw _com_error(E_NOINTERFACE);
  com::Ptr<IUserEntry> user;
  com::Check(lookups->FindUser(kUserById, id.c_str(), user.Out()));
  if (!user) throw _com_error(E_FAIL);
  com::Check(user->Open());
  return user;
}

}  // namespace

com::Ptr<IORVELDB> g_spUserDirectory;

HRESULT OpenUserDirectory() {
  char16_t connection[2048];
  if (!ULGetConStr(g_consoleSettings.m_moduleFolder.c_str(), connection, std::size(connection))) {
    g_consoleSettings.Log(kError, u"ULGetConStr fail");
    return E_FAIL;
  }
  const std::u16string source = text::ToUpper(g_consoleSettings.m_userMode);
  if (const HRESULT result = ORVELULGetObject(source.c_str(), IORVELDB::kId, g_spUserDirectory.OutVoid());
      FAILED(result)) {
    g_consoleSettings.Log(kError, u"Failed to retrieve user locator (0x%X)", result);
    return result;
  }
  // E_FAIL stands if something throws before Open has returned; otherwise the assignment within
  // the call keeps Open's own code for the return.
  HRESULT result = E_FAIL;
  Attempt(u"Failed to open user directory (0x%X)", kDirectoryFailed,
          [&] { ui::Loop::Await([&] { com::CheckDescribed(result = g_spUserDirectory->Open(0, connection)); }); });
  return result;
}

HRESULT LookupUserMail(IUnknown* directory, const std::u16string& id, std::u16string* shown) {
  *shown = id;
  com::Ptr<IUserEntry> user;
  HRESULT result = com::Guard([&] { return user = OpenUser(directory, id), S_OK; });
  if (FAILED(result)) {
    g_consoleSettings.Log(kError, u"Error finding/opening user %s", id);
    return result;
  }
  // The first property that can be read wins, even if its text is empty; ShownNameOf deals with
  // that. If both fail, the code for cn is returned.
  for (const char16_t* property : {u"mail", u"cn"}) {
    com::Variant value;
    result = user->GetProperty(property, &value);
    if (FAILED(result)) continue;
    *shown = value.Text();
    return S_OK;
  }
  return result;
}

}  // namespace console
