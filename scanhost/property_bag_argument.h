// A property holder as the argument of a call into another process: it stays with its caller, who is asked for each
// value. Values travel in the form of a saved holder; an object can't travel.
#pragma once

#include "platform/com/remote_class.h"

template <>
struct com::Argument<IPropertyBag*> {
  static void Send(IPropertyBag* bag, OutgoingCall* call);
  static HRESULT Finish(IPropertyBag*, OutgoingCall*) { return S_OK; }

  explicit Argument(IncomingCall* call);
  IPropertyBag* value() const { return bag_.get(); }
  HRESULT Return(Parcel*) const { return S_OK; }

 private:
  Ptr<IPropertyBag> bag_;
};
