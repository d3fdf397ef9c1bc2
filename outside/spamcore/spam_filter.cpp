// A filter object: what it has loaded, and what it has extracted since.
#include <chrono>

#include "outside/spamcore/failure.h"
#include "outside/spamcore/installation_id.h"
#include "outside/spamcore/spamcore.h"
#include "outside/spamcore/token_file.h"
#include "outside/spamcore/verdict.h"
#include "outside/spamcore/words.h"

namespace Spamcore {
namespace {

// The text ends at its first zero or at the length, whichever comes first. Null reads as empty.
std::string_view TextOf(const char* text, ULONG length) {
  return text ? std::string_view(text, strnlen(text, length)) : std::string_view();
}

// By the real time too: an installation that starts afresh has to outdo its old share, which others still hold.
std::uint64_t StampAfter(std::uint64_t stamp) {
  const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
  // Rises even when the clock was set back: after stamp 100, a clock at 90 gives 101.
  return std::max(stamp + 1, std::uint64_t(now.count()));
}

TokenFile::Ptr WithOwnMails(const Shares& shares, const Tally& tally) {
  const std::uint64_t id = FindOrMakeInstallationId();
  const auto found = std::ranges::find(shares, id, [](const Share& share) { return share.head.installation; });
  // An installation that has no share yet starts from an empty one, with no mails and stamp zero.
  const Share old = found == shares.end() ? Share() : *found;
  const std::vector<Count> counts = tally.AddedTo(old.counts);
  const ShareHead head = {id, StampAfter(old.head.stamp), Side::kUnsaid, Sum(old.head.mails, tally.mails()),
                          counts.size()};
  // The new share has a higher stamp than the old one of this installation, so Newest drops the
  // old one and keeps those of the others.
  return TokenFile::Of(Newest(shares, {{head, counts}}));
}

Shares Merged(const TokenFile& loaded, const TokenFile& file, const std::string& path) {
  Shares shares = Newest(loaded.shares(), file.shares());
  // The kind is checked on the mixture, where token shares beside weights shares fit neither kind.
  if (AreOfKind(Kind::kTokens, shares) || AreOfKind(Kind::kWeights, shares)) return shares;
  throw Failure{kFileOfAnotherKind, path, "is not of the kind that was loaded before"};
}

}  // namespace

// An empty file instead of null, so the methods can use it without asking.
CSpamFilter::CSpamFilter() : loaded_(TokenFile::Of({})), extracted_(std::make_unique<Tally>()) {}

// The copies share the loaded file, which the methods replace but do not change. The tally does
// change, so each filter needs its own.
CSpamFilter::CSpamFilter(const CSpamFilter& other)
    : loaded_(other.loaded_), extracted_(std::make_unique<Tally>(*other.extracted_)) {}

CSpamFilter& CSpamFilter::operator=(const CSpamFilter& other) {
  *extracted_ = *other.extracted_;
  // Comes after the copy of the tally, which can run out of memory. The loaded file is then still
  // the old one.
  loaded_ = other.loaded_;
  return *this;
}

CSpamFilter::~CSpamFilter() = default;

HRESULT CSpamFilter::ExtractTokens(const char* text, ULONG length) {
  return Guard("ExtractTokens", [&] {
    Tokens tokens = TokensOf(TextOf(text, length));
    // Only the tokens up to this count are learnt, while Filter judges by all of them.
    tokens.all.resize(tokens.seen);
    // A mail without such tokens is not counted as a mail either.
    if (tokens.all.empty()) return S_FALSE;
    extracted_->AddMail(tokens.all);
    return S_OK;
  });
}

HRESULT CSpamFilter::Filter(const char* text, ULONG length, LONG* verdict) const {
  if (!verdict) return E_POINTER;
  return Guard("Filter", [&] {
    const Experience experience = ExperienceOf(loaded_->shares());
    *verdict = 0;
    // With too little learnt, the verdict stays 0 and the call still succeeds, without splitting
    // the text.
    if (!experience.is_enough()) return S_OK;
    const Tokens tokens = TokensOf(TextOf(text, length));
    *verdict = Judge(tokens, loaded_->Find(tokens.all), experience);
    return S_OK;
  });
}

HRESULT CSpamFilter::Load(std::u16string_view wide_path, DWORD) {
  return Guard("Load", [&] {
    const std::string path = text::ToUtf8(wide_path);
    const TokenFile::Ptr file = TokenFile::Read(path);
    // A missing file is an ordinary result here, and what was loaded stays.
    if (!file) return kFileMissing;
    // Loading adds to what was loaded before. Only ClearTokens starts afresh.
    const Shares shares = Merged(*loaded_, *file, path);
    // If the earlier shares add nothing to the file, it is used as it is and no merged one is
    // built.
    loaded_ = AreSame(shares, file->shares()) ? file : TokenFile::Of(shares);
    return S_OK;
  });
}

HRESULT CSpamFilter::Save(std::u16string_view wide_path) {
  return Guard("Save", [&] {
    const std::string path = text::ToUtf8(wide_path);
    // The file is read again because others may have changed it since it was loaded. Their shares
    // are merged in and not overwritten.
    const TokenFile::Ptr old = TokenFile::Read(path);
    const Shares shares = old ? Merged(*loaded_, *old, path) : loaded_->shares();
    const bool has_learnt = extracted_->mails() > 0;
    // Weights have a side for each share, which an extracted mail lacks, so new mails can only go
    // into token shares.
    if (has_learnt && !AreOfKind(Kind::kTokens, shares)) {
      throw Failure{kFileOfAnotherKind, path, "would be a weights file, which cannot take new mails"};
    }
    const TokenFile::Ptr file = has_learnt ? WithOwnMails(shares, *extracted_) : TokenFile::Of(shares);
    file->Write(path);
    // The filter changes only after the write has worked, so after a failure the new mails are
    // still there for another try. The tally is then emptied, or they would count twice: 10 saved
    // mails and 3 new ones make 13, and the next save would make 16.
    loaded_ = file;
    *extracted_ = Tally();
    return S_OK;
  });
}

HRESULT CSpamFilter::ClearTokens() {
  return Guard("ClearTokens", [&] {
    loaded_ = TokenFile::Of({});
    *extracted_ = Tally();
    return S_OK;
  });
}

bool CSpamFilter::Empty() const {
  // A loaded share with a head but no counts is empty too.
  return extracted_->mails() == 0 &&
         std::ranges::all_of(loaded_->shares(), [](const Share& share) { return share.counts.empty(); });
}

DWORD CSpamFilter::TokenCount(_token_meta_info* spam, _token_meta_info* good) const {
  const Experience experience = ExperienceOf(loaded_->shares());
  // The numbers of mails come from the loaded shares alone. Mails extracted since are not among
  // them.
  if (spam) spam->mails = experience.spam_mails;
  if (good) good->mails = experience.good_mails;
  size_t count = loaded_->weight_count();
  // The file's own count will do only if it has one and nothing new was extracted. Otherwise the
  // shares are added up.
  if (count > 0 && extracted_->mails() == 0) return DWORD(count);
  // The result is ignored on purpose: if adding up fails, the count of the loaded file is
  // returned.
  Guard("TokenCount", [&] {
    const std::vector<Count> extracted = extracted_->AddedTo({});
    Shares shares = loaded_->shares();
    // An empty head is enough, since adding up looks only at the side and the counts. A token that
    // is both loaded and extracted gets one row and so counts once.
    shares.push_back({{}, extracted});
    count = AddUp(shares).size();
    return S_OK;
  });
  return DWORD(count);
}

}  // namespace Spamcore
