// The option list of an open: names separated by semicolons, matched without case and blanks, with one value for each
// name at its place.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/text/format.h"

namespace logging {

class Options {
 public:
  Options(std::string_view list, text::Args values);

  // Names are asked for in their plain form ("%csvlogpath").
  bool Has(std::string_view name) const { return Find(name) != nullptr; }
  // `missing` for a name that the list lacks, nothing for a value that is no number.
  std::optional<DWORD> Number(std::string_view name, DWORD missing) const;
  const void* Pointer(std::string_view name) const;

  // Nothing when the value is no text, a null one, or longer than 512 characters.
  std::optional<std::u16string> Text(std::string_view name) const;

 private:
  const text::Arg* Find(std::string_view name) const;

  std::vector<std::pair<std::string, text::Arg>> options_;
};

}  // namespace logging
