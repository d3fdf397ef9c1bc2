// From the weights of a mail's tokens to the verdict. In doubt a mail is not spam.
#pragma once

#include "outside/spamcore/shares.h"
#include "outside/spamcore/spamcore.h"
#include "outside/spamcore/words.h"

namespace Spamcore {

struct Experience {
  DWORD spam_mails;
  DWORD good_mails;

  bool is_enough() const { return spam_mails >= kLeastMails && good_mails >= kLeastMails; }
};

inline Experience ExperienceOf(const Shares& shares) {
  return {MailsOn(Side::kSpam, shares), MailsOn(Side::kGood, shares)};
}

// The weights are those of the tokens. In millionths, by how much the mail's score stays below the one at which spam
// begins.
LONG Judge(const Tokens& tokens, std::span<const Weight> weights, Experience experience);

}  // namespace Spamcore
