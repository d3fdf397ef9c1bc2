/*
 * Loads what one run of a chain needs and holds it until the run is over: the settings row, the
 * database connections, the transfer objects and the refresh trigger. Initialize empties this
 * state before a load and again after a failed one, so a run does not start with half of it. The
 * settings database is opened first and stays connected, since the markers are written back
 * through it. The stop event and the key-file fields lie outside the run state and outlast a
 * release. The folder and address methods check the configured values at the time a job asks for
 * them.
 */
#include "jobs/jobslib/job_parameters.h"

#include <filesystem>

#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "jobs/jobslib/svc_parameters.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/net/client.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace jobs {
namespace {

// One spelling for each folder, whether it exists or not, with a separator at its end.
std::string Resolved(const std::string& folder) {
  // The separator at the end makes prefix tests work on whole folder names: "/srv/app2/" does not
  // start with "/srv/app/", though "/srv/app2" does start with "/srv/app". Links and ".." are
  // resolved, so "/srv/app/x/../work" gives "/srv/app/work/" where no links are involved.
  return folder.empty() ? "" : (std::filesystem::weakly_canonical(folder) / "").lexically_normal().string();
}

const char* Specified(bool is_there) {
  return is_there ? "specified" : "unspecified";
}

}  // namespace

CJobParameters::CJobParameters() {
  LogInfo("CJobParameters created [0x%X]", this);
}

CJobParameters::~CJobParameters() {
  LogInfo("CJobParameters - destroying... [0x%X]", this);
  Initialize(false);
  LogInfo("CJobParameters - destroying...done [0x%X]", this);
}

bool CJobParameters::Initialize(bool load) {
  const Trace trace("CJobParameters::Initialize");
  LogInfo("CJobParameters::Initialize [%s]", load ? "true" : "false");
  const auto release = [this] {
    // Assigns only the RunState part of the object, which drops the connections and puts each of
    // its fields back to its default.
    static_cast<RunState&>(*this) = {};
    refresh_.uninit();
  };
  // Whatever an earlier run has left goes first, so a repeated load starts from defaults.
  release();
  try {
    if (!load || Load()) return true;
  } catch (const _com_error& error) {
    LogError("CJobParameters::Initialize [true] - Exception! [%S][%S]", error.ErrorMessage(), error.Description());
  } catch (const std::exception& error) {
    LogError("CJobParameters::Initialize [true] - GENERIC EXCEPTION! %s", error.what());
  }
  // Reached both when Load returns false and after an exception, with some connections perhaps
  // already open.
  release();
  return false;
}

bool CJobParameters::Load() {
  // A base folder that cannot be read and an empty one end alike, in a failed load.
  base_dir = ReadBaseDir("CJobParameters::InitRegParams").value_or("");
  if (base_dir.empty()) return LogError("CJobParameters::Initialize - unable to initialise basedir!");
  LogInfo("CJobParameters::Initialize - BaseDir [%s]", base_dir);
  LogInfo("CJobParameters::Initialize - SynchAgentNoClust [%s]",
          LONG(ConfigKey().Number(u"SynchAgentNoClust").value_or(0)) >= 1 ? "TRUE" : "FALSE");
  refresh_.init(text::FromUtf8(base_dir));

  // Markers are written after a stop too.
  settings = Connect("InitQLSTRXDBConn", kSettingsDatabase, {});
  if (!settings) return LogError("CJobParameters::Initialize - unable to initialise mdb connection!");
  ReadSettings();
  // Lets a stop cut short work on these two databases. The settings connection gets no such check.
  const ado::Options until_stopped = {.is_cancelled = [this] { return IsStopEventSignalled(); }};
  config = Connect("InitConfigDBConn", sys::kConfigDatabase, until_stopped);
  autoallow = Connect("InitAutoWLDBConn", "autoallow.mdb", until_stopped);
  transfers = net::MakeBackgroundCopyManager();
  callback = com::Make<CJobNotifyCallback>();
  // Connect returns null on failure instead of throwing, so both databases are tried and logged
  // before the load fails for either.
  return config && autoallow;
}

com::Ptr<_Connection> CJobParameters::Connect(const char* method, const char* file, ado::Options options) const {
  const std::string path = sys::JoinPath(base_dir, file);
  LogInfo("CJobParameters::%s [true] - database [%s]", method, path);
  try {
    return ado::OpenFile(path, std::move(options));
  } catch (const _com_error& error) {
    LogError("CJobParameters::%s [true] - opening connection...failed! [%S]", method, error.Description());
    return {};
  }
}

// Only the two markers may be NULL.
void CJobParameters::ReadSettings() {
  const com::Ptr<_Recordset> row = SettingsRow(settings);
  // Only 1 counts as true; 2 or -1 would be false.
  const auto flag = [&](const char16_t* column) { return row->Field(column).Number() == 1; };
  const auto wide = [&](const char16_t* column) {
    // A NULL text setting fails the whole load, and the error that Initialize logs names the
    // column.
    if (row->Field(column).IsNull()) throw _com_error(DISP_E_TYPEMISMATCH, std::u16string(column) + u" is NULL");
    return row->Field(column).Text();
  };
  const auto narrow = [&](const char16_t* column) { return text::ToUtf8(wide(column)); };

  slave_enabled = flag(u"slave_enabled");
  master_enabled = flag(u"master_enabled");
  work_dir = sys::JoinPath(base_dir, narrow(u"workingdir"));
  data_dir = sys::JoinPath(base_dir, narrow(u"datadir"));
  blacklistxmlfile = narrow(u"blacklistxmlfile");
  whitelistxmlfile = narrow(u"whitelistxmlfile");
  autoallowxmlfile = narrow(u"autoallowxmlfile");
  bspfile = narrow(u"bspfile");
  remote_url = narrow(u"remote_url");
  remote_port = row->Field(u"remote_port").Number();
  remote_updatesfile = narrow(u"remote_updatesfile");
  remote_updatesfile_format = narrow(u"remote_updatesfile_format");
  remote_virtualdir = narrow(u"remote_virtualdir");
  credentials_enabled = flag(u"credentials_enabled");
  // The table holds the credentials scrambled; the clear text stays in memory until the next
  // release.
  username = UnscrambleCredential(wide(u"username"));
  password = UnscrambleCredential(wide(u"password"));
  // Read directly and not through `wide`, which would throw for NULL.
  last_download_id = row->Field(u"last_download_id").Text();
  current_transfer_guid = row->Field(u"current_transfer_guid").Text();
  LogSettings(*row.get());
}

// For the address, port, virtual directory, user name and password, only whether they are set is
// logged. The row is passed in because some columns, such as the periods, are logged but not kept
// in the run state.
void CJobParameters::LogSettings(_Recordset& row) const {
  const auto log = [](const char* name, const auto& value) {
    LogInfo("CJobParameters::Initialize - %s [%s]", name, value);
  };
  const auto log_presence = [&](const char* name, bool is_there) {
    log(name, text::Format("<%s>", Specified(is_there)));
  };
  const auto number = [&](const char16_t* column) { return std::to_string(row.Field(column).Number()); };
  log("SlaveEnabled", slave_enabled ? "true" : "false");
  log("MasterEnabled", master_enabled ? "true" : "false");
  log("AutoTrx", number(u"autotrx_enabled") == "1" ? "true" : "false");
  log("WorkDir", work_dir);
  log("DataDir", data_dir);
  log("BLExportFile", sys::JoinPath(work_dir, blacklistxmlfile));
  log("WLExportFile", sys::JoinPath(work_dir, whitelistxmlfile));
  log("AWLExportFile", sys::JoinPath(work_dir, autoallowxmlfile));
  log("BSPFile", bspfile);
  log_presence("RemoteURL", !remote_url.empty());
  log_presence("Port", remote_port != 0);
  log("XMLFileName", remote_updatesfile);
  log("RemoteXMLFileFormat", "<" + remote_updatesfile_format + ">");
  log_presence("Remote virtual directory", !remote_virtualdir.empty());
  log("Compression factor", number(u"compression_factor"));
  log("Upload period, hours", number(u"upload_period_hrs"));
  log("Download period, hours", number(u"download_period_hrs"));
  log("Merge period, mins", number(u"merge_period_mins"));
  log("Credentials", credentials_enabled ? "enabled" : "disabled");
  log("Username", username.empty() ? "(<not specified>" : "<specified>");
  log("Password", password.empty() ? "<not specified>" : "<specified>");
  log("last download id", text::ToUtf8(last_download_id));
  log("current transfer guid", text::ToUtf8(current_transfer_guid));
}

void CJobParameters::SignalStopEvent() {
  LogInfo("CJobParameters::SignalStopEvent()");
  // The flag is set before the event, so a thread woken by the event already finds the flag set.
  // ResetStopEvent goes the other way round for the same reason.
  is_stopped_ = true;
  stop_.Set();
}

void CJobParameters::ResetStopEvent() {
  LogInfo("CJobParameters::ResetStopEvent()");
  stop_.Reset();
  is_stopped_ = false;
}

bool CJobParameters::ClearJobGuidInDB() {
  // The copy in memory is emptied even if the write below fails and the table keeps its old value.
  current_transfer_guid.clear();
  if (!TryMarker("ClearJobGuidInDB", u"current_transfer_guid", u"")) return false;
  LogInfo("CJobParameters::ClearJobGuidInDB - current job guid cleared");
  return true;
}

bool CJobParameters::WriteCurrentJobGuidInDB() const {
  if (!TryMarker("WriteCurrentJobGuidInDB", u"current_transfer_guid", current_transfer_guid)) return false;
  LogInfo("CJobParameters::WriteCurrentJobGuidInDB - current job guid set to [%S]", current_transfer_guid);
  return true;
}

// Stores new_download_id, while last_download_id in memory keeps the value read at the start of
// the run.
bool CJobParameters::WriteCurrentJobIdInDB() const {
  if (!TryMarker("WriteCurrentJobIdInDB", u"last_download_id", new_download_id)) return false;
  LogInfo("CJobParameters::WriteCurrentJobIdInDB - last job id in db set to [%S]", new_download_id);
  return true;
}

// Turns the _com_error that WriteMarker throws into a logged false, for callers that return a
// bool.
bool CJobParameters::TryMarker(const char* method, const char16_t* column, std::u16string_view value) const {
  const Trace trace("CJobParameters::%s", method);
  try {
    WriteMarker(column, value);
    return true;
  } catch (const _com_error& error) {
    return LogError("CJobParameters::%s - Exception! [%S][%S]", method, error.ErrorMessage(), error.Description());
  }
}

void CJobParameters::WriteMarker(const char16_t* column, std::u16string_view value) const {
  // Fetches the row anew for each write. With optimistic locking the record is locked only during
  // Update, and without that call the new value would not be stored.
  const com::Ptr<_Recordset> row = SettingsRow(settings, ado::Lock::kOptimistic);
  row->Field(column).SetValue(com::Variant(value));
  row->Update();
}

// The folder must lie strictly below the base folder: with base "/srv/app", "/srv/app/work"
// passes, while "/srv/app" itself and "/srv/app2" throw. The comparison uses resolved paths, but
// the path is returned as configured. A throw inside a job is caught by Execute and ends the
// chain.
const std::string& CJobParameters::WorkingFolder() const {
  const std::string folder = Resolved(work_dir), base = Resolved(base_dir);
  if (folder.starts_with(base) && folder != base && folder != Resolved(data_dir) &&
      folder != Resolved(remote_virtualdir)) {
    return work_dir;
  }
  throw std::runtime_error("workingdir is not a folder of its own below the installation's: " + work_dir);
}

// Unlike the working folder, this one may lie outside the installation. An empty setting fails the
// test for a leading slash.
const std::string& CJobParameters::PublishedFolder() const {
  const std::string folder = Resolved(remote_virtualdir);
  if (remote_virtualdir.starts_with('/') && folder != Resolved(base_dir) && folder != Resolved(data_dir)) {
    return remote_virtualdir;
  }
  throw std::runtime_error("remote_virtualdir is not the full path of a folder of its own: " + remote_virtualdir);
}

std::string CJobParameters::RemoteUrl(std::string_view file_name) const {
  std::string url = remote_url.find("://") == remote_url.npos ? "http://" + remote_url : remote_url;
  // With remote_url "master/upd" and port 8080, the added scheme makes host 7 and host_end 13, so
  // ":8080" goes between "master" and "/upd". Where no slash follows the host, find gives npos and
  // min falls back to the end of the text.
  const size_t host = url.find("://") + 3, host_end = std::min(url.find('/', host), url.size());
  const std::string scheme = text::ToLowerAscii(url.substr(0, host));
  // The two positions are equal when nothing stands between the scheme and the path, that is, when
  // there is no host.
  if (host == host_end || (scheme != "http://" && scheme != "https://")) return "";
  // The port is left out only for http on 80; https gets it written out even when it is 443.
  if (remote_port != 80 || scheme != "http://") url.insert(host_end, ":" + std::to_string(remote_port));
  return sys::JoinPath(url, net::EscapePath(file_name));
}

}  // namespace jobs
