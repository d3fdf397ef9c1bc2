// A page that shows something of the subscribers' table, and is loaded anew when the list has got another one.
#pragma once

#include "console/framework/list_page.h"

namespace console {

class TablePage : public ListPage {
 public:
  // What was changed on the page was meant for the old table, and is dropped.
  void ReloadWhenShown() {
    is_stale_ = has_controls();
    SetModified(false);
  }

 protected:
  using ListPage::ListPage;

  void OnSetActive() override {
    if (std::exchange(is_stale_, false)) Reload();
  }

 private:
  bool is_stale_ = false;
};

}  // namespace console
