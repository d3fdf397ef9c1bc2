// How the actions tell the mail recorder that the data log has a message already.
#pragma once

#include "platform/com/interfaces.h"

// VT_BOOL, true once a verdict has been logged that the reports count as processed mail.
constexpr PropertyName ORVEL_ASEMSGPROPS_VERDICT_COUNTED = u"/quillon/ase/msgprops/verdictcounted";
