// What the scan host is told of a mail beside its text: a property holder, which travels as a stream.
#pragma once

#include "platform/com/interfaces.h"
#include "platform/smtp/message.h"

namespace sinks {

// The envelope, the Message-ID and the arrival time. Without recipients nothing is written.
HRESULT BuildItemProperties(IMailMsgProperties* item, IPropertyBag* properties, bool* has_recipients);

HRESULT SavePropertiesToStream(IPropertyBag* properties, com::Ptr<IStream>* stream);
HRESULT LoadPropertiesFromStream(IStream* stream, com::Ptr<IPropertyBag>* properties);

}  // namespace sinks
