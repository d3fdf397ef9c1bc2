// A list's entries. What a scan needs is built by the first one after a change.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "outside/lexmatch/conditions.h"
#include "platform/com/variant.h"

namespace lexmatch {

class WordList {
 public:
  void Add(DWORD operand, std::u16string_view word);
  void Clear();
  // Any number of threads may scan at a time. Raises what ReadText does.
  Judgement Scan(LONG content, const VARIANT& text, bool whole_words) const;

  size_t size() const { return words_.size(); }
  const std::u16string& word(size_t entry) const { return words_[entry]; }
  DWORD operand(size_t entry) const { return operands_[entry]; }
  std::u16string JoinMarked(std::u16string_view separator) const;  // those with kFound, each once

 private:
  struct Search {
    bool whole_words;
    Automaton automaton;
    std::vector<std::vector<Index>> entries;  // of each of the automaton's words
    Conditions conditions;
  };

  std::shared_ptr<const Search> SearchFor(bool whole_words) const;
  Search BuildSearch(bool whole_words) const;

  std::vector<DWORD> operands_;
  std::vector<std::u16string> words_;
  mutable std::mutex search_lock_;
  mutable std::shared_ptr<const Search> search_;
};

}  // namespace lexmatch
