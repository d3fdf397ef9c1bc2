// The checksum of the files. Loading a file is reading it and checking this, so it has to be as fast as the reading,
// which zlib's CRC is not. Eight sums run side by side, and no step loses anything: one changed word always shows.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace Spamcore {

class Checksum {
  using Pair = std::array<std::uint64_t, 2>;
  using Sums = std::array<std::uint64_t, 8>;

 public:
  static constexpr size_t kRound = std::tuple_size_v<Sums> * sizeof(Pair);

  // Takes whole rounds, and leaves the rest.
  std::string_view Add(std::string_view bytes) {
    Sums sums = sums_;
    size_ += bytes.size() / kRound * kRound;
    for (; bytes.size() >= kRound; bytes.remove_prefix(kRound)) {
#pragma GCC unroll 8
      for (size_t i = 0; i < sums.size(); ++i) {
        Pair words;
        std::memcpy(&words, bytes.data() + i * sizeof words, sizeof words);
        sums[i] = Step(sums[i], words);
      }
    }
    sums_ = sums;
    return bytes;
  }

  std::uint64_t Finish(std::string_view last_bytes) {
    const std::string_view rest = Add(last_bytes);
    std::uint64_t total = size_ + rest.size();
    for (const std::uint64_t sum : sums_) total = Step(total, {sum, 0});
    for (const char byte : rest) total = Step(total, {std::uint8_t(byte), 0});
    return total;
  }

 private:
  static std::uint64_t Step(std::uint64_t sum, Pair words) {
    return std::rotl((sum ^ words[0]) * 0x9E3779B97F4A7C15 + words[1], 29);
  }

  Sums sums_ = {};
  std::uint64_t size_ = 0;
};

inline std::uint64_t ChecksumOf(std::string_view bytes) {
  return Checksum().Finish(bytes);
}

}  // namespace Spamcore
