/*
 * Picks the working mode of the TNEF converter from a registry number when the context is built,
 * and later unpacks mails and looks up users for the routes that share it. Start has to run before
 * findUser, which goes through the lookup object that Start stores. Unpacking needs only the
 * constructor.
 */
#include "listrouting/sink_context.h"

#include "listrouting/user_lookup.h"
#include "platform/com/stream.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"

namespace listroute {
namespace {

// Which mail server the product was installed for.
std::optional<DWORD> ReadExchangeMode() {
  // The key is tested first, so that no path is built from an empty one.
  const std::u16string key = sys::ProductKey();
  sys::RegKey config;
  if (key.empty() || config.Open(sys::RegRoot::kLocalMachine, key + u"\\config") != ERROR_SUCCESS) {
    return std::nullopt;
  }
  return config.Number(u"modexch");
}

}  // namespace

CLRouteContextSink::CLRouteContextSink(std::shared_ptr<context::CModuleContext> module)
    : CLRouteContext(std::move(module), kFace) {
  // Without a number the converter keeps the mode that it was built with.
  const std::optional<DWORD> exchange = ReadExchangeMode();
  if (!exchange) {
    GetModuleContext().Trace(u"Could not get exchange mode, using default (IIS mode)");
    return;
  }
  GetModuleContext().Trace(u"ModExchange value found: %d", *exchange);
  // Only 3 and 4 choose the Exchange mode; any other number, 0 included, means IIS.
  const bool is_new = *exchange == 3 || *exchange == 4;
  GetModuleContext().Trace(u"TNEFCONV:> Exchange %s attachment handling mode", is_new ? u"2007/2010" : u"2003 / IIS");
  converter_.SetMode(is_new ? TCVMODE_EXCHANGE : TCVMODE_IIS);
}

void CLRouteContextSink::Start() {
  Start(OpenUserLookups(&GetModuleContext()));
}

void CLRouteContextSink::Start(com::Ptr<IUserLookups> users) {
  users_ = users;
  initLRouteContext(users);
}

com::Ptr<IStream> CLRouteContextSink::getMimeFromTnef(IStream* mail) {
  if (converter_.HasTnef(mail) != S_OK) return mail;  // or nobody can read it
  context::CModuleContext& log = GetModuleContext();
  log.Trace(u"CLRouteContextSink::getMimeFromTnef,Calling tnefconv...");
  const com::Ptr<IStream> converted = com::NewTemporaryStream();
  const HRESULT result = converter_.Convert(mail, converted.get());
  // What was written into the temporary stream so far is dropped, and the caller gets its own
  // stream back.
  if (FAILED(result)) {
    log.Error(u"CLRouteContextSink::getMimeFromTnef,Calling tnefconv...FAILED,HRESULT[0x%X]", result);
    return mail;
  }
  log.Trace(u"CLRouteContextSink::getMimeFromTnef,Calling tnefconv...ok");
  return converted;
}

HRESULT CLRouteContextSink::findUser(LONG kind, const std::string& name, IUserEntry** user) {
  return users_->FindUser(kind, text::FromAnsi(name).c_str(), user);
}

}  // namespace listroute
