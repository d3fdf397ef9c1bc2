/*
 * Scans a mail in a host that it shares with others, and once more in a host apart when the first
 * result makes it a suspect. processItem wraps the scan in a function that restores the mail and
 * its properties before each attempt, so ScanBesideOthers and ScanApart can repeat it freely. The
 * result codes steer all this: they tell whether the mail, something else or nobody knows what
 * ended the host. initItemSourceContext has to come first, since it gives the hosts the source bag
 * that their engines start with.
 */
#include "sinks/item_source_context.h"

#include <span>

#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/properties.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/long_wait.h"
#include "sinks/item_properties.h"

namespace sinks {
namespace {

constexpr int kMostScans = 30;  // each end of the host may take another mail away; the queue brings this one again

HRESULT Rewrite(IStream* stream, std::string_view content) {
  // Cutting the stream does not move its position. Without the seek, the new content would begin
  // at the old position, behind a gap.
  HRESULT result = stream->SetSize(0);
  if (SUCCEEDED(result)) result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  return SUCCEEDED(result) ? com::WriteAll(stream, content) : result;
}

// Adds one property to a saved holder by loading it, writing the property and saving it to a
// second stream. The content is then copied back, so the caller's stream object stays the same
// one.
HRESULT SetMark(const char16_t* name, IStream* properties) {
  com::Ptr<IPropertyBag> bag;
  com::Ptr<IStream> marked;
  std::string content;
  HRESULT result = LoadPropertiesFromStream(properties, &bag);
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), name, com::Variant(1));
  if (SUCCEEDED(result)) result = SavePropertiesToStream(bag.get(), &marked);
  if (SUCCEEDED(result)) result = com::ReadAll(marked.get(), &content);
  return SUCCEEDED(result) ? Rewrite(properties, content) : result;
}

}  // namespace

HRESULT ScanSource::Scan(const Scanning& scan) {
  Current current;
  HRESULT result = TakeEngine(&current);
  // This code is neither a culprit's nor a bystander's, so a host that cannot be started neither
  // counts against the mail nor makes ScanBesideOthers loop.
  if (FAILED(result)) return RpcRestartSet(result) ? RPC_S_SERVER_UNAVAILABLE : result;  // no mail has ended it
  result = RunWatched([&] { return scan(current.engine.get(), current.context); });
  if (RpcRestartSet(result)) ForgetEngine(current.stamp);
  // As a cancelled call this counts as a bystander's result, and ScanBesideOthers tries again.
  return result == RPC_S_SERVER_UNAVAILABLE ? RPC_S_CALL_CANCELLED : result;  // it is being stopped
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
  // All hosts get the source now, but only the first is started. The others start with their first
  // scan.
  apart_.SetSource(bag);
  for (ScanSource& host : beside_others_) host.SetSource(bag);
  return beside_others_[0].initScanEngine(0);
}

HRESULT CItemSourceContext::uninitScanEngine() {
  HRESULT result = S_OK;
  // A failure does not stop the loop, so each shared host gets its turn. The last failure is
  // returned.
  for (ScanSource& host : beside_others_) {
    if (const HRESULT ended = host.uninitScanEngine(); FAILED(ended)) result = ended;
  }
  return result;
}

HRESULT CItemSourceContext::processItem(IStream* properties, IStream* mail, const Origin& origin, bool is_hurried,
                                        DWORD* flags, bool* is_suspect) {
  LogInfo(u"CItemSourceContext::processItem(%p,%p,%p)", properties, mail, flags);
  std::string original;
  HRESULT result = com::ReadAll(properties, &original);
  if (FAILED(result)) return result;
  // The scan function sees this variable by reference. ScanApart changes it through the pointer it
  // gets, and so the same function marks the mail differently from one run to the next.
  const char16_t* mark = nullptr;
  const auto scan = [&](IScanEngine* engine, DWORD context) {
    *flags = 0;
    HRESULT prepared = mail->Revert();
    if (SUCCEEDED(prepared)) prepared = Rewrite(properties, original);
    if (SUCCEEDED(prepared) && mark) prepared = SetMark(mark, properties);
    return SUCCEEDED(prepared) ? engine->Scan(properties, mail, context, flags) : prepared;
  };
  // A known suspect skips the shared hosts: it gets the code that makes it a suspect again below.
  result = *is_suspect ? RPC_S_CALL_FAILED : ScanBesideOthers(origin, is_hurried, scan);
  if (result == E_PENDING) return result;
  *is_suspect = result == RPC_S_CALL_FAILED || IsCulprit(result);
  // When somebody waits for the scan, the suspect goes back with its failure and *is_suspect set,
  // and a later call can send it on to the host apart.
  if (*is_suspect && !is_awaited_) result = ScanApart(scan, &mark);
  FAILED(result) ? LogError(u"Scanning...FAILED [0x%X]", result) : LogInfo(u"ScanResult[0x%X]", *flags);
  return result;
}

// Whoever did not end the host begins again in the next one.
HRESULT CItemSourceContext::ScanBesideOthers(const Origin& origin, bool is_hurried, const ScanSource::Scanning& scan) {
  // A bystander's result to begin with lets the loop run at least once.
  HRESULT result = RPC_S_CALL_CANCELLED;
  for (int i = 0; i < kMostScans && IsBystander(result); ++i) {
    // Asked anew in each round, since other mails may have changed the standing meanwhile.
    const Standing standing = standings_.Of(origin);
    if (standing != Standing::kHarmless && is_hurried) return E_PENDING;
    std::optional<sys::LongWait> wait;  // but strangers come in turn: the more share a host, the more begin anew
    if (standing == Standing::kCulprit || (standing == Standing::kStranger && is_awaited_)) wait.emplace();
    result = HostFor(origin, standing).Scan(scan);
    if (standing == Standing::kHarmless && SUCCEEDED(result)) standings_.AddHarmless(origin);
  }
  if (IsCulprit(result)) standings_.AddCulprit(origin);
  if (standings_.AreAllHarmless()) {
    for (ScanSource& host : std::span(beside_others_).subspan(1)) {
      if (host.getScanEngine().engine) host.uninitScanEngine();
    }
  }
  return result;
}

ScanSource& CItemSourceContext::HostFor(const Origin& origin, Standing standing) {
  // Strangers are spread by client, so one client's mails keep to one host. If kStranger is 2, six
  // places leave four for them: a hash of 7 gives 7 % 4 = 3, and so host 5.
  constexpr size_t kFirst = size_t(Standing::kStranger), kHosts = std::size(kSharedPlaces) - kFirst;
  const size_t which = standing == Standing::kStranger ? std::hash<std::string>()(origin.client) % kHosts : 0;
  return beside_others_[size_t(standing) + which];
}

// One after the other. The queue brings those again for whom there is no place.
HRESULT CItemSourceContext::ScanApart(const ScanSource::Scanning& scan, const char16_t** mark) {
  constexpr int kMostGuests = 20;
  const sys::LongWait wait;
  // Guests are those being scanned and those waiting. The twenty-first takes back its own count
  // and gets E_PENDING.
  if (++guests_ > kMostGuests) return --guests_, E_PENDING;
  const std::lock_guard turn(apart_lock_);
  const HRESULT result = com::Guard([&] {
    *mark = ORVEL_MTAMSGPROPS_IS_ALONE;
    const HRESULT scanned = apart_.Scan(scan);
    // Its readers are to see what it is. The host that it has ended may still be ending.
    *mark = ORVEL_MTAMSGPROPS_IS_UNREADABLE;
    // Only a culprit is scanned again, now with the other mark, and repeated just while a
    // bystander's result comes back. The outcome of these runs is dropped: the first scan gives
    // the verdict.
    for (int i = 0; i < kMostScans && IsCulprit(scanned) && IsBystander(apart_.Scan(scan)); ++i) continue;
    return scanned;
  });
  // The last guest ends the host while still holding the turn, so nobody can be in the middle of a
  // scan there.
  if (--guests_ == 0) apart_.uninitScanEngine();
  return result;
}

bool CItemSourceContext::CanScan(ULONGLONG size) {
  constexpr std::string_view kHeader = "Subject: Test\r\nContent-Type: application/octet-stream\r\n\r\n";
  com::Ptr<IPropertyBag> bag;
  com::Ptr<IStream> properties, mail = com::NewTemporaryStream();
  const auto write = [&](const char16_t* name, com::Variant value) {
    return SUCCEEDED(WriteProperty(bag.get(), name, std::move(value)));
  };
  // The order matters: the chain stops at the first failure, so nothing is written to a bag that
  // was not created. The mail is the header stretched to the wanted size, and a size below the
  // header's leaves the header whole.
  const bool is_ready =
      SUCCEEDED(CreatePropertyHolder(bag.Out())) && write(CSEC_PROP_SENDER_EMAIL, com::Variant(u"a@localhost")) &&
      write(CSEC_PROP_ADDR_TO, com::Variant(u"[SMTP:b@localhost];")) &&
      write(ORVEL_MTAMSGPROPS_IS_TRIAL, com::Variant(1)) && SUCCEEDED(SavePropertiesToStream(bag.get(), &properties)) &&
      SUCCEEDED(com::WriteAll(mail.get(), kHeader)) &&
      SUCCEEDED(mail->SetSize(std::max<ULONGLONG>(size, kHeader.size())));
  const auto scan = [&](IScanEngine* engine, DWORD context) {
    DWORD flags = 0;
    return engine->Scan(properties.get(), mail.get(), context, &flags);
  };
  const sys::LongWait wait;
  return is_ready && SUCCEEDED(beside_others_[0].Scan(scan));
}

}  // namespace sinks
