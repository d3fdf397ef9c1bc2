#include "listrouting/user_lookup.h"

namespace listroute {

com::Ptr<IUserLookups> OpenUserLookups(context::CModuleContext* module) {
  com::Ptr<IORVELDB> database;
  com::Ptr<IUserLookups> lookups;
  module->Attempt(u"CLRouteContextSink::initLRouteContextSink", [&] {
    const HRESULT created = ORVELULGetObject(u"ORVELADCACHE", IORVELDB::kId, database.OutVoid());
    if (FAILED(created)) {
      module->Error(u"CLRouteContextSink::initLRouteContextSink,ORVELULGetObject...FAILED,HRESULT[0x%X]", created);
      return;
    }
    com::Check(database->Open(0, u"directoryserver=ad"));
    const HRESULT found = database->QueryInterface(IUserLookups::kId, lookups.OutVoid());
    if (FAILED(found)) {
      module->Error(
          u"CLRouteContextSink::initLRouteContextSink,QueryInterface on IORVELDB for IORVELUserLocator...FAILED,"
          u"HRESULT[0x%X]",
          found);
    }
  });
  return lookups;
}

std::u16string ReadUser(IUserEntry* user, const char16_t* property) {
  com::Variant value;
  com::Check(user->Open());
  com::Check(user->GetProperty(property, &value));
  return value.Text();
}

}  // namespace listroute
