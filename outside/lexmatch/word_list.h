// A list's entries and the marks of its last scan. What a scan needs is built by the first one after a change.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "outside/lexmatch/conditions.h"
#include "platform/com/variant.h"

namespace lexmatch {

class WordList {
 public:
  void Add(DWORD operand, std::u16string_view word);
  // True for a hit. Raises what ReadText does; no entry is marked then.
  bool Scan(LONG content, const VARIANT& text, bool whole_words);

  size_t size() const { return words_.size(); }
  const std::u16string& word(size_t entry) const { return words_[entry]; }
  DWORD Flags(size_t entry) const;
  std::u16string JoinMarked(std::u16string_view separator) const;

 private:
  struct Search {
    bool whole_words;
    Automaton automaton;
    std::vector<std::vector<Index>> entries;  // of each of the automaton's words
    Conditions conditions;
  };

  Search BuildSearch(bool whole_words) const;

  std::vector<DWORD> operands_;
  std::vector<std::u16string> words_;
  std::vector<Index> marked_;  // in ascending order
  std::optional<Search> search_;
};

}  // namespace lexmatch
