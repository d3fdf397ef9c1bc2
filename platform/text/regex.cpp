// Boost has no character traits for char16_t, so its wide expressions run over the text's units, each read as one
// wchar_t where it lies.
#include "platform/text/regex.h"

#include <boost/regex.hpp>

namespace text {
namespace {

// Lets Boost read char16_t text as wide characters without copying it. Dereferencing returns a
// value, not a reference, because no wchar_t lies in the text; each unit is widened as it is read,
// so the text must outlive the iterator.
class UnitIterator {
 public:
  using iterator_category = std::random_access_iterator_tag;
  using value_type = wchar_t;
  using difference_type = std::ptrdiff_t;
  using pointer = const wchar_t*;
  using reference = wchar_t;

  UnitIterator() = default;
  explicit UnitIterator(const char16_t* at) : at_(at) {}
  const char16_t* at() const { return at_; }

  wchar_t operator*() const { return *at_; }
  wchar_t operator[](difference_type n) const { return at_[n]; }
  UnitIterator& operator++() { return *this += 1; }
  UnitIterator& operator--() { return *this -= 1; }
  UnitIterator operator++(int) { return UnitIterator(at_++); }
  UnitIterator operator--(int) { return UnitIterator(at_--); }
  UnitIterator& operator+=(difference_type n) {
    at_ += n;
    return *this;
  }
  UnitIterator& operator-=(difference_type n) { return *this += -n; }
  friend UnitIterator operator+(UnitIterator i, difference_type n) { return i += n; }
  friend UnitIterator operator-(UnitIterator i, difference_type n) { return i -= n; }
  friend difference_type operator-(UnitIterator a, UnitIterator b) { return a.at_ - b.at_; }
  friend auto operator<=>(const UnitIterator&, const UnitIterator&) = default;

 private:
  const char16_t* at_ = nullptr;
};

UnitIterator Begin(std::u16string_view text) {
  return UnitIterator(text.data());
}
UnitIterator End(std::u16string_view text) {
  return UnitIterator(text.data() + text.size());
}

// Boost gives up with a plain runtime error.
template <class Run>
auto GivingUp(Run run) {
  // TooComplex is thrown in place of Boost's error, so callers can tell a search given up from one
  // that found nothing.
  try {
    return run();
  } catch (const std::runtime_error& error) {
    throw TooComplex(error.what());
  }
}

}  // namespace

// The match flags are kept beside the compiled pattern because "never empty" is an option of each
// run in Boost, not of the syntax.
struct Regex::Expression : boost::wregex {
  boost::match_flag_type flags = boost::match_default;
};

Regex::Regex(std::u16string_view pattern, DWORD options) {
  auto expression = std::make_shared<Expression>();
  boost::wregex::flag_type syntax = boost::wregex::perl;
  // Boost's dot takes line breaks unless told otherwise, so the case without the option has to be
  // stated too.
  syntax |= options & kDotMatchesLineBreaks ? boost::wregex::mod_s : boost::wregex::no_mod_s;
  if (options & kIgnoreCase) syntax |= boost::wregex::icase;
  if (options & kNeverEmpty) expression->flags |= boost::match_not_null;
  try {
    // The locale must be set before the pattern is assigned, since classes such as \w and the
    // folding of case are compiled with it.
    expression->imbue(std::locale::classic());
    expression->assign(Begin(pattern), End(pattern), syntax);
  } catch (const std::runtime_error& error) {
    throw BadPattern(error.what());
  }
  expression_ = std::move(expression);
}

bool Regex::Search(std::u16string_view text, RegexMatch* match, size_t from) const {
  // A start equal to the size is allowed, for an empty match can stand at the very end.
  if (from > text.size()) return false;
  boost::match_results<UnitIterator> found;
  const UnitIterator begin = Begin(text);
  // The last argument tells Boost where the text really begins, so that "^" and look-behind see
  // what precedes `from`.
  const bool matched = GivingUp(
      [&] { return boost::regex_search(begin + from, End(text), found, *expression_, expression_->flags, begin); });
  if (!matched || !match) return matched;
  // Every group starts as npos, and those that took no part stay so. When nothing matches, the
  // caller's old contents are left alone.
  match->assign(found.size(), RegexGroup());
  for (size_t i = 0; i < found.size(); ++i) {
    const auto& group = found[static_cast<int>(i)];
    if (group.matched) (*match)[i] = {size_t(group.first - begin), size_t(group.second - begin)};
  }
  return true;
}

bool Regex::MatchesWhole(std::u16string_view text) const {
  return GivingUp([&] { return boost::regex_match(Begin(text), End(text), *expression_, expression_->flags); });
}

std::u16string Regex::ReplaceAll(std::u16string_view text, std::u16string_view replacement, Form form) const {
  // Boost wants the format in the expression's own character type. Each unit becomes one wchar_t
  // and goes back into one char16_t, so nothing is lost, not even half a pair.
  const std::wstring format(replacement.begin(), replacement.end());
  std::u16string result;
  GivingUp([&] {
    return boost::regex_replace(std::back_inserter(result), Begin(text), End(text), *expression_, format,
                                expression_->flags | (form == Form::kSed ? boost::format_sed : boost::format_perl));
  });
  return result;
}

}  // namespace text
