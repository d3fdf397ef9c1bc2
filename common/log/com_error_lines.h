// All that a failed COM call tells, as the data log and the reports write it.
#pragma once

#include "platform/com/error.h"

namespace logging {

template <class Log>
void WriteComError(const Log& log, const _com_error& error) {
  log.Error(u"_com_error");
  log.Error(u"::Error()\t\t= [%08lx]", error.Error());
  log.Error(u"::ErrorMessage()\t= [%s]", error.ErrorMessage());
  log.Error(u"::Source()\t\t= [%s]", error.Source());
  log.Error(u"::Description()\t= [%s]", error.Description());
}

}  // namespace logging
