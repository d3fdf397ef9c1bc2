/*
 * Gives the exchange between servers its settings, from the registry and from a database the
 * caller has opened, and its rules for names. Registry values are read through ConfigKey at each
 * call, so nothing is cached. The scrambling key and the host name come that way.
 */
#include "jobs/jobslib/settings.h"

#include "common/passwords/passwords.h"
#include "platform/com/error.h"
#include "platform/system/machine.h"
#include "platform/system/product_key.h"
#include "platform/text/compare.h"

namespace jobs {
namespace {

constexpr size_t kLongestServerName = 200;  // it becomes a part of file names

// Throws instead of returning an empty key, so no credential is scrambled without one.
std::u16string TransferKey() {
  if (const auto key = ConfigKey().Text(u"TransferKey")) return *key;
  throw _com_error(HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND), u"The setting TransferKey is missing.");
}

}  // namespace

com::Ptr<_Recordset> SettingsRow(const com::Ptr<_Connection>& settings, ado::Lock lock) {
  com::Ptr<_Recordset> row = ado::NewRecordset();
  row->Open(u"SELECT * FROM jobsvc WHERE id = 1", settings, lock);
  return row;
}

std::vector<std::string> RegisteredServers(const com::Ptr<_Connection>& settings) {
  std::vector<std::string> names;
  for (const auto rows = settings->Execute(u"SELECT name FROM servers"); !rows->Eof(); rows->MoveNext()) {
    names.push_back(text::ToUtf8(rows->Field(u"name").Text()));
  }
  return names;
}

// The scrambler keeps one byte of each character, so it gets the bytes of UTF-8.
std::u16string ScrambleCredential(std::string_view clear) {
  return passwords::ScramblePassword(TransferKey(), text::NarrowToWide(clear));
}

// Undoes ScrambleCredential in reverse order. An "é" went in as the two bytes C3 A9, so two
// characters come back and are decoded into one.
std::u16string UnscrambleCredential(std::u16string_view scrambled) {
  return text::FromUtf8(text::WideToNarrow(passwords::UnscramblePassword(TransferKey(), scrambled)));
}

// The result of Open is dropped: a missing key shows only when a value is read, where TransferKey
// throws and GetLocalHostName falls back to the machine's name.
sys::RegKey ConfigKey() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  return key;
}

std::string GetLocalHostName() {
  const std::u16string name = ConfigKey().Text(kServerName).value_or(u"");
  return name.empty() ? sys::HostName() : text::ToUtf8(name);
}

bool IsServerName(std::string_view name) {
  const auto fits = [](char c) { return text::IsLetter(c) || text::IsDigit(c) || c == '.' || c == '-' || c == '_'; };
  return !name.empty() && name.size() <= kLongestServerName && name[0] != '.' && std::ranges::all_of(name, fits);
}

bool IsArchiveName(std::string_view name) {
  return text::ToLowerAscii(name).ends_with(".zip");
}

// The last underscore divides the name, so servers may have underscores themselves:
// "mail_1_77.zip" belongs to "mail_1", not to "mail".
bool IsArchiveOf(std::string_view server, std::string_view file_name) {
  const size_t end = file_name.rfind('_');
  return IsArchiveName(file_name) && end != file_name.npos && !server.empty() &&
         text::EqualNoCase(file_name.substr(0, end), server);
}

std::vector<sys::FoundFile> ListFiles(const std::string& folder, std::string_view pattern) {
  std::vector<sys::FoundFile> files = sys::FindFiles(folder, pattern).value_or(std::vector<sys::FoundFile>());
  std::erase_if(files, [](const sys::FoundFile& file) { return file.is_folder; });
  return files;
}

}  // namespace jobs
