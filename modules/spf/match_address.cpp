// Which recipients an entry of the exceptions covers.
#include "modules/spf/core.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace spf {

bool CSPFCore::MatchAddress(const text::Address& recipient, std::string_view entry) {
  if (recipient.empty() || entry.empty()) return false;
  if (entry.starts_with('@')) return recipient.domain() == text::Domain(entry.substr(1));
  const text::Address address(entry);
  if (!address.domain().empty()) return recipient == address;
  const std::u16string name = text::FromAnsi(entry);
  const std::u16string_view local = recipient.local();
  // A bare name such as "info" covers that local part at every domain. For a recipient without a
  // domain it is enough that the local part begins with the name, so "info" covers "info2" there.
  return text::EqualNoCase(recipient.domain().empty() ? local.substr(0, name.size()) : local, name);
}

}  // namespace spf
