// How header checking reads its configuration. Nothing is reset before: what cannot be read, and the limits of a check
// that is off, keep their values.
#include "modules/framework/dns_server.h"
#include "modules/framework/exception.h"
#include "modules/hdrcheck/header_check_engine.h"
#include "modules/hdrcheck/language_groups.h"
#include "modules/hdrcheck/switches.h"
#include "platform/com/error.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"
#include "platform/text/join.h"

namespace hdrcheck {
namespace {

// The pieces between semicolons that are not empty.
std::vector<std::u16string> Split(std::u16string_view list) {
  std::vector<std::u16string> pieces;
  while (!list.empty()) {
    // Without a further semicolon, find gives npos, which is cut to the rest of the list.
    // "pdf;;zip" gives "pdf", then an empty piece that is dropped, then "zip".
    const size_t end = std::min(list.find(u';'), list.size());
    if (end > 0) pieces.emplace_back(list.substr(0, end));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return pieces;
}

}  // namespace

// Runs one step of loading and turns the two kinds of COM exception into a log entry, so the steps
// after it still run; other exceptions pass through. `failure` must take a text and a code, in
// that order. Only a code that counts as a database failure makes LoadConfig return false.
template <class Step>
void HeaderCheckEngine::Load(const char16_t* failure, Step step) {
  const auto report = [&](std::u16string_view text, HRESULT code) {
    LogError(context_, failure, text, code);
    if (framework::IsDatabaseFailure(code)) is_database_read_ = false;
  };
  try {
    step();
  } catch (const framework::HResultException& error) {
    report(error.text(), error.code());
  } catch (const _com_error& error) {
    report(error.ErrorMessage(), error.Error());
  }
}

com::Ptr<_Recordset> HeaderCheckEngine::Retrieve(const char16_t* what, const char16_t* query) {
  LogInfo(context_, u"Retrieving %s. Executing query [%s]", what, query);
  return context_.db_config().Query(query);
}

bool HeaderCheckEngine::LoadConfig() {
  LogInfo(context_, u">> Load Config");
  is_database_read_ = true;
  // If LoadChecks throws, LoadLocalDomains is skipped and the domains of before stay.
  Load(u"COM exception while Header Checking retrieving configuration: %s [%#X]", [&] {
    LoadChecks();
    LoadLocalDomains();
  });
  // Must follow LoadChecks, since the switches just read tell whether any check needs name
  // servers.
  if (NeedsOfAll() & kAnswers) {
    Load(u"COM exception while retrieving DNS Server configuration: %s [%#X]",
         [&] { settings_.dns_server = framework::LoadDnsServer(context_); });
  }
  // These are the two checks that use BodyFindings. With both off, LookAhead would search for
  // nothing.
  looks_ahead_ = settings_.switches[u"enable_encodedip"].is_on || settings_.switches[u"enable_remoteimage"].is_on;
  LogInfo(context_, u"<< Load Config");
  return is_database_read_;
}

// Catches its own errors, so that one bad column does not keep the others from being read. On
// failure the value stays untouched. A 0 is stored but not logged.
bool HeaderCheckEngine::ReadConfigInt(_Recordset& records, const char16_t* column, const char16_t* label,
                                      DWORD* value) {
  try {
    *value = DWORD(records.Field(column).Number());
    if (*value != 0) LogInfo(context_, u"\t%s [%d]", label, *value);
    return true;
  } catch (const _com_error& error) {
    LogError(context_, u"COM Exception when loading configuration [%s]", column);
    LogError(context_, u"%s", error.ErrorMessage());
    return false;
  }
}

void HeaderCheckEngine::LoadChecks() {
  const auto records =
      Retrieve(u"header checking configuration",
               u"SELECT a.*, b.embeddedgifblocker_enabled, b.checkpdfspam_enabled FROM antispam2 AS a, edt AS b");
  for (const Switch& one : kSwitches) {
    Setting& setting = settings_.switches[one.column];
    // For a check that is off, or whose switch can't be read, the limit and the further settings
    // are not read and stay as they were.
    if (!ReadConfigInt(*records, one.column, one.label, &setting.is_on) || !setting.is_on) continue;
    if (one.limit) ReadConfigInt(*records, one.limit, one.limit_label, &setting.limit);
    // The view makes this a comparison of the characters, not of two addresses.
    if (one.column == std::u16string_view(u"checkpdfspam_enabled")) LoadAttachmentSettings();
    if (one.column == std::u16string_view(u"enable_charsets")) LoadLanguages(*records);
  }
}

void HeaderCheckEngine::LoadAttachmentSettings() {
  auto& attachment = settings_.attachment;
  const std::vector<std::u16string> usual_files = {u"pdf", u"zip", u"xls"};
  const std::u16string path = context_.reg_config().base_path() + u"\\AttCheck";
  LogInfo(context_, u"Retrieving file spam config from registry: %s", path);
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, path) != ERROR_SUCCESS) {
    LogWarning(context_, u"Failed to open registry key: %s", path);
    // Zeros are limits, not their absence: all three conditions are on, with a limit of 0, and
    // file mode 0 applies to the usual files.
    attachment = {0, 0, 0, 0, usual_files};
    return;
  }

  const auto read_limit = [&](const char16_t* is_on, const char16_t* name, std::optional<DWORD>* limit) {
    *limit = std::nullopt;
    // Only a stored 0 switches the condition off; a missing switch counts as on. With html_length
    // 200, check_html 0 gives no limit, while check_html 1 or none at all gives 200. If the length
    // is missing too, the limit is 0.
    if (key.Number(is_on) == 0u) return;
    const std::optional<DWORD> number = key.Number(name);
    if (!number) LogWarning(context_, u"Registry value '%s' not found in registry", name);
    *limit = number.value_or(0);
  };
  read_limit(u"check_html", u"html_length", &attachment.html_size);
  read_limit(u"check_text", u"text_length", &attachment.text_size);
  read_limit(u"check_subject", u"subject_length", &attachment.subject_words);

  const std::optional<DWORD> mode = key.Number(u"file_mode");
  if (!mode) {
    LogWarning(context_, u"Registry value 'file_mode' not found in registry - setting to default");
  } else if (*mode > 2) {
    LogWarning(context_, u"Registry value 'file_mode' outside of range - setting to default");
  }
  // Missing and out of range both end as 0: a stored 5 gives 0, a stored 2 stays 2.
  attachment.file_mode = mode.value_or(0) > 2 ? 0 : mode.value_or(0);

  // Mode 2 takes all files, so the list has no say there and keeps its old value.
  if (attachment.file_mode != 2) {
    constexpr size_t kLongestList = 254;  // bytes
    const auto list = key.Text(u"file_list");
    // The length is measured after conversion to ANSI, so it counts bytes and not UTF-16 units. A
    // list that is too long is dropped whole, not cut.
    const bool is_list = list && text::ToAnsi(*list).size() <= kLongestList;
    if (!is_list) LogWarning(context_, u"Registry value 'file_list' not found in registry - setting to default");
    // The default depends on the mode. Mode 0 looks for the files listed and needs some to look
    // for; in mode 1 the list names the exceptions, and an empty one means that there are none.
    attachment.file_list = is_list                     ? Split(*list)
                           : attachment.file_mode == 0 ? usual_files
                                                       : std::vector<std::u16string>();
  }

  // Stands in the log for a condition that is off, which shows there as 4294967295. It is never
  // stored as a limit.
  constexpr DWORD kOff = DWORD(-1);
  LogInfo(context_, u" Attachment Scan Mode:\t[%u]", attachment.file_mode);
  LogInfo(context_, u" Min Subject length (words): [%u]", attachment.subject_words.value_or(kOff));
  LogInfo(context_, u" Min HTML Body length: [%lu]", attachment.html_size.value_or(kOff));
  LogInfo(context_, u" Min Text Body length: [%lu]", attachment.text_size.value_or(kOff));
  const DWORD file_size = key.Number(u"check_filesize").value_or(0);
  if (file_size != 0 && file_size != kOff) LogInfo(context_, u"Min File Size: [%lu]", file_size);
  LogInfo(context_, u" File List: [%s]", text::Join(attachment.file_list, u","));
}

void HeaderCheckEngine::LoadLanguages(_Recordset& records) {
  DWORD mode = 0;
  ReadConfigInt(records, u"charsets_mode", u"Language/charset mode:", &mode);
  // A mode above 1 is ignored, and the one of before stays.
  if (mode <= 1) settings_.charsets_mode = mode;
  // Has a Load of its own, so that a failure here does not end the loop in LoadChecks and leave
  // the remaining switches unread.
  Load(u"Exception caught while loading charset list: %s [%#X]", [&] { LoadLanguageGroups(); });
}

// With only some of the chosen languages, mail in the others would be judged wrongly: all of them count, or those of
// before.
void HeaderCheckEngine::LoadLanguageGroups() {
  LogInfo(context_, u"Retrieving charset list");
  const auto records = context_.db_config().Query(u"SELECT grpid FROM antispam2_charsets");
  // Filled apart from the settings and moved there at the end, so an exception halfway leaves the
  // old languages whole.
  std::map<DWORD, const char16_t*> languages;
  for (; !records->Eof(); records->MoveNext()) {
    DWORD id = 0;
    if (!ReadConfigInt(*records, u"grpid", u"Language group loaded:", &id)) continue;
    for (const text::LanguageGroup& group : text::LanguageGroups()) {
      // Entered under both code pages of the group, as IsInChosenLanguage looks for just one. Id
      // 4, for example, enters "Greek" twice. An id that no group has adds nothing.
      if (group.id == id) languages[group.oem] = languages[group.ansi] = LanguageGroupName(id);
    }
  }
  // Even without any row this sets a map, and from then on CharsetJob judges mail.
  settings_.languages = std::move(languages);
}

// Its own Load gives a failure here its own message in the log, apart from that of the checks.
void HeaderCheckEngine::LoadLocalDomains() {
  Load(u"COM exception while retrieving local domain list: %s [%#X]",
       [&] { settings_.local_domains.Read(Retrieve(u"local domains", u"SELECT entry FROM domain_list ")); });
}

}  // namespace hdrcheck
