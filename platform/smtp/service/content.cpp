#include "platform/smtp/service/content.h"

#include "platform/com/last_error.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/service/fresh_copies.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/system/folder_flush.h"
#include "platform/system/path.h"

namespace smtp {

struct Content::StoredFile {
  ~StoredFile() {
    if (!is_kept) sys::DeleteFile(path);
  }
  // A write that failed half-way may have left more than the content.
  void Cut() { com::CheckSystem(file.SetSize(size)); }

  std::string path;
  sys::File file;
  ULONGLONG size = 0;    // of the content; the file may hold more
  bool is_kept = false;  // it is on the disk, and a record may name it
};

Content::Content(const std::string& folder, const std::string& stem) : folder_(folder), stem_(stem) {
  working_ = NewFile();
}

Content::Content(const std::string& folder, const std::string& stem, const std::string& name,
                 std::optional<ULONGLONG> size)
    : folder_(folder), stem_(stem), committed_(std::make_shared<StoredFile>()), working_(committed_) {
  committed_->is_kept = true;
  committed_->path = sys::JoinPath(folder, name);
  com::CheckSystem(committed_->file.Open(committed_->path, {}));
  if (!size) {
    saved_ = committed_;
    com::CheckSystem((size = saved_->file.Size()).has_value());
  }
  committed_->size = *size;
}

Content::~Content() = default;

Content::FilePtr Content::NewFile() {
  auto made = std::make_shared<StoredFile>();
  made->path = sys::JoinPath(folder_, stem_ + "." + NewFileName() + ".eml");
  com::CheckSystem(made->file.Open(made->path, {.disposition = sys::Disposition::kCreateNew, .write = true}));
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

// The file gets its name once the mail is on the disk: under that name no power failure leaves half of one.
void Content::SaveWith(std::string_view record, const std::string& name, FreshCopies* copies) {
  StoredFile& stored = *committed_;
  stored.Cut();
  WriteEnding(&stored.file, stored.size, record);
  const bool has_copy = copies && copies->Keep(stem_, stored.path);
  com::CheckSystem(has_copy || stored.file.Flush());
  const std::string path = sys::JoinPath(folder_, name);
  const bool is_named = sys::MoveFile(stored.path, path, true);
  if (is_named) stored.path = path;
  const bool is_safe = is_named && ((has_copy && copies->Has(stem_)) || sys::FlushFolder(folder_));
  if (!is_safe && has_copy) copies->Forget(stem_);
  com::CheckSystem(is_safe);
  stored.is_kept = true;
}

void Content::Flush() {
  if (committed_->is_kept) return;
  committed_->Cut();
  com::CheckSystem(committed_->file.Flush());
}

std::string Content::Path() const {
  return committed_->path;
}

void Content::Keep(bool is_named) {
  if (committed_->is_kept) return;
  committed_->is_kept = true;
  if (saved_ && is_named) saved_->is_kept = false;
  saved_ = committed_;
}

void Content::Remove() {
  if (saved_) saved_->is_kept = false;
}

}  // namespace smtp
