// What the job library, its service and ./quillon servers have to agree on: where the settings of the exchange between
// servers stand, and how servers and their archives are named. The library is `jobs_settings`.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/system/file.h"
#include "platform/system/registry.h"

namespace jobs {

constexpr char16_t kService[] = u"ORVELQLTRXSVC";
enum : DWORD {
  SERVICE_CONTROL_DOWNLOAD = 170,
  SERVICE_CONTROL_UPLOAD = 171,
  SERVICE_CONTROL_REFRESH = 172,  // the periods have changed
  SERVICE_CONTROL_MERGE = 173,
};
constexpr char kLibraryLog[] = "jobslib";

constexpr char kSettingsDatabase[] = "Data/qlstrx.mdb";
// These fail with a _com_error.
com::Ptr<_Recordset> SettingsRow(const com::Ptr<_Connection>& settings, ado::Lock lock = ado::Lock::kReadOnly);
std::vector<std::string> RegisteredServers(const com::Ptr<_Connection>& settings);
// The user name and the password of the master's account, to and from what the table holds.
std::u16string ScrambleCredential(std::string_view clear);
std::u16string UnscrambleCredential(std::u16string_view scrambled);

// Not open when it is missing.
sys::RegKey ConfigKey();
constexpr char16_t kServerName[] = u"ServerName";

// The name under which this server is known to its master.
std::string GetLocalHostName();
// Letters, digits and .-_ only, and no dot in front.
bool IsServerName(std::string_view name);

bool IsArchiveName(std::string_view name);
// Whether it is named "<server>_<anything>.zip".
bool IsArchiveOf(std::string_view server, std::string_view file_name);

// Without folders, sorted by name. None when the folder cannot be read.
std::vector<sys::FoundFile> ListFiles(const std::string& folder, std::string_view pattern);

}  // namespace jobs
