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
#include <limits>

namespace Spamcore {
namespace {

// A token that was not found in n mails may still be in the next one. It is taken to be in this part of a mail more
// than was counted, so a token can speak only as loudly as the mail that is known allows.
constexpr double kUnseen = 0.2;
// None says more than at this ratio, so that a few prove little.
constexpr double kMostRatio = 50;
// Links are harder to disguise than words. But a font or a button that many mails fetch from one site is one thing,
// however many tokens its address has.
constexpr double kWeightOfLink = 3;
constexpr double kMostWeightOfSite = 35;

// Words convict only in a language of which so much good mail is known.
constexpr DWORD kLeastOfLanguage = 10;
constexpr double kForeign = 1e6;
// A language of good mail is taken for no more of one than this.
constexpr double kLeastLanguageRatio = 0.37;

// Weight that says nothing: some for every mail, since a short one proves little, and some for each unknown token,
// because a mail of a kind that was never learnt is in doubt. Heaps of made-up words count only so far.
constexpr double kSilence = 40;
constexpr double kMostSilenceOfUnknown = 0.5;  // of what the witnesses weigh

// An advertisement is spam whatever else stands in the mail. So each stretch is judged by itself, too, the shortest
// being two pieces of so many tokens, and has to be surer than a whole mail. The longer a mail is, the less the whole
// says, for anybody can add a long good text.
constexpr size_t kPiece = 10;
double SurerByItself(size_t pieces) {
  return std::clamp(4.8 - 0.4 * std::log2(double(pieces)), 0.75, 2.0);
}
// What people may not see has to be surer, too, such as the texts of a newsletter's pictures.
constexpr double kSurerIfHidden = 0.5;

// Spam begins higher while little good mail is known.
double SpamBeginsAt(double good_mails) {
  return std::min(1.05, 0.8 + 65 / good_mails);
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
  void Add(const Evidence& other, double most_weight) {
    const double part = other.weight > most_weight ? most_weight / other.weight : 1;
    sum += part * other.sum;
    weight += part * other.weight;
  }
  void operator+=(const Evidence& other) {
    sum += other.sum;
    weight += other.weight;
  }
};

// What the tokens of a stretch of text say together.
struct Stretch {
  struct Site {
    std::uint32_t number;
    Evidence said;
  };
  Evidence words;
  std::vector<Site> sites;  // by their numbers
  double unknown = 0;

  Evidence& OfSite(std::uint32_t number) {
    const auto at = std::ranges::lower_bound(sites, number, {}, &Site::number);
    const bool is_new = at == sites.end() || at->number != number;
    return (is_new ? sites.insert(at, {number, {}}) : at)->said;
  }
  Stretch With(const Stretch& next) const {
    Stretch both = {words, {}, unknown + next.unknown};
    both.words += next.words;
    both.sites.reserve(sites.size() + next.sites.size());
    auto mine = sites.begin();
    for (const Site& site : next.sites) {
      while (mine != sites.end() && mine->number < site.number) both.sites.push_back(*mine++);
      both.sites.push_back(site);
      if (mine != sites.end() && mine->number == site.number) both.sites.back().said += mine++->said;
    }
    both.sites.insert(both.sites.end(), mine, sites.end());
    return both;
  }
  double Score() const {
    Evidence all = words;
    for (const Site& site : sites) all.Add(site.said, kMostWeightOfSite);
    return all.sum / (all.weight + kSilence + std::min(unknown, kMostSilenceOfUnknown * all.weight));
  }
};

// Of the whole, or of any part that is sure enough.
double HighestScore(std::vector<Stretch> pieces) {
  if (pieces.empty()) return 0;
  const double surer = SurerByItself(pieces.size());
  double highest = std::numeric_limits<double>::lowest();
  for (; pieces.size() > 1; pieces.resize((pieces.size() + 1) / 2)) {
    for (size_t i = 0; i + 1 < pieces.size(); ++i) {
      Stretch both = pieces[i].With(pieces[i + 1]);
      highest = std::max(highest, both.Score() - surer);
      if (i % 2 == 0) pieces[i / 2] = std::move(both);
    }
    if (pieces.size() % 2 == 1) pieces[pieces.size() / 2] = std::move(pieces.back());
  }
  return std::max(highest, pieces[0].Score());
}

}  // namespace

LONG Judge(const Tokens& tokens, std::span<const Weight> weights, Experience experience) {
  Ratios ratios(experience);
  std::optional<Weight> any_language;
  std::vector<Stretch> seen((tokens.seen + kPiece - 1) / kPiece);
  std::vector<Stretch> hidden((weights.size() - tokens.seen + kPiece - 1) / kPiece);
  for (size_t i = 0; i < weights.size(); ++i) {
    Stretch& piece = i < tokens.seen ? seen[i / kPiece] : hidden[(i - tokens.seen) / kPiece];
    const TokenKind kind = tokens.kinds[i];
    if (!IsKnown(weights[i])) ++piece.unknown;
    if (kind == TokenKind::kLanguage) {
      // What was learnt when languages were not told apart yet says nothing of them.
      if (any_language && any_language->good >= kLeastOfLanguage) ratios.SetLanguage(weights[i]);
      if (!any_language) any_language = weights[i];
    } else if (!IsKnown(weights[i])) {
      continue;
    } else if (kind == TokenKind::kLink) {
      piece.OfSite(tokens.sites[i]).Add(ratios.Of(weights[i]), kWeightOfLink);
    } else {
      piece.words.Add(ratios.Of(weights[i], kind != TokenKind::kForm), 1);
    }
  }
  const double highest = std::max(HighestScore(std::move(seen)), HighestScore(std::move(hidden)) - kSurerIfHidden);
  return LONG(std::lround((SpamBeginsAt(experience.good_mails) - highest) * 1e6));
}

}  // namespace Spamcore
