// The three folders of items, and what the pages of their items get from them: node<ItemNode>().id(), and more from
// the classes here.
#pragma once

#include "console/framework/disclaimer_settings.h"
#include "console/framework/item_folder.h"

namespace console {

std::unique_ptr<CSnapinNode> NewDisclaimersNode();
std::unique_ptr<CSnapinNode> NewMonitoringNode();
std::unique_ptr<CSnapinNode> NewAutoRepliesNode();

class CDisclaimerItemNode final : public ItemNode {
 public:
  using ItemNode::ItemNode;
  void Read(_Recordset& row) override;
  HRESULT GetResultDisplayInfo(RESULTDATAITEM* item) const override;
  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) override;

  DisclaimerSettings m_settings;  // loaded whenever the sheet opens

 private:
  std::u16string senders_id_, senders_;
  bool has_text_ = false;  // one without adds nothing
};

class CMailMonitorItemNode final : public ItemNode {
 public:
  using ItemNode::ItemNode;
  LONG direction() const { return direction_; }  // 0 for mail that comes in, 1 for mail that leaves
  void Read(_Recordset& row) override;
  HRESULT GetResultDisplayInfo(RESULTDATAITEM* item) const override;

 private:
  LONG direction_ = 0;
};

// Whom a new disclaimer or monitoring rule is for.
struct ChosenObject {
  std::u16string id;
  LONG type = 0;
};

// The dialog that asks for it hangs itself in as a page does; without one the folder offers no new items.
//
//   const NewItemDialog kPlace(SheetId::kDisclaimer, [] { ... return ChosenObject{domain, 1}; });
class NewItemDialog {
 public:
  using Ask = std::function<std::optional<ChosenObject>()>;  // nothing when the person cancels

  NewItemDialog(SheetId item_sheet, Ask ask);
  ~NewItemDialog();

  static const Ask& Of(SheetId item_sheet);

 private:
  const SheetId item_sheet_;
};

}  // namespace console
