// The functions of listroute.h.
#include <map>
#include <mutex>

#include "listrouting/sink_route.h"
#include "platform/com/handles.h"

namespace {

using listroute::CLRouteContextSink;
using ContextPtr = std::shared_ptr<CLRouteContextSink>;

// A context ends with its last user: its handle, or a message.
class Contexts {
 public:
  DWORD Add(ContextPtr context) {
    const std::lock_guard hold(contexts_lock_);
    // The pointer is read before the move in the next line, which empties `context`.
    const DWORD id = com::PutHandle(context.get());
    contexts_[id] = std::move(context);
    return id;
  }
  // Gives a reference of the caller's own, so the context stays alive even if another thread
  // removes the id right afterwards.
  ContextPtr Find(DWORD id) {
    const std::lock_guard hold(contexts_lock_);
    const auto found = contexts_.find(id);
    return found == contexts_.end() ? nullptr : found->second;
  }
  // The caller gets the map's reference, so the context is not destroyed while the lock is held. A
  // second call with the same id gives null.
  ContextPtr Remove(DWORD id) {
    const std::lock_guard hold(contexts_lock_);
    const auto found = contexts_.extract(id);
    if (!found) return nullptr;
    com::RemoveHandle(id);
    return found.mapped();
  }

 private:
  std::mutex contexts_lock_;
  std::map<DWORD, ContextPtr> contexts_;
};

// Built once, on the first call, even when several threads make that call together.
Contexts& AllContexts() {
  static Contexts contexts;
  return contexts;
}

}  // namespace

HRESULT LS_LISTROUTE::LRoute_Init(DWORD* context) {
  return com::Guard([&] {
    ContextPtr started = listroute::StartContext<CLRouteContextSink>();
    if (!started) return E_FAIL;
    *context = AllContexts().Add(std::move(started));
    return S_OK;
  });
}

HRESULT LS_LISTROUTE::LRoute_Uninit(DWORD context) {
  return com::Guard([&] {
    // `ended` holds the context until the lambda returns, since the trace below still goes through
    // it.
    const ContextPtr ended = AllContexts().Remove(context);
    if (!ended) return E_FAIL;
    ended->GetModuleContext().Trace(u"::LRoute_Uninit,Destroying LRouteContext...");
    return S_OK;
  });
}

LS_LISTROUTE::CLRoute* LS_LISTROUTE::LRoute_Create(DWORD context) {
  CLRoute* route = nullptr;
  // The result is dropped: an unknown id, or an exception while the route is built, reaches the
  // caller as null.
  com::Guard([&] {
    if (const ContextPtr found = AllContexts().Find(context)) route = new listroute::CILRoute(found);
    return S_OK;
  });
  return route;
}
