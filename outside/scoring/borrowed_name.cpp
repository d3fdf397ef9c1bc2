/*
 * Finds words in the sender's displayed name that his address does not bear out, and lists them
 * one to a line. BorrowedName takes the From line out of the header text, splits it at its last
 * '<' into name and address, and folds both and the subject to the same plain lower-case form, so
 * that simple searches can compare them. The words are views into the folded name, which has to
 * outlive them unchanged.
 */
#include "outside/scoring/borrowed_name.h"

#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/plain_letters.h"

namespace scoring {
namespace {

constexpr size_t kMostRead = 400;  // of a name, an address and a subject
constexpr size_t kShortestWord = 3;
constexpr size_t kShortestInSubject = 4;

size_t LettersAt(std::string_view text) {
  return size_t(std::ranges::find_if_not(text, text::IsLetter<char>) - text.begin());
}

// Letters with accents part words: addresses have them in several spellings, or not at all.
std::vector<std::string_view> WordsOf(std::string_view name) {
  std::vector<std::string_view> words;
  while (!name.empty()) {
    const size_t length = LettersAt(name);
    if (length >= kShortestWord) words.push_back(name.substr(0, length));
    name.remove_prefix(std::min(length + 1, name.size()));
  }
  return words;
}

// With its domain, if the word begins one, such as "example.com".
std::string_view Claimed(std::string_view name, std::string_view word) {
  // The word has to be a view into this very name, as those of WordsOf are: its place comes from
  // the pointers.
  const std::string_view rest = name.substr(size_t(word.data() - name.data()));
  if (!rest.substr(word.size()).starts_with('.')) return word;
  const size_t end = LettersAt(rest.substr(word.size() + 1));
  // Only two or three letters after the dot count: "acme.com" is claimed whole, but of "acme.info"
  // just "acme".
  return end == 2 || end == 3 ? rest.substr(0, word.size() + 1 + end) : word;
}

std::string Folded(std::string_view text) {
  std::u16string room;
  return text::ToLowerAscii(text::ToUtf8(text::InPlainLetters(text::FromUtf8(text.substr(0, kMostRead)), &room)));
}

std::string_view SenderIn(std::string_view header) {
  constexpr std::string_view kName = "from:";
  while (!header.empty()) {
    const std::string_view line = header.substr(0, header.find('\n'));
    if (text::EqualNoCaseAscii(line.substr(0, kName.size()), kName)) return line.substr(kName.size());
    header.remove_prefix(std::min(line.size() + 1, header.size()));
  }
  return {};
}

// Without its last part: "Acme Shop" is not at home in every domain that ends in ".shop".
std::string_view DomainIn(std::string_view address) {
  const std::string_view domain = address.substr(std::min(address.find('@'), address.size()));
  return domain.substr(0, domain.rfind('.'));
}

}  // namespace

std::string BorrowedName(const Places& places) {
  const std::string_view from = SenderIn(places[kHeader]);
  // Without a '<', npos + 1 is 0: the name is empty, the whole field is the address, and no line
  // results.
  const size_t end = from.rfind('<') + 1;
  const std::string name = Folded(from.substr(0, end)), address = Folded(from.substr(end));
  const std::string subject = Folded(places[kSubject]);
  const std::string_view domain = DomainIn(address);
  const auto is_backed = [&](std::string_view word) { return address.find(word) != address.npos; };
  const auto is_at_home = [&](std::string_view word) { return domain.find(word) != domain.npos; };
  const std::vector<std::string_view> words = WordsOf(name);
  const bool is_own = std::ranges::any_of(words, is_backed);
  const bool has_own_domain = std::ranges::any_of(words, is_at_home);
  std::string lines;
  for (const std::string_view word : words) {
    const std::string_view claimed = Claimed(name, word);
    if (is_backed(word) || (has_own_domain && claimed == word)) continue;
    if (!lines.empty()) lines += '\n';
    lines += claimed;
    if (!is_own && word.size() >= kShortestInSubject && subject.find(word) != subject.npos) lines += " in subject";
  }
  return lines;
}

}  // namespace scoring
