// The settings of an archiving program: what the archive is, which mail it keeps and where, the exceptions, and the
// address of its search page.
#include "console/common/address_dialogs.h"
#include "console/common/database_fields.h"
#include "console/common/file_prompts.h"
#include "console/common/hyper_link.h"
#include "console/common/sorted_string_list.h"
#include "console/framework/list_page.h"
#include "console/framework/text_table.h"
#include "console/framework/web_nodes.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

class CPageMailArcAdvert final : public ConfigPage {
 public:
  CPageMailArcAdvert()
      : ConfigPage(1139, {.load_failed = u"CPageMailArcAdvert::OnInitDialog failed (0x%X)",
                          .save_failed = u"CPageMailArcAdvert::OnApply failed (0x%X)",
                          .loading = u"CPageMailArcAdvert::OnInitDialog - setting hyperlink...",
                          .loaded = u"CPageMailArcAdvert::OnInitDialog - setting hyperlink...done"}) {}

 private:
  enum { kLink = 1303 };

  void Load() override {
    const std::u16string address = ArchiveProductAddress();
    link_.SetURL(address);
    // Without an address there is nothing to follow, so the link is hidden.
    Label(kLink).Show(!address.empty());
  }

  CHyperLink link_{*this, kLink};
};

class CMailArcDlg final : public EntryDialog {
 public:
  CMailArcDlg() : EntryDialog(108) {
    Bind(kInbound, inbound);
    Bind(kOutbound, outbound);
    On(ui::Event::kClicked, {kBrowseInbound}, [this] { Browse(kInbound); });
    On(ui::Event::kClicked, {kBrowseOutbound}, [this] { Browse(kOutbound); });
  }

  std::u16string inbound, outbound;

 private:
  enum { kInbound = 1001, kOutbound, kBrowseInbound, kBrowseOutbound };
  enum { kChooserTitle = 23522, kBadFolder };

  void Browse(int edit) {
    // The chooser starts from what the field holds, and the field changes only if a folder was
    // chosen. The folder comes back as UTF-8, while the fields hold UTF-16.
    if (const auto folder = PromptFolder(kChooserTitle, Edit(edit).text())) Edit(edit).SetText(text::FromUtf8(*folder));
  }

  bool Accept() override {
    // An empty folder passes, but any other must be an absolute path: "/srv/in" is taken, "in" is
    // refused at its own field. The inbound field is checked first, so it is the one reported if
    // both are bad.
    for (const int edit : {kInbound, kOutbound})
      if (!Trim(edit).empty() && !Edit(edit).text().starts_with('/')) return Refuse(kBadFolder, edit);
    return true;
  }
};

class CPageMailArc final : public ConfigPage {
 public:
  CPageMailArc()
      : ConfigPage(10062, {.load_failed = u"CPageMailArc::LoadSettings failed to load settings (0x%X)",
                           .save_failed = u"CPageMailArc::_SaveSettings Error saving settings (0x%X)",
                           .loading = u"CPageMailArc::Loading settings"}) {
    // What both rows have in common is shown as the inbound one has it, which is therefore the last.
    BindDirection(u"archive_out", kOutbound, folders_.outbound);
    BindDirection(u"archive_in", kInbound, folders_.inbound);
    // Two rows share one set of fields. Only stored[0], the inbound row, is shown, and the same
    // values are returned for both, so saving makes the outbound row equal to the inbound one even
    // if they differed before.
    BindWhole<Databases>({.read = ReadDatabases,
                          .show = [this](const Databases& stored) { fields_.Show(stored[0]); },
                          .shown =
                              [this] {
                                return Databases{fields_.Read(), fields_.Read()};
                              },
                          .store = StoreDatabases});
    // OK in the folder dialog only marks the page as changed. The folders reach the tables through
    // the bound archive_path columns when the page itself is saved.
    OnClick(kFolders, [this] {
      if (folders_.DoModal() == ui::kOk) Changed();
    });
    OnClick(kTest, [this] {
      if (TestDatabase()) ui::Inform(kWorks);
    });
  }

 private:
  enum { kInbound = 1126, kOutbound = 1093, kDestination = 1141, kToFolders = 1127, kFolders = 1140 };
  enum { kToDatabase = 1024, kDatabaseFields = 1129, kAttachments = 1114, kTest = 1046 };
  enum { kWorks = 413 };
  // The first number is the row's id in datalogdb. Row 1 belongs to the logging, so these start at
  // 2.
  static constexpr DatabaseFields::Tables kInboundTables = {2, u"inbound", 23520},
                                          kOutboundTables = {3, u"outbound", 23521};
  static constexpr passwords::Kind kKey = passwords::Kind::kLogDatabase;
  // The order here fixes the indexes of Databases: 0 is inbound and 1 is outbound. ReadDatabases,
  // StoreDatabases and the use of stored[0] all depend on it.
  static constexpr LONG kIds[] = {kInboundTables.id, kOutboundTables.id};
  using Databases = std::array<CDBSettingsRecord, std::size(kIds)>;

  // Only the tick for `enabled` and the folder are separate for each direction. The attachments
  // tick and the choice between database and folders are bound to both tables, so ticking
  // attachments stores 1 in archive_in and archive_out alike, even for a direction that is off.
  void BindDirection(const std::u16string& table, int check, std::u16string& folder) {
    Bind(u"SELECT * FROM " + table,
         {column::TickAtOne(check, u"enabled"), column::TickAtOne(kAttachments, u"archive_attachments"),
          column::Radios({{kToDatabase, 1}, {kToFolders, 0}}, u"archive_to_database"),
          column::Held(folder, u"archive_path")});
  }

  // A row that does not exist leaves its record as constructed, so the page can open before the
  // rows have been made.
  static Databases ReadDatabases() {
    Databases databases;
    for (size_t i = 0; i < databases.size(); ++i) {
      const com::Ptr<_Recordset> row = Open(text::Format(u"SELECT * FROM datalogdb WHERE id = %ld", kIds[i]));
      if (!row->Eof()) databases[i] = CDBSettingsRecord::Read(*row, kKey);
    }
    return databases;
  }

  // Rows are written by way of OpenDatalogRow rather than a plain query, so that a missing row is
  // added. The key must be the one ReadDatabases uses, or the stored password could not be read
  // back.
  static void StoreDatabases(const Databases& databases) {
    for (size_t i = 0; i < databases.size(); ++i) {
      const com::Ptr<_Recordset> row = OpenDatalogRow(kIds[i]);
      databases[i].Write(*row, kKey);
      row->Update();
    }
  }

  // The enabled state set here is more than looks: Validate reads that of kDatabaseFields to
  // decide whether the database has to be tested.
  void UpdateControls() override {
    Item(kDestination).Enable(Button(kInbound).checked() || Button(kOutbound).checked());
    Item(kFolders).Enable(Button(kToFolders).checked());
    Item(kDatabaseFields).Enable(Button(kToDatabase).checked());
  }

  // With the fields disabled there is no database to check. Otherwise the password comes first,
  // since TestDatabase may create the database, and that should not happen for input that is
  // refused anyway.
  bool Validate() override { return !Item(kDatabaseFields).enabled() || (fields_.CheckPassword() && TestDatabase()); }

  // Used by the test button and by Validate. Only the directions that are ticked take part: with
  // outbound alone the list is {kOutboundTables}, and no inbound table is made. The ticks are read
  // from the controls, so unsaved choices count.
  bool TestDatabase() const {
    std::vector<DatabaseFields::Tables> tables;
    if (Button(kInbound).checked()) tables.push_back(kInboundTables);
    if (Button(kOutbound).checked()) tables.push_back(kOutboundTables);
    return fields_.TestDatabase(tables);
  }

  CMailArcDlg folders_;
  // The callback is how typing in these fields marks the page as changed.
  DatabaseFields fields_{*this, u"CPageMailArc", [this] { Changed(); }};
};

class CPageArcEx final : public ListPage {
 public:
  CPageArcEx()
      : ListPage(19283, {.load_failed = u"CPageArcEx::LoadSettings failed to load settings (0x%X)",
                         .save_failed = u"CPageArcEx::SaveSettings Error saving settings (0x%X)"}) {
    // Each exception is a single text in the `entry` column. The list keeps itself in ascending
    // order, so the order of the rows in the table has no meaning.
    BindList(entries_, TextTable({u"archive_exceptions", {u"entry"}}));
    BindRows(entries_, {kList, kAdd, kEdit, kRemove}, AskForPattern);
  }

 private:
  enum { kList = 1056, kAdd = 1120, kRemove = 1121, kEdit = 1122 };

  SortedStringList entries_{*this, kList, SortedStringList::Mode::kAscending};
};

class CPageSearchArc final : public ConfigPage {
 public:
  CPageSearchArc()
      : ConfigPage(10033, {.load_failed = u"CPageSearchArc::LoadSettings failed to load settings (0x%X)",
                           .save_failed = u"CPageSearchArc::SaveSettings Error saving settings (0x%X)",
                           .loading = u"CPageSearchArc::LoadSettings"}) {
    Bind(u"SELECT * FROM awi", {column::Trimmed(kAddress, u"url")});
  }

 private:
  enum { kAddress = 1145 };
  enum { kBadAddress = 467, kNoAddress = 468 };

  bool Validate() override {
    const std::u16string_view address = text::Trim(Edit(kAddress).text());
    // An empty address only brings a notice and is still saved. Text that is not a web address,
    // such as "archive.example.com/search" without its scheme, is refused and keeps the page from
    // being saved.
    if (address.empty()) ui::Inform(kNoAddress);
    return address.empty() || IsWebAddress(address) || Refuse(kBadAddress, kAddress);
  }
};

const PagePlace kAdvertPlace(SheetId::kArchiving, 1, MakePage<CPageMailArcAdvert>);
const PagePlace kArchivingPlace(SheetId::kArchiving, 2, MakePage<CPageMailArc>);
const PagePlace kExceptionsPlace(SheetId::kArchiving, 3, MakePage<CPageArcEx>);
const PagePlace kSearchPlace(SheetId::kArchiveSearch, 1, MakePage<CPageSearchArc>);

}  // namespace
}  // namespace console
