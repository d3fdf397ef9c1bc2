// Under which id the mail service's journal has a mail that the sinks have seen.
#pragma once

#include <string>

#include "platform/system/bare_guid.h"
#include "platform/text/convert.h"

namespace scanfw {

// Empty when the mail came another way.
inline std::string JournalId(std::u16string_view unique_email_id) {
  const std::optional<GUID> id = sys::ParseGuid(unique_email_id);
  return id ? text::ToUtf8(sys::BareGuidText(*id)) : "";
}

}  // namespace scanfw
