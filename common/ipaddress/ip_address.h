// IP address texts: whether a text is one, and its canonical form, in which every part has a fixed width.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The parts of an address as they are written: four decimal ones, or eight hexadecimal ones with "::" filled in.
using IPParts = std::vector<std::string>;

// Four parts of one to three digits, whatever their value. A point may follow the last one.
bool SplitIPv4(std::string_view text, IPParts* parts);

// Of a text that is no address `reason` tells why not.
bool SplitIPv6(std::string_view text, IPParts* parts, std::string_view* reason = nullptr);

// 192.000.002.007 or 2001:0db8:0000:0000:0000:0000:0000:0001. Letters keep their case. Empty without parts.
std::string CanonicalIPText(const IPParts& parts);

// An address text with an optional prefix length behind a "/".
class CIPAddress {
 public:
  // False when the text is no address, or its prefix no number of leading bits; the object then holds none.
  bool Parse(std::string_view text);

  bool IsIPv4() const { return parts_.size() == 4; }
  bool IsIPv6() const { return parts_.size() == 8; }
  int Bits() const { return IsIPv4() ? 32 : 128; }
  int Prefix() const { return prefix_; }  // all bits without one
  std::string GetCanonicalText() const { return CanonicalIPText(parts_); }

 private:
  IPParts parts_;
  int prefix_ = 0;
};
