// What the MAPI properties of an attachment say about it, and the name that the file gets.
#pragma once

#include "contentservers/tnefsplit/child_items.h"
#include "contentservers/tnefsplit/mapi.h"

namespace tnefsplit {

struct AttachmentRecord {
  static constexpr std::array<DWORD, 8> kTags = {
      PR_DISPLAY_NAME,         WideTag(PR_DISPLAY_NAME),         PR_ATTACH_FILENAME,   WideTag(PR_ATTACH_FILENAME),
      PR_ATTACH_LONG_FILENAME, WideTag(PR_ATTACH_LONG_FILENAME), PR_ATTACH_CONTENT_ID, WideTag(PR_ATTACH_CONTENT_ID)};

  std::u16string name;
  std::u16string content_id;
  ChildKind kind = ChildKind::kFile;

  // Names and the content id, in any order: a long file name wins over a short one, and both over the display name.
  void Take(DWORD tag, std::string_view value);
  // A title takes the place of all but a long file name, where it says better what the file is.
  void TakeTitle(std::u16string_view title);

 private:
  enum class NameSource { kNone, kDisplayName, kShortName, kLongName };
  void SetName(std::u16string text, NameSource source);

  NameSource name_source_ = NameSource::kNone;
};

bool PreferTitleName(std::u16string_view title, std::u16string_view name);

}  // namespace tnefsplit
