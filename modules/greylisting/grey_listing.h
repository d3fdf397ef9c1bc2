// Whom the greylist knows: the combinations of connecting address, sender and recipient, called triplets. One is
// pending from its first message on, and authorised once it has come again after the block period.
#pragma once

#include <string>

#include "modules/framework/module_logger.h"
#include "modules/greylisting/jet_session.h"

namespace greylisting {

enum class TripletState { kUnknown = 0, kAuthorized = 1, kPending = 2, kBlocked = 3, kFailed = 4 };

// Works on one triplet at a time, which is searched before anything else is done to it. Failures are in the log.
class CGreyListing {
 public:
  CGreyListing(const framework::CModuleLogger& logger, const JetSession& session, DWORD block_minutes);

  void SetTrial(bool is_trial) { is_trial_ = is_trial; }  // then nothing is written
  void SetIP(std::u16string_view ip) { ip_ = ip; }
  void SetSender(std::u16string_view sender) { sender_ = sender; }
  void SetRecipient(std::u16string_view recipient) { recipient_ = recipient; }

  TripletState SearchTriplet();     // kUnknown, kAuthorized, kPending or kFailed
  HRESULT RegisterTriplet();        // an unknown one
  TripletState AuthorizeTriplet();  // a pending one: kAuthorized, kBlocked or kFailed
  void UpdateTriplet();             // an authorised one: it starts to age anew

 private:
  std::u16string SearchKey() const;
  TripletState Find(const std::u16string& key) const;
  ULONGLONG PendingMinutes() const;

  const framework::CModuleLogger& log_;
  const com::Ptr<IJetRow> temp_rows_, perm_rows_;  // each stands on the row that was found
  const ULONGLONG block_minutes_;
  std::u16string ip_, sender_, recipient_;
  bool is_trial_ = false;
};

}  // namespace greylisting
