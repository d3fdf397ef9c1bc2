// The one format of token files and weights files. A file is used as it lies on the disk:
//
//   header    mark, version, checksum of all that follows it, and the sizes of the rest
//   heads     one for each share
//   weights   the sums of all shares, sorted by token; none in a token file
//   buckets   for each value of a token's first bits, where its weights begin; one more for their end
//   counts    those of each share, sorted by token
//
// Numbers have their lowest byte first. A file without shares is of both kinds. What fails here throws a Failure.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "outside/spamcore/shares.h"

namespace Spamcore {

enum class Kind { kTokens, kWeights };

// Whether there is nothing in the shares that a file of that kind cannot hold.
bool AreOfKind(Kind kind, const Shares& shares);

class TokenFile {
 public:
  using Ptr = std::shared_ptr<const TokenFile>;

  // The shares are of one kind, and in the order that Newest gives.
  static Ptr Of(const Shares& shares);
  static Ptr Read(const std::string& path);               // null for a missing file
  static Ptr ReadAs(Kind kind, const std::string& path);  // fails for a missing file
  static Ptr ReadOrTakeForEmpty(Kind kind, const std::string& path);

  // Checks the bytes; the path is for the failure.
  TokenFile(std::string bytes, const std::string& path);
  TokenFile(const TokenFile&) = delete;
  TokenFile& operator=(const TokenFile&) = delete;

  void Write(const std::string& path) const;

  const Shares& shares() const { return shares_; }  // valid as long as this object
  size_t weight_count() const { return weights_.size(); }
  // The weight of each token; zeros for one that is not known.
  std::vector<Weight> Find(std::span<const Token> tokens) const;

 private:
  const std::string bytes_;
  Shares shares_;
  std::span<const Weight> weights_;
  std::span<const std::uint32_t> buckets_;
  std::uint32_t bucket_bits_ = 0;
};

// The shares of a file without their counts. The file is checked piece by piece and not held, which takes a fraction of
// the time. Nothing for one that is missing, of another kind or damaged; TokenFile tells which.
std::optional<Shares> ReadHeads(Kind kind, const std::string& path);

// The one spelling of a path: absolute, and without links.
std::string RealPath(const std::string& path);

}  // namespace Spamcore
