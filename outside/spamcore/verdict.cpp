// Each token is a witness: it says how much more common it is in one kind of mail than in the other, as the logarithm
// of that ratio. The score is the mean of what they say, and the surer one is, the more it weighs. So a few that are
// sure outweigh many ordinary words, which a letter needs and a sender can hide in his advertisement. The score is no
// probability: the tokens of a mail are far from independent, and a long newsletter would prove anything.
//
// That a word is German proves nothing where hardly any good German mail is known, and that one is English excuses
// nothing where all good mail is English. So words are judged within their language, of which as much more of the spam
// is known as of the good mail.
//
// The constants were chosen on real mail; bayes_bench shows what a change does.
#include "outside/spamcore/verdict.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace Spamcore {
namespace {

// A token that was not found in n mails may still be in the next one. It is taken to be in this part of a mail more
// than was counted, so a token can speak only as loudly as the mail that is known allows.
constexpr double kUnseen = 0.1;
// None says more than at this ratio, so that a few prove little.
constexpr double kMostRatio = 50;
// Links are harder to disguise than words. But a font or a button that many mails fetch from one site is one thing,
// however many tokens its address has.
constexpr double kWeightOfLink = 2;
constexpr double kMostWeightOfSite = 32;

// Words convict only in a language of which so much good mail is known.
constexpr DWORD kLeastOfLanguage = 10;
constexpr double kForeign = 1e6;
// A language of good mail is taken for no more of one than this.
constexpr double kLeastLanguageRatio = 0.37;

// Weight that says nothing: some for every mail, since a short one proves little, and some for each unknown token,
// because a mail of a kind that was never learnt is in doubt. Heaps of made-up words count only so far.
constexpr double kSilence = 40;
constexpr double kMostSilenceOfUnknown = 0.5;  // of what the witnesses weigh

// An advertisement is spam whatever else stands in the mail. So each stretch of so many tokens is judged by itself,
// too, and has to be so much surer than a whole mail. One site proves less there, or a font would be enough.
constexpr size_t kStretch = 40;
constexpr double kSurerByItself = 1;
constexpr double kMostWeightOfSiteByItself = 22;
// So has what people may not see, such as the texts of a newsletter's pictures.
constexpr double kSurerIfHidden = 0.5;

// Spam begins higher while little good mail is known.
double SpamBeginsAt(double good_mails) {
  return 0.55 + 65 / good_mails;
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
        doubt_of_spam_(kUnseen * part_of_good_),
        doubt_of_good_(kUnseen * part_of_spam_) {}

  // 1 for an unknown one. What has no language is judged the same in any.
  double Of(const Weight& weight, bool has_language = false) const {
    const double ratio = Within(1, weight);
    if (language_ <= 1) return ratio * excuses_[has_language];
    // As if so much less good mail were known. That excuses nothing.
    return ratio > 1 && has_language ? std::max(1.0, Within(language_, weight)) : ratio;
  }

  // Of the words from here on. No foreign part excuses what stands behind one that is known.
  void SetLanguage(const Weight& weight) {
    const double ratio = weight.good < kLeastOfLanguage ? kForeign : std::max(Within(1, weight), kLeastLanguageRatio);
    language_ = std::exchange(has_language_, true) ? std::min(language_, ratio) : ratio;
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
  bool has_language_ = false;
  std::array<double, 2> excuses_ = {1, 1};
};

struct Evidence {
  double sum = 0, weight = 0;

  void Add(double ratio, double times) {
    const double says = std::log(std::clamp(ratio, 1 / kMostRatio, kMostRatio));
    const double weighs = times * std::abs(says);
    sum += weighs * says;
    weight += weighs;
  }
  void operator+=(const Evidence& other) {
    sum += other.sum;
    weight += other.weight;
  }
  void Add(const Evidence& other, double most_weight) {
    const double part = other.weight > most_weight ? most_weight / other.weight : 1;
    sum += part * other.sum;
    weight += part * other.weight;
  }
};

}  // namespace

LONG Judge(const Tokens& tokens, std::span<const Weight> weights, Experience experience) {
  Ratios ratios(experience);
  std::optional<Weight> any_language;
  std::vector<Evidence> said(weights.size());  // by each token
  for (size_t i = 0; i < weights.size(); ++i) {
    const TokenKind kind = tokens.kinds[i];
    if (kind == TokenKind::kLanguage) {
      // What was learnt when languages were not told apart yet says nothing of them.
      if (any_language && any_language->good >= kLeastOfLanguage) ratios.SetLanguage(weights[i]);
      if (!any_language) any_language = weights[i];
    }
    if (!IsKnown(weights[i]) || kind == TokenKind::kLanguage) continue;
    if (kind == TokenKind::kLink) {
      said[i].Add(ratios.Of(weights[i]), kWeightOfLink);
    } else {
      said[i].Add(ratios.Of(weights[i], kind != TokenKind::kForm), 1);
    }
  }
  const auto score = [&](size_t from, size_t to, double most_of_site) {
    Evidence all;
    std::map<std::uint32_t, Evidence> sites;
    int unknown = 0;
    for (size_t i = from; i < to; ++i) {
      unknown += !IsKnown(weights[i]);
      (tokens.kinds[i] == TokenKind::kLink ? sites[tokens.sites[i]] : all) += said[i];
    }
    for (const auto& [host, site] : sites) all.Add(site, most_of_site);
    return all.sum / (all.weight + kSilence + std::min(double(unknown), kMostSilenceOfUnknown * all.weight));
  };
  double highest = std::max(score(0, tokens.seen, kMostWeightOfSite),
                            score(tokens.seen, weights.size(), kMostWeightOfSite) - kSurerIfHidden);
  for (size_t from = 0; from + kStretch / 2 < weights.size(); from += kStretch / 2) {
    const size_t to = std::min(from + kStretch, weights.size());
    highest = std::max(highest, score(from, to, kMostWeightOfSiteByItself) - kSurerByItself);
  }
  return LONG(std::lround((SpamBeginsAt(experience.good_mails) - highest) * 1e6));
}

}  // namespace Spamcore
