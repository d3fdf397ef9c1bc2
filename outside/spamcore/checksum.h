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
  using Words = std::array<std::uint64_t, 8>;
  const auto add = [](std::uint64_t sum, std::uint64_t word) {
    return std::rotl((sum ^ word) * 0x9E3779B97F4A7C15, 29);
  };
  std::uint64_t total = bytes.size();
  Words sums = {};
  for (; bytes.size() >= sizeof(Words); bytes.remove_prefix(sizeof(Words))) {
#pragma GCC unroll 8
    for (size_t i = 0; i < sums.size(); ++i) {
      std::uint64_t word;
      std::memcpy(&word, bytes.data() + i * sizeof word, sizeof word);
      sums[i] = add(sums[i], word);
    }
  }
  for (const std::uint64_t sum : sums) total = add(total, sum);
  for (const char byte : bytes) total = add(total, std::uint8_t(byte));
  return total;
}

}  // namespace Spamcore
