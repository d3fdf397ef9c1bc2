// The node whose settings are the order of the filters, and its dialog.
#include "console/common/failure.h"
#include "console/common/services.h"
#include "console/common/settings.h"
#include "console/framework/filter_order.h"
#include "console/framework/nodes.h"
#include "platform/system/threads.h"
#include "platform/text/compare.h"
#include "platform/ui/dialog.h"
#include "platform/ui/list.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr NodeValues kValues = {
    sys::Guid("{6D382666-7FA2-42F6-A2CF-6CD44BFC289D}"), 1222, 662, 661, 269, 270, SheetId::kNone, 20206};
constexpr int kReadFailed = 560, kStoreFailed = 20260, kRestartQuestion = 20261;

// How the tree calls and shows a filter.
struct Look {
  const char16_t* library;
  int name;
  const char* icon;
};
// The libraries are compared without regard to case. One that is missing here is still listed,
// under the name of its registry value and with the common icon.
constexpr Look kLooks[] = {
    {u"ipallow.dll", 20262, "whitelist"},      {u"Whitelist.dll", 20263, "whitelist"},
    {u"keywordallow.dll", 20264, "whitelist"}, {u"scorvane.dll", 623, "scoring"},
    {u"phishcheck.dll", 576, "phishing"},      {u"recipcheck.dll", 515, "recipients"},
    {u"blacklist.dll", 229, "blacklist"},      {u"dnsblock.dll", 402, "dns-blocklist"},
    {u"SURBL.dll", 538, "url-blocklist"},      {u"spf.dll", 508, "spf"},
    {u"greylisting.dll", 158, "greylisting"},  {u"hdrcheck.dll", 155, "header-check"},
    {u"keywordcheck.dll", 135, "keywords"},    {u"bayesmod.dll", 365, "bayesian"},
};

const Look* LookOf(const ChainedFilter& filter) {
  for (const Look& look : kLooks)
    if (text::EqualNoCase(filter.library, look.library)) return &look;
  return nullptr;
}

// The list has a single column, so its number is not needed.
std::u16string NameOf(const ChainedFilter& filter, int) {
  const Look* look = LookOf(filter);
  return look ? ui::Text(look->name) : filter.name;
}

std::string IconOf(const ChainedFilter& filter) {
  const Look* look = LookOf(filter);
  return look ? look->icon : "filters";
}

// Ends with kOk only when a new order has been stored.
class CFilterOrderDlg final : public ui::Dialog {
 public:
  explicit CFilterOrderDlg(std::vector<ChainedFilter> stored) : Dialog(20200), stored_(std::move(stored)) {
    // The timer only posts, and the work is done in the loop, where the list may be touched. A
    // posted call can still be waiting when the dialog has been destroyed, so it carries a weak
    // pointer to `alive_`.
    const auto look = [this, alive = std::weak_ptr(alive_)] {
      ui::Loop::Post([=, this] {
        // `alive` has to be asked first: is_open() and Follow() use `this`, which may no longer
        // exist.
        if (!alive.expired() && is_open()) Follow();
      });
    };
    timers_.Add(look, kLookMilliseconds, kLookMilliseconds);
    On(ui::Event::kClicked, {kUp}, [this] { Move(-1); });
    On(ui::Event::kClicked, {kDown}, [this] { Move(1); });
    On(ui::Event::kSelectionChanged, {kFilters}, [this] { UpdateButtons(); });
  }

 private:
  enum { kFilters = 1000, kUp = 1001, kDown = 1002 };

  void OnInitDialog() override {
    filters_.AddAll(stored_);
    if (!stored_.empty()) filters_.Select(0);
    UpdateButtons();
  }

  std::vector<std::u16string> Names() const {
    std::vector<std::u16string> names;
    filters_.ForEach([&](const ChainedFilter& filter) { names.push_back(filter.name); });
    return names;
  }
  // Compares the names in their order and nothing else, so moving a filter away and back again
  // counts as no change.
  bool IsStored(const std::vector<std::u16string>& names) const {
    return std::ranges::equal(names, stored_, {}, {}, &ChainedFilter::name);
  }

  // Shows what another console has stored, unless the order has been changed here, too.
  void Follow() {
    std::vector<ChainedFilter> now;
    // A failed read is passed over without a message, and the next look, a second later, tries
    // again.
    if (!IsStored(Names()) || FailureOf([&] { now = ReadFilterOrder(); })) return;
    // Without a difference the list is left alone, as filling it again would disturb the user each
    // second. New indexes in the same order are no difference.
    if (std::ranges::equal(now, stored_, {}, &ChainedFilter::name, &ChainedFilter::name)) return;
    // Taken before Clear, which empties the list. The selection returns to the same row, not to
    // the same filter, and only if there still is such a row.
    const std::optional<size_t> selected = filters_.first_selected();
    // From here on the new order is the one that the user's changes are measured against. It is
    // copied first because the list then takes `now` over.
    stored_ = now;
    filters_.Clear();
    filters_.AddAll(std::move(now));
    if (selected && *selected < filters_.size()) filters_.Select(*selected);
    UpdateButtons();
  }

  void OnOK() override {
    const std::vector<std::u16string> names = Names();
    // Ends with kCancel although Ok was clicked, so that the caller offers no restart for an order
    // that is already in use. When storing fails, the dialog stays open and keeps the user's
    // order.
    if (IsStored(names))
      EndDialog(ui::kCancel);
    else if (Attempt(u"Failed to store the filter order (0x%X)", kStoreFailed, [&] { StoreFilterOrder(names); }))
      EndDialog(ui::kOk);
  }

  void Move(int step) {
    // Relies on UpdateButtons: without a selection both buttons are disabled, and so is the one
    // that would lead out of the list. With a step of -1 the unsigned sum wraps round to the row
    // above, so 3 becomes 2; from row 0 it would become a huge number.
    const size_t from = *filters_.first_selected();
    filters_.Move(from, from + step);
    // The moved filter may have reached an end of the list, or left one.
    UpdateButtons();
  }

  void UpdateButtons() {
    const std::optional<size_t> row = filters_.first_selected();
    // With 13 rows, row 0 can only go down and row 12 only up. An empty list has no selection,
    // which disables both.
    Button(kUp).Enable(row && *row > 0);
    Button(kDown).Enable(row && *row + 1 < filters_.size());
  }

  static constexpr DWORD kLookMilliseconds = 1000;

  std::vector<ChainedFilter> stored_;
  ui::List<ChainedFilter> filters_{
      *this, kFilters, {.text = NameOf, .rules = {.sorting = ui::Sorting::kNoColumn}, .icon = IconOf}};
  // Holds no value that matters; its lifetime stands for that of the dialog.
  const std::shared_ptr<int> alive_ = std::make_shared<int>();
  // Declared last, so it is destroyed first, while the members that its calls use are still there.
  sys::TimerQueue timers_;
};

void OnOrderModulePriorities() {
  g_consoleSettings.Log(kInfo, u"CStaticNodeSPAM::OnOrderModulePriorities >>");
  std::vector<ChainedFilter> filters;
  // The dialog is opened only when the order could be read. Cancel, and Ok without a change, end
  // without the question about a restart.
  if (Attempt(u"Failed to read the filter order (0x%X)", kReadFailed, [&] { filters = ReadFilterOrder(); }) &&
      CFilterOrderDlg(std::move(filters)).DoModal() == ui::kOk) {
    OfferRestart(kRestartQuestion);
  }
  g_consoleSettings.Log(kInfo, u"CStaticNodeSPAM::OnOrderModulePriorities <<");
}

class CFilterOrderNode final : public CSnapinNode {
 public:
  CFilterOrderNode() : CSnapinNode(kValues) {}

  // Says that there are pages, so that the node can be asked for its properties, which is how the
  // dialog is reached.
  HRESULT QueryPagesFor() override { return S_OK; }
  HRESULT CreatePropertyPages(IPropertySheetCallback&, DWORD) override {
    OnOrderModulePriorities();
    // The dialog has already been closed by now and no page was added, so this tells the caller to
    // open no sheet.
    return S_FALSE;
  }
};

}  // namespace

std::unique_ptr<CSnapinNode> NewFilterOrderNode() {
  return std::make_unique<CFilterOrderNode>();
}

}  // namespace console
