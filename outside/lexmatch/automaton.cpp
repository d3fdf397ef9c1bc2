/*
 * Builds a tree of the words' symbols, breadth first, and links each state to a shallower one to
 * go on from when no child fits. The constructor's steps depend on their order: the letters'
 * numbers size the rows, and the links need all states. A search then carries one state through
 * the text, takes one transition per symbol, and collects the words that end there. It changes
 * only its own members, never the automaton.
 */
#include "outside/lexmatch/automaton.h"

#include <algorithm>
#include <queue>

namespace lexmatch {
namespace {

// The room for rows, in transitions.
constexpr size_t kRoomPerState = 16;
// This is 2,097,152 transitions, or 8 MiB at four bytes each.
constexpr size_t kMostRoom = 2 << 20;

}  // namespace

Automaton::Automaton(std::span<const Symbols> words) : shorter_(words.size(), kNoWord) {
  NumberLetters(words);
  AddStates(words);
  const size_t states = states_.size() - 1;
  // With 1000 states and an alphabet of 40, 16,000 / 40 gives 400 rows. There is at least one, for
  // the start state, because the loop in Next() ends there.
  LinkStates(std::clamp<size_t>(std::min(states * kRoomPerState, kMostRoom) / alphabet_, 1, states));
}

// In the order of the symbols, so that sorted words give sorted children.
void Automaton::NumberLetters(std::span<const Symbols> words) {
  for (const Symbols& word : words) {
    for (const Symbol symbol : word) {
      if (symbol >= letters_.size()) letters_.resize(symbol + 1);
      letters_[symbol] = 1;
    }
  }
  for (Index& letter : letters_) {
    if (letter) letter = Index(alphabet_++);
  }
  // LetterOf() sends every symbol beyond the table to this last entry, and so to letter 0.
  letters_.push_back(0);
}

void Automaton::AddStates(std::span<const Symbols> words) {
  // The words that begin with a state's text.
  struct Branch {
    size_t depth, begin, end;
  };
  std::queue<Branch> branches({{0, 0, words.size()}});
  states_.push_back({.letter = 0});
  // States and branches are appended in step, so the front of the queue belongs to the state of
  // this number.
  for (size_t state = kStart; !branches.empty(); ++state, branches.pop()) {
    auto [depth, begin, end] = branches.front();
    states_[state].first_child = Index(states_.size());
    // The word that equals the state's text sorts before its continuations, so only the first
    // needs a look. Once it is skipped, the others all have a symbol at this depth.
    if (begin < end && words[begin].size() == depth) states_[state].longest_word = Index(begin++);
    while (begin < end) {
      const size_t first = begin;
      const Symbol symbol = words[first][depth];
      while (begin < end && words[begin][depth] == symbol) ++begin;
      states_.push_back({.letter = LetterOf(symbol)});
      branches.push({depth + 1, first, begin});
    }
  }
  // Its first_child is the number of real states, which closes the range of the last one's
  // children.
  states_.push_back({.letter = 0, .first_child = Index(states_.size())});
}

// A state's fallback is less deep, and so is complete when the state's turn comes.
void Automaton::LinkStates(size_t rows) {
  rows_.resize(rows * alphabet_, kStart);
  for (Index index = kStart; index + 1 < states_.size(); ++index) {
    State& state = states_[index];
    const Index shorter = states_[state.fallback].longest_word;
    // With "he" and "she", the state of "she" keeps its own word and notes "he" as the shorter
    // one. A state without a word takes over its fallback's.
    if (state.longest_word == kNoWord)
      state.longest_word = shorter;
    else
      shorter_[state.longest_word] = shorter;

    const bool has_row = index < rows;
    // What the fallback does with a letter holds here too, unless a child below overrides it.
    if (has_row && index != kStart)
      std::copy_n(&rows_[state.fallback * alphabet_], alphabet_, &rows_[index * alphabet_]);
    for (Index child = state.first_child; child < states_[index + 1].first_child; ++child) {
      // The start's children keep the start as fallback; looked up, they would find themselves.
      if (index != kStart) states_[child].fallback = Next(state.fallback, states_[child].letter);
      if (has_row) rows_[index * alphabet_ + states_[child].letter] = child;
    }
    // Raised only when the row is complete, since Next() reads the rows below this count.
    states_with_row_ += has_row;
  }
}

inline Index Automaton::Next(Index state, Index letter) const {
  // Without a row, the children are searched by letter, and failing that the fallback is asked.
  // Each fallback has a lower number, so a state with a row is reached.
  for (; state >= states_with_row_; state = states_[state].fallback) {
    const State* const end = &states_[states_[state + 1].first_child];
    const State* const child =
        std::ranges::lower_bound(&states_[states_[state].first_child], end, letter, {}, &State::letter);
    if (child != end && child->letter == letter) return Index(child - states_.data());
  }
  return rows_[state * alphabet_ + letter];
}

// Whether a word has ended is known with the symbol behind it.
void Automaton::Search::Read(SymbolsView text) {
  const std::vector<State>& states = automaton_.states_;
  Index state = state_;
  for (const Symbol symbol : text) {
    const Index word = states[state].longest_word;
    if (word != kNoWord && !is_found_[word] && !ContinuesWord(symbol)) [[unlikely]]
      NoteWords(word);
    state = automaton_.Next(state, automaton_.LetterOf(symbol));
  }
  // Kept for the next piece: a word that ends this one is judged by the first symbol of the next.
  state_ = state;
}

// The end of the text ends a word as well. The result points into this search and must not outlive
// it.
std::span<const Index> Automaton::Search::End() {
  NoteWords(automaton_.states_[state_].longest_word);
  return found_;
}

// With a word all its endings were found, so none is visited twice in a search.
void Automaton::Search::NoteWords(Index longest) {
  for (Index word = longest; word != kNoWord && !is_found_[word]; word = automaton_.shorter_[word]) {
    found_.push_back(word);
    is_found_[word] = true;
  }
}

}  // namespace lexmatch
