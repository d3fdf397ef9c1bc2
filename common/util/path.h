// Operations on the texts of paths, in both widths, and the path of a file that lies beside a module. Only a dot in the
// file name begins an extension: folders often have dots, and programs have no extension.
#pragma once

#include <string>
#include <string_view>
#include <type_traits>

#include "common/util/text_arg.h"
#include "platform/text/compare.h"

namespace util {

// The full path of a module, with its file name and its extension replaced where they are given. An empty file name
// leaves the folder with its separator. The module is a library of the suite by its name; without one it is the
// program. 0 with neither file name nor extension.
int GetModuleSiblingPathA(const char* file_name, const char* extension, std::string& path,
                          std::string_view module = {});
int GetModuleSiblingPathW(const char16_t* file_name, const char16_t* extension, std::u16string& path,
                          std::u16string_view module = {});

// Where the last dot of the file name stands, or npos.
template <class Char>
size_t FindExtensionDot(std::basic_string_view<Char> path) {
  const size_t dot = path.rfind('.');
  return path.find('/', dot) == path.npos ? dot : path.npos;
}

template <class Char>
void HlpAddBackslash(std::basic_string<Char>& path) {
  if (!path.ends_with('/')) path += '/';
}
template <class Char>
void HlpRemoveBackslash(std::basic_string<Char>& path) {
  if (path.ends_with('/')) path.pop_back();
}

auto HlpFileNamePart(const auto& path) {
  const auto view = AsView(path);
  return std::basic_string(view.substr(view.rfind('/') + 1));
}
// The whole path when there is no extension.
auto HlpExtensionPart(const auto& path) {
  const auto view = AsView(path);
  return std::basic_string(view.substr(FindExtensionDot(view) + 1));
}

// As GetModuleSiblingPath does with the module's path. A name without an extension gets the one that is given.
template <class Char>
int HlpReplacePathParts(std::basic_string<Char>& path, const std::type_identity_t<Char>* file_name,
                        const std::type_identity_t<Char>* extension) {
  if (!file_name && !extension) return 0;
  if (file_name) path.replace(path.rfind('/') + 1, path.npos, file_name);
  if (extension) {
    path.resize(std::min(path.size(), FindExtensionDot(AsView(path))));
    path += '.';
    path += extension;
  }
  return 1;
}

// The folder with its separator, which a path without one gets at its end.
template <class Char>
void HlpFolderOfPath(std::basic_string<Char>& path) {
  HlpRemoveBackslash(path);
  const size_t separator = path.rfind('/');
  if (separator != path.npos) path.resize(separator);
  path += '/';
}

// The new extension is what follows the text's last dot, or the whole text. A path without an extension stays.
template <class Char>
void HlpReplaceExtension(std::basic_string<Char>& path, const TextArg& text) {
  const size_t dot = FindExtensionDot(AsView(path));
  if (dot != path.npos) path.replace(dot + 1, path.npos, HlpExtensionPart(text.As<Char>()));
}

int HlpHasExtension(const auto& path) {
  return FindExtensionDot(AsView(path)) != std::string::npos;
}
// Compares without case; the extension may come with its dot.
int HlpHasExtension(const auto& path, const auto& extension) {
  return HlpHasExtension(path) && text::EqualNoCase(HlpExtensionPart(path), HlpExtensionPart(extension));
}

}  // namespace util
