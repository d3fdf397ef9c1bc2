#include "console/framework/filter_node.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/ui/sheet.h"

namespace console {
namespace {

constexpr LONG kSenderWaits = 5;  // the engine

// Of the recipient check. What cannot be read counts as no.
bool IsCheckOnSmtp() {
  com::Ptr<_Recordset> row;
  bool on_smtp = false;
  const std::optional<Failure> failure = FailureOf([&] {
    row = OpenConfig(u"SELECT * FROM ase_plugins WHERE pluginid = 3");
    on_smtp = row->Field(u"engineid").Number() == kSenderWaits;
    g_consoleSettings.Log(kInfo, u"ASE_PLUGINS - Plugin #3 on %s", on_smtp ? u"smtp" : u"Transport");
  });
  if (failure) {
    g_consoleSettings.Log(
        kError,
        row ? u"ERROR: Failed to read F_ASE_PLUGINS_ENGINEID (0x%X)" : u"Failed to open T_ASE_PLUGINS recordset (0x%X)",
        failure->code);
  }
  return on_smtp;
}

}  // namespace

bool CFilterNode::limited_mode() const {
  return filter_.action_pages == ActionPages::kBothLimited || filter_.action_pages == ActionPages::kSecondLimited;
}

bool CFilterNode::HasFirstActionPage() const {
  if (filter_.action_pages == ActionPages::kSecondAloneOnSmtp) return !IsCheckOnSmtp();
  return filter_.action_pages != ActionPages::kSecondLimited;
}

// The actions may have changed since the last sheet, by another console too.
HRESULT CFilterNode::CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) {
  m_actionFlags.Reset();
  return CSnapinNode::CreatePropertyPages(sheet, handle);
}

HRESULT CWhitelistNode::CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) {
  struct Pages final : IPropertySheetCallback {
    void AddPage(std::unique_ptr<ui::Page> page) override { made.push_back(std::move(page)); }
    std::vector<std::unique_ptr<ui::Page>> made;
  } pages;
  m_checker.Refresh(g_spConfigConnection);
  const HRESULT result = CFilterNode::CreatePropertyPages(pages, handle);
  pages_.clear();
  for (std::unique_ptr<ui::Page>& page : pages.made) {
    pages_.push_back(page.get());
    sheet.AddPage(std::move(page));
  }
  return result;
}

HRESULT CWhitelistNode::OnPropertyChange() {
  // The page that has saved is still marked. Another one may be about to switch its whitelist on.
  if (std::ranges::count_if(pages_, &ui::Page::modified) <= 1) m_checker.FollowChange();
  return S_OK;
}

}  // namespace console
