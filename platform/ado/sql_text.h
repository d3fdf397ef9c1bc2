// A statement in the suite's dialect, as tokens that a provider rewrites into what its database takes. It is no general
// translator: what nobody rewrites goes through as it is.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ado {

class SqlText {
 public:
  explicit SqlText(std::string_view statement);  // which must outlive the object

  // A token is a word or number, something in quotes or square brackets, or a single other character. Comments are
  // none, nor are semicolons at the end. A place before the first or behind the last has an empty one.
  size_t size() const { return tokens_.size(); }
  std::string_view operator[](size_t at) const { return at < size() ? tokens_[at] : std::string_view(); }
  bool Is(size_t at, std::string_view word) const;  // in any case
  bool IsNumber(size_t at) const;
  bool IsName() const;                                     // the whole statement is one word
  bool IsSetting() const;                                  // one that has no effect in any of our databases
  std::string NameAt(size_t at) const;                     // without its brackets or quotes
  std::optional<std::string> LiteralAt(size_t at) const;   // a text in single quotes, without them
  std::string_view Span(size_t first, size_t last) const;  // as it was written

  // The first place from `from` on with one of these words, or else the bracket that closes around `from`, or the end.
  // What stands in further brackets is passed over.
  size_t FindOnLevel(size_t from, std::initializer_list<std::string_view> words) const;

  // For the LIKE at this place: where RTRIM(...) begins, if that is its left side.
  std::optional<size_t> RtrimBefore(size_t like) const;

  void Replace(size_t first, size_t last, std::string text);
  void AddBehind(size_t at, std::string_view text) { added_[at] += text; }
  // "SELECT TOP 5 ..." becomes "SELECT ... LIMIT 5", also in brackets. In a UNION it would mean another thing and
  // stays.
  void TopToLimit();

  std::string Text() const;

 private:
  struct Replacement {
    size_t last;
    std::string text;
  };

  std::vector<std::string_view> tokens_;
  std::map<size_t, Replacement> replacements_;  // by their first tokens
  std::map<size_t, std::string> added_;
};

// Adds to a list whose items are parted by commas.
inline void AddToList(std::string* list, std::string_view item) {
  list->append(list->empty() ? "" : ",").append(item);
}

}  // namespace ado
