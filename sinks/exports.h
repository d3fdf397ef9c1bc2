// What a sink library has to define for its exports.
#pragma once

#include "platform/com/activation.h"
#include "sinks/sink.h"

namespace sinks {

extern const SinkTraits kTraits;
extern const com::ClassEntry kClass;

}  // namespace sinks
