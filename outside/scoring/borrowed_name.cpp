#include "outside/scoring/borrowed_name.h"

#include "outside/scoring/words.h"

namespace scoring {
namespace {

constexpr size_t kShortestWord = 4;
constexpr std::string_view kBackingFields[] = {"reply-to:", "list-", "dkim-signature:"};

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

// The domain that begins with the word, such as "example.com"; empty for another word.
std::string_view DomainAt(std::string_view name, std::string_view word) {
  const std::string_view rest = name.substr(size_t(word.data() - name.data()));
  if (!rest.substr(word.size()).starts_with('.')) return {};
  const size_t end = LettersAt(rest.substr(word.size() + 1));
  return end == 2 || end == 3 ? rest.substr(0, word.size() + 1 + end) : std::string_view();
}

template <class Use>
void ForFields(std::string_view header, std::string_view name, Use use) {
  for (size_t end = 0; !header.empty(); header.remove_prefix(std::min(end + 1, header.size()))) {
    end = std::min(header.find('\n'), header.size());
    if (text::EqualNoCaseAscii(header.substr(0, name.size()), name)) use(text::ToLowerAscii(header.substr(0, end)));
  }
}

}  // namespace

std::string BorrowedName(const Places& places) {
  std::string from;
  ForFields(places[kHeader], "from:", [&](std::string field) { from = std::move(field).substr(5); });
  const std::string_view name = std::string_view(from).substr(0, from.rfind('<') + 1);
  const std::vector<std::string_view> words = WordsOf(name);
  bool is_backed = words.empty();
  const auto back = [&](std::string_view text) {
    is_backed = is_backed || std::ranges::any_of(words, [&](auto word) { return text.find(word) != text.npos; });
  };
  back(std::string_view(from).substr(name.size()));
  const std::string subject = text::ToLowerAscii(places[kSubject]);
  std::string lines;
  for (const std::string_view word : words) {
    const std::string_view domain = DomainAt(name, word);
    if (domain.empty() && subject.find(word) == subject.npos) continue;
    if (!lines.empty()) lines += '\n';
    lines += domain.empty() ? word : domain;
  }
  if (is_backed || lines.empty()) return "";
  back(text::ToLowerAscii(places[kLinks]));
  for (const std::string_view field : kBackingFields) ForFields(places[kHeader], field, back);
  return is_backed ? "" : lines;
}

}  // namespace scoring
