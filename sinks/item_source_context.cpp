#include "sinks/item_source_context.h"

#include <span>

#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "platform/com/stream.h"
#include "platform/system/long_wait.h"
#include "sinks/item_properties.h"

namespace sinks {
namespace {

HRESULT Rewrite(IStream* stream, std::string_view content) {
  HRESULT result = stream->SetSize(0);
  if (SUCCEEDED(result)) result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  return SUCCEEDED(result) ? com::WriteAll(stream, content) : result;
}

constexpr size_t kMostSuspects = 20;
constexpr int kMostStarts = 3;  // of a host that others may just have ended
constexpr int kMostScans = 30;  // in a host with others: each of its ends takes another mail away

// It has more time there (scanhost/mail_scan.cpp).
HRESULT MarkAsAlone(IStream* properties) {
  com::Ptr<IPropertyBag> bag;
  com::Ptr<IStream> marked;
  std::string content;
  HRESULT result = LoadPropertiesFromStream(properties, &bag);
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), ORVEL_MTAMSGPROPS_IS_ALONE, com::Variant(1));
  if (SUCCEEDED(result)) result = SavePropertiesToStream(bag.get(), &marked);
  if (SUCCEEDED(result)) result = com::ReadAll(marked.get(), &content);
  return SUCCEEDED(result) ? Rewrite(properties, content) : result;
}

// Properties of a mail that no filter can fail on, and that leaves no trace.
HRESULT MakeHarmlessProperties(com::Ptr<IStream>* properties) {
  com::Ptr<IPropertyBag> bag;
  HRESULT result = CreatePropertyHolder(bag.Out());
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), CSEC_PROP_SENDER_EMAIL, com::Variant(u"a@localhost"));
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), CSEC_PROP_ADDR_TO, com::Variant(u"[SMTP:b@localhost];"));
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), ORVEL_MTAMSGPROPS_IS_TRIAL, com::Variant(1));
  return SUCCEEDED(result) ? SavePropertiesToStream(bag.get(), properties) : result;
}

// As large as the failed one, for which the disk may lack room. Below its header there are only zeros.
HRESULT MakeHarmlessMail(IStream* failed, com::Ptr<IStream>* mail) {
  constexpr std::string_view kHeader = "Subject: Test\r\nContent-Type: application/octet-stream\r\n\r\n";
  ULONGLONG size = 0;
  HRESULT result = com::SizeOf(failed, &size);
  *mail = com::NewTemporaryStream();
  if (SUCCEEDED(result)) result = com::WriteAll(mail->get(), kHeader);
  return SUCCEEDED(result) && size > kHeader.size() ? (*mail)->SetSize(size) : result;
}

// What a scan ends with that was not what its host has ended for, or was about to.
constexpr bool IsBystander(HRESULT result) {
  return result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED || result == RPC_S_SERVER_UNAVAILABLE ||
         result == RPC_E_DISCONNECTED;
}

}  // namespace

ScanSource::End ScanSource::Scan(const Scanning& scan, HRESULT* result) {
  Current current;
  *result = TakeEngine(&current);
  if (FAILED(*result)) {  // it does not start
    return !RpcRestartSet(*result) || *result == RPC_S_SERVER_UNAVAILABLE ? End::kOver : End::kSuspect;
  }
  *result = RunWatched([&] { return scan(current.engine.get(), current.context); });
  if (!RpcRestartSet(*result)) return End::kOver;
  ForgetEngine(current.stamp);
  return IsBystander(*result) ? End::kBystander : End::kSuspect;
}

HRESULT CItemSourceContext::initItemSourceContext(IUnknown* source) {
  LogInfo(u"CItemSourceContext::initItemSourceContext(%p)", source);
  if (!source) {
    LogError(u"pBag is NULL");
    return E_FAIL;
  }
  com::Ptr<IPropertyBag> bag;
  const HRESULT result = source->QueryInterface(IPropertyBag::kId, bag.OutVoid());
  if (FAILED(result)) {
    LogError(u"Failed to query IID_IPropertyBag, hr=%#x", result);
    return E_FAIL;
  }
  apart_.SetSource(bag);
  for (ScanSource& host : beside_others_) host.SetSource(bag);
  return beside_others_[0].initScanEngine(0);
}

HRESULT CItemSourceContext::uninitScanEngine() {
  HRESULT result = S_OK;
  for (ScanSource& host : beside_others_) {
    if (const HRESULT ended = host.uninitScanEngine(); FAILED(ended)) result = ended;
  }
  return result;
}

HRESULT CItemSourceContext::processItem(IStream* properties, IStream* mail, const Origin& origin, DWORD* flags,
                                        bool* is_costly) {
  LogInfo(u"CItemSourceContext::processItem(%p,%p,%p)", properties, mail, flags);
  std::string original;
  HRESULT result = com::ReadAll(properties, &original);
  if (FAILED(result)) return result;
  bool is_alone = false;
  const auto scan = [&](IScanEngine* engine, DWORD context) {
    *flags = 0;
    HRESULT prepared = mail->Revert();
    if (SUCCEEDED(prepared)) prepared = Rewrite(properties, original);
    if (SUCCEEDED(prepared) && is_alone) prepared = MarkAsAlone(properties);
    return SUCCEEDED(prepared) ? engine->Scan(properties, mail, context, flags) : prepared;
  };
  result = RPC_S_CALL_OVERDRAWN;
  if (*is_costly || !ScanBesideOthers(origin, scan, &result)) {
    is_alone = true;
    *is_costly = result == RPC_S_CALL_OVERDRAWN;
    ScanApart(scan, &result);
    *is_costly |= FAILED(result);  // who ends a second host has ended the first one, too
  }
  FAILED(result) ? LogError(u"Scanning...FAILED [0x%X]", result) : LogInfo(u"ScanResult[0x%X]", *flags);
  return result;
}

// False when the failure may come from this scan, and another host may succeed. Whoever did not end the host begins
// again in the next one.
bool CItemSourceContext::ScanBesideOthers(const Origin& origin, const ScanSource::Scanning& scan, HRESULT* result) {
  using End = ScanSource::End;
  End end = End::kBystander;
  for (int i = 0; i < kMostScans && end == End::kBystander; ++i) {
    const Standing standing = standings_.Of(origin);
    std::optional<sys::LongWait> wait;
    if (standing != Standing::kHarmless) wait.emplace();
    end = HostFor(origin, standing).Scan(scan, result);
    if (standing == Standing::kHarmless && end == End::kOver && SUCCEEDED(*result)) standings_.AddHarmless(origin);
  }
  if (end != End::kOver) standings_.AddCulprit(origin);
  if (standings_.AreAllHarmless()) {
    for (ScanSource& host : std::span(beside_others_).subspan(1)) {
      if (host.getScanEngine().engine) host.uninitScanEngine();
    }
  }
  return end == End::kOver;
}

ScanSource& CItemSourceContext::HostFor(const Origin& origin, Standing standing) {
  constexpr size_t kFirst = size_t(Standing::kStranger), kHosts = std::size(kSharedPlaces) - kFirst;
  const size_t which = standing == Standing::kStranger ? std::hash<std::string>()(origin.client) % kHosts : 0;
  return beside_others_[size_t(standing) + which];
}

// Who is known to need much time waits behind those who may be innocent.
void CItemSourceContext::ScanApart(const ScanSource::Scanning& scan, HRESULT* result) {
  const sys::LongWait wait;
  const WaitingLine::Guest guest(&suspects_);
  const bool is_costly = *result == RPC_S_CALL_OVERDRAWN;
  if (guest.place() <= kMostSuspects && !(is_costly && is_awaited_)) {
    const WaitingLine::Turn turn(&suspects_, is_costly);
    for (int i = 0; i < kMostStarts && apart_.Scan(scan, result) == ScanSource::End::kBystander;) ++i;
  }
  if (guest.is_last()) apart_.uninitScanEngine();
}

bool CItemSourceContext::IsMailToBlame(HRESULT result, IStream* failed) {
  if (result == RPC_S_CALL_OVERDRAWN || result == kUnreadableMail) return true;
  com::Ptr<IStream> properties, mail;
  if (FAILED(MakeHarmlessProperties(&properties)) || FAILED(MakeHarmlessMail(failed, &mail))) return false;
  const auto scan = [&](IScanEngine* engine, DWORD context) {
    DWORD flags = 0;
    return engine->Scan(properties.get(), mail.get(), context, &flags);
  };
  // It shares its host with mails that may end that, too.
  HRESULT harmless = E_FAIL;
  ScanSource::End end = ScanSource::End::kBystander;
  const sys::LongWait wait;
  for (int i = 0, ended = 0; end != ScanSource::End::kOver && i < kMostScans && ended < kMostStarts; ++i) {
    end = beside_others_[0].Scan(scan, &harmless);
    if (end == ScanSource::End::kSuspect) ++ended;
  }
  return SUCCEEDED(harmless) || end == ScanSource::End::kBystander;
}

}  // namespace sinks
