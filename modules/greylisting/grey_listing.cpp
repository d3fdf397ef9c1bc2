/*
 * Remembers triplets in two tables, a temporary one for those still waiting and a permanent one
 * for those that have come again. A search looks through both and leaves the table's row object on
 * the row it found; authorising and updating then work on that row, so they must follow a search
 * for the same triplet. Registering adds a temporary row, and authorising moves it to the
 * permanent table once the block period is over. In a trial the answers are the same but the
 * tables stay as they are.
 */
#include "modules/greylisting/grey_listing.h"

#include <openssl/sha.h>

#include "modules/greylisting/log_time.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace greylisting {
namespace {

// A part of a triplet as the data store takes it. Senders choose their address: one that is too long, or would break
// the row's text, is known by its hash.
std::u16string Storable(const std::u16string& part) {
  const bool breaks_text = part.find(u"] ") != part.npos || part.find(u"=[") != part.npos;
  if (!breaks_text && text::ToAnsi(part).size() <= jetstore::kMaxValueBytes) return part;
  // Hashed as UTF-8, which can express characters that the ANSI code page lacks, so that two such
  // addresses do not fall together. The result has a fixed length of 7 + 64 = 71 characters.
  const std::string bytes = text::ToUtf8(part);
  BYTE hash[SHA256_DIGEST_LENGTH];
  SHA256(reinterpret_cast<const BYTE*>(bytes.data()), bytes.size(), hash);
  std::u16string text = u"sha256:";
  for (const BYTE byte : hash) text += text::Format(u"%02x", byte);
  return text;
}

std::u16string LogTimeItem() {
  return u"LogTime=[" + FormatLogTime(sys::Now()) + u"] ";
}

}  // namespace

CGreyListing::CGreyListing(const framework::CModuleLogger& logger, const JetSession& session, DWORD block_minutes)
    : log_(logger),
      temp_rows_(session.OpenTable(kTempTriplets, kTempTriplets.not_opened)),
      perm_rows_(session.OpenTable(kPermTriplets, kPermTriplets.not_opened)),
      block_minutes_(block_minutes) {}

// The same text is the key of a search and, behind the log time, the content of a new row. A
// change to names, order or spacing here would keep rows already stored from being found.
std::u16string CGreyListing::SearchKey() const {
  return u"IP=[" + Storable(ip_) + u"] Sender=[" + Storable(sender_) + u"] Recipient=[" + Storable(recipient_) + u"] ";
}

TripletState CGreyListing::SearchTriplet() {
  log_.WriteInfoF(u">> CGreyListing::SearchTriplet()");
  const std::u16string key = SearchKey();
  log_.WriteInfoF(u"Search Query - %s", key);
  const TripletState state = Find(key);
  log_.WriteInfoF(u"<< CGreyListing::SearchTriplet()");
  return state;
}

// A search that fails is no answer: a store that can only write would turn every sender away for ever.
TripletState CGreyListing::Find(const std::u16string& key) const {
  const struct {
    const com::Ptr<IJetRow>& rows;
    const char16_t* index;
    const char16_t* name;
    TripletState state;
  } tables[] = {{perm_rows_, kPermTriplets.index, u"Permanent", TripletState::kAuthorized},
                {temp_rows_, kTempTriplets.index, u"Temporary", TripletState::kPending}};
  // The permanent table comes first, so a triplet that stands in both, as after a failed delete in
  // AuthorizeTriplet, counts as authorised.
  for (const auto& table : tables) {
    BOOL exists = 0;
    const HRESULT result = table.rows->SeekRow(com::Bstr(table.index).get(), com::Bstr(key).get(), &exists);
    if (FAILED(result)) {
      log_.WriteErrorF(u"Failed to search entry in %s Table, hr = [0x%x]", table.name, result);
      return TripletState::kFailed;
    }
    // The answer is read as a VARIANT_BOOL, which has 16 bits, so the upper half of the BOOL is
    // left out of the comparison.
    if (SHORT(exists) == VARIANT_FALSE) continue;
    log_.WriteInfoF(u"Triplet found in %s table", table.name);
    return table.state;
  }
  log_.WriteInfoF(u"Triplet not found");
  return TripletState::kUnknown;
}

HRESULT CGreyListing::RegisterTriplet() {
  // Reports success, so that a trial ends in the same refusal as a real message.
  if (is_trial_) return S_OK;
  log_.WriteInfoF(u">> CGreyListing::RegisterTriplet()");
  const std::u16string row = LogTimeItem() + SearchKey();
  log_.WriteInfoF(u"Insert Query - %s", row);
  const HRESULT result = temp_rows_->InsertRow(com::Bstr(row).get());
  if (FAILED(result)) {
    log_.WriteErrorF(u"Failed to insert entry in Temporary Table, hr = [0x%x]", result);
    return E_FAIL;
  }
  log_.WriteInfoF(u"<< CGreyListing::RegisterTriplet()");
  return S_OK;
}

// A row without a legible time stays blocked until maintenance removes it.
ULONGLONG CGreyListing::PendingMinutes() const {
  com::Variant time;
  temp_rows_->ReadRow(com::Bstr(u"LogTime").get(), &time);
  log_.WriteInfoF(u"Entry Log Time - [%s]", time.Text());
  const auto registered = ParseLogTime(time.Text());
  if (!registered) log_.WriteWarningF(u"Failed to compute interval");
  return registered ? MinutesSince(*registered) : 0;
}

// Whatever fails on the way, a pending sender does not have to start again.
TripletState CGreyListing::AuthorizeTriplet() {
  log_.WriteInfoF(u">> CGreyListing::AuthorizeTriplet()");
  const ULONGLONG minutes = PendingMinutes();
  // A block period of 5 still blocks at 4 minutes and authorises at 5. An illegible time counts as
  // 0 minutes.
  if (minutes < block_minutes_) {
    log_.WriteInfoF(u"Interval [%lu] smaller than Block period - Send retry code.", minutes);
    return TripletState::kBlocked;
  }
  if (is_trial_) return TripletState::kAuthorized;
  log_.WriteInfoF(u"Interval larger than Block period - Authorize triplet.");
  const std::u16string row = LogTimeItem() + SearchKey();
  log_.WriteInfoF(u"INSERT Query - %s", row);
  // Inserted before the temporary row is deleted: if this fails, the triplet is still pending and
  // can be authorised at the next attempt. The new row carries the present time, so its age starts
  // now and not at the registration.
  const HRESULT inserted = perm_rows_->InsertRow(com::Bstr(row).get());
  if (FAILED(inserted)) {
    log_.WriteErrorF(u"Failed to insert entry from Permanent Table, hr = [0x%x]", inserted);
    return TripletState::kFailed;
  }
  const HRESULT deleted = temp_rows_->DeleteRow();
  if (FAILED(deleted)) log_.WriteErrorF(u"Cannot delete row from Temporary Table, hr = [0x%x]", deleted);
  log_.WriteInfoF(u"<< CGreyListing::AuthorizeTriplet()");
  return TripletState::kAuthorized;
}

void CGreyListing::UpdateTriplet() {
  if (is_trial_) return;
  log_.WriteInfoF(u">> CGreyListing::UpdateTriplet()");
  const std::u16string row = LogTimeItem();
  log_.WriteInfoF(u"UPDATE Query - %s", row);
  // Changes the time in the row that the search found. A failure is a mere warning, as the triplet
  // stays authorised with its older time.
  const HRESULT result = perm_rows_->UpdateRow(com::Bstr(row).get());
  if (FAILED(result)) log_.WriteWarningF(u"Failed to update entry in Permanent Table, hr = [0x%x]", result);
}

}  // namespace greylisting
