#include "platform/smtp/service/content.h"

#include <charconv>

#include "platform/smtp/service/failure.h"
#include "platform/system/path.h"

namespace smtp {
namespace {

constexpr size_t kPiece = 64 * 1024;
constexpr char kExtension[] = ".eml";

}  // namespace

struct Content::StoredFile {
  ~StoredFile() {
    if (!is_kept) sys::DeleteFile(path);
  }

  std::string path;
  sys::File file;
  bool is_kept = false;
  bool is_flushed = false;
};

Content::Content(const std::string& folder, const std::string& stem) : folder_(folder), stem_(stem) {
  working_ = NewFile();
}

Content::Content(const std::string& folder, const std::string& stem, const std::string& name)
    : folder_(folder), stem_(stem), saved_(std::make_shared<StoredFile>()) {
  saved_->is_kept = saved_->is_flushed = true;
  saved_->path = sys::JoinPath(folder, name);
  Check(saved_->file.Open(saved_->path, {}));
  const std::string number = name.substr(std::min(stem.size() + 1, name.size()));
  std::from_chars(number.data(), number.data() + number.size(), last_number_);
  committed_ = working_ = saved_;
}

Content::~Content() = default;

Content::FilePtr Content::NewFile() {
  auto made = std::make_shared<StoredFile>();
  const std::string path = sys::JoinPath(folder_, stem_ + "." + std::to_string(++last_number_) + kExtension);
  made->is_kept = true;  // as long as it may be another's
  Check(made->file.Open(path, {.disposition = sys::Disposition::kCreateNew, .write = true}));
  made->path = path;
  made->is_kept = false;
  return made;
}

void Content::MakeCopy(ULONGLONG size) {
  if (working_ != committed_) return;
  const FilePtr copy = NewFile();
  std::string piece(kPiece, '\0');
  for (ULONGLONG offset = 0; offset < size;) {
    const size_t count = Read(offset, piece.data(), std::min<ULONGLONG>(kPiece, size - offset));
    if (count == 0) break;
    Check(copy->file.Write(piece.data(), count));
    offset += count;
  }
  working_ = copy;
}

ULONGLONG Content::Size() const {
  const auto size = working_->file.Size();
  Check(size.has_value());
  return *size;
}

size_t Content::Read(ULONGLONG offset, void* data, size_t size) {
  Check(working_->file.Seek(LONGLONG(offset), SEEK_SET).has_value());
  const auto count = working_->file.Read(data, size);
  Check(count.has_value());
  return *count;
}

void Content::Write(ULONGLONG offset, const void* data, size_t size) {
  MakeCopy(Size());
  Check(working_->file.Seek(LONGLONG(offset), SEEK_SET) && working_->file.Write(data, size));
}

void Content::SetSize(ULONGLONG size) {
  MakeCopy(std::min(size, Size()));
  Check(working_->file.SetSize(size));
}

void Content::Flush() {
  if (committed_->is_flushed) return;
  Check(committed_->file.Flush());
  committed_->is_flushed = true;
}

std::string Content::Name() const {
  return sys::FileNameOf(committed_->path);
}

std::string Content::Path() const {
  return committed_->path;
}

void Content::Keep() {
  if (saved_ == committed_) return;
  committed_->is_kept = true;
  if (saved_) saved_->is_kept = false;
  saved_ = committed_;
}

void Content::Remove() {
  if (saved_) saved_->is_kept = false;
}

}  // namespace smtp
