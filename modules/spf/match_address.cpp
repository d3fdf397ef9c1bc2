// Which recipients an entry of the exceptions covers.
#include "modules/spf/core.h"
#include "platform/text/compare.h"

namespace spf {
namespace {

// One inside a quoted local part does not count.
size_t FindAt(std::string_view address) {
  const size_t last = address.find_last_of("@\"");
  return last != address.npos && address[last] == '@' ? last : address.npos;
}

}  // namespace

bool CSPFCore::MatchAddress(std::string_view recipient, std::string_view entry) {
  if (recipient.empty() || entry.empty()) return false;
  const size_t at = FindAt(recipient);
  const size_t entry_at = FindAt(entry);
  if (entry_at == 0) return at != recipient.npos && text::EqualNoCase(recipient.substr(at), entry);
  if (entry_at != entry.npos) return text::EqualNoCase(recipient, entry);
  return text::EqualNoCase(recipient.substr(0, at != recipient.npos ? at : entry.size()), entry);
}

}  // namespace spf
