// One disclaimer, as the pages of its sheet share it.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace console {

struct DisclaimerFields {
  bool operator==(const DisclaimerFields&) const = default;

  static constexpr LONG kTop = 1, kBottom = 2;
  static constexpr LONG kUtf8 = 1;  // the encoding that switches to it where a mail's own lacks a character

  std::u16string text_disclaimer, html_disclaimer;
  std::u16string object_id;
  LONG object_type = 0;
  LONG disclaimer_pos = 0;
  LONG encoding_text = kUtf8, encoding_html = 2;
};

struct DisclaimerSettings : DisclaimerFields {
  DisclaimerSettings();

  // The row of `id`; they fail with a _com_error. Save is for a page's transaction, and writes what was changed here,
  // so that another console's changes stay.
  void Load();
  void Save() const;
  void Saved() { stored = *this; }  // once that transaction has ended well
  bool IsValid() const;             // says why not

  LONG id = 0;
  DisclaimerFields stored;
  std::u16string blank_html;  // a document with nothing in it, which is no disclaimer
};

}  // namespace console
