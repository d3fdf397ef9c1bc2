/*
 * Keeps the entries of a list and finds which of them occur in a text. Words and operands lie in
 * two vectors with the same index, and Add and Clear drop the search built from them. Scan has it
 * built again when needed, runs the text and its respelled variants through one automaton, and
 * lets the conditions judge the entries found. The lock is only between scans: Add and Clear don't
 * take it and must not run beside one.
 */
#include "outside/lexmatch/word_list.h"

#include <algorithm>
#include <unordered_set>

#include "outside/lexmatch/text_source.h"
#include "platform/text/plain_letters.h"

namespace lexmatch {

void WordList::Add(DWORD operand, std::u16string_view word) {
  search_.reset();
  words_.emplace_back(word);
  operands_.push_back(operand);
}

void WordList::Clear() {
  search_.reset();
  words_.clear();
  operands_.clear();
}

// Only one setting of whole_words is kept, so a change of it builds anew. A scan still under way
// holds its own reference to the search that is replaced.
std::shared_ptr<const WordList::Search> WordList::SearchFor(bool whole_words) const {
  const std::lock_guard lock(search_lock_);
  if (!search_ || search_->whole_words != whole_words)
    search_ = std::make_shared<const Search>(BuildSearch(whole_words));
  return search_;
}

WordList::Search WordList::BuildSearch(bool whole_words) const {
  std::vector<std::pair<Symbols, Index>> sorted;
  for (Index entry = 0; entry < words_.size(); ++entry) {
    // A blank word is left out, but its entry keeps its number, so the others still match their
    // operands.
    if (!IsBlank(words_[entry])) sorted.emplace_back(SymbolReader(whole_words).Read(words_[entry], true), entry);
  }
  // Brings equal words together, with their entries ascending. "Casino" as entry 0 and "casino" as
  // entry 3 become one word of the automaton with the entries {0, 3}.
  std::ranges::sort(sorted);

  std::vector<Symbols> words;
  std::vector<std::vector<Index>> entries;
  for (auto& [word, entry] : sorted) {
    if (words.empty() || words.back() != word) {
      words.push_back(std::move(word));
      entries.emplace_back();
    }
    entries.back().push_back(entry);
  }
  return {whole_words, Automaton(words), std::move(entries), Conditions(operands_)};
}

Judgement WordList::Scan(LONG content, const VARIANT& text, bool whole_words) const {
  const std::shared_ptr<const Search> words = SearchFor(whole_words);
  SymbolReader reader(whole_words), second_reader(whole_words);
  Automaton::Search search(words->automaton), second_search(words->automaton);
  const auto look_again = [&](std::u16string&& text) {
    // The line feed keeps variants apart, and only it is left waiting in the reader.
    if (!text.empty()) second_search.Read(second_reader.Read(text += u'\n', false));
  };
  ReadText(content, text, [&](std::u16string_view block) {
    search.Read(reader.Read(block, false));
    std::u16string joined = text::WithLettersJoined(block, text::kPhraseAround);
    look_again(text::WithLatinWords(joined));
    look_again(text::WithLatinWords(block));
    // Moved from last, since the first variant is made out of it.
    look_again(std::move(joined));
  });
  // Without these calls a word at the very end would still be waiting and be missed.
  search.Read(reader.Read({}, true));
  second_search.Read(second_reader.Read({}, true));

  std::vector<Index> occurred;
  for (Automaton::Search* const each : {&search, &second_search}) {
    for (const Index word : each->End()) std::ranges::copy(words->entries[word], std::back_inserter(occurred));
  }
  // Both searches may find the same entry, and one word may stand for several.
  std::ranges::sort(occurred);
  occurred.erase(std::ranges::unique(occurred).begin(), occurred.end());
  return words->conditions.Judge(occurred);
}

std::u16string WordList::JoinMarked(std::u16string_view separator) const {
  std::u16string joined;
  std::unordered_set<std::u16string_view> named;
  for (size_t entry = 0; entry < size(); ++entry) {
    // Only marked entries reach the set, so an unmarked one doesn't hide a marked one with the
    // same word.
    if (!(operands_[entry] & kFound) || !named.insert(words_[entry]).second) continue;
    if (!joined.empty()) joined += separator;
    joined += words_[entry];
  }
  return joined;
}

}  // namespace lexmatch
