// Asking for a folder, or for the file that a list is imported from or exported to. Each gives nothing when the person
// cancels.
#pragma once

#include "platform/ui/host.h"

namespace console {

struct FileKind {
  std::vector<ui::FileRequest::Filter> filters;
  std::string extension;  // without the dot, for a name that is typed without one
};
FileKind TextFiles();
FileKind XmlFiles();
FileKind ListFiles();  // that ReadList of list_xml.h takes

// `replace` is the check box by which the file takes the place of the list's entries. `title` is the id of a text.
std::optional<std::string> PromptOpenFileName(const FileKind& kind, bool* replace, int title = 356);
std::optional<std::string> PromptSaveFileName(const FileKind& kind, int title = 357);
std::optional<std::string> PromptFolder(int title, std::u16string_view start);

}  // namespace console
