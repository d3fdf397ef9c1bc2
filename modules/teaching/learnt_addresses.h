// Takes people off the learnt addresses, whose mail passes before the blacklist is asked: whoever blocks a sender means
// him too. An entry with wildcards takes nobody off, for those to whom users write are its exceptions. The library is
// `learnt_addresses`.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/text/address.h"

namespace teaching {

com::Ptr<_Connection> OpenLearntAddresses(ado::Options options = {});  // fails as _Connection::Open does

void Forget(const com::Ptr<_Connection>& learnt, std::span<const text::Address> addresses);
// The same in this installation's file. While that is missing or damaged nobody is learnt, and this does nothing.
void Forget(std::span<const text::Address> addresses, ado::Options options = {});

// All senders on the blacklist.
std::vector<text::Address> BlockedSenders(const com::Ptr<_Connection>& configuration);

// Takes those off the whitelist who have been blocked since they came there: their mail would pass.
void DisallowBlocked(const com::Ptr<_Connection>& configuration);

}  // namespace teaching
