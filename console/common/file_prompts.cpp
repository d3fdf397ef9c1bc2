/*
 * Builds a request for opening, saving or choosing a folder, hands it to the host's ChooseFile and
 * passes back the chosen path. A FileKind brings the filters and the extension, which Request
 * copies for the two file prompts; the folder prompt fills in its own request, as it needs
 * neither.
 */
#include "console/common/file_prompts.h"

#include "platform/text/convert.h"

namespace console {
namespace {

enum Message { kTextFiles = 140, kAllFiles = 141, kReplaceEntries = 20501, kXmlFiles = 22900, kListFiles = 22902 };

ui::FileRequest Request(ui::FileRequest::For purpose, const FileKind& kind, int title) {
  return {.purpose = purpose, .title = ui::Text(title), .filters = kind.filters, .extension = kind.extension};
}

}  // namespace

FileKind TextFiles() {
  return {{{ui::Text(kTextFiles), u"*.txt *.csv"}, {ui::Text(kAllFiles), u"*"}}, "txt"};
}

FileKind XmlFiles() {
  return {{{ui::Text(kXmlFiles), u"*.xml"}, {ui::Text(kAllFiles), u"*"}}, "xml"};
}

// The filter for all files comes last, so a list with some other ending can still be picked. A
// name typed without an ending is taken as xml.
FileKind ListFiles() {
  return {{{ui::Text(kListFiles), u"*.xml *.txt *.csv"}, {ui::Text(kAllFiles), u"*"}}, "xml"};
}

std::optional<std::string> PromptOpenFileName(const FileKind& kind, bool* replace, int title) {
  ui::FileRequest request = Request(ui::FileRequest::For::kOpening, kind, title);
  request.tick_caption = ui::Text(kReplaceEntries);
  request.ticked = *replace;
  const std::optional<ui::FileChoice> choice = ui::host().ChooseFile(request);
  // Cancelling returns before `*replace` is written, so the caller's flag keeps its value.
  if (!choice) return std::nullopt;
  *replace = choice->ticked;
  return choice->path;
}

std::optional<std::string> PromptSaveFileName(const FileKind& kind, int title) {
  const std::optional<ui::FileChoice> choice =
      ui::host().ChooseFile(Request(ui::FileRequest::For::kSaving, kind, title));
  return choice ? std::optional(choice->path) : std::nullopt;
}

std::optional<std::string> PromptFolder(int title, std::u16string_view start) {
  const std::optional<ui::FileChoice> choice = ui::host().ChooseFile(
      {.purpose = ui::FileRequest::For::kFolder, .title = ui::Text(title), .start = text::ToUtf8(start)});
  return choice ? std::optional(choice->path) : std::nullopt;
}

}  // namespace console
