// The node with the mailing lists, and its rows. The database always changes first; when it cannot, the person is told
// and the row stays as it was.
#pragma once

#include "console/common/failure.h"
#include "console/common/msmq_detect.h"
#include "console/framework/property_page.h"
#include "console/lists/mailing_list.h"

namespace console {

class CLSNode;

class CLSItem final : public CSnapinNode {
 public:
  CLSItem(CLSNode& owner, std::u16string list_id, ListKind kind);

  const std::u16string& list_id() const { return list_id_; }
  const ListKind& kind() const { return kind_; }

  HRESULT GetResultDisplayInfo(RESULTDATAITEM* item) const override;
  HRESULT OnSelect(IConsoleVerb& verbs) override;
  HRESULT OnRename(std::u16string_view name) override;
  HRESULT OnDelete() override;

 private:
  CLSNode& owner_;
  const std::u16string list_id_;
  const ListKind kind_;
};

// For the PagePlace of a page that is made from its list; with a condition, only for such lists.
template <class Page>
PagePlace::Maker MakeListPage(bool (*condition)(const ListKind&) = nullptr) {
  return [condition](CSnapinNode& node) -> std::unique_ptr<CMMCPropertyPage> {
    const auto& list = dynamic_cast<const CLSItem&>(node);
    return !condition || condition(list.kind()) ? std::make_unique<Page>(list) : nullptr;
  };
}

class CLSNode final : public CSnapinNode {
 public:
  CLSNode();

  std::u16string GetResultViewType() override { return std::u16string(kListView); }
  HRESULT OnShow(const ResultView& view) override;
  HRESULT OnViewChange(const ResultView& view) override;
  HRESULT AddMenuItems(IContextMenuCallback& menu) override;
  HRESULT OnMenuCommand(LONG command) override;

  void UpdateAllViews() { console().UpdateAllViews(GetCookie()); }
  void Drop(const CLSItem& item);  // it ends the item's life

 private:
  std::optional<Failure> ShowLists(const ResultView& view);
  void LoadList();
  void AddItem(LONG mode);

  std::vector<std::unique_ptr<CLSItem>> items_;
  bool is_loaded_ = false;
  CMSMQDetect queuing_;
};

}  // namespace console
