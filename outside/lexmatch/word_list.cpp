#include "outside/lexmatch/word_list.h"

#include <algorithm>
#include <unordered_set>

#include "outside/lexmatch/text_source.h"

namespace lexmatch {

void WordList::Add(DWORD operand, std::u16string_view word) {
  search_.reset();
  words_.emplace_back(word);
  operands_.push_back(operand & ~kFound);
}

WordList::Search WordList::BuildSearch(bool whole_words) const {
  std::vector<std::pair<Symbols, Index>> sorted;
  for (Index entry = 0; entry < words_.size(); ++entry) {
    if (!IsBlank(words_[entry])) sorted.emplace_back(SymbolReader(whole_words).Read(words_[entry], true), entry);
  }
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

bool WordList::Scan(LONG content, const VARIANT& text, bool whole_words) {
  marked_.clear();
  if (!search_ || search_->whole_words != whole_words) search_ = BuildSearch(whole_words);

  Automaton& automaton = search_->automaton;
  SymbolReader reader(whole_words);
  automaton.Begin();
  ReadText(content, text, [&](std::u16string_view block) { automaton.Read(reader.Read(block, false)); });
  automaton.Read(reader.Read({}, true));

  std::vector<Index> occurred;
  for (const Index word : automaton.End()) std::ranges::copy(search_->entries[word], std::back_inserter(occurred));
  std::ranges::sort(occurred);
  Judgement judgement = search_->conditions.Judge(occurred);
  marked_ = std::move(judgement.marked);
  return judgement.is_hit;
}

DWORD WordList::Flags(size_t entry) const {
  return std::ranges::binary_search(marked_, entry) ? operands_[entry] | kFound : operands_[entry];
}

std::u16string WordList::JoinMarked(std::u16string_view separator) const {
  std::u16string joined;
  std::unordered_set<std::u16string_view> named;
  for (const Index entry : marked_) {
    if (!named.insert(words_[entry]).second) continue;
    if (!joined.empty()) joined += separator;
    joined += words_[entry];
  }
  return joined;
}

}  // namespace lexmatch
