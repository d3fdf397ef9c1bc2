// Mails that say a small thing over and over, in each place where it may stand: what a reader that trusts the size and
// the shape of its input has not thought of.
#pragma once

#include <span>
#include <string>

namespace suite_testing {

struct Place {
  const char* name;
  std::string before, after;  // a mail behind From and To, with line breaks as mail has them
};
std::span<const Place> Places();

// The small things that the grammars of fields, addresses, encoded words, HTML, styles, links, RTF and charsets consist
// of, and words that filters look for.
std::span<const std::string> Pieces();

std::string Fill(std::string_view piece, size_t size);
// As it can be read, for a report.
std::string Shown(std::string_view piece);

}  // namespace suite_testing
