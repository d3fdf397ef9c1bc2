/*
 * Lets the user choose, test and describe the database of the logging, which is kept in row 1 of
 * datalogdb. Initalize makes sure that the row exists, LoadSettings reads it and Commit writes it.
 * In between, the choice lives in `settings`: OnInitDialog shows it, and OnOK replaces it once
 * password, test and place have passed. OnOK stores nothing in the row, so the caller has to pass
 * `settings` to Commit.
 */
#include "console/admin/datalog_database_dialog.h"

#include "console/common/config_database.h"
#include "console/common/service_access.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/suite_access.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Control { kTest = 1046, kKind = 1048, kLocation = 1053, kPicture = 1054 };
enum Message { kFile = 17, kServer = 18, kWorks = 413, kNotTaken = 419, kNone = 440, kReporting = 23501 };
constexpr int kNotForServices = 23504;
constexpr passwords::Kind kKey = passwords::Kind::kLogDatabase;
constexpr char16_t kRow[] = u"SELECT * FROM datalogdb WHERE id = 1";

bool ServicesCanUse(const std::string& file) {
  const std::string folder = sys::FolderOf(file);
  // A folder that does not exist yet is no objection, as the test may still create it.
  // TestDatabase therefore asks again afterwards.
  return !sys::FolderExists(folder) ||
         (ServicesMayWrite(folder) && sys::SharesNewFiles(folder) && ServicesMayWrite(file));
}

}  // namespace

CDatalogDatabaseDlg::CDatalogDatabaseDlg() : Dialog(10061) {
  On(ui::Event::kClicked, {kTest}, [this] {
    if (TestDatabase()) ui::Inform(kWorks);
  });
}

void CDatalogDatabaseDlg::Initalize() {
  // The row is looked for first, so that the configuration is changed only if it is missing.
  // Opening it through OpenDatalogRow is what adds it.
  if (OpenConfig(kRow)->Eof()) ChangeConfig([] { OpenDatalogRow(kDatabaseId); });
}

CDBSettingsRecord CDatalogDatabaseDlg::LoadSettings() {
  return CDBSettingsRecord::Read(*OpenConfig(kRow), kKey);
}

void CDatalogDatabaseDlg::Commit(const CDBSettingsRecord& settings) {
  const com::Ptr<_Recordset> row = OpenDatalogRow(kDatabaseId);
  settings.Write(*row, kKey);
  row->Update();
}

void CDatalogDatabaseDlg::Describe(ui::Dialog& dialog, int picture, int kind, int location) const {
  const bool is_file = settings.backend == CDBSettingsRecord::kFile;
  // If the backend is neither a file nor a server, the place is empty, and both texts say kNone.
  const std::u16string place = is_file ? settings.path : settings.is_server() ? settings.server : u"";
  dialog.Label(picture).SetIcon(is_file ? "file" : "database");
  dialog.Label(kind).SetText(ui::Text(is_file ? kFile : settings.is_server() ? kServer : kNone));
  dialog.Label(location).SetText(place.empty() ? ui::Text(kNone) : place);
}

void CDatalogDatabaseDlg::OnInitDialog() {
  fields_.Show(settings);
  Describe(*this, kPicture, kKind, kLocation);
}

void CDatalogDatabaseDlg::OnOK() {
  if (!fields_.CheckPassword()) return;
  if (!TestDatabase()) return ui::Warn(kNotTaken);
  const CDBSettingsRecord chosen = fields_.Read();
  const bool is_new_file = !chosen.is_server() && chosen.path != settings.path;
  // The question about the place is asked only for a file other than the one in `settings`.
  // Declining leaves the dialog open and `settings` as they were.
  if (is_new_file && !AgreesToPlace(text::ToUtf8(chosen.path))) return;
  settings = chosen;
  EndDialog(ui::kOk);
}

bool CDatalogDatabaseDlg::TestDatabase() {
  const CDBSettingsRecord chosen = fields_.Read();
  const bool is_file = !chosen.is_server() && chosen.path.starts_with(u'/');
  const auto is_open = [&] {
    return !is_file || ServicesCanUse(text::ToUtf8(chosen.path)) ||
           Refuse(kNotForServices, DatabaseFields::kPath, chosen.path);
  };
  // The test makes what does not exist yet.
  return is_open() && fields_.TestDatabase({{kDatabaseId, u"reporting", kReporting}}) && is_open();
}

}  // namespace console
