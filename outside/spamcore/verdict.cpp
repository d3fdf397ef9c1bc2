// A token is a witness when it is much more common in one kind of mail than in the other. The score is the mean of what
// the witnesses say, as logarithms of these ratios. It is no probability: the tokens of a mail are far from
// independent, and a long newsletter would prove anything.
//
// The constants were chosen on real mail; bayes_bench shows what a change does.
#include "outside/spamcore/verdict.h"

#include <cmath>

namespace Spamcore {
namespace {

// A token that was not found in n mails may still be in the next one. It is taken to be in this part of a mail more
// than was counted, so a token can speak for spam only as loudly as the good mail that is known allows.
constexpr double kUnseenInGoodMail = 0.1;
constexpr double kUnseenInSpam = 0.04;
// However much good mail is known, a token does not convict because it was in one of a few spam mails.
constexpr double kMostGoodMailsForEachSpam = 8;

// By which ratio a token becomes a witness. Good mail gets the benefit of the doubt.
constexpr double kSpamRatio = 4;
constexpr double kGoodRatio = 2;

// Witnesses that say nothing: some for every mail, so that a few words prove little, and one for each unknown token,
// because a mail of a kind that was never learnt is in doubt. Heaps of made-up words count only so far.
constexpr double kSilentWitnesses = 40;
constexpr double kMostUnknownForEachWitness = 3;

// Spam begins a little higher while little good mail is known.
double SpamBeginsAt(double good_mails) {
  return 0.58 + 0.8 / std::sqrt(good_mails);
}

}  // namespace

LONG Judge(std::span<const Weight> known, size_t unknown, Experience experience) {
  const double spam_mails = experience.spam_mails, good_mails = experience.good_mails;
  const double doubt_of_spam = kUnseenInGoodMail / std::min(good_mails, kMostGoodMailsForEachSpam * spam_mails);
  const double doubt_of_good = kUnseenInSpam / spam_mails;
  double sum = 0, witnesses = 0;
  for (const Weight& weight : known) {
    const double in_spam = weight.spam / spam_mails, in_good = weight.good / good_mails;
    const double doubt = in_spam > in_good ? doubt_of_spam : doubt_of_good;
    const double ratio = (in_spam + doubt) / (in_good + doubt);
    if (ratio < kSpamRatio && ratio > 1 / kGoodRatio) continue;
    sum += std::log(ratio);
    ++witnesses;
  }
  const double silent = kSilentWitnesses + std::min(double(unknown), kMostUnknownForEachWitness * witnesses);
  return LONG(std::lround((SpamBeginsAt(good_mails) - sum / (witnesses + silent)) * 1e6));
}

}  // namespace Spamcore
