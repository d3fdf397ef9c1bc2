// What several modules need of a mail is worked out by the first that asks, and kept here until the mail has passed the
// chain. Each result stands under all that it was made from, so none turns wrong when the mail is changed.
#pragma once

#include <map>
#include <set>
#include <string>

#include "platform/com/variant.h"

// VT_UNKNOWN: the engine puts an empty one into the bag of each message.
constexpr char16_t ORVEL_MTA_WorkedOut[] = u"ORVEL_MTA_WorkedOut";

struct WorkedOut final : com::Object<IUnknown> {
  // Bytes or characters. A longer input is not kept, lest a huge mail stand in memory several times.
  static constexpr size_t kLongestInput = 32 * 1024;

  // Null without a bag, or when it has none.
  static WorkedOut* In(IPropertyBag* bag) {
    com::Variant value;
    const bool is_there = bag && SUCCEEDED(bag->Read(ORVEL_MTA_WorkedOut, &value, nullptr)) && value.vt == VT_UNKNOWN;
    return is_there ? static_cast<WorkedOut*>(value.punkVal) : nullptr;
  }

  std::map<std::u16string, std::u16string> address_by_text;
  std::map<std::u16string, std::set<std::u16string>> addresses_by_field;
  std::map<std::pair<DWORD, std::string>, std::u16string> text_by_encoding_and_bytes;
};

// What is kept under the input, or else what `make` returns, which is then kept.
template <class Results, class Make>
const typename Results::mapped_type& WorkOutOnce(Results* results, const typename Results::key_type& input, Make make) {
  const auto known = results->find(input);
  return (known != results->end() ? known : results->emplace(input, make()).first)->second;
}
