/*
 * Chooses an attachment's name from its MAPI properties and keeps its content id. Take reads a
 * value by its tag, and SetName ranks names by source. TakeTitle leaves that rank alone, so it
 * belongs after the properties: a higher-ranked name taken later would replace the title.
 */
#include "contentservers/tnefsplit/attachment_record.h"

#include "platform/system/registry.h"

namespace tnefsplit {

namespace {

// With its dot; empty without one.
std::u16string_view ExtensionOf(std::u16string_view name) {
  const size_t dot = name.rfind(u'.');
  return dot == name.npos ? std::u16string_view() : name.substr(dot);
}

bool IsRegisteredExtension(std::u16string_view extension) {
  return sys::RegKey().Open(sys::RegRoot::kClassesRoot, extension) == ERROR_SUCCESS;
}

}  // namespace

void AttachmentRecord::Take(DWORD tag, std::string_view value) {
  switch (tag) {
    case PR_DISPLAY_NAME:
    case WideTag(PR_DISPLAY_NAME):
      return SetName(TextOf(tag, value), NameSource::kDisplayName);
    case PR_ATTACH_FILENAME:
    case WideTag(PR_ATTACH_FILENAME):
      return SetName(TextOf(tag, value), NameSource::kShortName);
    case PR_ATTACH_LONG_FILENAME:
    case WideTag(PR_ATTACH_LONG_FILENAME):
      return SetName(TextOf(tag, value), NameSource::kLongName);
    case PR_ATTACH_CONTENT_ID:
    case WideTag(PR_ATTACH_CONTENT_ID):
      content_id = TextOf(tag, value);
      return;
  }
}

void AttachmentRecord::SetName(std::u16string text, NameSource source) {
  // Empty text never replaces a name. Of equal sources the first stays, except that a later long
  // name replaces an earlier one.
  if (text.empty() || (source <= name_source_ && source != NameSource::kLongName)) return;
  name = std::move(text);
  name_source_ = source;
}

void AttachmentRecord::TakeTitle(std::u16string_view title) {
  if (name_source_ != NameSource::kLongName && PreferTitleName(title, name)) name = title;
}

bool PreferTitleName(std::u16string_view title, std::u16string_view name) {
  const std::u16string_view better = ExtensionOf(title), current = ExtensionOf(name);
  // A title without an extension never wins; one with an extension wins over a name without.
  if (better.empty() || current.empty()) return !better.empty();
  // Both have one here, so the title wins only if its extension is registered and the name's is
  // not.
  return !IsRegisteredExtension(current) && IsRegisteredExtension(better);
}

}  // namespace tnefsplit
