// The checks: what there is to say of one stands in its row, beside its function. A new one also needs
//
//   its switch      in switches.h, setup/config.mdb/header_checking.sql and console/antispam/*header_checks*
//   its two texts   in setup/m_datalog_antispam_strings.strings
//   a case          in tests/header_checking_test.cpp
#pragma once

#include <span>

#include "modules/hdrcheck/header_check_engine.h"

namespace hdrcheck {

// In the order in which they are made.
extern const std::span<const Check> kStructureChecks, kAddressChecks, kBodyChecks, kDomainChecks, kAttachmentChecks;

com::Ptr<BodyFindings> SearchBodies(const std::string& texts, const std::string& pages);

}  // namespace hdrcheck
