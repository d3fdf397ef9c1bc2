// Where a content lies in a file: pieces in the order of the content.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/text/types.h"

namespace com {

class Pieces {
 public:
  struct Extent {
    ULONGLONG offset;  // in the file
    ULONGLONG size;    // up to the end of the piece
  };

  void Add(ULONGLONG offset, ULONGLONG size) {
    if (pieces_.empty() || pieces_.back().offset + (size_ - pieces_.back().position) != offset) {
      pieces_.push_back({size_, offset});
    }
    size_ += size;
  }

  // Within the last piece.
  void CutTo(ULONGLONG size) { size_ = size; }

  ULONGLONG size() const { return size_; }

  // The position must lie in the content.
  Extent At(ULONGLONG position) const {
    const auto next = std::ranges::upper_bound(pieces_, position, {}, &Piece::position);
    const Piece& piece = *std::prev(next);
    const ULONGLONG end = next == pieces_.end() ? size_ : next->position;
    return {piece.offset + (position - piece.position), end - position};
  }

 private:
  struct Piece {
    ULONGLONG position;  // in the content
    ULONGLONG offset;    // in the file
  };

  std::vector<Piece> pieces_;
  ULONGLONG size_ = 0;
};

}  // namespace com
