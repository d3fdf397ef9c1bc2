// The fields that say whose mail gets a disclaimer: that of a local domain, or of a user or a group. A member of the
// dialog for a new disclaimer, and of its first page.
#pragma once

#include "console/content/party.h"
#include "console/framework/item_folders.h"
#include "platform/ui/dialog.h"

namespace console {

class DisclaimerSenders {
 public:
  // `picked` is called when the person has taken another user from the address book.
  DisclaimerSenders(ui::Dialog& dialog, std::function<void()> picked);
  DisclaimerSenders(const DisclaimerSenders&) = delete;

  // Without an identifier it offers the first domain. It fails with a _com_error.
  void Show(const ChosenObject& stored);
  void UpdateControls() const;

  bool lacks_user() const;
  bool PickUser();
  std::optional<ChosenObject> Take() const;  // says why there is none

 private:
  ui::Dialog& dialog_;
  Party user_;
};

}  // namespace console
