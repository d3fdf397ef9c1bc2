#include "platform/smtp/service/content.h"

#include <charconv>

#include "platform/com/last_error.h"
#include "platform/smtp/service/fresh_copies.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/system/folder_flush.h"
#include "platform/system/path.h"

namespace smtp {
namespace {

constexpr char kExtension[] = ".eml";

}  // namespace

struct Content::StoredFile {
  ~StoredFile() {
    if (!is_kept) sys::DeleteFile(path);
  }

  std::string path;
  sys::File file;
  ULONGLONG size = 0;  // of the content; the file may hold more
  bool is_kept = false;
  bool is_flushed = false;
};

Content::Content(const std::string& folder, const std::string& stem) : folder_(folder), stem_(stem) {
  working_ = NewFile();
}

Content::Content(const std::string& folder, const std::string& stem, const std::string& name,
                 std::optional<ULONGLONG> size)
    : folder_(folder), stem_(stem), committed_(std::make_shared<StoredFile>()), working_(committed_) {
  committed_->is_kept = committed_->is_flushed = true;
  committed_->path = sys::JoinPath(folder, name);
  com::CheckSystem(committed_->file.Open(committed_->path, {}));
  if (!size) {
    saved_ = committed_;
    const std::string number = name.substr(std::min(stem.size() + 1, name.size()));
    std::from_chars(number.data(), number.data() + number.size(), last_number_);
    com::CheckSystem((size = saved_->file.Size()).has_value());
  }
  committed_->size = *size;
}

Content::~Content() = default;

Content::FilePtr Content::NewFile() {
  auto made = std::make_shared<StoredFile>();
  const std::string path = sys::JoinPath(folder_, stem_ + "." + std::to_string(++last_number_) + kExtension);
  made->is_kept = true;  // as long as it may be another's
  com::CheckSystem(made->file.Open(path, {.disposition = sys::Disposition::kCreateNew, .write = true}));
  made->path = path;
  made->is_kept = false;
  return made;
}

void Content::MakeCopy(ULONGLONG size) {
  if (working_ != committed_) return;
  const FilePtr copy = NewFile();
  std::string piece(kPiece, '\0');
  while (copy->size < size) {
    const size_t count = Read(copy->size, piece.data(), std::min<ULONGLONG>(kPiece, size - copy->size));
    if (count == 0) break;
    com::CheckSystem(copy->file.Write(piece.data(), count));
    copy->size += count;
  }
  working_ = copy;
}

ULONGLONG Content::Size() const {
  return working_->size;
}

size_t Content::Read(ULONGLONG offset, void* data, size_t size) {
  if (offset >= Size()) return 0;
  com::CheckSystem(working_->file.Seek(LONGLONG(offset), SEEK_SET).has_value());
  const auto count = working_->file.Read(data, std::min<ULONGLONG>(size, Size() - offset));
  com::CheckSystem(count.has_value());
  return *count;
}

void Content::Write(ULONGLONG offset, const void* data, size_t size) {
  MakeCopy(Size());
  com::CheckSystem(working_->file.Seek(LONGLONG(offset), SEEK_SET) && working_->file.Write(data, size));
  if (size > 0) working_->size = std::max<ULONGLONG>(Size(), offset + size);
}

void Content::SetSize(ULONGLONG size) {
  MakeCopy(std::min(size, Size()));
  com::CheckSystem(working_->file.SetSize(size));
  working_->size = size;
}

// The folder comes second: its flush finds most of the work done. Side by side they take three times as long.
void Content::SaveWith(std::string_view record, const std::string& name, FreshCopies* copies) {
  StoredFile& stored = *committed_;
  Cut();
  WriteEnding(&stored.file, stored.size, record);
  const std::string path = sys::JoinPath(folder_, name);
  com::CheckSystem(sys::MoveFile(stored.path, path, true));
  stored.path = path;
  const bool has_copy = copies && copies->Keep(stem_);
  com::CheckSystem(has_copy || (stored.file.Flush() && sys::FlushFolder(folder_)));
  stored.is_kept = stored.is_flushed = true;
}

void Content::Flush() {
  if (committed_->is_flushed) return;
  Cut();
  com::CheckSystem(committed_->file.Flush());
  committed_->is_flushed = true;
}

// A write that failed half-way may have left more than the content.
void Content::Cut() {
  com::CheckSystem(committed_->file.Size() == committed_->size || committed_->file.SetSize(committed_->size));
}

std::string Content::Name() const {
  return sys::FileNameOf(committed_->path);
}

std::string Content::Path() const {
  return committed_->path;
}

void Content::Keep() {
  if (committed_->is_kept) return;
  committed_->is_kept = true;
  if (saved_) saved_->is_kept = false;
  saved_ = committed_;
}

void Content::Remove() {
  if (saved_) saved_->is_kept = false;
}

}  // namespace smtp
