// The wizard that asks for a new list. Its last step has made the table of the subscribers; config.mdb is as it was.
#pragma once

#include "console/lists/mailing_list.h"
#include "platform/ui/sheet.h"

namespace console {

class CLSWizSheet {
 public:
  explicit CLSWizSheet(LONG mode) : list_{.kind = {.mode = mode}} {}

  int DoModal();
  const NewList& list() const { return list_; }

 private:
  NewList list_;
};

// The pages that a list's sheet has too, as the wizard shows them.
std::unique_ptr<ui::Page> NewGeneralStep(NewList& list);
std::unique_ptr<ui::Page> NewDatabaseStep(NewList& list);
std::unique_ptr<ui::Page> NewMappingStep(NewList& list);

}  // namespace console
