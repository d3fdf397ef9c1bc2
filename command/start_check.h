// What keeps filters from their work. The service looks for it when it starts: else mail would pass, and its notes
// would say "nothing found".
#pragma once

#include "platform/ado/ado.h"
#include "platform/smtp/events.h"

// Names config.mdb when a part of it cannot be read, whichever filter that belongs to; empty when all is well. A lock
// is waited for, and raises an ado::LockedError when it lasts.
std::string FindDamagedConfiguration(ado::Options options = {});

// The data log goes on without the tags, and its subjects keep their "re:".
void TellOfUnreadableTags(const smtp::Journal& journal);

// With a typing error in their setting, the filters know no users, and the robot obeys nobody.
void TellOfUnknownUserMode(const smtp::Journal& journal);

// Names refused options of the scoring engine, and the first mistake in its rule files.
void TellOfScoringFaults(const smtp::Journal& journal);

// Names each filter whose library can't be loaded, for want of a package or after an update that broke off. It needs a
// process without threads.
void TellOfMissingFilters(const smtp::Journal& journal);

// Without them greylisting lets all mail pass, and no address is learnt.
void TellOfMissingLearntAddresses(const smtp::Journal& journal);

// Greylisting without its database lets all mail pass. A damaged one makes room for a new one.
void SetDamagedGreylistingAside(const smtp::Journal& journal);
