// A node that lists the rows of a table, each of which is an item with a sheet of its own: disclaimers, monitoring
// rules, auto-replies. The database always changes first; when it cannot, the person is told and the item stays.
#pragma once

#include <functional>
#include <optional>

#include "console/common/failure.h"
#include "console/framework/snapin_node.h"
#include "platform/ado/ado.h"

namespace console {

class ItemFolder;

// What tells one kind of items from another. Numbers are ids of texts, but for the icon.
struct ItemKind {
  struct Dependent {
    const char16_t* table;
    const char16_t* id_column;
  };
  struct Switch {  // of items that have the column "enabled"; these can also be renamed
    int off_icon, switch_off_hint, switch_on_hint;
  };
  struct LogTexts {  // all but the last take the failure's code
    const char16_t *list_failed, *add_failed, *delete_failed;
    const char16_t *switch_failed = nullptr, *name_taken = nullptr;
  };

  NodeValues item;
  const char16_t* table;  // with the column "id"
  const char16_t* name_column;
  std::vector<Dependent> dependents = {};  // rows that go with their item
  std::vector<int> headers;
  int delete_question;
  int first_page = 0;  // on which a new item's sheet opens, where it isn't the first
  std::optional<Switch> switchable = {};
  LogTexts log;
};

class ItemNode : public CSnapinNode {
 public:
  ItemNode(ItemFolder& folder, LONG id);

  LONG id() const { return id_; }
  virtual void Read(_Recordset& row);

  int GetImageIndex() const override;
  HRESULT OnSelect(IConsoleVerb& verbs) override;
  HRESULT OnRename(std::u16string_view name) override;
  HRESULT OnDelete() override;
  HRESULT AddMenuItems(IContextMenuCallback& menu) override;
  HRESULT OnMenuCommand(LONG command) override;
  HRESULT OnPropertyChange() override;

 protected:
  bool enabled() const { return enabled_; }

 private:
  com::Ptr<_Recordset> OpenRow(ado::Lock lock) const;
  void Store(const char16_t* column, const com::Variant& value) const;

  ItemFolder& folder_;
  const LONG id_;
  bool enabled_ = true;
};

// For the PagePlace of a page whose constructor takes its item.
template <class Page, class Item = ItemNode>
std::unique_ptr<CMMCPropertyPage> MakeItemPage(CSnapinNode& item) {
  return std::make_unique<Page>(dynamic_cast<Item&>(item));
}

class ItemFolder : public CSnapinNode {
 public:
  ItemFolder(const NodeValues& values, ItemKind kind) : CSnapinNode(values), kind_(std::move(kind)) {}

  std::u16string GetResultViewType() override { return std::u16string(kListView); }
  HRESULT OnShow(const ResultView& view) override;
  HRESULT OnViewChange(const ResultView& view) override;
  HRESULT OnSelect(IConsoleVerb& verbs) override;
  HRESULT OnRemoveChildren() override;

 protected:
  using Fields = std::vector<std::pair<const char16_t*, com::Variant>>;

  virtual std::unique_ptr<ItemNode> NewItem(LONG id) { return std::make_unique<ItemNode>(*this, id); }
  // Stores a row with the next free id, lists it and opens its sheet. A name that is taken gets a number, where items
  // can be renamed.
  HRESULT AddItem(const std::u16string& name, const Fields& fields);

 private:
  friend class ItemNode;

  std::optional<Failure> ListItems(const ResultView& view);
  void RefreshNodeList();
  HRESULT DeleteItem(ItemNode& item);
  void DeleteDependents(LONG id) const;
  bool IsNameTaken(std::u16string_view name, std::optional<LONG> except = {}) const;
  std::u16string MakeUniqueName(const std::u16string& name) const;
  LONG NextFreeId() const;
  void UpdateViews() { console().UpdateAllViews(GetCookie()); }

  const ItemKind kind_;
  std::vector<std::unique_ptr<ItemNode>> items_;
};

}  // namespace console
