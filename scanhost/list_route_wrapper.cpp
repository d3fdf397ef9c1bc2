/*
 * Lets COM clients route mail to mailing lists through a router library that is loaded when first
 * needed. The process has one router context, shared by all wrappers and guarded by a lock, while
 * each wrapper owns at most one route, for the mail it is working on. A client creates the route,
 * which also makes the context if there is none, then sets the sender, adds recipients, processes
 * them and the message, and destroys the route. Calls that need a route fail with E_FAIL when
 * there is none.
 */
#include "scanhost/list_route_wrapper.h"

#include <mutex>

#include "platform/com/error.h"
#include "platform/system/loader.h"
#include "platform/text/convert.h"

namespace {

// What all objects of the process share.
struct ListRouter {
  std::mutex lock;  // guards what follows
  decltype(LS_LISTROUTE::LRoute_Init)* init = nullptr;
  decltype(LS_LISTROUTE::LRoute_Uninit)* uninit = nullptr;
  decltype(LS_LISTROUTE::LRoute_Create)* create = nullptr;
  DWORD context = 0;  // 0 when there is none

  // An installation may have no list router, or get one later.
  HRESULT Load() {
    // create is looked up last, and only when the other two were found, so a pointer here means
    // that all three are set. After a failure it stays null and the next call tries again.
    if (create) return S_OK;
    const sys::Module library = sys::Module::Load("listroute.dll");
    if (!library.is_loaded()) return HRESULT_FROM_WIN32(sys::LastError());
    init = library.Find<decltype(LS_LISTROUTE::LRoute_Init)>("LRoute_Init");
    uninit = library.Find<decltype(LS_LISTROUTE::LRoute_Uninit)>("LRoute_Uninit");
    if (init && uninit) create = library.Find<decltype(LS_LISTROUTE::LRoute_Create)>("LRoute_Create");
    return create ? S_OK : HRESULT_FROM_WIN32(sys::LastError());
  }
};

ListRouter router;

}  // namespace

HRESULT CListRouteWrapper::FinalConstruct() {
  // A failure here makes COM give up the creation of the object, so a wrapper in use has an open
  // log.
  return log_.Open(u"ListRouteWrapper", u"listroutewrapper") ? S_OK : E_FAIL;
}

// Ends a route that the client left behind, while the log is still open to tell of it.
void CListRouteWrapper::FinalRelease() {
  const OperationLog log(log_, u"CListRouteWrapper::FinalRelease");
  log.Begin();
  if (route_) log.Info(u"ListRoute object still in use, destroying [0x%X]", route_.get());
  route_.reset();
  log.End();
}

// Holds the lock around MakeContext, which takes none itself. CreateListRouteObject, which already
// holds it, must therefore call MakeContext and not Init: a std::mutex can't be locked twice by
// one thread.
HRESULT CListRouteWrapper::Init(DWORD* context) {
  const std::lock_guard hold(router.lock);
  const HRESULT result = com::Guard([&] { return MakeContext(); });
  // Written on failure too: the number is then 0, as no context was stored.
  if (context) *context = router.context;
  return result;
}

HRESULT CListRouteWrapper::MakeContext() {
  const OperationLog log(log_, u"CListRouteWrapper::Init");
  // Further calls get the context that exists. They are not counted, so a single Uninit ends it,
  // however many clients called Init.
  if (router.context) {
    log.Info(u"Listroute instance already avail [ctx:0x%x]", router.context);
    return S_OK;
  }
  DWORD context = 0;
  HRESULT result = router.Load();
  // The function pointers may be null unless Load has succeeded.
  if (SUCCEEDED(result)) result = router.init(&context);
  if (FAILED(result)) {
    log.Error(u"Error: failed to init listroute [0x%X]", result);
    return result;
  }
  // Stored only after success, so that 0 keeps meaning that there is none.
  router.context = context;
  log.Info(u"Init listroute ok [ctx:%d]", context);
  return result;
}

// Mails that others have in work keep what they need of the context.
HRESULT CListRouteWrapper::Uninit(DWORD) {
  const OperationLog log(log_, u"CListRouteWrapper::Uninit");
  const std::lock_guard hold(router.lock);
  // Forgotten before the router ends it, so even when that fails the next Init makes a new one.
  // With no context, `ended` is 0 and the router is not called.
  const DWORD ended = std::exchange(router.context, 0);
  const HRESULT result = ended ? router.uninit(ended) : E_FAIL;
  FAILED(result) ? log.Error(u"Error: failed to uninit listroute [0x%X]", result)
                 : log.Info(u"Uninit listroute ok [ctx:%d]", ended);
  return result;
}

HRESULT CListRouteWrapper::CreateListRouteObject(DWORD) {
  const OperationLog log(log_, u"CListRouteWrapper::CreateListRouteObject");
  // Held until the route is made, so that another client's Uninit can't end the context between
  // the check and create.
  const std::lock_guard hold(router.lock);
  if (!router.context) {
    log.Info(u"Initializing new listroute context ...");
    const HRESULT result = com::Guard([&] { return MakeContext(); });
    log.Info(u"Initializing new listroute context ... done [0x%x][ctx: %d]", result, router.context);
    if (!router.context) {
      log.Error(u"Error: Failed to initialize listroute context [HRESULT: 0x%X]", result);
      return result;
    }
  }
  // The route in use is kept, and the client must destroy it before asking for another.
  if (route_) {
    log.Error(u"Error: ListRouteObj already exists [0x%X][ctx:%d]", route_.get(), router.context);
    return E_FAIL;
  }
  route_.reset(router.create(router.context));
  if (!route_) return E_FAIL;
  log.Info(u"ListRouteObj created [0x%X][ctx:%d]", route_.get(), router.context);
  return S_OK;
}

// Touches only this wrapper's route; the shared context stays for other wrappers and later mails.
HRESULT CListRouteWrapper::DestroyListRouteObject() {
  const OperationLog log(log_, u"CListRouteWrapper::DestroyListRouteObject");
  if (!route_) {
    log.Info(u"ListRouteObj does not exist");
    return E_FAIL;
  }
  log.Info(u"Destroying ListRouteObj [0x%X]", route_.get());
  route_.reset();
  return S_OK;
}

// Runs a step on the mail's route.
template <class Step>
HRESULT CListRouteWrapper::WithRoute(const OperationLog& log, Step step) {
  // The one place where a missing route is caught, so the steps given to it may use route_ without
  // a check.
  if (route_) return step();
  log.Error(u"Error: ListRoute object not created!");
  return E_FAIL;
}

HRESULT CListRouteWrapper::SetSender(BSTR sender, DWORD flags) {
  const OperationLog log(log_, u"CListRouteWrapper::SetSender");
  return WithRoute(log, [&] {
    // The converted string lives only until the end of this statement, so the pointer is good just
    // for the call.
    const bool is_set = route_->SetSender(text::ToAnsi(com::View(sender)).c_str(), flags);
    LogAddress(log, is_set, sender, flags);
    return is_set ? S_OK : E_FAIL;
  });
}

HRESULT CListRouteWrapper::AddRecipient(BSTR recipient, DWORD flags) {
  const OperationLog log(log_, u"CListRouteWrapper::AddRecipient");
  return WithRoute(log, [&] {
    const bool is_added = route_->AddRecipient(text::ToAnsi(com::View(recipient)).c_str(), flags);
    LogAddress(log, is_added, recipient, flags);
    // S_FALSE is a success code: a client that tests with SUCCEEDED goes on with the remaining
    // recipients, whereas a refused sender gives E_FAIL.
    return is_added ? S_OK : S_FALSE;
  });
}

void CListRouteWrapper::LogAddress(const OperationLog& log, bool is_taken, BSTR address, DWORD flags) const {
  is_taken ? log.Info(u"ListRouteObj[0x%X] Email[%s] Flags[0x%X] - ok", route_.get(), com::View(address), flags)
           : log.Error(u"Error: ListRouteObj[0x%X] Email[%s] Flags[0x%X] - failed!", route_.get(), com::View(address),
                       flags);
}

HRESULT CListRouteWrapper::ProcessRecipients(DWORD* result) {
  const OperationLog log(log_, u"CListRouteWrapper::ProcessRecipients");
  return Process(log, u"ProcessRecipients", [&] { return route_->ProcessRecipients(result); });
}

HRESULT CListRouteWrapper::ProcessMessage(IStream* mail, DWORD* result) {
  const OperationLog log(log_, u"CListRouteWrapper::ProcessMessage");
  return Process(log, u"ProcessMessage", [&] { return route_->ProcessMessage(mail, result); });
}

// Whatever the router raises ends here.
template <class Step>
HRESULT CListRouteWrapper::Process(const OperationLog& log, const char16_t* name, Step step) {
  // Exceptions must not leave a COM method, so they are logged and become E_UNEXPECTED. An HRESULT
  // that the router returns, even a failing one, is passed on unchanged.
  return WithRoute(log, [&] {
    try {
      const HRESULT result = step();
      log.Info(u"%s ok [hr:0x%X] ListRouteObj[0x%X]", name, result, route_.get());
      return result;
    } catch (const _com_error& error) {
      log.Error(u"Exception while calling %s! ListRouteObj[0x%X] [0x%X, %s]", name, route_.get(), error.Error(),
                error.Description());
    } catch (...) {
      log.Error(u"General Exception while calling %s! ListRouteObj[0x%X]", name, route_.get());
    }
    return E_UNEXPECTED;
  });
}

// Hands the index on to the router as it came; the answer comes back through `flags`, and the
// HRESULT tells only whether there was a route.
HRESULT CListRouteWrapper::GetRecipientFlags(DWORD index, DWORD* flags) {
  const OperationLog log(log_, u"CListRouteWrapper::GetRecipientFlags");
  return WithRoute(log, [&] {
    *flags = route_->GetRecipientFlags(index);
    log.Info(u"ListrouteObj[0x%X][idx:%d]", route_.get(), index);
    return S_OK;
  });
}
