// Whether a message is refused for now. Whatever fails on the way, the message passes, and the log says why.
#pragma once

#include "modules/greylisting/grey_listing.h"
#include "modules/greylisting/settings.h"
#include "modules/greylisting/start_settings.h"
#include "modules/spf/vouching.h"
#include "mta/local_domains.h"

namespace greylisting {

class Decision {
 public:
  Decision(framework::CModuleContext& context, const StartSettings& start, const Settings& settings,
           const HostedPerimeters& hosted, LocalDomains& own_domains, const spf::Vouching& vouching,
           CGreyListing& triplets)
      : context_(context),
        start_(start),
        settings_(settings),
        hosted_(hosted),
        own_domains_(own_domains),
        vouching_(vouching),
        triplets_(triplets) {}

  bool AsksForRetry(IPropertyBag* bag, const VARIANT* channels);
  const char16_t* status() const { return status_; }  // of the last triplet

 private:
  using Addresses = std::vector<text::Address>;

  // Those for whom mail is kept here: senders on the way out are not delayed.
  Addresses LocalRecipients(IPropertyBag* bag, const VARIANT* channels);
  bool ReadOwnDomains(const VARIANT& channel);

  bool IsBypassed(std::string ip);
  bool IsBounce(const VARIANT* channels);
  bool IsNotYetKnown(const Addresses& recipients);
  TripletState LookUp(const text::Address& recipient);
  TripletState Authorize(const text::Address& recipient);
  bool Register(const text::Address& recipient);
  void LogTriplet(const char16_t* line, const text::Address& recipient) const;

  framework::CModuleContext& context_;
  const StartSettings& start_;
  const Settings& settings_;
  const HostedPerimeters& hosted_;
  LocalDomains& own_domains_;  // read when they are needed for the first time
  const spf::Vouching& vouching_;
  CGreyListing& triplets_;

  std::u16string ip_, sender_;
  const char16_t* status_ = u"";
};

}  // namespace greylisting
