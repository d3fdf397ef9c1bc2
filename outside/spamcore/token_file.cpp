/*
 * Turns shares into the bytes of a file and back, and looks up tokens in them. What Of builds and
 * what Read fetches both go through the constructor, which checks the bytes and lets the spans of
 * the object point into them. Find gets from a token's first bits to a bucket and searches only
 * there. ReadHeads goes its own way: it runs a file through the checksum piece by piece, keeps the
 * heads, and gives nothing where the constructor would throw.
 */
#include "outside/spamcore/token_file.h"

#include <bit>
#include <filesystem>
#include <numeric>

#include "outside/spamcore/checksum.h"
#include "outside/spamcore/failure.h"
#include "outside/spamcore/spamcore.h"
#include "platform/system/file.h"

namespace Spamcore {
namespace {

constexpr std::array<char, 8> kMark = {'Q', 'L', 'T', 'O', 'K', 'E', 'N', 'S'};
constexpr std::uint64_t kVersion = 1;

struct Header {
  std::array<char, 8> mark;
  std::uint64_t version;
  std::uint64_t checksum;
  std::uint32_t shares;
  std::uint32_t weights;
};
// This is 24. The checksum cannot cover itself, and the mark and the version before it are
// compared by value.
constexpr size_t kCheckedFrom = offsetof(Header, shares);

// The structs go to the disk as they lie in memory, so their sizes and the byte order are the
// format. Another field or some padding would make existing files unreadable.
static_assert(std::endian::native == std::endian::little);
static_assert(sizeof(Header) == 32 && sizeof(ShareHead) == 32 && sizeof(Weight) == 16 && sizeof(Count) == 12);

size_t BucketOf(Token token, std::uint32_t bits) {
  return token >> (64 - bits);
}

// Two to four weights in a bucket, so that they mostly share a line of the processor's cache.
std::uint32_t BucketBitsFor(size_t weights) {
  // 1000 weights give 250, which has 8 bits: 256 buckets of about 4. From 1024 on there are 512,
  // of 2. One bit is the least, because BucketOf must not shift by 64.
  return std::max<std::uint32_t>(1, std::uint32_t(std::bit_width(weights / 4)));
}

std::vector<std::uint32_t> BucketsOf(std::span<const Weight> weights) {
  const std::uint32_t bits = BucketBitsFor(weights.size());
  std::vector<std::uint32_t> buckets((size_t(1) << bits) + 1);
  // Each weight is counted one place after its bucket, so that the sums become beginnings: buckets
  // with 2, 0, 5 and 1 weights give 0, 2, 2, 7, 8. The empty one begins and ends at 2.
  for (const Weight& weight : weights) ++buckets[BucketOf(weight.token, bits) + 1];
  std::partial_sum(buckets.begin(), buckets.end(), buckets.begin());
  return buckets;
}

template <class T>
std::string_view BytesOf(std::span<const T> items) {
  return {reinterpret_cast<const char*>(items.data()), items.size_bytes()};
}

Failure Damaged(const std::string& path, const char* how) {
  return {kFileDamaged, path, std::string("is damaged: ") + how};
}

// Hands out the sections of a file, one after the other.
class Sections {
 public:
  Sections(std::string_view bytes, const std::string& path) : rest_(bytes), path_(path) {}

  template <class T>
  std::span<const T> Take(std::uint64_t count) {
    // Divides what is left instead of multiplying the count, whose product could wrap round to a
    // small size. 40 bytes hold 3 items of 12.
    if (count > rest_.size() / sizeof(T)) throw Damaged(path_, "it ends too early");
    const std::span<const T> items(reinterpret_cast<const T*>(rest_.data()), count);
    rest_.remove_prefix(items.size_bytes());
    return items;
  }
  bool at_end() const { return rest_.empty(); }

 private:
  std::string_view rest_;
  const std::string& path_;
};

TokenFile::Ptr Expect(Kind kind, TokenFile::Ptr file, const std::string& path) {
  if (AreOfKind(kind, file->shares())) return file;
  throw Failure{kFileOfAnotherKind, path,
                kind == Kind::kTokens ? "is a weights file, not a token file" : "is a token file, not a weights file"};
}

}  // namespace

bool AreOfKind(Kind kind, const Shares& shares) {
  return std::ranges::all_of(shares, [&](const Share& share) {
    const Side side = share.head.side;
    return kind == Kind::kTokens ? side == Side::kUnsaid : side == Side::kSpam || side == Side::kGood;
  });
}

TokenFile::Ptr TokenFile::Of(const Shares& shares) {
  const std::vector<Weight> weights = AreOfKind(Kind::kWeights, shares) ? AddUp(shares) : std::vector<Weight>();
  Header header = {kMark, kVersion, 0, std::uint32_t(shares.size()), std::uint32_t(weights.size())};
  const std::vector<std::uint32_t> buckets = BucketsOf(weights);

  std::vector<std::string_view> sections = {BytesOf<Header>({&header, 1})};
  for (const Share& share : shares) sections.push_back(BytesOf<ShareHead>({&share.head, 1}));
  sections.push_back(BytesOf<Weight>(weights));
  sections.push_back(BytesOf<std::uint32_t>(buckets));
  for (const Share& share : shares) sections.push_back(BytesOf(share.counts));

  size_t size = 0;
  for (const std::string_view section : sections) size += section.size();
  std::string bytes;
  bytes.reserve(size);
  for (const std::string_view section : sections) bytes += section;
  // The header was joined with a checksum of 0. The true one can be taken only from the joined
  // bytes, so the header is copied over their start a second time.
  header.checksum = ChecksumOf(std::string_view(bytes).substr(kCheckedFrom));
  std::memcpy(bytes.data(), &header, sizeof header);
  return std::make_shared<TokenFile>(std::move(bytes), "");
}

TokenFile::Ptr TokenFile::Read(const std::string& path) {
  if (path.empty()) throw Failure{E_INVALIDARG, path, "is no path"};
  std::optional<std::string> bytes = sys::ReadWholeFile(path);
  if (bytes) return std::make_shared<TokenFile>(std::move(*bytes), path);
  // Only these two errors mean a missing file. One that is there but cannot be read has to throw,
  // or ReadOrTakeForEmpty would pass it off as empty.
  if (sys::LastError() == ERROR_FILE_NOT_FOUND || sys::LastError() == ERROR_PATH_NOT_FOUND) return nullptr;
  throw SystemFailure(path, "cannot be read");
}

TokenFile::Ptr TokenFile::ReadAs(Kind kind, const std::string& path) {
  const Ptr file = Read(path);
  if (!file) throw Failure{kFileMissing, path, "is missing"};
  return Expect(kind, file, path);
}

TokenFile::Ptr TokenFile::ReadOrTakeForEmpty(Kind kind, const std::string& path) {
  const Ptr file = Read(path);
  return file ? Expect(kind, file, path) : Of({});
}

TokenFile::TokenFile(std::string bytes, const std::string& path) : bytes_(std::move(bytes)) {
  // A file cut within the mark, even to nothing, still passes here, because the mark starts with
  // what is left of it. The first Take then calls it damaged rather than of another kind.
  if (!std::string_view(kMark.data(), kMark.size()).starts_with(bytes_.substr(0, kMark.size()))) {
    throw Failure{kFileOfAnotherKind, path, "is not a file of the Bayesian filter"};
  }
  Sections sections(bytes_, path);
  const Header& header = sections.Take<Header>(1).front();
  if (header.version != kVersion) throw Failure{kFileOfAnotherKind, path, "is of another version"};
  bucket_bits_ = BucketBitsFor(header.weights);
  const auto heads = sections.Take<ShareHead>(header.shares);
  weights_ = sections.Take<Weight>(header.weights);
  buckets_ = sections.Take<std::uint32_t>((size_t(1) << bucket_bits_) + 1);
  for (const ShareHead& head : heads) shares_.push_back({head, sections.Take<Count>(head.tokens)});
  if (header.checksum != ChecksumOf(std::string_view(bytes_).substr(kCheckedFrom)))
    throw Damaged(path, "its checksum is wrong");
  // Files come from other machines too, and a checksum is easily made.
  const bool has_kind = AreOfKind(Kind::kTokens, shares_) || AreOfKind(Kind::kWeights, shares_);
  // Find cuts its ranges out of the weights without a check of its own. It relies on beginnings
  // that never fall and that end at the number of weights.
  if (!sections.at_end() || !has_kind || !std::ranges::is_sorted(buckets_) || buckets_.back() != weights_.size()) {
    throw Damaged(path, "its sections do not fit together");
  }
}

void TokenFile::Write(const std::string& path) const {
  if (!sys::ReplaceFile(RealPath(path), bytes_, sys::kGroupFile)) throw SystemFailure(path, "cannot be written");
}

// In three rounds, so that the waits for the memory of a large table overlap.
std::vector<Weight> TokenFile::Find(std::span<const Token> tokens) const {
  for (const Token token : tokens) __builtin_prefetch(&buckets_[BucketOf(token, bucket_bits_)]);
  for (const Token token : tokens) {
    const size_t bucket = BucketOf(token, bucket_bits_);
    __builtin_prefetch(weights_.data() + buckets_[bucket]);
    // A bucket can reach into the next cache line, so its end is fetched too. For the last bucket
    // that is one past the weights, which a prefetch may name, though a read may not.
    __builtin_prefetch(weights_.data() + buckets_[bucket + 1]);
  }
  std::vector<Weight> found;
  found.reserve(tokens.size());
  for (const Token token : tokens) {
    const size_t bucket = BucketOf(token, bucket_bits_);
    const auto weights = weights_.subspan(buckets_[bucket], buckets_[bucket + 1] - buckets_[bucket]);
    const auto weight = std::ranges::lower_bound(weights, token, {}, &Weight::token);
    // An unknown token gets its entry as well, since Judge pairs weights with tokens by their
    // place.
    found.push_back(weight != weights.end() && weight->token == token ? *weight : Weight{token, 0, 0});
  }
  return found;
}

std::optional<Shares> ReadHeads(Kind kind, const std::string& path) {
  sys::File file;
  // Read apart from the rest, so that the pieces begin where the checksum begins and are whole
  // rounds of it.
  std::array<char, kCheckedFrom> unchecked;
  std::string piece(512 * Checksum::kRound, '\0');
  if (!file.Open(path, {}) || file.Read(unchecked.data(), kCheckedFrom) != kCheckedFrom) return std::nullopt;
  std::optional<size_t> size = file.Read(piece.data(), piece.size());
  // A copy, because the loop below overwrites the piece while the header is still needed.
  const std::string start = std::string(unchecked.data(), kCheckedFrom).append(piece, 0, size.value_or(0));
  if (start.size() < sizeof(Header)) return std::nullopt;
  Sections sections(start, path);
  const Header& header = sections.Take<Header>(1).front();
  // All heads have to lie in the first piece. This is asked before Take, which would throw.
  const bool has_all_heads = header.shares <= (start.size() - sizeof header) / sizeof(ShareHead);
  if (header.mark != kMark || header.version != kVersion || !has_all_heads) return std::nullopt;
  Shares shares;
  for (const ShareHead& head : sections.Take<ShareHead>(header.shares)) shares.push_back({head, {}});

  Checksum checksum;
  // Full pieces are added, and the first shorter one, which may be empty, goes to Finish. A failed
  // read has no size: it ends the loop too, and then counts as not sound.
  for (; size == piece.size(); size = file.Read(piece.data(), piece.size())) checksum.Add(piece);
  const bool is_sound = size && checksum.Finish({piece.data(), *size}) == header.checksum && AreOfKind(kind, shares);
  return is_sound ? std::optional(std::move(shares)) : std::nullopt;
}

// The file need not exist yet: links are followed in the part of the path that does. Where that
// fails, as in a ring of links, the absolute path is only tidied.
std::string RealPath(const std::string& path) {
  std::error_code error;
  const std::filesystem::path absolute = std::filesystem::absolute(path, error).lexically_normal();
  const std::filesystem::path real = std::filesystem::weakly_canonical(std::filesystem::absolute(path, error), error);
  return error ? absolute : real;
}

}  // namespace Spamcore
