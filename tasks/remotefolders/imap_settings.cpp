// Where the IMAP task learns of its server: from the database for a timed pass, from the shared area for one that was
// asked for, and from its registry key for both.
#include <cstring>

#include "common/passwords/passwords.h"
#include "tasks/remotefolders/imap_task.h"

namespace remotefolders {
namespace {

using training::ImapSettingsArea;

constexpr size_t kLongestPassword = 251;

// Stops at the first NUL, or takes the whole field when there is none, so an unterminated field is
// not read past its end.
std::string TextOf(std::span<const char> field) {
  return {field.begin(), std::ranges::find(field, '\0')};
}

// The cut comes before the conversion, so the limit counts characters of the unscrambled text and
// not bytes of the ANSI result.
std::string PasswordOf(const std::u16string& stored) {
  const std::u16string key = passwords::ScrambleKey(passwords::Kind::kImap);
  return text::ToAnsi(passwords::UnscramblePassword(key, stored).substr(0, kLongestPassword));
}

}  // namespace

// The event and the area exist together or not at all. Without the event, Wait cannot report a
// request, and so RefreshContextFromMem, which dereferences area_ unchecked, is not reached.
void ImapTask::InitRoad() {
  CreateProcessNowEvent();
  if (!process_now_) return;
  area_ = sys::NamedArea::Create(training::kImapSettingsArea, sizeof(ImapSettingsArea));
  if (area_) {
    area().revision = ImapSettingsArea::kNothingNew;
  } else {
    log_.Alert("Init: failed to create 'Process Now' shared area[%ld]", sys::LastError());
    process_now_.reset();
  }
}

void ImapTask::ReadConfigKey(const sys::RegKey& config) {
  // A missing value keeps the present index. At first that is -1, which Choose accepts only when
  // there is a single namespace.
  namespace_index_ = LONG(config.Number(u"pfnamespace").value_or(namespace_index_));
  log_.Info("Init: namespace index[%ld]", namespace_index_);
}

// A failure is only logged. The pass that follows works with whatever account_ then holds.
void ImapTask::TakeSettings(bool is_requested) {
  const HRESULT result = is_requested ? RefreshContextFromMem() : RefreshContext();
  if (SUCCEEDED(result)) return;
  log_.Warning(is_requested ? "Process: RefreshContextFromMem failed[0x%X]" : "Process: RefreshContext failed[0x%X]",
               result);
}

// The account and the timeout are reset first, so a column that cannot be read leaves an empty
// account and not the one of the last pass.
void ImapTask::ReadRoadSettings(_Recordset& row) {
  account_ = {};
  timeout_ = kUsualTimeout;
  if (!enabled_) return;
  training::Attempt(log_, "RefreshContext: failed to retrieve IMAP settings[0x%X, %s]", [&] {
    // All or nothing: without its last column, the password would travel unencrypted.
    net::ImapAccount account;
    account.server = text::ToAnsi(row.Field(u"server").Text());
    account.user = text::ToAnsi(row.Field(u"username").Text());
    account.password = PasswordOf(row.Field(u"password").Text());
    account.port = row.Field(u"port").Number();
    account.use_tls = row.Field(u"usessl").Number() != 0;
    account_ = account;
    ReadPluginKey();
  });
}

HRESULT ImapTask::RefreshContextFromMem() {
  log_.Info("RefreshContextFromMem: >>");
  ImapSettingsArea& settings = area();
  // The revision makes each set of settings good for one request: the sender writes kFresh, and
  // the copy below puts back kNothingNew. A second request without new settings ends here and
  // leaves account_ as it was.
  if (const DWORD revision = settings.revision; revision != ImapSettingsArea::kFresh) {
    log_.Warning("RefreshContextFromMem: unknown data revision[%ld(0x%X)]", revision, revision);
    return E_FAIL;
  }
  account_ = {.server = TextOf(settings.server),
              .port = settings.port,
              .use_tls = settings.use_ssl != 0,
              .user = TextOf(settings.user),
              .password = TextOf(settings.password)};
  // The password leaves the shared memory as soon as it is copied. Unlike a plain memset,
  // explicit_bzero is not optimised away.
  explicit_bzero(settings.password, sizeof settings.password);
  settings.revision = ImapSettingsArea::kNothingNew;
  ReadPluginKey();
  log_.Info("RefreshContextFromMem: <<");
  return S_OK;
}

void ImapTask::ReadPluginKey() {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, host_.plugin_key) != ERROR_SUCCESS) return;
  // A missing or zero value keeps the timeout that is already set.
  if (const DWORD seconds = key.Number(u"Timeout").value_or(0)) timeout_ = seconds;
  namespace_from_registry_.reset();
  const std::optional<std::u16string> name = key.Text(u"SharedNamespace");
  if (!name) return;
  const std::string delimiter = text::ToAnsi(key.Text(u"FolderDelimiter").value_or(u"/"));
  // The prefix must end in the delimiter, as folder names are put right behind it: "All" without a
  // FolderDelimiter gives the prefix "All/" and the delimiter "/".
  namespace_from_registry_ = {text::ToAnsi(*name) + delimiter, delimiter};
  log_.Info("RefreshContext: namespace[%s], delim[%s]", namespace_from_registry_->prefix, delimiter);
}

}  // namespace remotefolders
