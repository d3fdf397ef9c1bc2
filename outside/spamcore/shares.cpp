/*
 * Merges what installations have learnt and adds up their counts. A share is a head and a sorted
 * list of counts. Newest picks shares by their heads, and the adding walks the lists side by side,
 * which works only while they stay sorted by token. A Tally gathers raw tokens and sorts them in
 * batches.
 */
#include "outside/spamcore/shares.h"

#include <algorithm>
#include <tuple>

namespace Spamcore {
namespace {

// Tokens are counted in batches, each at least as large as what is counted already.
constexpr size_t kLeastBatch = 1 << 20;

// Walks two sorted lists. `add` puts a count into the row of its token, which is zeroed when it is new.
template <class Row, class Add>
std::vector<Row> Merge(std::span<const Row> rows, std::span<const Count> counts, Add add) {
  std::vector<Row> merged;
  merged.reserve(rows.size() + counts.size());
  auto row = rows.begin();
  // Rows up to and including the count's token are copied first, so a row for that token, if there
  // is one, is now the last. Rows 2:5 and 7:1 with counts 2:1 and 4:3 give 2:6, 4:3 and 7:1.
  for (const Count& count : counts) {
    while (row != rows.end() && row->token <= count.token) merged.push_back(*row++);
    if (merged.empty() || merged.back().token != count.token) merged.emplace_back().token = count.token;
    add(merged.back(), count.mails);
  }
  merged.insert(merged.end(), row, rows.end());
  return merged;
}

std::vector<Count> Added(std::span<const Count> a, std::span<const Count> b) {
  return Merge(a, b, [](Count& row, std::uint32_t mails) { row.mails = Sum(row.mails, mails); });
}

std::vector<Count> Counted(std::vector<Token> tokens) {
  // Sorting puts equal tokens side by side, so each run becomes one count, and the result is
  // sorted as Merge needs it.
  std::ranges::sort(tokens);
  std::vector<Count> counts;
  for (const Token token : tokens) {
    if (counts.empty() || counts.back().token != token) counts.push_back({token, 0});
    ++counts.back().mails;
  }
  return counts;
}

}  // namespace

Shares Newest(Shares shares, const Shares& more) {
  const auto owner = [](const Share& share) { return std::pair(share.head.installation, share.head.side); };
  shares.insert(shares.end(), more.begin(), more.end());
  // Descending, so that the first share of each owner has the highest stamp and is the one that
  // unique keeps. Of stamps 3 and 5 for the same owner, 5 stays. Mails and tokens settle equal
  // stamps, whichever list came first.
  std::ranges::sort(shares, std::greater(), [&](const Share& share) {
    return std::tuple(owner(share), share.head.stamp, share.head.mails, share.head.tokens);
  });
  shares.erase(std::ranges::unique(shares, {}, owner).begin(), shares.end());
  return shares;
}

// Compares heads in order and never the counts, so both lists should have the order that Newest
// gives.
bool AreSame(const Shares& a, const Shares& b) {
  return std::ranges::equal(a, b, {}, &Share::head, &Share::head);
}

std::vector<Weight> AddUp(const Shares& shares) {
  std::vector<Weight> weights;
  for (const Share& share : shares) {
    const auto side = share.head.side == Side::kSpam ? &Weight::spam : &Weight::good;
    weights = Merge<Weight>(weights, share.counts,
                            [&](Weight& row, std::uint32_t mails) { row.*side = Sum(row.*side, mails); });
  }
  return weights;
}

std::uint32_t MailsOn(Side side, const Shares& shares) {
  std::uint32_t mails = 0;
  for (const Share& share : shares) mails = Sum(mails, share.head.side == side ? share.head.mails : 0);
  return mails;
}

void Tally::AddMail(std::span<const Token> tokens) {
  // The batch limit grows with the counts, so the long list is not merged again for every few
  // mails. It is 1,048,576 tokens at first, and three million once as many different tokens are
  // counted.
  if (uncounted_.size() > std::max(kLeastBatch, counts_.size())) {
    // AddedTo still reads the uncounted tokens, so they can be cleared only afterwards.
    counts_ = AddedTo({});
    uncounted_.clear();
  }
  uncounted_.insert(uncounted_.end(), tokens.begin(), tokens.end());
  ++mails_;
}

// Changes nothing in the tally, so a caller whose save fails can try again.
std::vector<Count> Tally::AddedTo(std::span<const Count> others) const {
  return Added(others, Added(counts_, Counted(uncounted_)));
}

}  // namespace Spamcore
