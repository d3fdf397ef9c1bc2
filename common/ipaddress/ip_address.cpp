/*
 * Splits address texts into their parts and pads these to a fixed width. SplitIPv4 and SplitIPv6
 * build the parts in a local list and hand it over only on success, so a refused text leaves the
 * caller's list as it was. CIPAddress::Parse relies on that when it tries one after the other, and
 * then reads the prefix behind the slash.
 */
#include "common/ipaddress/ip_address.h"

#include <charconv>

#include "platform/text/compare.h"

namespace {

constexpr size_t kIPv4Parts = 4;
constexpr size_t kIPv6Parts = 8;
constexpr size_t kLongestIPv4Part = 3;
constexpr size_t kLongestIPv6Part = 4;

bool IsHexDigit(char c) {
  const char lower = text::ToLowerAscii(c);
  return text::IsDigit(c) || (lower >= 'a' && lower <= 'f');
}

// The places of the colons, or why they make no address.
std::string_view FindColons(std::string_view text, std::vector<size_t>* colons) {
  bool has_double = false;
  size_t count = 0;
  for (size_t at = text.find(':'); at != text.npos; at = text.find(':', at + 1)) {
    // Three colons in a row make two such pairs and are refused as a second double colon.
    if (at > 0 && text[at - 1] == ':') {
      if (has_double) return "Double colon is used more than once";
      has_double = true;
    }
    // At most seven places are kept, so SplitIPv6 has at least one group to fill in; counting goes
    // on to detect too many.
    if (++count < kIPv6Parts) colons->push_back(at);
  }
  if (count >= kIPv6Parts) return "Too many digit groups (should be 8)";
  if (count < kIPv6Parts - 1 && !has_double) return "Too few digit groups (should be 8)";
  if (text.ends_with(':') && !text.ends_with("::")) return "IP cannot end in ':'";
  return {};
}

}  // namespace

bool SplitIPv4(std::string_view text, IPParts* parts) {
  IPParts found;
  if (text.ends_with('.')) text.remove_suffix(1);
  // A fifth part may still be added, so that 1.2.3.4.5 fails the count below. A start equal to the
  // size lets an empty last part be seen and refused.
  for (size_t start = 0; start <= text.size() && found.size() <= kIPv4Parts;) {
    const size_t end = std::min(text.find('.', start), text.size());
    const std::string_view part = text.substr(start, end - start);
    if (part.empty() || part.size() > kLongestIPv4Part || !std::all_of(part.begin(), part.end(), text::IsDigit<char>)) {
      return false;
    }
    found.emplace_back(part);
    start = end + 1;
  }
  if (found.size() != kIPv4Parts) return false;
  *parts = std::move(found);
  return true;
}

bool SplitIPv6(std::string_view text, IPParts* parts, std::string_view* reason) {
  std::string_view ignored;
  std::string_view& problem = reason ? *reason : ignored;
  std::vector<size_t> ends;
  problem = FindColons(text, &ends);
  if (!problem.empty()) return false;

  IPParts found;
  // 1::2 has two colons, so its empty group stands for 8 - 2 = 6 groups, which makes eight with
  // the 1 and the 2.
  const size_t filled = kIPv6Parts - ends.size();
  ends.push_back(text.size());
  size_t start = 0;
  for (const size_t end : ends) {
    const std::string_view part = text.substr(start, end - start);
    start = end + 1;
    // The empty group before a leading colon counts once: ::1 gets one group here, six from the
    // next colon, and then its 1.
    if (end == 0) {
      found.emplace_back("0000");
    } else if (part.empty()) {
      found.insert(found.end(), filled, "0000");
    } else if (part.size() > kLongestIPv6Part) {
      problem = "Digit group contains more than 4 digits";
      return false;
    } else {
      if (!std::all_of(part.begin(), part.end(), IsHexDigit)) problem = "Invalid character found";
      found.emplace_back(part);
    }
  }
  if (!problem.empty()) return false;
  found.resize(kIPv6Parts);  // a "::" at the end was filled in twice
  *parts = std::move(found);
  return true;
}

std::string CanonicalIPText(const IPParts& parts) {
  const bool is_ipv4 = parts.size() == kIPv4Parts;
  std::string canonical;
  for (const std::string& part : parts) {
    if (!canonical.empty()) canonical += is_ipv4 ? '.' : ':';
    // 7 becomes 007. A part longer than the width would make the subtraction wrap around, so parts
    // have to keep the limits of the split functions.
    canonical.append((is_ipv4 ? kLongestIPv4Part : kLongestIPv6Part) - part.size(), '0').append(part);
  }
  return canonical;
}

bool CIPAddress::Parse(std::string_view text) {
  parts_.clear();
  const size_t slash = text.find('/');
  const std::string_view address = text.substr(0, slash);
  if (!SplitIPv4(address, &parts_) && !SplitIPv6(address, &parts_)) return false;
  prefix_ = Bits();
  if (slash == text.npos) return true;

  const auto [end, error] = std::from_chars(text.data() + slash + 1, text.data() + text.size(), prefix_);
  if (error == std::errc() && prefix_ >= 0 && prefix_ <= Bits()) return true;
  // A prefix without digits, too large for an int or out of range leads here; without parts the
  // object holds no address.
  parts_.clear();
  return false;
}
