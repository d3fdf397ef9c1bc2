// The checksum of the files. Loading a file is reading it and checking this, so it has to be as fast as the reading,
// which zlib's CRC is not. Eight sums run side by side, and no step loses anything: one changed word always shows.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace Spamcore {

inline std::uint64_t ChecksumOf(std::string_view bytes) {
  using Pair = std::array<std::uint64_t, 2>;
  const auto add = [](std::uint64_t sum, Pair words) {
    return std::rotl((sum ^ words[0]) * 0x9E3779B97F4A7C15 + words[1], 29);
  };
  std::uint64_t total = bytes.size();
  std::array<std::uint64_t, 8> sums = {};
  constexpr size_t kRound = sums.size() * sizeof(Pair);
  for (; bytes.size() >= kRound; bytes.remove_prefix(kRound)) {
#pragma GCC unroll 8
    for (size_t i = 0; i < sums.size(); ++i) {
      Pair words;
      std::memcpy(&words, bytes.data() + i * sizeof words, sizeof words);
      sums[i] = add(sums[i], words);
    }
  }
  for (const std::uint64_t sum : sums) total = add(total, {sum, 0});
  for (const char byte : bytes) total = add(total, {std::uint8_t(byte), 0});
  return total;
}

}  // namespace Spamcore
