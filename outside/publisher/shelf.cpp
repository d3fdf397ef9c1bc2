#include "outside/publisher/shelf.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "outside/publisher/publisher.h"
#include "platform/system/error.h"
#include "platform/system/folders.h"
#include "platform/text/convert.h"

namespace publisher {
namespace {

const Refusal kBadName = {403, "this is not the name of an archive"};
const Refusal kNameTaken = {409, "the file exists already"};
const Refusal kTooLarge = {413, "it is larger than LargestUpload"};

bool IsName(std::string_view name) {
  const auto is_allowed = [](BYTE c) { return (c < 0x80 && isalnum(c)) || c == '.' || c == '-' || c == '_'; };
  return !name.empty() && name.size() <= NAME_MAX && name[0] != '.' && std::ranges::all_of(name, is_allowed);
}

Refusal RefusalOfLastError() {
  const DWORD error = sys::LastError();
  if (error == ERROR_ALREADY_EXISTS) return kNameTaken;
  return {error == ERROR_DISK_FULL ? 507u : 500u, text::ToUtf8(sys::ErrorText(error))};
}

}  // namespace

Shelf::Shelf(std::string folder, ULONGLONG largest_upload)
    : folder_(std::move(folder)), incoming_(sys::JoinPath(folder_, kIncoming)), largest_upload_(largest_upload) {
  for (const sys::FoundFile& file : sys::FindFiles(incoming_, "*").value_or(std::vector<sys::FoundFile>())) {
    sys::DeleteFile(sys::JoinPath(incoming_, file.name));
  }
}

std::optional<Shelf::OpenFile> Shelf::Open(const std::string& name) const {
  if (!IsName(name)) return std::nullopt;
  const int descriptor = open(sys::JoinPath(folder_, name).c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
  if (descriptor < 0) return std::nullopt;
  struct stat status;
  if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode))
    return OpenFile{descriptor, ULONGLONG(status.st_size)};
  close(descriptor);
  return std::nullopt;
}

Upload::Upload(const Shelf& shelf, std::string name, ULONGLONG announced_size) : shelf_(shelf), name_(std::move(name)) {
  if (!IsName(name_) || !name_.ends_with(".zip")) {
    Refuse(kBadName);
  } else if (sys::FileExists(path())) {
    Refuse(kNameTaken);
  } else if (announced_size > shelf_.largest_upload_) {
    Refuse(kTooLarge);
  } else if (!sys::MakeLastingFolders(shelf_.incoming_) || !file_.emplace().Open(shelf_.incoming_, 0600)) {
    Refuse(RefusalOfLastError());
  }
}

void Upload::Append(std::string_view piece) {
  if (refusal_) return;
  size_ += piece.size();
  if (size_ > shelf_.largest_upload_) return Refuse(kTooLarge);
  if (!file_->file().Write(piece)) Refuse(RefusalOfLastError());
}

void Upload::Finish() {
  if (!refusal_ && !file_->TakePlace(path(), false)) Refuse(RefusalOfLastError());
}

std::string Upload::path() const {
  return sys::JoinPath(shelf_.folder_, name_);
}

void Upload::Refuse(Refusal refusal) {
  refusal_ = std::move(refusal);
  file_.reset();
}

}  // namespace publisher
