/*
 * Guesses the language of a text by its commonest words and tells where in the text they stand.
 * The word lists are hashed once into a table that gives, for a token, a bit for each language
 * that has it. Each token of a text is looked up there and votes for its languages, and the places
 * of the winner's words are the answer.
 */
#include "outside/spamcore/languages.h"

#include <algorithm>
#include <bitset>

namespace Spamcore {
namespace {

// One line a language. A word may stand in several lines.
constexpr const char* kCommonWords[] = {
    "the and you your for this that with from have are will not our can please of to is we if be",
    "und der das nicht ist mit für sie ein eine auf wir den ihr ihre haben zu ich wird oder sich dem im bitte",
    "les des une est vous votre pour dans avec nous sur pas vos je ce qui du au merci et la le",
    "het een van voor met niet zijn je uw wij dat te de we om aan ik wordt naar bij jouw u",
    "el los las una para su usted del más tu es en que por y nos lo se al ha",
    "il di che una sono gli della del è più la tuo ti si le nel dei alla tua ha un",
    "os uma não para seu sua você da em mais que por ao na no um se foi nós é",
    "się na nie jest że dla oraz przez w z i twoje jak już od po proszę",
    "och att det som är på för inte du din ett vi av har till jag en den",
    "og det er på til ikke dig din af en vi har for jeg du at med den deg av",
    "ja on ei että se voit sinun tai mutta kun olet ovat sinulle jos",
    "se na je že pro vás nebo vám jsme to v si jsou za prosím sa pre",
    "az és hogy nem egy meg vagy ön ez van kérjük is ha",
    "și în pe cu este nu la pentru sau din vă să de care",
    "ve bir bu için ile siz değil daha olarak veya lütfen çok",
    "и в не на что с вы для это по от за мы до та що від",
    "και το να για με σας από είναι την των στο η τη",
    "の に は を た が で て と し ま す",
    "的 是 在 您 我 有 不 们 了 请",
    "dan yang di untuk anda ini dengan dari tidak kami",
};
constexpr size_t kLanguages = std::size(kCommonWords);
// A single hit proves little, since short words such as "de" or "se" stand in many lines.
constexpr size_t kLeastWords = 2;

// A small table that is searched for each word of each mail.
class Table {
 public:
  using Languages = std::uint32_t;  // a bit for each
  // Bit i belongs to line i of the list, so a 33rd language needs a wider type.
  static_assert(kLanguages <= 32);

  Table() {
    for (size_t i = 0; i < kLanguages; ++i) {
      // The lists go through the same splitting and hashing as the mails, or their tokens would
      // not match. Tokens of other kinds that this yields are left out.
      const Tokens words = TokensOf(kCommonWords[i]);
      for (size_t at = 0; at < words.all.size(); ++at) {
        if (words.kinds[at] != TokenKind::kWord) continue;
        Entry& entry = entries_[SlotOf(words.all[at])];
        entry.word = words.all[at];
        // A word of several languages keeps one entry and gathers their bits. "una" stands in the
        // fifth and sixth line and so gets bits 4 and 5, which is 48.
        entry.languages |= Languages(1) << i;
        listed_.set(words.all[at] % listed_.size());
      }
    }
  }
  Languages Find(Token word) const {
    // A clear bit proves that the word is not listed. A set one may come from another word with
    // the same remainder, so the table still decides.
    return listed_[word % listed_.size()] ? entries_[SlotOf(word)].languages : Languages();
  }

 private:
  struct Entry {
    Token word = 0;
    Languages languages = 0;
  };

  // That of the word, or the free one where it belongs.
  size_t SlotOf(Token word) const {
    // Collisions move on to the next slot, past the end to the first. The search ends because the
    // lists leave many slots free, and a zero word marks a free one.
    size_t slot = word % entries_.size();
    while (entries_[slot].word != 0 && entries_[slot].word != word) slot = (slot + 1) % entries_.size();
    return slot;
  }

  std::array<Entry, 1024> entries_;
  std::bitset<8192> listed_;  // spares most tokens the search
};

}  // namespace

std::vector<size_t> CommonWordsIn(const Tokens& tokens) {
  // Built by the first call and only read afterwards.
  static const Table table;
  std::vector<std::pair<size_t, Table::Languages>> found;
  std::array<size_t, kLanguages> counts = {};
  for (size_t i = 0; i < tokens.all.size(); ++i) {
    const Table::Languages languages = table.Find(tokens.all[i]);
    if (languages == 0) continue;
    // The winner is known only after the last token, so each hit is kept with its languages until
    // then.
    found.emplace_back(i, languages);
    for (size_t language = 0; language < kLanguages; ++language) counts[language] += languages >> language & 1;
  }
  // Of languages with equal counts the one listed first wins.
  const auto most = std::ranges::max_element(counts);
  if (*most < kLeastWords) return {};
  std::vector<size_t> places;
  for (const auto& [place, languages] : found) {
    // With "una", "gli" and "della" in a text, Spanish counts 1 and Italian 3, and the places of
    // all three are returned, as "una" has the Italian bit too.
    if (languages >> (most - counts.begin()) & 1) places.push_back(place);
  }
  return places;
}

}  // namespace Spamcore
