// A token is a witness when it is much more common in one kind of mail than in the other. The score is the mean of what
// the witnesses say, as logarithms of these ratios. It is no probability: the tokens of a mail are far from
// independent, and a long newsletter would prove anything.
//
// That a word is German proves nothing where hardly any good German mail is known, and that one is English excuses
// nothing where all good mail is English. So words are judged within their language. The common ones of the mail, such
// as "the" and "you", tell how much more of the spam is in it than of the good mail.
//
// The constants were chosen on real mail; bayes_bench shows what a change does.
#include "outside/spamcore/verdict.h"

#include <algorithm>
#include <cmath>

#include "outside/spamcore/languages.h"

namespace Spamcore {
namespace {

// A token that was not found in n mails may still be in the next one. It is taken to be in this part of a mail more
// than was counted, so a token can speak for spam only as loudly as the good mail that is known allows.
constexpr double kUnseenInGoodMail = 0.1;
constexpr double kUnseenInSpam = 0.13;
// However much good mail is known, a token does not convict because it was in one of a few spam mails.
constexpr double kMostGoodMailsForEachSpam = 8;

// By which ratio a token becomes a witness. Good mail gets the benefit of the doubt.
constexpr double kSpamRatio = 4;
constexpr double kGoodRatio = 2.5;
// None says more than at this ratio, so that a few prove little.
constexpr double kMostRatio = 50;
// Links are harder to disguise than words.
constexpr int kVoicesOfLink = 2;

// A language of spam is taken for a little more of one than it is, and one of good mail for no more than this.
constexpr double kDoubtOfLanguage = 1.3;
constexpr double kLeastLanguageRatio = 0.37;

// Witnesses that say nothing: some for every mail, since a short one proves little, and a half one for each unknown
// token, because a mail of a kind that was never learnt is in doubt. Heaps of made-up words count only so far.
constexpr double kSilentWitnesses = 20;
constexpr double kVoicesOfUnknown = 0.5;
constexpr double kMostUnknownForEachWitness = 1.5;

// Spam begins higher while little good mail is known.
double SpamBeginsAt(double good_mails) {
  return 0.35 + 40 / good_mails;
}

bool IsKnown(const Weight& weight) {
  return weight.spam != 0 || weight.good != 0;
}

// How much more common a token is in spam than in good mail.
class Ratios {
 public:
  explicit Ratios(Experience experience)
      : part_of_spam_(1.0 / experience.spam_mails),
        part_of_good_(1.0 / experience.good_mails),
        doubt_of_spam_(kUnseenInGoodMail * std::max(part_of_good_, part_of_spam_ / kMostGoodMailsForEachSpam)),
        doubt_of_good_(kUnseenInSpam * part_of_spam_) {}

  // 1 for an unknown one. What has no language is judged the same in any.
  double Of(const Weight& weight, bool has_language = false) const {
    const double ratio = Within(1, weight);
    if (language_ <= 1) return ratio * excuses_[has_language];
    // As if so much less good mail were known. That excuses nothing.
    return ratio > 1 && has_language ? std::max(1.0, Within(language_, weight)) : ratio;
  }

  void SetLanguage(const Tokens& tokens, std::span<const Weight> weights) {
    std::vector<double> ratios;
    for (const size_t place : CommonWordsIn(tokens)) {
      if (IsKnown(weights[place])) ratios.push_back(Of(weights[place]));
    }
    if (ratios.empty()) return;
    const auto middle = ratios.begin() + std::ssize(ratios) / 2;
    std::ranges::nth_element(ratios, middle);
    language_ = *middle > 1 ? std::pow(*middle, kDoubtOfLanguage) : std::max(*middle, kLeastLanguageRatio);
    excuses_[true] = 1 / language_;
  }

 private:
  double Within(double language, const Weight& weight) const {
    const double in_spam = weight.spam * part_of_spam_, in_good = language * weight.good * part_of_good_;
    const double doubt = in_spam > in_good ? language * doubt_of_spam_ : doubt_of_good_;
    return (in_spam + doubt) / (in_good + doubt);
  }

  const double part_of_spam_, part_of_good_;
  const double doubt_of_spam_, doubt_of_good_;
  double language_ = 1;
  std::array<double, 2> excuses_ = {1, 1};
};

// The sum of logarithms, most of which are never taken: factors are first multiplied as long as that is exact enough.
class LogarithmOfProduct {
 public:
  void Add(double factor) {
    product_ *= factor;
    if (product_ < 1e200 && product_ > 1e-200) return;
    sum_ += std::log(product_);
    product_ = 1;
  }
  double value() const { return sum_ + std::log(product_); }

 private:
  double sum_ = 0, product_ = 1;
};

}  // namespace

LONG Judge(const Tokens& tokens, std::span<const Weight> weights, Experience experience) {
  Ratios ratios(experience);
  ratios.SetLanguage(tokens, weights);
  LogarithmOfProduct sum;
  int witnesses = 0, unknown = 0;
  for (size_t i = 0; i < weights.size(); ++i) {
    const TokenKind kind = tokens.kinds[i];
    const double ratio = ratios.Of(weights[i], kind == TokenKind::kWord || kind == TokenKind::kPhrase);
    unknown += !IsKnown(weights[i]);
    if ((ratio < kSpamRatio && ratio > 1 / kGoodRatio) || !IsKnown(weights[i])) continue;
    const int voices = kind == TokenKind::kLink ? kVoicesOfLink : 1;
    for (int voice = 0; voice < voices; ++voice) sum.Add(std::clamp(ratio, 1 / kMostRatio, kMostRatio));
    witnesses += voices;
  }
  const double silent = kSilentWitnesses + std::min(kVoicesOfUnknown * unknown, kMostUnknownForEachWitness * witnesses);
  return LONG(std::lround((SpamBeginsAt(experience.good_mails) - sum.value() / (witnesses + silent)) * 1e6));
}

}  // namespace Spamcore
