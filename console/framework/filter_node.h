// The node of a filter, and what the pages of its sheet share. An action page gets it by node<CFilterNode>(), and hangs
// itself into the sheets of all filters at once:
//
//   const PagePlace kPlace(kFilterSheets, kFirstActionTab, MakePageIf<CPageAntispamActions, HasFirstActionPage>);
#pragma once

#include "console/common/action_flags.h"
#include "console/common/whitelists_status.h"
#include "console/framework/snapin_node.h"

namespace console {

// Of all that object to mail; the whitelists have an action page of their own.
constexpr std::initializer_list<SheetId> kFilterSheets = {
    SheetId::kScoring,   SheetId::kPhishing,      SheetId::kRecipientCheck,
    SheetId::kBlacklist, SheetId::kDnsBlocklists, SheetId::kUrlBlocklists,
    SheetId::kSpf,       SheetId::kGreylisting,   SheetId::kHeaderCheck,
    SheetId::kKeywords,  SheetId::kBayesian,      SheetId::kNewSenders,
};
constexpr int kFirstActionTab = 100, kSecondActionTab = 101;  // behind a filter's own pages

enum class ActionPages {
  kBoth,
  kBothLimited,
  kSecondLimited,
  kSecondAloneOnSmtp,  // both, unless the filter runs only while the sender waits
};

struct FilterValues {
  NodeValues node;
  const char16_t* module_key;
  ActionPages action_pages = ActionPages::kBoth;
};

class CFilterNode : public CSnapinNode {
 public:
  explicit CFilterNode(const FilterValues& values) : CSnapinNode(values.node), filter_(values) {}

  const char16_t* module_key() const { return filter_.module_key; }  // its row of the table `actions`
  bool limited_mode() const;                                         // the action pages offer fewer choices
  bool HasFirstActionPage() const;

  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) override;

  ActionFlags m_actionFlags;

 private:
  const FilterValues filter_;
};

// When all changed pages of its sheet have been applied, it sees to it that new senders is not left without a
// whitelist.
class CWhitelistNode final : public CFilterNode {
 public:
  using CFilterNode::CFilterNode;

  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) override;
  HRESULT OnPropertyChange() override;

  CWhitelistsStatusChecker m_checker;

 private:
  std::vector<const ui::Page*> pages_;  // while the sheet is open
};

}  // namespace console
