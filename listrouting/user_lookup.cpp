/*
 * Opens the directory of users and reads single properties of the users found in it. Failures
 * travel as a _com_error, except that a property which a user lacks counts as empty text.
 */
#include "listrouting/user_lookup.h"

#include "outside/userlocator/ldap_settings.h"

namespace listroute {

com::Ptr<IUserLookups> OpenUserLookups(context::CModuleContext* module) {
  // Logs the name of the step before raising, since the exception carries only the result.
  const auto check = [&](std::u16string_view step, HRESULT result) {
    if (FAILED(result)) {
      module->Error(u"CLRouteContextSink::initLRouteContextSink,%s...FAILED,HRESULT[0x%X]", step, result);
    }
    com::Check(result);
  };
  com::Ptr<IORVELDB> database;
  com::Ptr<IUserLookups> lookups;
  check(u"ORVELULGetObject", ORVELULGetObject(u"ORVELADCACHE", IORVELDB::kId, database.OutVoid()));
  com::Check(database->Open(0, u"directoryserver=ad"));
  // The database object offers the look-ups as a second interface, which is asked for once it is
  // open.
  check(u"QueryInterface on IORVELDB for IORVELUserLocator",
        database->QueryInterface(IUserLookups::kId, lookups.OutVoid()));
  return lookups;
}

bool IsDirectoryNamed() {
  try {
    return !userlocator::ConfiguredLdapSettings().server.empty();
  } catch (const _com_error&) {
    return true;
  }
}

std::u16string ReadUser(IUserEntry* user, const char16_t* property) {
  com::Variant value;
  com::Check(user->Open());
  // A missing property skips the check and leaves the variant empty; any other failure is raised.
  if (const HRESULT read = user->GetProperty(property, &value); read != kUserPropertyMissing) com::Check(read);
  return value.Text();
}

}  // namespace listroute
