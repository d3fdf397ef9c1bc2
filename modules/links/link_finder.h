// Searches text for links, in a time that is proportional to its length whatever it holds.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "outside/htmlreader/content.h"

namespace re2 {
class RE2;
}

namespace links {

// A regular expression without regard to case, for any number of threads. In it, \w stands only inside brackets, and
// is a letter or digit of any script, or the underscore.
class Expression {
 public:
  explicit Expression(std::string pattern);
  ~Expression();

  // Adds the matches, each behind the one before.
  void FindAll(std::u16string_view text, std::vector<std::u16string_view>* matches) const;
  bool MatchesWhole(std::u16string_view text) const;

 private:
  std::unique_ptr<const re2::RE2> compiled_;
};

// The pattern of what stands in front of the host of a link with a scheme. An account may look like a host: the link
// "http://www.good.com@bad.com/" leads to bad.com.
extern const std::string kSchemeAndAccount;

// The pattern of the last label of a host whose link has no scheme. It is whole: "pills.shop" is not "pills.sh".
extern const std::string kTopDomain;

// The pattern of a link. Behind a scheme, the last label of a host is any word that begins with a letter, or one of the
// endings. A link without a scheme begins with `start`, and its host has one of the endings.
std::string LinkPattern(const std::string& start, const std::string& endings);

// The text in which the links of a page are searched. Each character of one may be written as a reference, "&#46;" for
// a dot. Only that of "&" stays: the links are known by it. Behind the page stand the addresses of its attributes,
// which `read` has, as a mail program follows them. The result lies in `buffer`, which begins empty, or is the page.
std::u16string_view SearchedText(std::u16string_view page, const html::Content& read, std::u16string* buffer);

// Adds the links of a text. In a script without blanks the text may go on right behind a host, as if it were a part of
// it: then the link up to there is another one.
void FindLinks(const Expression& link, std::u16string_view text, std::vector<std::u16string_view>* links);

// Views into a link. It leads to the same place without its account, and without a dot behind the host.
struct LinkParts {
  std::u16string_view scheme;   // with "://", or empty
  std::u16string_view account;  // with "@", or empty
  std::u16string_view host;     // without the dot
  std::u16string_view rest;     // from the port on
};
LinkParts SplitLink(std::u16string_view link);

}  // namespace links
