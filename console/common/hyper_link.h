// Links in pages and dialogs.
#pragma once

#include "platform/ui/dialog.h"

namespace console {

// Opens an http, https or mailto address in the person's browser, and "help:" with a help number in the help. Any other
// address is refused. A failure is shown.
bool OpenURL(std::u16string_view address);

// A member of the dialog whose `link` it makes work.
class CHyperLink {
 public:
  CHyperLink(ui::Dialog& dialog, int id);
  CHyperLink(const CHyperLink&) = delete;

  // Without one the link's text is the address; a link without a text shows the address.
  void SetURL(std::u16string address);

 private:
  ui::Dialog& dialog_;
  const int id_;
  std::u16string address_;
};

// Tells why greylisting needs a server that meets the senders.
class CLinkInfoDlg final : public ui::Dialog {
 public:
  CLinkInfoDlg() : Dialog(1256) {}

 private:
  void OnInitDialog() override { link_.SetURL(u"help:1120"); }

  CHyperLink link_{*this, 1303};
};

}  // namespace console
