// The operations on whole files.
#include "outside/spamcore/failure.h"
#include "outside/spamcore/installation_id.h"
#include "outside/spamcore/locks.h"
#include "outside/spamcore/spamcore.h"
#include "outside/spamcore/token_file.h"
#include "outside/spamcore/verdict.h"

namespace SpamcoreLW {
namespace {

using namespace Spamcore;

std::string PathOf(const char* ansi) {
  return text::ToUtf8(text::FromAnsi(text::View(ansi)));
}

// Must come before the spam and good shares meet in Newest. That tells shares apart by
// installation and side, so with the side unsaid one of an installation's two shares would be
// dropped.
Shares PutOn(Side side, Shares shares) {
  for (Share& share : shares) share.head.side = side;
  return shares;
}

// This installation's share comes from its token files alone, so an old copy in the weights,
// whatever its stamp, cannot win over them. Without an id nothing equals it and all shares stay.
Shares WithoutOwn(Shares shares) {
  const std::optional<std::uint64_t> id = FindInstallationId();
  std::erase_if(shares, [&](const Share& share) { return share.head.installation == id; });
  return shares;
}

Shares SharesOfWeights(const Shares& old, const Shares& spam, const Shares& good) {
  // Say this installation is 7. The old weights hold 7 and 9 for spam, 9 with stamp 45, and the
  // spam file holds 7 with stamp 50 and 9 with stamp 40. The result has 7 from the spam file and 9
  // from the weights.
  return Newest(WithoutOwn(old), Newest(PutOn(Side::kSpam, spam), PutOn(Side::kGood, good)));
}

// As at nearly every start, where the first mail waits for the answer.
bool AreWeightsCurrent(const std::string& weights, const std::string& spam, const std::string& good) {
  const auto old = ReadHeads(Kind::kWeights, weights);
  const auto spam_heads = ReadHeads(Kind::kTokens, spam), good_heads = ReadHeads(Kind::kTokens, good);
  // Comparing the heads is enough, without the counts. If one of the three files yields no heads,
  // the answer is no and the caller takes the long way.
  return old && spam_heads && good_heads && AreSame(SharesOfWeights(*old, *spam_heads, *good_heads), *old);
}

// Null for a damaged one, which can be made again.
TokenFile::Ptr ReadOldWeights(const std::string& path) {
  try {
    return TokenFile::ReadOrTakeForEmpty(Kind::kWeights, path);
  } catch (const Failure& failure) {
    // Damage may lie where a file tells its kind. Only a sound token file is there by mistake.
    const bool is_tokens = failure.code == kFileOfAnotherKind && ReadHeads(Kind::kTokens, path);
    // Only damage, or another kind that is no sound token file, may be overwritten. The rest goes
    // to the caller, such as a file that cannot be read.
    if (is_tokens || (failure.code != kFileDamaged && failure.code != kFileOfAnotherKind)) throw;
    Log().Error("<%S> %s. It is made anew", text::FromUtf8(path), failure.reason);
    return nullptr;
  }
}

}  // namespace

HRESULT MergeTokFiles(const char* local, const char* update) {
  return Guard("MergeTokFiles", [&] {
    const std::string path = PathOf(local);
    const TokenFile::Ptr more = TokenFile::ReadAs(Kind::kTokens, PathOf(update));
    // The local file is read under the lock that also covers the write, so a merge by someone else
    // who takes it cannot get lost in between.
    const LockHandle lock = TakeLock(path);
    const TokenFile::Ptr old = TokenFile::ReadOrTakeForEmpty(Kind::kTokens, path);
    const Shares shares = Newest(old->shares(), more->shares());
    // Two empty lists are the same, yet an empty result is still written. Otherwise the file is
    // written only when a share was added or replaced.
    if (shares.empty() || !AreSame(shares, old->shares())) TokenFile::Of(shares)->Write(path);
    return S_OK;
  });
}

HRESULT ReconcileTokFiles(const char16_t* result, const char16_t* const* inputs, sys::Waitable* stop) {
  // The list of inputs ends with a null pointer and must have at least one before it.
  if (!result || !inputs || !*inputs) return E_INVALIDARG;
  // A wait of zero only asks and never blocks. Without a stop object the work cannot be called
  // off.
  const auto is_stopped = [&] { return stop && sys::WaitFor(*stop, 0); };
  return Guard("ReconcileTokFiles", [&] {
    // The shares only point to counts that the files hold, so all files must stay until the merged
    // one is built.
    std::vector<TokenFile::Ptr> files;
    Shares shares;
    for (; *inputs; ++inputs) {
      if (is_stopped()) return E_ABORT;
      files.push_back(TokenFile::ReadAs(Kind::kWeights, text::ToUtf8(*inputs)));
      shares = Newest(shares, files.back()->shares());
    }
    const std::string path = text::ToUtf8(result);
    ReadOldWeights(path);  // fails for a file of another kind, which must stay
    const TokenFile::Ptr merged = TokenFile::Of(shares);
    // The last chance to stop. From here on the result is written.
    if (is_stopped()) return E_ABORT;
    merged->Write(path);
    return S_OK;
  });
}

HRESULT FilterableWeightsFile(const char* path, DWORD* filterable, DWORD* spam_mails, DWORD* good_mails,
                              DWORD* tokens) {
  // All four results are required, and are zeroed before anything can fail.
  if (!filterable || !spam_mails || !good_mails || !tokens) return E_POINTER;
  *filterable = *spam_mails = *good_mails = *tokens = 0;
  return Guard("FilterableWeightsFile", [&] {
    const TokenFile::Ptr file = TokenFile::ReadOrTakeForEmpty(Kind::kWeights, PathOf(path));
    const Experience experience = ExperienceOf(file->shares());
    *filterable = experience.is_enough();
    *spam_mails = experience.spam_mails;
    *good_mails = experience.good_mails;
    *tokens = DWORD(file->weight_count());
    return S_OK;
  });
}

HRESULT MakeWeightsFile(std::u16string_view weights, std::u16string_view spam, std::u16string_view good,
                        std::u16string* culprit) {
  const auto make = [&] {
    const std::string path = text::ToUtf8(weights);
    const LockHandle lock = TakeLock(path);
    // S_FALSE tells the caller that the weights were left as they are.
    if (AreWeightsCurrent(path, text::ToUtf8(spam), text::ToUtf8(good))) return S_FALSE;
    const TokenFile::Ptr spam_file = TokenFile::ReadOrTakeForEmpty(Kind::kTokens, text::ToUtf8(spam));
    const TokenFile::Ptr good_file = TokenFile::ReadOrTakeForEmpty(Kind::kTokens, text::ToUtf8(good));
    // Null for damaged weights, which are then built from the two token files alone and written in
    // any case.
    const TokenFile::Ptr old = ReadOldWeights(path);
    const Shares shares = SharesOfWeights(old ? old->shares() : Shares(), spam_file->shares(), good_file->shares());
    // The quick look also says no when heads were missing, so the whole files may still turn out
    // to bring nothing new.
    if (old && AreSame(shares, old->shares())) return S_FALSE;
    TokenFile::Of(shares)->Write(path);
    return S_OK;
  };
  return Guard("MakeWeightsFile", make, culprit);
}

}  // namespace SpamcoreLW
