// The tests by the names that their log lines have. Each is true for a hit.
#pragma once

#include "modules/hdrcheck/header_check_engine.h"

namespace hdrcheck {

// In place: addresses and the subject.
bool RunEmptyFromCheck(const IJobInfo& job);
bool RunRecipientCountCheck(const IJobInfo& job);
bool RunMatchingToCheck(const IJobInfo& job);
bool RunMalformedAddressCheck(const IJobInfo& job);
bool RunDigitsCheck(const IJobInfo& job);
bool RunDomainCheck(const IJobInfo& job);
bool RunRecipientInSubjectCheck(const IJobInfo& job);

// On threads of the pool when there is much to read: the bodies and the attachments.
bool CharsetJob(const IJobInfo& job);
bool EncodedIpJob(const IJobInfo& job);
bool RemoteImageJob(const IJobInfo& job);
bool EmbeddedGifJob(const IJobInfo& job);
bool FileSpamJob(const IJobInfo& job);
bool PdfSpamJob(const IJobInfo& job);

}  // namespace hdrcheck
