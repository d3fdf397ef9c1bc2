// Which pages a node's sheet has. A page hangs itself in, at the end of its own file, so no node knows a page:
//
//   const PagePlace kPlace(SheetId::kAntiSpamSettings, 1, MakePage<CPageDNSServer>);
//
// The pages are made anew whenever the sheet opens, and go when it closes. What has to last longer, or is shared by the
// pages of a sheet, belongs to the node.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <vector>

namespace console {

class CMMCPropertyPage;
class CSnapinNode;

enum class SheetId {
  kNone,
  // The filters.
  kScoring,
  kPhishing,
  kRecipientCheck,
  kBlacklist,
  kDnsBlocklists,
  kUrlBlocklists,
  kSpf,
  kGreylisting,
  kHeaderCheck,
  kKeywords,
  kBayesian,
  // The rest of anti-spam.
  kWhitelist,
  kNewSenders,
  kQuarantine,
  kDigest,
  kAntiSpamSettings,
  // Mail management. A sheet in the singular is that of one row.
  kMailingList,
  kDisclaimer,
  kArchiving,
  kArchiveSearch,
  kMonitoring,
  kMonitoringRule,
  kAutoReplies,
  kAutoReply,
  kReporting,
  // General.
  kGeneralSettings,
  kAutoUpdate,
};

class PagePlace {
 public:
  // Null leaves the page out of this sheet.
  using Maker = std::function<std::unique_ptr<CMMCPropertyPage>(CSnapinNode& node)>;

  // The tabs stand in the order of their numbers, which may have gaps.
  PagePlace(SheetId sheet, int tab, Maker make) : PagePlace({sheet}, tab, std::move(make)) {}
  PagePlace(std::initializer_list<SheetId> sheets, int tab, Maker make);
  ~PagePlace();
  PagePlace(const PagePlace&) = delete;
  PagePlace& operator=(const PagePlace&) = delete;

  static std::vector<Maker> MakersOf(SheetId sheet);

 private:
  const std::vector<SheetId> sheets_;
  const int tab_;
  const Maker make_;
};

template <class Page>
std::unique_ptr<CMMCPropertyPage> MakePage(CSnapinNode&) {
  return std::make_unique<Page>();
}

}  // namespace console
