// The node of the reports, and its pages, which say where the records of mail are kept and for how long.
#include <set>

#include "console/admin/datalog_database_dialog.h"
#include "console/admin/report_dialog.h"
#include "console/framework/config_page.h"
#include "console/framework/node_place.h"

namespace console {
namespace {

class CReportingNode final : public CSnapinNode {
 public:
  CReportingNode()
      : CSnapinNode({.type = sys::Guid("{22B8B121-7A08-414F-6AD1-B9BA1DB6E3B8}"),
                     .icon = 1076,
                     .name = 447,
                     .description = 500,
                     .title = 258,
                     .body = 259,
                     .sheet = SheetId::kReporting,
                     .help = 1020}) {}

 private:
  HRESULT AddMenuItems(IContextMenuCallback& menu) override {
    menu.AddItem({ui::Text(23525), ui::Text(23526), 1, CCM_INSERTIONPOINTID_PRIMARY_NEW});
    return S_OK;
  }
  // The menu has a single entry, so the command's number is not looked at. However the dialog
  // ends, the command counts as done.
  HRESULT OnMenuCommand(LONG) override { return ReportDialog().DoModal(), S_OK; }
};

class CPageReporting final : public ConfigPage {
 public:
  CPageReporting()
      : ConfigPage(10063, {.load_failed = u"CPageReporting::LoadSettings failed to load db settings (0x%X)",
                           .save_failed = u"CPageReporting::SaveSettings Failed to commit db settings (0x%X)",
                           .loading = u"CDatalogDatabaseDlg::Loading settings"}) {
    AddBinding({.load = CDatalogDatabaseDlg::Initalize});
    // The settings are bound as one record, since no control of the page holds them: they live in
    // database_, where the dialog changes them. Commit() runs when the page is saved, not when the
    // dialog is closed.
    BindWhole<CDBSettingsRecord>({.read = CDatalogDatabaseDlg::LoadSettings,
                                  .show = [this](const CDBSettingsRecord& stored) { database_.settings = stored; },
                                  .shown = [this] { return database_.settings; },
                                  .store = CDatalogDatabaseDlg::Commit});
    OnClick(kChange, [this] {
      // Leaving the dialog by Cancel does not mark the page as changed.
      if (database_.DoModal() == ui::kOk) Changed();
    });
    OnClick(kReport, [] { ReportDialog().DoModal(); });
  }

 private:
  enum { kKind = 1030, kPicture = 1054, kChange = 1090, kReport = 1121, kLocation = 1131 };

  void UpdateControls() override {
    database_.Describe(*this, kPicture, kKind, kLocation);
    // The report program is not told which database to use, so a choice that is not saved yet
    // would have no effect on the report.
    Button(kReport).Enable(!modified());
  }

  CDatalogDatabaseDlg database_;
};

class CPageReportingMaint final : public ConfigPage {
 public:
  CPageReportingMaint()
      : ConfigPage(1277, {.load_failed = u"CPageReportingMaint::LoadSettings failed to load settings (0x%X)",
                          .save_failed = u"CPageReportingMaint::SaveSettings Error saving settings (0x%X)"}) {
    // Loading the page creates the row with ID 1 where it is missing, so the binding below has
    // something to read.
    AddBinding({.load = CDatalogDatabaseDlg::Initalize});
    Column period = column::Choice(kPeriod, u"retentionperiod");
    // Replaces the usual way of showing a choice, because the entries depend on the stored value
    // and must be there before one is selected.
    period.show = [this](ui::Dialog&, ado::Field& stored) { ShowPeriod(stored.Number(0)); };
    Bind(u"SELECT * FROM datalogdb WHERE ID = 1", {column::Radios({{kOn, 1}, {kOff, 0}}, u"enableretention"), period});
  }

 private:
  enum { kOn = 1003, kPeriod = 1521, kOff = 1522 };
  enum { kNoPeriod = 52, kOneMonth = 23502, kMonths = 23503 };

  // A stored period outside the usual ones gets its own entry, in order: 5 gives 1, 2, 3, 5, 6 and
  // so on. Without it, saving the page would lose the value. 0 gets no entry, so nothing is
  // selected and Validate() asks for a period.
  void ShowPeriod(int stored) {
    std::set<int> periods = {1, 2, 3, 6, 12, 18, 24, 36, 48};
    if (stored > 0) periods.insert(stored);
    std::vector<ui::ComboControl::Item> items;
    // One month has its own text, for the singular.
    for (const int months : periods) items.push_back({ui::Text(months == 1 ? kOneMonth : kMonths, months), months});
    Combo(kPeriod).SetItems(std::move(items));
    Combo(kPeriod).SelectValue(stored);
  }
  void UpdateControls() override { Combo(kPeriod).Enable(Button(kOn).checked()); }
  // A missing period matters just while kOn is chosen; with kOff the page can be saved without
  // one.
  bool Validate() override { return !Button(kOn).checked() || Combo(kPeriod).value() || Refuse(kNoPeriod, kPeriod); }
};

const NodePlace kNodePlace(SheetId::kReporting, [] { return std::make_unique<CReportingNode>(); });
const PagePlace kReportingPlace(SheetId::kReporting, 1, MakePage<CPageReporting>);
const PagePlace kRetentionPlace(SheetId::kReporting, 2, MakePage<CPageReportingMaint>);

}  // namespace
}  // namespace console
