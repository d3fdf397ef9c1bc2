// For a module's context whose dearest work can be done before the message's turn; mta/look_ahead.h has the rules.
#pragma once

#include "mta/look_ahead.h"
#include "platform/com/variant.h"

namespace framework {

class Findings : public com::Object<IUnknown> {};

class LooksAhead {
 public:
  // On any thread, beside all other functions of the context. What it throws leaves the work to ProcessMessage.
  virtual com::Ptr<Findings> LookAhead(IPropertyBag* bag) = 0;

 protected:
  ~LooksAhead() = default;
};

// For ProcessMessage, as long as it runs: what LookAhead has made, or null.
template <class Own>
Own* FindingsIn(IPropertyBag* bag) {
  com::Variant findings;
  return SUCCEEDED(bag->Read(ORVEL_MTA_Findings, &findings, nullptr)) ? static_cast<Own*>(findings.punkVal) : nullptr;
}

}  // namespace framework
