/*
 * Routes a mail's recipients through the list router in the scan host. Each mail gets its own
 * wrapper, which is told the sender and the recipients, processes them, takes the mail itself if
 * it asks for it, and then gives back flags. A stale context is renewed before the routing starts,
 * and processItem repeats the whole routing once when its result calls for a restart. The work is
 * done on a copy of the recipients, so the caller's list changes only on success.
 */
#include "sinks/list_route_context.h"

#include "platform/text/convert.h"

namespace sinks {
namespace {

// Every other result than S_OK is a failure of the routing.
bool IsDone(HRESULT result, std::u16string_view failure) {
  if (result != S_OK) LogError(failure, result);
  return result == S_OK;
}

bool Route(IListRouteWrapper* wrapper, const std::string& sender, DWORD sender_flags,
           std::vector<RouteRecipient>* recipients, IStream* mail, DWORD* route_flags) {
  const com::Bstr sender_text(text::FromAnsi(sender));
  if (!IsDone(wrapper->SetSender(sender_text.get(), sender_flags), u"failed SetSender (%#x)")) return false;
  // The order counts, because the flags are fetched below by the index in this same list.
  for (const RouteRecipient& recipient : *recipients) {
    const com::Bstr address(text::FromAnsi(recipient.address));
    if (!IsDone(wrapper->AddRecipient(address.get(), recipient.flags), u"failed AddRecipient (%#x)")) return false;
  }
  DWORD result = 0, result2 = 0;
  if (!IsDone(wrapper->ProcessRecipients(&result), u"failed ProcessRecipients (%#x)")) return false;
  LogInfo(u"result: %#x", result);
  // This is compared as a whole value, while the two answers below are tested as bits and may come
  // together.
  if (result == list_no_further_action) LogInfo(u"rcpt_no_further_action");
  if (result & message_process) {
    LogInfo(u"message_process");
    if (!IsDone(wrapper->ProcessMessage(mail, &result2), u"failed ProcessMessage (%#x)")) return false;
    // Only the delete bit is taken over: a result2 of 0x82 adds 0x2 to the route flags and drops
    // the 0x80.
    LogInfo(u"result2: %#x", result2);
    *route_flags |= result2 & SINK_CONTROL_DELETE;
  }
  if (result & list_inspect) {
    LogInfo(u"list_inspect");
    *route_flags |= SINK_CONTROL_MODIFY_RECIPS;
    for (DWORD i = 0; i < recipients->size(); ++i) {
      DWORD* const flags = &(*recipients)[i].flags;
      if (!IsDone(wrapper->GetRecipientFlags(i, flags), u"failed GetRecipientFlags (%#x)")) return false;
    }
  }
  return true;
}

}  // namespace

HRESULT CListRouteItemSourceContext::initItemSourceContext() {
  LogInfo(u"CListRouteItemSourceContext::initItemSourceContext()");
  return initScanEngine(0);
}

// Makes the wrapper for one mail. If that fails, the shared engine is started again and the
// wrapper is tried a second and last time.
HRESULT CListRouteItemSourceContext::CreateForMail(com::Ptr<IListRouteWrapper>* wrapper) {
  if (CreateEngine(wrapper) == S_OK) {
    LogInfo(u"CListRouteItemSourceContext::processItem,getScanEngine...ok");
    return S_OK;
  }
  LogError(u"getScanEngine...FAILED [NULL]");
  LogError(u"Restarting Scan Engine...");
  HRESULT result = initScanEngine(0);
  if (FAILED(result)) {
    LogInfo(u"Restarting Scan Engine...FAILED[0x%X]", result);
    return result;
  }
  result = CreateEngine(wrapper);
  if (FAILED(result)) LogError(u"CoCreateInstance(CLSID_ListRouteWrapper)...FAILED(1) [0x%X]", result);
  return result;
}

HRESULT CListRouteItemSourceContext::processItem(const std::string& sender, DWORD sender_flags,
                                                 std::vector<RouteRecipient>* recipients, IStream* mail,
                                                 DWORD* route_flags) {
  LogInfo(u"CListRouteItemSourceContext::processItem(%p,%p)", mail, route_flags);
  com::Ptr<IListRouteWrapper> wrapper;
  HRESULT result = CreateForMail(&wrapper);
  if (FAILED(result)) return result;
  std::vector<RouteRecipient> marked;
  const auto scan = [&] {
    // Each run starts from the caller's list, so flags that a broken run has already fetched do
    // not reach the next one as input.
    marked = *recipients;
    return _processItem(&wrapper, sender, sender_flags, &marked, mail, route_flags);
  };
  // Taken before the run, so that it belongs to the engine in use when the mail began and not to
  // one started meanwhile.
  const DWORD stamp = getScanEngine().stamp;
  result = RunWatched(scan);
  if (RpcRestartSet(result)) {
    result = initScanEngine(stamp);
    // The second run needs a new wrapper from the new host, and the mail from its start, as the
    // first run may have read some of it.
    if (SUCCEEDED(result)) result = CreateEngine(&wrapper);
    if (SUCCEEDED(result)) result = mail->Seek(0, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(result)) result = RunWatched(scan);
  }
  FAILED(result) ? LogError(u"Scanning...FAILED [0x%X]", result) : LogInfo(u"ScanResult[0x%X]", *route_flags);
  if (SUCCEEDED(result)) *recipients = std::move(marked);
  return result;
}

// A scan host that was started since knows nothing of the old context, and the wrapper of an ended one is of no use.
// Each mail needs a wrapper of its own: two mails on one would mix their recipients.
HRESULT CListRouteItemSourceContext::CreateListRouteObject(com::Ptr<IListRouteWrapper>* wrapper) {
  const Current shared = getScanEngine();
  HRESULT result = (*wrapper)->CreateListRouteObject(shared.context);
  // Success leaves here too. Only the two codes that point to an old context or an ended host lead
  // to a restart.
  if (result != E_INVALIDARG && result != RPC_S_CALL_FAILED_DNE) return result;
  LogError(u"restarting listroute (%#x)", result);
  result = initScanEngine(shared.stamp);
  if (FAILED(result)) {
    LogError(u"failed initScanEngine (%#x)", result);
    return result;
  }
  result = CreateEngine(wrapper);
  // The context is read again, since the one in `shared` belongs to the engine before the restart.
  return SUCCEEDED(result) ? (*wrapper)->CreateListRouteObject(getScanEngine().context) : result;
}

HRESULT CListRouteItemSourceContext::_processItem(com::Ptr<IListRouteWrapper>* wrapper, const std::string& sender,
                                                  DWORD sender_flags, std::vector<RouteRecipient>* recipients,
                                                  IStream* mail, DWORD* route_flags) {
  LogInfo(u"CListRouteItemSourceContext::_processItem()");
  *route_flags = 0;
  // Failures become E_FAIL here, and the log alone keeps their codes.
  if (!IsDone(CreateListRouteObject(wrapper), u"failed CreateListRouteObject (%#x)")) return E_FAIL;
  // The outcome is kept and not returned at once, so that the route object is destroyed after a
  // failed routing as well.
  const bool is_routed = Route(wrapper->get(), sender, sender_flags, recipients, mail, route_flags);
  (*wrapper)->DestroyListRouteObject();
  return is_routed ? S_OK : E_FAIL;
}

}  // namespace sinks
