// A button with a menu, and the preview of an HTML text. Each is a member of the dialog whose control it works.
// Pictures need no class: they are a `picture` of the dialog's file.
#pragma once

#include "platform/ui/dialog.h"

namespace console {

// For a `button` with the attribute `menu`. `chosen` gets the id of the item.
class CMenuButton {
 public:
  CMenuButton(ui::Dialog& dialog, int id, std::function<void(int item)> chosen);
  CMenuButton(const CMenuButton&) = delete;

  void SetMenu(int menu) { menu_ = menu; }
  void SetMenuDisabled(bool disabled) { is_disabled_ = disabled; }  // the dialog then handles the click itself

 private:
  int menu_ = -1;
  bool is_disabled_ = false;
};

// For an `html` control, which loads nothing and follows no link.
class CWebEditCtrl {
 public:
  CWebEditCtrl(ui::Dialog& dialog, int id) : dialog_(dialog), id_(id) {}

  void LoadHtml(std::u16string html) { dialog_.Html(id_).SetHtml(std::move(html)); }
  // What stands between <body> and </body>, as it was given; all of a text that has no body.
  std::u16string GetBodyHtml() const;
  size_t GetTextLength() const;  // of what a reader sees

 private:
  ui::Dialog& dialog_;
  const int id_;
};

}  // namespace console
