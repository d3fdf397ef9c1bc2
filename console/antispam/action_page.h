// The base of the pages that edit a row of the table `actions`, and the fields that they have in common.
#pragma once

#include "console/framework/config_page.h"
#include "console/framework/filter_node.h"
#include "platform/ui/host.h"

namespace console {

class ActionPage : public ConfigPage {
 protected:
  // A check box or radio button that stands for one action.
  struct ActionButton {
    int id;
    QLS_ACTION action;
    bool only_while_enabled = false;
  };

  using ConfigPage::ConfigPage;

  // For the constructor. The mask takes the page's bits as they are stored, and keeps all others.
  void BindActions(std::u16string_view module_key, ActionFlags& mask, std::vector<ActionButton> buttons,
                   std::vector<Column> columns);
  virtual void ActionsShown() {}  // the buttons have taken the stored actions

  // For the constructor. The edit, and the button that browses for it, can be used while the box is ticked; the page
  // cannot be left then without an address, a folder that exists, or a file in one.
  void BindAddress(int check, int edit);
  void BindFolder(int check, int edit, int browse);
  void BindLogFile(int check, int edit, int browse);

  void UpdateControls() override;
  bool BeforeSave() override;  // asks about places to which the services may not write

 private:
  struct Field {
    int check, edit, browse = 0;
    std::u16string agreed = {};  // the place that is stored, or that the person has agreed to
  };
  // `objection` gives the id of a message, or 0.
  void BindField(Field field, int (*objection)(const std::u16string& text));
  void Browse(int edit, ui::FileRequest request);
  void FocusOn(int edit);

  std::vector<Field> fields_;
};

// For a PagePlace: the page gets the node whose row and mask it edits.
template <class Page>
std::unique_ptr<CMMCPropertyPage> MakeActionPage(CSnapinNode& node) {
  return std::make_unique<Page>(dynamic_cast<CFilterNode&>(node));
}

}  // namespace console
