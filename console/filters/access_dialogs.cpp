#include "console/filters/access_dialogs.h"

#include "console/common/config_database.h"
#include "console/common/imap_probe_dialog.h"
#include "console/framework/password_column.h"
#include "platform/smtp/public_store.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Field { kTest = 1046, kPort = 1153, kServer = 1401, kUser, kPassword, kTls, kFolder = 1411 };
enum Message { kOtherProgram = 459, kNoServer = 22935, kNoUser = 22936 };

}  // namespace

CPFBaseDlg::CPFBaseDlg(ui::Dialog& page, int id, std::u16string_view table, std::vector<Column> columns)
    : page_(page),
      id_(id),
      is_stored_(!columns.empty()),
      row_(text::Format(u"SELECT * FROM %s WHERE id = 1", table), std::move(columns)) {}

void CPFBaseDlg::LoadSettings() {
  if (is_stored_) row_.Show(page_);
}

void CPFBaseDlg::SaveSettings() {
  if (is_stored_) row_.Store(page_);
}

void CPFBaseDlg::Follow() {
  if (is_stored_) row_.Follow(page_);
}

bool CPFBaseDlg::ValidateSettings() {
  return row_.Check(page_);
}

void CPFMAPIDlg::ShowFolder() {
  page_.Edit(kFolder).SetText(text::FromUtf8(smtp::PublicStoreFolder()));
}

CPFIMAPDlg::CPFIMAPDlg(ui::Dialog& page)
    : CPFBaseDlg(page, 1150, u"imap_settings",
                 {column::Trimmed(kServer, u"server"), column::Number(kPort, u"port", {1, 65535}),
                  column::Text(kUser, u"username"), column::Scrambled(kPassword, u"password", passwords::Kind::kImap),
                  column::Tick(kTls, u"usessl")}) {
  page.On(ui::Event::kClicked, {kTest}, [this] {
    if (ValidateSettings()) Test(true);
  });
  page.On(ui::Event::kClicked, {kTls}, [this] { FollowTls(); });
}

// Another port than the usual one stays.
void CPFIMAPDlg::FollowTls() {
  constexpr long long kPlainPort = 143, kTlsPort = 993;
  const bool encrypts = page_.Button(kTls).checked();
  if (page_.Edit(kPort).number() == (encrypts ? kPlainPort : kTlsPort))
    page_.Edit(kPort).SetNumber(encrypts ? kTlsPort : kPlainPort);
}

ImapSettings CPFIMAPDlg::Shown() const {
  return {.server = std::u16string(text::Trim(page_.Edit(kServer).text())),
          .user = page_.Edit(kUser).text(),
          .password = page_.Edit(kPassword).text(),
          .port = int(page_.Edit(kPort).number().value_or(0)),
          .use_ssl = page_.Button(kTls).checked()};
}

bool CPFIMAPDlg::ValidateSettings() {
  const ImapSettings shown = Shown();
  if (shown.server.empty()) return page_.Refuse(kNoServer, kServer);
  if (shown.user.empty()) return page_.Refuse(kNoUser, kUser);
  return CPFBaseDlg::ValidateSettings();
}

void CPFIMAPDlg::ScanNow() {
  RequestProcessNow(Shown(), [this] { return Test(false); });
}

bool CPFIMAPDlg::Test(bool tells_success) const {
  const ImapSettings shown = Shown();
  CImapProbeDlg dialog;
  dialog.tells_success = tells_success;
  dialog.server = shown.server;
  dialog.user = shown.user;
  dialog.password = shown.password;
  dialog.port = shown.port;
  dialog.use_ssl = shown.use_ssl;
  dialog.DoModal();
  return dialog.has_passed();
}

CPFWebDlg::CPFWebDlg(ui::Dialog& page, int id, std::u16string_view table, int address)
    : CPFBaseDlg(page, id, table,
                 {column::Trimmed(address, u"url"), column::Text(address + 1, u"username"),
                  column::Scrambled(address + 2, u"password", passwords::Kind::kImap)}) {}

void CPFWebDlg::ScanNow() {
  ui::ShowError(kOtherProgram);
}

}  // namespace console
