// What the filter says after it was taught.
#include <gtest/gtest.h>

#include "outside/spamcore/mail_text.h"
#include "outside/spamcore/testing/training.h"
#include "platform/testing/installation.h"

namespace spamcore_testing {
namespace {

using Spamcore::kHidden;

class Verdict : public testing::Test {
 protected:
  // Adds to what earlier calls taught, and an empty list adds nothing to its side. One of the
  // lists needs a mail, since MakeWeights gives S_FALSE when nothing is new. A failed ASSERT
  // leaves this function but not the test that called it.
  void Learn(const std::vector<std::string>& spam, const std::vector<std::string>& good) {
    ASSERT_EQ(Teach(files_.spam, spam), S_OK);
    ASSERT_EQ(Teach(files_.good, good), S_OK);
    ASSERT_EQ(MakeWeights(), S_OK);
  }

  // Stands before the files, which ask for the installation's folder when they are made.
  testing_support::TestInstallation installation_;
  const Files files_;
};

TEST_F(Verdict, ThereIsNoneBeforeAHundredMailsOfEachKind) {
  Learn(Texts(SpamText, 500), Texts(GoodText, 99));
  EXPECT_EQ(VerdictOn(SpamText(1)), 0);
  // Neither text has a token, so neither counts as the hundredth good mail, and the weights file
  // stays as it is. GoodText(99) below is the hundredth, as the numbers began at 0.
  ASSERT_EQ(Teach(files_.good, {"", " ... "}), S_OK);
  EXPECT_EQ(MakeWeights(), S_FALSE);
  EXPECT_EQ(VerdictOn(SpamText(1)), 0);
  Learn({}, {GoodText(99)});
  EXPECT_LT(VerdictOn(SpamText(1000)), 0);
  EXPECT_GT(VerdictOn(GoodText(1000)), 0);
}

TEST_F(Verdict, InDoubtAMailIsNotSpam) {
  Learn(Texts(SpamText, 100), Texts(GoodText, 100));
  // Where nothing is known Judge scores 0, and with 100 good mails spam begins at 1.05: the
  // verdict is 1050000. The last text ends at its leading zero, before the spam.
  for (const std::string& text : {std::string(), std::string("cheap pills"), std::string("Wörter, die keiner kennt"),
                                  std::string("\0", 1) + SpamText(1000)}) {
    EXPECT_GT(VerdictOn(text), 0) << text;
  }
}

// In some of a hundred mails of each kind.
TEST_F(Verdict, WordsOfBothKindsExcuseSoonerThanTheyConvict) {
  std::string excuse, charge;
  for (int i = 0; i < 300; ++i) {
    excuse += " good" + std::to_string(i);
    charge += " bad" + std::to_string(i);
  }
  const auto mails = [&](std::string (*make)(int), int with_excuse, int with_charge) {
    std::vector<std::string> texts = Texts(make, 100);
    for (int i = 0; i < with_excuse; ++i) texts[i] += excuse;
    // Charges are handed out from the end and excuses from the start, so no mail gets both as long
    // as the two numbers add up to at most 100.
    for (int i = 0; i < with_charge; ++i) texts[99 - i] += charge;
    return texts;
  };
  // A charge is in 60 of 100 spam mails and 20 of 100 good ones, a ratio of about 3, which is too
  // little to convict. The second lesson makes it 160 and 20 of 200, a ratio of about 8.
  Learn(mails(SpamText, 20, 60), mails(GoodText, 60, 20));
  EXPECT_GT(VerdictOn(charge), 0);
  EXPECT_LT(VerdictOn(SpamText(1000)), 0);
  EXPECT_GT(VerdictOn("claim your prize today" + excuse), 0);
  Learn(mails(SpamText, 0, 100), mails(GoodText, 0, 0));
  EXPECT_LT(VerdictOn(charge), 0);
}

TEST_F(Verdict, AFewSureWordsOutweighManyOrdinaryOnes) {
  std::string ordinary;  // words that are in each good mail, and in every third spam
  for (int i = 0; i < 100; ++i) ordinary += " common" + std::to_string(i);
  std::vector<std::string> spam = Texts(SpamText, 300), good = Texts(GoodText, 300);
  for (size_t i = 0; i < spam.size(); i += 3) spam[i] += ordinary;
  for (std::string& text : good) text += ordinary;
  // An ordinary word has a ratio of about 1/3, so it says -1.1 and weighs 1.1. A word that is
  // common in spam and in no good mail reaches the limit of 50: it says 3.9 and weighs as much.
  Learn(spam, good);
  EXPECT_LT(VerdictOn(SpamText(1000) + ordinary), 0);
  EXPECT_GT(VerdictOn(ordinary), 0);
}

TEST_F(Verdict, ALinkSaysOneThingHoweverLongItIs) {
  const std::string font =
      " https://fonts.example.com/css/family?name=ubuntu&weight=300&subset=latin&display=swap&version=12&format=woff";
  std::vector<std::string> spam = Texts(SpamText, 300);
  for (std::string& text : spam) text += font;
  // Each token of the address is at the limit of 50 and weighs 3 times 3.9, or 11.7. Three of them
  // already reach the 35 that one site may weigh, so the rest add nothing.
  Learn(spam, Texts(GoodText, 300));
  EXPECT_GT(VerdictOn("The minutes are attached, and the printer works again." + font), 0);
  EXPECT_LT(VerdictOn("Claim your prize today." + font), 0);
}

// Else a known good site between them would excuse what a spammer's links say.
TEST_F(Verdict, LinksSpeakForTheirOwnSiteInWhateverOrder) {
  const auto links = [](const std::string& site) {
    std::string first = " https://" + site + "/", second = first;
    for (int i = 0; i < 20; ++i) (i % 2 ? first : second) += "/" + site.substr(0, 4) + std::to_string(i);
    return std::pair(first, second);
  };
  const auto [bad1, bad2] = links("evil.example.com");
  const auto [good1, good2] = links("kind.example.net");
  std::vector<std::string> spam = Texts(SpamText, 300), good = Texts(GoodText, 300);
  // Both sites are known from both kinds of mail: the bad one from each spam and every third good
  // mail, the other from each good mail and every second spam.
  for (size_t i = 0; i < spam.size(); ++i) spam[i] += bad1 + bad2 + (i % 2 ? good1 + good2 : "");
  for (size_t i = 0; i < good.size(); ++i) good[i] += good1 + good2 + (i % 3 ? "" : bad1 + bad2);
  Learn(spam, good);
  const LONG verdict = VerdictOn("Hello" + bad1 + bad2 + good1 + good2);
  // Equal to the millionth, not just on the same side of 0, because the evidence is gathered by
  // site and not by place.
  EXPECT_EQ(VerdictOn("Hello" + bad1 + good1 + bad2 + good2), verdict);
  EXPECT_EQ(VerdictOn("Hello" + good1 + bad1 + good2 + bad2), verdict);
}

TEST_F(Verdict, MadeUpWordsDoNotHideSpam) {
  Learn(Texts(SpamText, 100), Texts(GoodText, 100));
  std::string text = SpamText(1000);
  // Unknown words add at most half of what the known ones weigh, so they leave the whole mail at
  // least two thirds of its score.
  for (int i = 0; i < 3000; ++i) text += " x" + std::to_string(i);
  EXPECT_LT(VerdictOn(text), 0);
}

TEST_F(Verdict, GoodWordsDoNotHideSpam) {
  const auto words = [](const std::string& kind, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += " " + kind + std::to_string(i);
    return text;
  };
  std::vector<std::string> spam = Texts(SpamText, 300), good = Texts(GoodText, 300);
  for (std::string& text : spam) text += words("prize", 60);
  for (std::string& text : good) text += words("report", 500);
  Learn(spam, good);
  const std::string advertisement = words("prize", 30), report = GoodText(1000) + words("report", 500);
  // Over the whole mail the report outweighs the advertisement. It is found because stretches are
  // also judged by themselves, at either end, but a single phrase is not enough for that.
  EXPECT_LT(VerdictOn(report + " " + advertisement), 0);
  EXPECT_LT(VerdictOn(advertisement + " " + report), 0);
  EXPECT_GT(VerdictOn(report + " click here to order."), 0);
}

// Mail programs differ in what they hide.
TEST_F(Verdict, HiddenTextHidesNothingAndExcusesNothing) {
  Learn(Texts(SpamText, 300), Texts(GoodText, 300));
  // The seen and the hidden part are scored apart and the higher score counts, with 0.5 taken off
  // the hidden one. So good text in one part cannot lower the score of the other.
  EXPECT_LT(VerdictOn(SpamText(1000) + kHidden + GoodText(1000)), 0);
  EXPECT_LT(VerdictOn(GoodText(1000) + kHidden + SpamText(1000)), 0);
  EXPECT_GT(VerdictOn(GoodText(1000) + kHidden + GoodText(1001)), 0);
}

TEST_F(Verdict, AWordOfSomeSpamSaysLittleWhileLittleGoodMailIsKnown) {
  const std::string newsletter =
      "autumn catalogue arrived: coats, boots, scarves, gloves, hats, warm colours, thick socks, woollen blankets, "
      "lamps";
  Learn(Texts(SpamText, 2000), Texts(GoodText, 100));
  // Each word is now in 5 of 2005 spam mails and in none of 100 good ones. The doubt of 0.2 / 100
  // keeps the ratio at about 2.2, whose logarithm of 0.8 is below 1.05.
  Learn(std::vector(5, newsletter), {});
  EXPECT_GT(VerdictOn(newsletter), 0);
  // With 2100 good mails the doubt shrinks to 0.2 / 2100 and the ratio of the same words grows to
  // about 27.
  Learn({}, Texts(GoodText, 2000, 100));
  EXPECT_LT(VerdictOn(newsletter), 0);
}

// Spam comes in all languages, while an office teaches good mail in one or two.
TEST_F(Verdict, AForeignWordProvesNothingUntilGoodMailOfItsLanguageIsKnown) {
  const auto german = [](int number) {
    return "Guten Tag, und das ist nicht alles, was wir für Sie und Ihr Büro haben: " + std::to_string(number);
  };
  const std::string letter =
      "Guten Tag, das Protokoll ist für Sie und Ihr Büro, und wir haben es nicht mit der Post geschickt.";
  const std::string link = " http://win.example.com/prize/claim?lucky=winner&bonus=today";
  std::vector<std::string> spam = Texts(SpamText, 300);
  for (int i = 0; i < 100; ++i) spam.push_back(german(i) + " Gewinnen Sie jetzt den Bonus im Casino!" + link);
  // A quarter of the spam is German and none of the good mail, which is below the ten mails that
  // kLeastOfLanguage asks for. So the words that the letter shares with this spam do not convict
  // it.
  Learn(spam, Texts(GoodText, 400));
  EXPECT_GT(VerdictOn(letter), 0);
  EXPECT_LT(VerdictOn(SpamText(1000)), 0);
  EXPECT_LT(VerdictOn(german(1000) + link), 0) << "a link says the same in any language";
  std::string text;
  for (int i = 0; i < 7; ++i) text += letter + ' ';
  // The known language has to come second here: SetLanguage keeps the smaller ratio, so the
  // foreign start does not excuse the words behind it.
  for (int i = 0; i < 20; ++i) text += SpamText(1000 + i) + ' ';
  EXPECT_LT(VerdictOn(text), 0) << "a foreign preface excuses only itself";

  std::vector<std::string> good;
  for (int i = 0; i < 200; ++i) good.push_back(german(i) + " Anbei das Protokoll der Sitzung vom Dienstag.");
  // Now 200 good mails are German. The words of both kinds say little, while those of the casino
  // are known from spam alone and convict.
  Learn({}, good);
  EXPECT_GT(VerdictOn(letter), 0);
  EXPECT_LT(VerdictOn(german(1000) + " Gewinnen Sie jetzt den Bonus im Casino! Gewinnen Sie jetzt!" + link), 0);
}

}  // namespace
}  // namespace spamcore_testing
