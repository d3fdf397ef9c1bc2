/*
 * Finds names that are not yet taken by building a candidate and asking the file system, until one
 * is free. Nothing is created here; making the file or folder is left to the caller. Files get a
 * unique hexadecimal number or a counter behind their old base name, and folders a counter behind
 * the wanted name. Names are cut in their wide form, since a cut in UTF-8 could split a character.
 * CHlpTempFiles keeps the paths it hands out and deletes those files at its end.
 */
#include "common/util/unique_names.h"

#include "common/util/path.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/unique_number.h"
#include "platform/text/format.h"

namespace util {
namespace {

constexpr size_t kShortName = 8;

// Empty without an extension.
std::string UniqueName(const std::string& folder, const std::string& extension, std::u16string_view prefix) {
  const std::string ending = HlpExtensionPart(sys::PlainFileName(extension));
  if (ending.empty()) return {};
  std::string name;
  do {
    // Each round draws a new number. With the prefix "mail", the number 1A and the ending "txt"
    // the name is mai0000001A.txt.
    name = text::Format("%S%08lX.%s", prefix.substr(0, 3), sys::NextUniqueNumber(), ending);
  } while (sys::FileExists(sys::JoinPath(folder, name)));
  return name;
}

std::string NumberedPath(const std::string& path, bool long_names) {
  const std::string name = sys::FileNameOf(path);
  const size_t dot = name.rfind('.');
  // A name as long as the path means that there is no folder.
  if (name.size() == path.size() || dot == name.npos) return {};
  const std::u16string base = text::FromUtf8(name.substr(0, dot));
  for (DWORD number = 1;; ++number) {
    const std::u16string digits = text::FromUtf8(std::to_string(number));
    size_t length = base.size();
    // For document.txt the first try is documen1.txt and the tenth docume10.txt. A base shorter
    // than the digits is used up, so the length does not go below zero.
    if (!long_names && length + digits.size() > kShortName) length -= std::min(length, digits.size());
    const std::string free_name = text::ToUtf8(base.substr(0, length) + digits) + name.substr(dot);
    const std::string free_path = sys::JoinPath(sys::FolderOf(path), free_name);
    if (!sys::FileExists(free_path)) return free_path;
  }
}

int MakeNumbered(const TextArg& path, TextOut free_path, bool long_names) {
  // This copy comes first because both callers pass one string as source and result, and path only
  // views it.
  const std::string native = path.Native();
  if (!sys::FileExists(native)) return 1;
  const std::string numbered = NumberedPath(native, long_names);
  if (numbered.empty()) return 0;
  free_path.SetNative(numbered);
  return 1;
}

}  // namespace

int HlpMakeUniqueFileName(const TextArg& folder, const TextArg& extension, TextOut name, TextOut path,
                          const TextArg& prefix) {
  const std::string free_name = UniqueName(folder.Native(), extension.Native(), prefix.Wide());
  if (free_name.empty() || (!name && !path)) return 0;
  name.SetNative(free_name);
  path.SetNative(sys::JoinPath(folder.Native(), free_name));
  return 1;
}

int HlpMakeTempFileName(TextOut path, const TextArg& extension, const TextArg& file_name) {
  std::string ending = extension.Native();
  if (ending.empty()) ending = sys::ExtensionOf(file_name.Native());
  if (ending.empty()) ending = "TMP";
  const std::string free_name = UniqueName(sys::TempFolder(), ending, {});
  path.SetNative(sys::JoinPath(sys::TempFolder(), free_name));
  return !free_name.empty();
}

int HlpMakeNumberedFileName(std::string& path, bool long_names) {
  return MakeNumbered(path, &path, long_names);
}
int HlpMakeNumberedFileName(std::u16string& path, bool long_names) {
  return MakeNumbered(path, &path, long_names);
}

int HlpMakeUniqueFolderName(const TextArg& parent, const TextArg& name, TextOut free_name, TextOut free_path,
                            bool long_names) {
  std::u16string wanted = name.empty() ? u"dir" : name.Wide();
  for (char16_t& c : wanted) {
    if (std::u16string_view(u"\\/:*?\"<>|").find(c) != std::u16string_view::npos) c = '_';
  }
  if (!long_names) wanted = wanted.substr(0, kShortName);

  const std::string folder = parent.Native();
  // Two digits leave six of the eight characters, so "documents" becomes "document", then
  // "docume00" to "docume99". Reaching the limit means that the last candidate was taken too.
  const int numbers = long_names ? 10000 : 100;
  std::u16string candidate = wanted;
  for (int number = 0; sys::FileExists(sys::JoinPath(folder, text::ToUtf8(candidate))); ++number) {
    if (number == numbers) return 0;
    const std::u16string base = long_names ? wanted : wanted.substr(0, kShortName - 2);
    candidate = text::Format(u"%s%02d", base, number);
  }
  free_name.Set(candidate);
  free_path.SetNative(sys::JoinPath(folder, text::ToUtf8(candidate)));
  return 1;
}

// Both arguments only view the caller's texts, so the members are copies.
CHlpTempFiles::CHlpTempFiles(const TextArg& folder, const TextArg& prefix)
    : folder_(folder.empty() ? sys::TempFolder() : folder.Native()), prefix_(prefix.Wide()) {}

CHlpTempFiles::~CHlpTempFiles() {
  for (const std::string& path : paths_) sys::DeleteFile(path);
}

int CHlpTempFiles::MakeFile(const TextArg& extension, TextOut path) {
  const std::string name = UniqueName(folder_, extension.Native(), prefix_);
  if (name.empty()) return 0;
  // Noted before the caller makes the file, so the destructor goes over every path handed out.
  paths_.push_back(sys::JoinPath(folder_, name));
  path.SetNative(paths_.back());
  return 1;
}

}  // namespace util
