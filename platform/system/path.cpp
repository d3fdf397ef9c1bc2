/*
 * Takes paths apart and puts them together as plain text, without asking the file system, so a
 * path need not exist.
 */
#include "platform/system/path.h"

namespace sys {

std::string JoinPath(std::string_view folder, std::string_view name) {
  // The name stays as it is, even with a leading separator: "" and "/c" give "/c".
  if (folder.empty()) return std::string(name);
  while (!folder.empty() && folder.back() == '/') folder.remove_suffix(1);
  while (!name.empty() && name.front() == '/') name.remove_prefix(1);
  std::string path;
  path.reserve(folder.size() + 1 + name.size());
  return path.append(folder).append(1, '/').append(name);
}

std::string FileNameOf(std::string_view path) {
  // Without a separator rfind gives npos, and npos + 1 wraps to 0, which takes the whole path.
  return std::string(path.substr(path.rfind('/') + 1));
}

std::string FolderOf(std::string_view path) {
  const size_t separator = path.rfind('/');
  if (separator == path.npos) return {};
  // A separator at position 0 is the root itself and is kept: "/hosts" gives "/".
  return std::string(path.substr(0, separator == 0 ? 1 : separator));
}

std::string ExtensionOf(std::string_view path) {
  const std::string name = FileNameOf(path);
  const size_t dot = name.rfind('.');
  return dot == name.npos ? std::string() : name.substr(dot + 1);
}

std::string PlainFileName(std::string_view outside_name) {
  std::string name(outside_name.substr(outside_name.find_last_of("/\\") + 1));
  // This must come before the check for dots: ".", a zero byte and "." become ".." only here. The
  // cast keeps the bytes of UTF-8 text, negative as a signed char, from counting as control
  // characters.
  std::erase_if(name, [](char c) { return BYTE(c) < 0x20 || c == 0x7F; });
  if (name == "." || name == "..") name.clear();
  return name;
}

}  // namespace sys
