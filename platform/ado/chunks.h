// A large value that is put together piece by piece. What is more than a piece lies in a temporary file.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/system/file.h"

namespace ado {

class Chunks {
 public:
  void Append(std::string_view bytes);
  size_t size() const { return size_in_file_ + rest_.size(); }

  void ForEachPiece(const std::function<void(std::string_view)>& use);
  std::string Whole();

 private:
  sys::File file_;
  size_t size_in_file_ = 0;
  std::string rest_;
};

}  // namespace ado
