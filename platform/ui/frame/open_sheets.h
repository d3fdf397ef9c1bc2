// The sheets that the frame has open, one for each node, with their pages.
#pragma once

#include <map>
#include <vector>

#include "platform/ui/frame/snapin.h"
#include "platform/ui/sheet.h"

namespace ui {

class OpenSheets {
 public:
  explicit OpenSheets(com::Ptr<IComponentData> snapin);
  ~OpenSheets();

  // Raises the node's sheet if it is open already. Null when the node has given no page.
  Sheet* Open(MMC_COOKIE node, const std::u16string& title, int first_page);
  Sheet* Find(MMC_COOKIE node) const;
  // Those of its open sheet, or else ones that are made for the purpose and never shown.
  void VisitPages(MMC_COOKIE node, const std::function<void(const Page&)>& visit) const;
  // Tells the pages that have been shown. False when one wants to be told again; also while a handler or a worker of
  // theirs runs, and none is told.
  bool Refresh();
  bool modified() const;
  bool CloseAll();  // false when one is busy; that one is raised, and all stay
  // The pages of a closed sheet may still be in a call when it closes. They must go before their node does.
  void DropClosed() { closed_.clear(); }

  IComponentData& snapin() const { return *snapin_; }

 private:
  struct Entry final : IPropertySheetCallback {
    void AddPage(std::unique_ptr<Page> page) override { pages.push_back(std::move(page)); }

    std::vector<std::unique_ptr<Page>> pages;
    std::unique_ptr<Sheet> sheet;
  };
  bool MakePages(MMC_COOKIE node, DWORD handle, Entry& entry) const;

  com::Ptr<IComponentData> snapin_;
  const DWORD handle_;
  std::map<MMC_COOKIE, std::unique_ptr<Entry>> open_;
  std::vector<std::unique_ptr<Entry>> closed_;
};

}  // namespace ui
