/*
 * Gathers bytes in memory and spills them to an unnamed temporary file when they outgrow a piece,
 * so that the file holds the earlier bytes and rest_ the later ones.
 */
#include "platform/ado/chunks.h"

#include "platform/com/error.h"
#include "platform/system/installation.h"

namespace ado {
namespace {

constexpr size_t kPiece = 1 << 20;

void Check(bool is_done) {
  if (!is_done)
    throw _com_error(E_FAIL, u"The temporary file of a large value failed: " + sys::ErrorText(sys::LastError()));
}

}  // namespace

void Chunks::Append(std::string_view bytes) {
  if (rest_.size() + bytes.size() <= kPiece) {
    rest_ += bytes;
    return;
  }
  Check(file_.is_open() || file_.OpenUnnamed(sys::TempFolder()));
  // Reading moves the file position, so each write first seeks to the end of what is counted. The
  // size grows only after both writes succeeded.
  Check(file_.Seek(LONGLONG(size_in_file_), SEEK_SET) && file_.Write(rest_) && file_.Write(bytes));
  size_in_file_ += rest_.size() + bytes.size();
  rest_.clear();
}

void Chunks::ForEachPiece(const std::function<void(std::string_view)>& use) {
  std::string piece;
  for (size_t at = 0; at < size_in_file_; at += piece.size()) {
    // A file of 2.5 MiB is read as 1, 1 and 0.5 MiB.
    piece.resize(std::min(kPiece, size_in_file_ - at));
    Check(file_.Seek(LONGLONG(at), SEEK_SET) && file_.Read(piece.data(), piece.size()) == piece.size());
    use(piece);
  }
  if (!rest_.empty()) use(rest_);
}

std::string Chunks::Whole() {
  std::string whole;
  whole.reserve(size());
  ForEachPiece([&](std::string_view piece) { whole += piece; });
  return whole;
}

}  // namespace ado
