/*
 * Keeps at most one open sheet for each node, from the making of its pages to their disposal. Open
 * has MakePages collect the snap-in's pages, stores them with their sheet in open_ and shows it.
 * When the sheet closes, its callback moves the entry to closed_, where it waits for DropClosed.
 * The handle that the pages are made with leads MMCPropertyChangeNotify back to this object.
 */
#include "platform/ui/frame/open_sheets.h"

#include "platform/com/handles.h"

HRESULT MMCPropertyChangeNotify(DWORD handle, MMC_COOKIE node) {
  // The handle stands for all sheets of one OpenSheets, not for a single one, so the node has to
  // come along as the parameter.
  const auto* sheets = static_cast<ui::OpenSheets*>(com::GetHandle(handle));
  return sheets ? sheets->snapin().Notify(nullptr, MMCN_PROPERTY_CHANGE, node) : E_INVALIDARG;
}

namespace ui {

OpenSheets::OpenSheets(com::Ptr<IComponentData> snapin) : snapin_(std::move(snapin)), handle_(com::PutHandle(this)) {}

OpenSheets::~OpenSheets() {
  CloseAll();
  // The handle goes last, so that a call made while the sheets close can still be resolved.
  com::RemoveHandle(handle_);
}

Sheet* OpenSheets::Open(MMC_COOKIE node, const std::u16string& title, int first_page) {
  const auto index_of_first = [first_page](const Sheet& sheet, size_t otherwise) {
    for (size_t i = 0; i < sheet.pages().size(); ++i)
      if (sheet.pages()[i]->id() == first_page) return i;
    return otherwise;
  };
  if (Sheet* sheet = Find(node)) {
    sheet->Raise();
    if (const size_t index = index_of_first(*sheet, sheet->current()); index != sheet->current()) sheet->Turn(index);
    return sheet;
  }

  auto entry = std::make_unique<Entry>();
  if (!MakePages(node, handle_, *entry)) return nullptr;

  std::vector<Page*> pages;
  for (const auto& page : entry->pages) pages.push_back(page.get());
  entry->sheet = std::make_unique<Sheet>(title, std::move(pages));
  Sheet& sheet = *entry->sheet;
  // The entry must be in the map before the sheet opens, because the closing callback extracts it
  // from there. Both containers hold pointers, so the move leaves the sheet and its pages at their
  // addresses.
  open_[node] = std::move(entry);
  try {
    sheet.Open([this, node] { closed_.push_back(std::move(open_.extract(node).mapped())); }, index_of_first(sheet, 0));
  } catch (...) {
    open_.erase(node);  // it could be neither raised nor closed
    throw;
  }
  // Looked up again, because the sheet may have closed before its Open returned; the result is
  // then null.
  return Find(node);
}

bool OpenSheets::MakePages(MMC_COOKIE node, DWORD handle, Entry& entry) const {
  com::Ptr<IDataObject> object;
  snapin_->QueryDataObject(node, object.Out());
  const auto extension = snapin_.As<IExtendPropertySheet2>();
  return extension->QueryPagesFor(object.get()) == S_OK &&
         extension->CreatePropertyPages(&entry, handle, object.get()) == S_OK && !entry.pages.empty();
}

void OpenSheets::VisitPages(MMC_COOKIE node, const std::function<void(const Page&)>& visit) const {
  Entry unshown;
  const auto open = open_.find(node);
  if (open == open_.end() && !MakePages(node, IExtendPropertySheet2::kNoSheet, unshown)) return;
  for (const auto& page : (open == open_.end() ? unshown : *open->second).pages) visit(*page);
}

Sheet* OpenSheets::Find(MMC_COOKIE node) const {
  const auto found = open_.find(node);
  return found == open_.end() ? nullptr : found->second->sheet.get();
}

bool OpenSheets::Refresh() {
  std::vector<Page*> pages;
  for (const auto& [node, entry] : open_)
    for (const auto& page : entry->pages)
      if (page->has_controls()) pages.push_back(page.get());
  if (std::ranges::any_of(pages, [](const Page* page) { return page->working() || page->handling(); })) return false;
  bool are_done = true;
  // With &= each page is told even after one has answered false; && would skip the rest.
  for (Page* page : pages) are_done &= page->OnRefresh();
  return are_done;
}

bool OpenSheets::modified() const {
  return std::ranges::any_of(open_, [](const auto& entry) { return entry.second->sheet->modified(); });
}

bool OpenSheets::CloseAll() {
  for (const auto& [node, entry] : open_) {
    if (!entry->sheet->busy()) continue;
    entry->sheet->Raise();
    return false;
  }
  // The loop ends only because a discarded sheet runs the callback from Open, which takes its
  // entry out of open_. That is also why begin() is read anew each time.
  while (!open_.empty())
    if (!open_.begin()->second->sheet->Discard()) return false;
  return true;
}

}  // namespace ui
