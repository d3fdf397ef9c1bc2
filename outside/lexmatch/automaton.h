// Finds all words of a set in one pass over a text, after Aho and Corasick. Its memory is in proportion to the words'
// total length: only the states near the start, in which a text spends most of its time, have a row of transitions.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "outside/lexmatch/symbols.h"

namespace lexmatch {

using Index = std::uint32_t;

class Automaton {
 public:
  // The words are sorted, different, and not empty.
  explicit Automaton(std::span<const Symbols> words);

  // Through one text, which may come in pieces. Several threads can search at a time, each with a search of its own.
  class Search {
   public:
    explicit Search(const Automaton& automaton) : automaton_(automaton), is_found_(automaton.shorter_.size()) {}

    void Read(SymbolsView text);
    // The index of each word that occurred, once.
    std::span<const Index> End();

   private:
    void NoteWords(Index longest);

    const Automaton& automaton_;
    Index state_ = kStart;
    std::vector<bool> is_found_;  // by word
    std::vector<Index> found_;
  };

 private:
  static constexpr Index kStart = 0;
  static constexpr Index kNoWord = UINT32_MAX;

  // States are numbered by their depth, so the children of each follow one another, and end where the next one's begin.
  struct State {
    Index letter;  // that leads here
    Index first_child = 0;
    Index fallback = kStart;       // the longest ending of this state's text that is a state too
    Index longest_word = kNoWord;  // that this state's text ends with
  };

  void NumberLetters(std::span<const Symbols> words);
  void AddStates(std::span<const Symbols> words);
  void LinkStates(size_t rows);
  Index LetterOf(Symbol symbol) const { return letters_[std::min<size_t>(symbol, letters_.size() - 1)]; }
  Index Next(Index state, Index letter) const;

  std::vector<Index> letters_;  // by symbol; 0 for all that stand in no word
  size_t alphabet_ = 1;
  std::vector<State> states_;  // and one more, for the end of the last one's children
  std::vector<Index> rows_;
  Index states_with_row_ = 0;
  std::vector<Index> shorter_;  // of each word: the longest other one that it ends with
};

}  // namespace lexmatch
