#include "common/util/file_list.h"

#include <algorithm>

#include "platform/system/path.h"
#include "platform/text/compare.h"

namespace util {

CHlpFileList::CHlpFileList(const TextArg& folder, const TextArg& pattern, int maximum) : folder_(folder.Native()) {
  const size_t most = maximum < 0 ? 10000 : maximum;
  for (const sys::FoundFile& file : sys::FindFiles(folder_, pattern.Native()).value_or(std::vector<sys::FoundFile>())) {
    if (files_.size() == most) break;
    if (!file.is_folder) Insert(file);
  }
}

int CHlpFileList::First() {
  next_ = 0;
  return Next();
}

int CHlpFileList::Next() {
  has_current_ = next_ < files_.size();
  if (has_current_) ++next_;
  return has_current_;
}

int CHlpFileList::CurrentPath(TextOut path) const {
  if (has_current_) path.SetNative(PathOf(files_[next_ - 1]));
  return has_current_;
}

int CHlpFileList::DeleteCurrentFile() {
  return has_current_ && sys::DeleteFile(PathOf(files_[next_ - 1]));
}

int CHlpFileList::RemoveCurrent() {
  if (!has_current_) return 0;
  Erase(next_ - 1);
  return 1;
}

int CHlpFileList::Contains(const TextArg& name) const {
  const std::u16string wanted = name.Wide();
  return std::ranges::any_of(files_,
                             [&](const auto& file) { return text::EqualNoCase(text::FromUtf8(file.name), wanted); });
}

void CHlpFileList::Prune() {
  for (size_t i = files_.size(); i-- > 0;) {
    if (!sys::FileExists(PathOf(files_[i]))) Erase(i);
  }
}

void CHlpFileList::Clear() {
  files_.clear();
  next_ = 0;
  has_current_ = false;
}

int CHlpFileList::Add(const TextArg& path) {
  const std::string name = sys::FileNameOf(path.Native());
  for (const sys::FoundFile& file : sys::FindFiles(folder_, name).value_or(std::vector<sys::FoundFile>())) {
    if (file.name != name || file.is_folder) continue;
    Insert(file);
    return 1;
  }
  return 0;
}

std::string CHlpFileList::PathOf(const sys::FoundFile& file) const {
  return sys::JoinPath(folder_, file.name);
}

// Behind all that are as old or older.
void CHlpFileList::Insert(const sys::FoundFile& file) {
  const auto place = std::ranges::upper_bound(files_, file.created, {}, &sys::FoundFile::created);
  const size_t index = place - files_.begin();
  files_.insert(place, file);
  if (index < next_) ++next_;
}

void CHlpFileList::Erase(size_t index) {
  files_.erase(files_.begin() + index);
  if (index >= next_) return;
  if (index + 1 == next_) has_current_ = false;
  --next_;
}

}  // namespace util
