/*
 * Turns the stored path of a file database into a usable one, looks for the file and creates it.
 * The check and the creation both go through BackendFilePath, so a quoted and a bare path lead to
 * the same file. Creation makes the folders first and then the database in them; the failures it
 * handles are logged and returned as false.
 */
#include "datalog/backend_file.h"

#include <filesystem>

#include "platform/ado/ado.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace datalog {

std::string BackendFilePath(std::u16string_view stored_path) {
  const size_t quote = stored_path.find(u'"');
  if (quote == stored_path.npos) return text::ToUtf8(stored_path);
  stored_path.remove_prefix(quote + 1);
  // Text after the closing quote is dropped. Without a closing quote, find gives npos and the rest
  // is taken.
  return text::ToUtf8(stored_path.substr(0, stored_path.find(u'"')));
}

bool BackendFileExists(const CDatalogLogContext& log, LONG database_id, std::u16string_view stored_path) {
  const std::string path = BackendFilePath(stored_path);
  if (sys::FileExists(path)) return true;
  log.Info(u"Backend database [%s] for database ID [%u] was not found.", text::FromUtf8(path), database_id);
  return false;
}

bool CreateBackendFile(const CDatalogLogContext& log, std::u16string_view stored_path) {
  const std::string path = BackendFilePath(stored_path);
  const std::string folder = sys::FolderOf(path);
  if (folder.empty()) {
    log.Error(u"Backend database path is invalid [%s]", stored_path);
    return false;
  }
  std::error_code error;
  // With an error_code this overload reports failure without throwing, and folders that already
  // exist are no error.
  std::filesystem::create_directories(folder, error);
  if (error) {
    log.Error(u"Failed to create path [%s] for backend database - LastError [%u]", stored_path, error.value());
    return false;
  }
  log.Info(u"Creating [Provider='Microsoft.JET.OLEDB.4.0';Data source = %s]...", stored_path);
  try {
    ado::CreateDatabase(path);
  } catch (const _com_error& failure) {
    log.LogComError(failure);
    return false;
  }
  log.Info(u"Backend database created successfully.");
  return true;
}

}  // namespace datalog
