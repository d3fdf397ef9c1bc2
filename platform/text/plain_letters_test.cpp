/*
 * Checks the four functions that see through disguised letters, with letters that must change
 * beside those that must stay. Results are compared in UTF-8 in most places, where an empty
 * expectation for a second look means that it found nothing.
 */
#include "platform/text/plain_letters.h"

#include <gtest/gtest.h>

#include "platform/text/convert.h"

namespace {

TEST(PlainLettersTest, ReadsAWordAsPeopleDo) {
  const struct {
    const char16_t* text;
    const char16_t* plain;
  } cases[] = {
      {u"Your 𝕚ℂ𝕝𝕠𝕦𝕕 is full", u"Your iCloud is full"},
      {u"𝐖𝐢𝐧 𝟓𝟎𝟎 €", u"Win 500 €"},
      {u"ＦＲＥＥ Ⓕⓡⓔⓔ 🅵🆁🅴🅴 ꜰʀᴇᴇ ᶠʳᵉᵉ", u"FREE Free FREE free free"},
      {u"f̶r̶e̶e̶ m̲o̲n̲e̲y̲", u"free money"},
      {u"раypal, Cаsіnо, аррӏе, ցoogle, Αmazon", u"paypal, Casino, apple, google, Amazon"},
      {u"fr\u200Ce\u034Fe m\u2061on\uFE00ey f\u00ADree", u"free money free"},
      {u"fr\u0001ee\tm\u000Bon\u007Fey\r\nf\u0081ree", u"free\tmoney\r\nfree"},
      {u"free\u2009money\u2800now\u3164!", u"free money now !"},
      {u"Get \u202Eeerf\u202C m\u202Eyeno\n\u202E😀!won", u"Get free money\nnow!😀"},
      {u"ꓝꓣꓰꓰ ᏟᎪᏚH ᗷOᑎUS ᎳᏆN", u"FREE CASH BONUS WIN"},
      {u"c\u0323as\u030Ci\uFFF9no \U000E0041re\u0301sume\u0301", u"cašino résumé"},
      // What is no mask.
      {u"Re: отпуск, кот на iPhone", u"Re: отпуск, кот на iPhone"},
      {u"рік, συν, ΝΕΟ ΤΟ ΚΟΤΑ", u"рік, συν, ΝΕΟ ΤΟ ΚΟΤΑ"},
      {u"größer, Łódź, İstanbul, 東京, ½ m² № 7 ™", u"größer, Łódź, İstanbul, 東京, ½ m² № 7 ™"},
      {u"Việt Nam, é", u"Việt Nam, é"},
      {u"👍🇩🇪", u"👍🇩🇪"},
  };
  for (const auto& [text, plain] : cases) {
    // The result may point into it, so it has to live until the comparison is done.
    std::u16string room;
    EXPECT_EQ(text::ToUtf8(text::InPlainLetters(text, &room)), text::ToUtf8(plain));
  }
}

TEST(PlainLettersTest, JoinsLettersThatStandApart) {
  EXPECT_EQ(text::WithLettersJoined(u"W i n   c a s h, f.r.e.e s-p-i-n-s!"), u"Win   cash, free spins!");
  // Nothing here reaches three letters: "B a" is stopped by a digit, and "e.g" and "東 京" have two
  // each.
  EXPECT_EQ(text::WithLettersJoined(u"Is plan B a 1 2 3, e.g. in 東 京?"), u"");
  // The 14 units before the first word are cut, for half of them is more than 5. The 10 units
  // between the two words are not, for half of them is just 5.
  EXPECT_EQ(text::WithLettersJoined(u"Words and the U.S.A. and the U.K.A. and more words", 5),
            u"… the USA. and the UKA. and …");
  // The long word has no blank within reach from either side, so it vanishes whole.
  EXPECT_EQ(text::WithLettersJoined(u"a.b.c, " + std::u16string(90, 'x') + u" d.e.f", 10), u"abc, … def");
}

TEST(PlainLettersTest, ReadsWordsOfOtherAlphabetsAsLatinOnes) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"раураІ", u"paypal"},
      {u"рау\u200Bра\u2060І", u"paypal"},
      {u"Your саѕһ and ассоunt, ΒΟΝUS", u""},  // have letters that are rare or Latin
      {u"Get рау now", u"Get pay now"},
      {u"ВІТСОІΝ 100%", u"BITCOIN 100%"},
      // What may stand in its own language.
      {u"Re: нет", u""},
      {u"Вот сор, это рок на iPhone", u""},
      {u"ΤΟ ΝΕΟ σπίτι", u""},
      {u"Hello", u""},
  };
  for (const auto& [text, read] : cases) EXPECT_EQ(text::ToUtf8(text::WithLatinWords(text)), text::ToUtf8(read));
}

TEST(PlainLettersTest, LeavesAccentsOut) {
  std::u16string room;
  // "ß" is a letter of its own and "й" is not Latin, so both stay while the accents around them
  // go.
  EXPECT_EQ(text::WithoutAccents(u"Cạsínó, größer, Łódź, й", &room), u"Casino, großer, Lodz, й");
}

}  // namespace
