// What installations have learnt, and how it is merged and added up.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace Spamcore {

using Token = std::uint64_t;  // the hash of its text

// In how many mails a token was found.
#pragma pack(push, 4)
struct Count {
  Token token;
  std::uint32_t mails;
};
#pragma pack(pop)

// The same, for both kinds of mail and all installations.
struct Weight {
  Token token;
  std::uint32_t spam;
  std::uint32_t good;
};

// Only a weights file knows which kind of mail a share is about. A token file is one or the other by its name.
enum class Side : std::uint32_t { kUnsaid, kSpam, kGood };

struct ShareHead {
  std::uint64_t installation;
  std::uint64_t stamp;  // rises with every change
  Side side;
  std::uint32_t mails;
  std::uint64_t tokens;

  bool operator==(const ShareHead&) const = default;
};

// What one installation has learnt from one kind of mail. The counts belong to someone else.
struct Share {
  ShareHead head;
  std::span<const Count> counts;  // sorted by token
};
using Shares = std::vector<Share>;

// The newest share of each installation and side, in an order that does not depend on that of the arguments.
Shares Newest(Shares shares, const Shares& more);
bool AreSame(const Shares& a, const Shares& b);

// Sorted by token. Shares of a token file count as good mail.
std::vector<Weight> AddUp(const Shares& shares);
std::uint32_t MailsOn(Side side, const Shares& shares);

// Counts the tokens of mails that were not saved yet.
class Tally {
 public:
  void AddMail(std::span<const Token> tokens);  // each token once

  std::uint32_t mails() const { return mails_; }
  // These counts added to others.
  std::vector<Count> AddedTo(std::span<const Count> others) const;

 private:
  std::uint32_t mails_ = 0;
  std::vector<Count> counts_;
  std::vector<Token> uncounted_;
};

// Counts stop at their largest value.
constexpr std::uint32_t Sum(std::uint32_t a, std::uint32_t b) {
  return a + b < a ? UINT32_MAX : a + b;
}

}  // namespace Spamcore
