// Tests of the search for words and phrases, and of the conditions made of them.
#include "outside/lexmatch/lexmatch.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <thread>

#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/plain_letters.h"

namespace lexmatch {
namespace {

using namespace std::string_view_literals;

// An operand of 0 makes a keyword, or within a condition a term that opens a new clause.
struct Entry {
  std::u16string word;
  DWORD operand = 0;
};
using Entries = std::vector<Entry>;

// Differs from "", which stands for a hit that marks no word.
constexpr char kNoHit[] = "no hit";

// It stands at its end.
com::Variant StreamOf(std::string_view bytes) {
  const com::Ptr<IStream> stream = com::NewMemoryStream(bytes);
  // A scan has to go back to the start by itself. From here, one that forgot to would read
  // nothing.
  stream->Seek(0, STREAM_SEEK_END, nullptr);
  return com::Variant(stream.get());
}
com::Variant StreamOf(std::u16string_view text) {
  // Each UTF-16 unit gives two bytes in the machine's order, with no byte order mark in front.
  return StreamOf({reinterpret_cast<const char*>(text.data()), text.size() * 2});
}

class LexmatchTest : public testing::Test {
 protected:
  LexmatchTest() {
    // Has to come before the two objects are created, which are looked up by their class
    // identifiers.
    com::Check(sys::Module::Load("lexmatch.dll").Find<HRESULT()>("DllRegisterServer")());
    scanner_ = com::Create<LexmatchScanner>(CLSID_LexmatchScanner);
    list_ = com::Create<LexmatchExpression>(CLSID_LexmatchExpression);
  }

  void Fill(const Entries& entries) {
    // Empties the same object instead of making a new one, so a test can fill its list repeatedly.
    com::Check(list_->Clear());
    for (const Entry& entry : entries) com::Check(list_->Add(entry.operand, com::Bstr(entry.word).get()));
  }
  // The marked words of a hit.
  std::string Found(Content content, const VARIANT& text, bool whole_words = true) {
    // Kept in a member, so that a test can look further at the list that the scan returned.
    found_ = Scan(*scanner_, list_, content, text, whole_words);
    if (!found_) return kNoHit;
    std::string words;
    for (const std::u16string& word : FoundWords(*found_)) words += (words.empty() ? "" : ",") + text::ToUtf8(word);
    return words;
  }
  std::string Found(std::u16string_view text, bool whole_words = true) {
    return Found(kText, com::Variant(text), whole_words);
  }

  // Declared first, so it stands before the constructor registers anything, and goes after the
  // pointers are released.
  const testing_support::TestInstallation installation_;
  com::Ptr<LexmatchScanner> scanner_;
  com::Ptr<LexmatchExpression> list_;
  com::Ptr<LexmatchExpression> found_;
};

TEST_F(LexmatchTest, JudgesConditionsAndMarksTheirWords) {
  // Outside a condition the joining flags mean nothing: in the first case "b" is a plain keyword
  // in spite of its NOT. The third reads "red AND green OR NOT blue", so an empty text is a hit
  // with no words, while "red blue" fails both clauses. In the fourth, the NOT of the first term
  // is ignored. A blank term never occurs, so "a" joined with one cannot hold.
  const struct {
    Entries entries;
    std::vector<std::pair<std::u16string_view, const char*>> scans;
  } kCases[] = {
      {{{u"a"}, {u"b", kNot | kAnd | kFound | 7}, {u"c", kLastTerm}},
       {{u"c b a", "a,b,c"}, {u"b", "b"}, {u"", kNoHit}}},
      {{{u"abc", 0x20000002}, {u"xyz", 0x51000003}}, {{u"abc", "abc"}, {u"abc xyz", kNoHit}, {u"xyz", kNoHit}}},
      {{{u"red", kFirstTerm}, {u"green", kAnd}, {u"blue", kNot | kLastTerm}},
       {{u"red green blue", "red,green"}, {u"red blue", kNoHit}, {u"red", "red"}, {u"", ""}, {u"blue", kNoHit}}},
      {{{u"a", kFirstTerm | kNot}, {u"b"}, {u"c", kJoiner | kLastTerm}, {u"d", kAnd}},
       {{u"a", "a"}, {u"b", kNoHit}, {u"c b", "b,c"}, {u"b d", "d"}}},
      // The condition ends with its second last term, and the next one with the list.
      {{{u"a", kFirstTerm},
        {u"b", kFirstTerm | kAnd},
        {u"c", kLastTerm | kAnd},
        {u"d", kLastTerm | kAnd},
        {u"e", kFirstTerm},
        {u"f", kAnd}},
       {{u"a b c", kNoHit}, {u"d e", kNoHit}, {u"a b c d e", "a,b,c,d"}, {u"e f", "e,f"}}},
      {{{u""}, {u" \u00A0\u00AD"}, {u"a", kFirstTerm}, {u"", kAnd | kLastTerm}, {u"b"}},
       {{u"a  x", kNoHit}, {u"a b", "b"}}},
      {{}, {{u"a", kNoHit}}},
  };
  for (const auto& c : kCases) {
    // One filling serves all texts of a case, so a scan that left something behind in the list
    // would show in the next.
    Fill(c.entries);
    for (const auto& [text, found] : c.scans) EXPECT_EQ(Found(text), found) << text::ToUtf8(text);
  }
}

TEST_F(LexmatchTest, FindsWordsAndPhrases) {
  // kInside is found only when whole words are not asked for, kWhole in both ways, kNever in
  // neither.
  enum Occurs { kNever, kInside, kWhole };
  // Digits touch like letters, so "win" is only inside "win32", but an underscore does not. "c++"
  // may be followed by "x" because it does not itself end with a letter or digit. The Cyrillic рот
  // must not pass for the Latin "pot", though look-alikes of "paypal" do count.
  const struct {
    std::u16string word;
    std::u16string_view text;
    Occurs occurs;
  } kCases[] = {
      {u"Cheap", u"so CHEAP!", kWhole},
      {u"sex", u"Essex sextant", kInside},
      {u"sex", u"Essex sextant_sex", kWhole},
      {u"win", u"win32", kInside},
      {u"мир", u"МИРОВОЙ", kInside},
      {u"caf", u"café", kInside},
      {u"cafe", u"cafe\u0301", kNever},
      {u"café", u"CAFE\u0301", kWhole},
      {u"satış", u"SATIŞ", kWhole},
      {u"casino", u"casıno", kWhole},
      {u"ne\u0301e", u"née", kWhole},
      {u"việt", u"vie\u0323\u0302t", kWhole},
      {u"한국", u"\u1112\u1161\u11AB\u1100\u116E\u11A8", kWhole},
      {u"q\u0303x", u"Q\u0303X", kWhole},
      {u"cheap", u"ch\u00ADea\u200Bp\u2060", kWhole},
      {u"ch\u00ADeap", u"\uFEFFc\u200Dh\U000E0020eap", kWhole},
      {u"heap", u"c\u200Bheap", kInside},
      {u"ΟΔΌΣ", u"οδός", kWhole},
      {u"\U00010400", u"\U00010428", kWhole},
      {u"a", u"\U00010428a", kInside},
      {u"sale", u"\u2764\uFE0Fsale😀", kWhole},
      {u"$100", u"US$100.", kWhole},
      {u"c++", u"c++x", kWhole},
      {u"icloud", u"your 𝕚ℂ𝕝𝕠𝕦𝕕", kWhole},
      {u"casino", u"Cаsіnо", kWhole},  // with Cyrillic letters
      {u"кот", u"iPhone КОТ", kWhole},
      {u"paypal", u"Your раураІ account", kWhole},
      {u"paypal", u"р а у р а І", kWhole},
      {u"pot", u"Это рот", kNever},
      {u"pot", u"рот", kNever},
      {u"рот", u"Это рот", kWhole},
      {u"a*c", u"abc", kNever},
      {u"free \t money", u"Free\r\n\u00A0\u3000money", kWhole},
      {u"free money", u"freemoney", kNever},
      {u"发票", u"代开发票优惠", kWhole},
      {u"セール", u"スーパーセール中", kWhole},
      {u"ฟรี", u"รับฟรีวันนี้", kWhole},
      {u"iphone", u"买iPhone吧", kWhole},
      {u"free money", u"Get f r e e   m.o.n.e.y now", kWhole},
      {u"after", u"before\0 \0af\0ter"sv, kWhole},  // mail programs show nothing for a zero
  };
  for (const auto& c : kCases) {
    Fill({{c.word}});
    EXPECT_EQ(Found(c.text, true) != kNoHit, c.occurs == kWhole) << text::ToUtf8(c.text);
    EXPECT_EQ(Found(c.text, false) != kNoHit, c.occurs != kNever) << text::ToUtf8(c.text);
  }
}

TEST_F(LexmatchTest, ReadsEachKindOfContent) {
  // "one two" and "onetwo" are both listed because neighbouring table cells have to match either
  // way. "hidden" stands only in a comment of the page.
  Fill({{u"cheap"}, {u"one two"}, {u"onetwo"}, {u"hidden"}, {u"café"}});
  const std::u16string page(u"\0ch<b>ea</b>p<table><td>one<td>two</table><!-- hidden -->caf&eacute"sv);
  EXPECT_EQ(Found(kHtmlUtf16, StreamOf(page)), "cheap,one two,onetwo,café");
  EXPECT_EQ(Found(kHtmlBytes, StreamOf(text::ToUtf8(page))), "cheap,one two,onetwo,café");
  // Read as plain text, the same page has its tags between the letters, so the other words are
  // broken up and only the one in the comment is whole.
  EXPECT_EQ(Found(kPlainUtf16, StreamOf(page)), "hidden");
  // Here é is the two bytes of UTF-8, in the next line the single byte 0xE9. Neither line treats
  // the bytes as HTML, so "<hidden>" there is found as a word.
  EXPECT_EQ(Found(kPlainBytes, StreamOf("\0 caf\xC3\xA9"sv)), "café");
  EXPECT_EQ(Found(kOtherBytes, StreamOf("<hidden>caf\xE9"sv)), "hidden,café");

  std::u16string deep;
  // Leaves 200,000 elements open within one another, which a reader that calls itself for each
  // could not bear on its stack.
  for (int i = 0; i < 100'000; ++i) deep += u"<div><b>";
  EXPECT_EQ(Found(kHtmlUtf16, StreamOf(deep + u"ch<i>eap")), "cheap");

  // A null BSTR is by convention an empty string, so it is scanned without a hit and not refused.
  com::Variant null_text;
  null_text.vt = VT_BSTR;
  null_text.bstrVal = nullptr;
  EXPECT_EQ(Found(kText, null_text), kNoHit);
}

TEST_F(LexmatchTest, FindsAWordThatStraddlesTwoBlocks) {
  // The last two must not be found: é is followed by a further letter, and "c" stands only in
  // "cc". They would appear if a boundary made a word seem to end.
  Fill({{u"é\U00010400 b"}, {u"é"}, {u"c"}});
  // The inserted text has 11 UTF-16 units, or 15 bytes in UTF-8, and starts 16 to 0 places before
  // place 65,536. So that place falls on each point within it, also between the halves of a
  // surrogate pair and between a letter and its accent.
  for (size_t before = 64 * 1024 - 16; before <= 64 * 1024; ++before) {
    std::u16string text = u"E\u0301\U00010428  \u00ADb cc";
    text.insert(0, before, '.');
    EXPECT_EQ(Found(text), "é\U00010400 b") << before;
    for (const Content content : {kPlainUtf16, kHtmlUtf16}) EXPECT_EQ(Found(content, StreamOf(text)), "é\U00010400 b");
    EXPECT_EQ(Found(kPlainBytes, StreamOf(text::ToUtf8(text))), "é\U00010400 b") << before;
  }
}

TEST_F(LexmatchTest, KeepsToItsInterface) {
  Fill({{u"b", 0x20FE0005}, {u"A", kAnd | kLastTerm}, {u"b"}});
  // "b" comes twice, once from the condition and once from the keyword. ExpressionResult() below
  // gives it once.
  EXPECT_EQ(Found(u"a b c"), "b,A,b");
  com::Bstr text;
  EXPECT_EQ(found_->ExpressionResult(com::Bstr(u", ").get(), text.Out()), S_OK);
  EXPECT_EQ(text.view(), u"b, A");
  DWORD flags = 0;
  EXPECT_EQ(found_->GetFirstWord(&flags, text.Out()), S_OK);
  // The operand 0x20FE0005 comes back with kFound added and its other bits unchanged.
  EXPECT_EQ(flags, 0x20FF0005u);
  EXPECT_EQ(FoundText(*list_), u"") << "the list itself stays as it was";

  // The scans above have already used the list, so what they prepared from it must not serve the
  // next one unchanged.
  EXPECT_EQ(list_->Add(0, com::Bstr(u"c").get()), S_OK);
  EXPECT_EQ(Found(u"c"), "c") << "an entry that was added after a scan";
  EXPECT_NE(IdOf(*list_), IdOf(*com::Create<LexmatchExpression>(CLSID_LexmatchExpression)));

  // In turn: an unknown content, a stream where a BSTR is due, a BSTR where a stream is due, and
  // an empty variant.
  const std::pair<LONG, com::Variant> kRefused[] = {
      {1203, StreamOf(u"c"sv)}, {kText, StreamOf(u"c"sv)}, {kPlainUtf16, com::Variant(u"c")}, {kText, {}}};
  for (const auto& [content, value] : kRefused) {
    LexmatchExpression* list = list_.get();
    // Starts as 1, so that the 0 expected below must have been written by the call.
    SHORT found = 1;
    EXPECT_EQ(scanner_->Scan(&list, content, value, 1, &found), E_INVALIDARG);
    EXPECT_EQ(found, 0);
    // A refused scan must not exchange the list. Here this matters doubly, as the pointer was
    // passed without a reference of its own.
    EXPECT_EQ(list, list_.get());
  }
}

TEST_F(LexmatchTest, TakesLongListsAndWordsThatAreEachOthersEndings) {
  const com::Variant text(std::u16string(1'000'000, 'a').append(u" a65535"));
  const auto time_of_a_scan = [&] {
    Scan(*scanner_, list_, kText, com::Variant(u""), false);  // builds the list
    // Counts processor time, which depends less on what else the machine does than the time of day
    // would.
    return testing_support::ProcessorMilliseconds([&] { found_ = Scan(*scanner_, list_, kText, text, false); });
  };
  Fill({{u"a"}});
  const double for_one_word = time_of_a_scan();

  Entries entries;
  // At nearly each of the million places all 3000 words end. Visiting them each time would take
  // about three billion steps.
  for (size_t size = 1; size <= 3000; ++size) entries.push_back({std::u16string(size, 'a')});
  while (entries.size() < 65'536) entries.push_back({u'a' + text::FromUtf8(std::to_string(entries.size()))});
  Fill(entries);
  // The measure is a scan for one word on the same machine, so the limit holds on slow and fast
  // ones alike.
  EXPECT_LT(time_of_a_scan(), 100 * for_one_word) << "each ending is visited at each place";
  EXPECT_EQ(FoundWords(*found_).size(), 3000u + 2);  // with a6553 and a65535
  // The long run of "a" is longer than any entry and has no boundary inside, so only the last word
  // stands alone.
  EXPECT_EQ(Found(kText, text, true), "a65535");
}

TEST_F(LexmatchTest, ServesSeveralThreadsWithOneList) {
  Entries entries;
  for (int i = 0; i < 1000; ++i) entries.push_back({text::FromUtf8("word" + std::to_string(i))});
  Fill(entries);
  std::vector<std::jthread> threads;
  // Each thread takes every fourth entry: the second one 1, 5, 9 and so on. No scan comes before,
  // so the first scans also meet while the list is being prepared.
  for (size_t first = 0; first < 4; ++first) {
    threads.emplace_back([&, first] {
      for (size_t i = first; i < entries.size(); i += 4) {
        // The result stays local, because found_ would be shared by the threads. Whole words keep
        // "word1" from being found in "word10".
        const auto found = Scan(*scanner_, list_, kText, com::Variant(u"a " + entries[i].word), true);
        ASSERT_TRUE(found);
        ASSERT_EQ(FoundText(*found), entries[i].word);
      }
    });
  }
}

// What a scan has to find in a text of ASCII, worked out the plain way.
class PlainSearch {
 public:
  PlainSearch(const std::u16string& text, bool whole_words)
      : texts_{Plain(text), Plain(text::WithLettersJoined(text) + u'\n')}, whole_words_(whole_words) {}

  std::string Found(const std::vector<Entries>& conditions) const {
    std::string words;
    bool is_hit = false;
    // Conditions and terms are taken in the list's order, which is also that of the words the
    // scanner marks, so the two strings can be compared directly.
    for (const Entries& terms : conditions) {
      if (!Holds(terms)) continue;
      is_hit = true;
      for (const Entry& term : terms) {
        if (!(term.operand & kNot) && Occurs(term.word)) words += (words.empty() ? "" : ",") + text::ToUtf8(term.word);
      }
    }
    return is_hit ? words : kNoHit;
  }

 private:
  // Lowers the letters and turns each run of white space into one blank: "A \n B" becomes "a b".
  // Words and texts both pass through it.
  static std::u16string Plain(std::u16string_view text) {
    std::u16string plain;
    for (const char16_t c : text) {
      if (!text::IsSpace(c))
        plain += text::ToLowerAscii(c);
      else if (!plain.ends_with(' '))
        plain += ' ';
    }
    return plain;
  }
  bool IsWithinWord(const std::u16string& text, size_t at) const {
    // A place lies within a word when letters or digits stand on both sides. At the end of the
    // text the string gives its closing zero, which is neither, so the end is a boundary.
    return whole_words_ && at > 0 && std::isalnum(text[at - 1]) && std::isalnum(text[at]);
  }
  bool Occurs(std::u16string_view entered) const {
    const std::u16string word = Plain(entered);
    return std::ranges::any_of(texts_, [&](const std::u16string& text) {
      // Goes on one place after each find, so overlapping occurrences are tried too: "aa" in "aaa"
      // at 0 and at 1. A word that is only a blank is never found.
      for (size_t at = text.find(word); at != text.npos && word != u" "; at = text.find(word, at + 1)) {
        if (!IsWithinWord(text, at) && !IsWithinWord(text, at + word.size())) return true;
      }
      return false;
    });
  }
  bool Holds(const Entries& terms) const {
    bool any = false, all = false;
    for (const Entry& term : terms) {
      // A term without AND closes the clause before it and opens a new one that is true so far.
      // For "a AND b OR c" with only "c" present, the first clause adds false to `any`, and the
      // last leaves `all` true.
      if (!(term.operand & kAnd)) any |= std::exchange(all, true);
      // With NOT the term is true when its word is absent.
      all &= Occurs(term.word) != bool(term.operand & kNot);
    }
    return any || all;
  }

  const std::array<std::u16string, 2> texts_;  // as it is written, and with the words whose letters stand apart
  const bool whole_words_;
};

TEST_F(LexmatchTest, AgreesWithAPlainSearch) {
  // The fixed seed gives the same lists and texts in each run, so a failure can be repeated.
  std::mt19937 random(1);
  const auto some_text = [&](size_t longest) {
    // Few letters, so that words overlap; now and then a rare one, so that not every state has a row.
    constexpr std::u16string_view kOften = u"aaabbAB1  \n-", kSeldom = u"cdefghijklmnopqrstuvwxyz23456789.,;:!?()";
    std::u16string text(1 + random() % longest, 0);
    // Five of six letters on average come from the frequent ones.
    for (char16_t& c : text) c = random() % 6 ? kOften[random() % kOften.size()] : kSeldom[random() % kSeldom.size()];
    return text;
  };
  for (int round = 0; round < 400; ++round) {
    // Odd rounds have 1 to 3 conditions and even ones 1 to 150, so both small and large automatons
    // are built.
    std::vector<Entries> conditions(1 + random() % (round % 2 ? 3 : 150));
    Entries entries;
    for (Entries& terms : conditions) {
      terms = {{some_text(7)}};
      while (random() % 2) terms.push_back({some_text(3), DWORD(random() & (kAnd | kNot))});
      // A condition of a single term gets both flags on that term. The first term never has NOT or
      // AND, so PlainSearch needs no rule for ignoring them.
      terms.front().operand |= kFirstTerm;
      terms.back().operand |= kLastTerm;
      entries.insert(entries.end(), terms.begin(), terms.end());
    }
    Fill(entries);
    for (int scan = 0; scan < 10; ++scan) {
      // One entry's word is put in on purpose, since random text alone would seldom contain the
      // longer ones. Its neighbours are random, so it may or may not stand as a whole word.
      const std::u16string text = some_text(100) + entries[random() % entries.size()].word + some_text(100);
      // The first five scans of a list ask for whole words and the other five do not, so one list
      // has to serve both.
      ASSERT_EQ(Found(text, scan < 5), PlainSearch(text, scan < 5).Found(conditions)) << text::ToUtf8(text);
    }
  }
}

}  // namespace
}  // namespace lexmatch
