#include "jobs/jobslib/updates_file.h"

#include "jobs/jobslib/files.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "platform/net/client.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace jobs {
namespace {

constexpr size_t kMostBytes = 256;  // that a slave reads
constexpr char kFetch[] = "CProcessXMLFileJob::WinHTTP_GetRemoteXML";
constexpr char kParse[] = "CProcessXMLFileJob::Winsock_GetRemoteXML";

std::optional<std::string> Element(std::string_view document, const std::string& name, const char* method) {
  const std::string open = "<" + name + ">", close = "</" + name + ">";
  const size_t start = document.find(open), end = document.find(close, start);
  if (end != document.npos) return std::string(document.substr(start + open.size(), end - start - open.size()));
  LogError("%s - Parse error: unable to find required xml tag! (%s)", method, start == document.npos ? open : close);
  return std::nullopt;
}

// The credentials go only to a server that has asked for them, and in the scheme that it has offered.
std::optional<std::string> GetRemoteXML(const std::string& url, CJobParameters& parameters) {
  net::Client client({.user_agent = "Orvel Quillon Transfer Service", .abort = &parameters.GetStopEvent()});
  net::Request request = {.url = url};
  std::string document;
  const auto send = [&] {
    LogInfo("%s - sending WinHTTP request...", kFetch);
    const net::Response response = client.Send(request, [&](std::string_view piece) {
      return document.append(piece.substr(0, kMostBytes - document.size())).size() < kMostBytes;
    });
    if (response.status) LogInfo("%s - status code [%d]", kFetch, response.status);
    return response;
  };
  net::Response response = send();
  if (response.status == 401 && (response.offered & net::kBasic) && parameters.credentials_enabled) {
    LogInfo("%s - WinHTTP server needs authentication - setting credentials...", kFetch);
    request.login = {net::kBasic, text::ToUtf8(parameters.username), text::ToUtf8(parameters.password)};
    response = send();
  }

  if (response.outcome != net::Response::kAnswered && response.outcome != net::Response::kDeclined) {
    LogError("%s - Error occured: %s", kFetch, response.reason);
  } else if (response.status == 200) {
    LogInfo("%s - the resource was successfully retrieved", kFetch);
    return document;
  } else if (response.status == 401 && request.login.scheme) {
    LogError("%s - credentials requested twice...aborting: the user name or password is wrong", kFetch);
  } else if (response.status == 401) {
    LogError("%s - WinHTTP server needs authentication, but Basic credentials are not offered or not enabled", kFetch);
  } else if (response.status == 407) {
    LogError("%s - proxy requires authentication (not supported by this system)", kFetch);
  } else {
    LogError("%s - Error: status code [%d] cannot be processed", kFetch, response.status);
  }
  return std::nullopt;
}

bool ParseXMLBuffer(std::string_view document, CJobParameters& parameters) {
  const std::optional<std::string> id = Element(document, "id", kParse);
  if (!id) return false;
  const std::u16string remote_id = text::NarrowToWide(*id);
  LogInfo("%s - remote job id: [%S]", kParse, remote_id);
  LogInfo("%s - last job id:   [%S]", kParse, parameters.last_download_id);
  parameters.ids_equal = remote_id == parameters.last_download_id;
  LogInfo("%s - job id's are %s", kParse, parameters.ids_equal ? "equal" : "different");
  if (!parameters.ids_equal) parameters.new_download_id = remote_id;

  const std::optional<std::string> archive = ArchiveNamedIn(document, kParse);
  if (!archive) return false;
  parameters.remote_file = *archive;
  LogInfo("%s - download file: [%s]", kParse, *archive);
  return true;
}

bool WriteUpdatesFile(const std::string& path, const std::string& format, const std::string& archive) {
  const std::string updates = Fill(format, {archive.substr(0, archive.rfind('.')), archive});
  if (updates.size() > kMostBytes) {
    return LogError("CGenerateXMLFileJob::Execute - Error: the updates file would have more than %d bytes!",
                    kMostBytes);
  }
  if (ArchiveNamedIn(updates, "CGenerateXMLFileJob::Execute") != archive) {
    return LogError("CGenerateXMLFileJob::Execute - Error: remote_updatesfile_format does not name the archive!");
  }
  return sys::ReplaceFile(path, updates) ||
         LogError(
             "CGenerateXMLFileJob::Execute - Error: cannot open output file to write XML updates file! - Error: %d",
             sys::LastError());
}

}  // namespace

std::optional<std::string> ArchiveNamedIn(std::string_view updates, const char* method) {
  std::optional<std::string> name = Element(updates, "downloadfile", method);
  if (!name || (IsBareName(*name) && IsArchiveName(*name))) return name;
  LogError("%s - Parse error: unable to find required xml tag! (<downloadfile>) It names no archive", method);
  return std::nullopt;
}

bool CProcessXMLFileJob::Run(CJobParameters& parameters) {
  const std::string url = parameters.RemoteUrl(parameters.remote_updatesfile);
  if (url.empty()) {
    LogError("%s - Error: unable to determine remote server!", kFetch);
  } else if (parameters.remote_updatesfile.empty()) {
    LogError("%s - Error: unable to determine remote path!", kFetch);
  } else if (const auto document = GetRemoteXML(url, parameters); document && ParseXMLBuffer(*document, parameters)) {
    LogInfo("CProcessXMLFileJob::Execute - Remote XML file processed successfully");
    return true;
  }
  return LogError("CProcessXMLFileJob::Execute - Unable to process remote XML file!");
}

bool CGenerateXMLFileJob::Run(CJobParameters& parameters) {
  const std::string& folder = parameters.PublishedFolder();
  const std::string path = sys::JoinPath(folder, parameters.remote_updatesfile);
  LogInfo("CGenerateXMLFileJob::Execute - updates file is [%s]", parameters.remote_file);
  if (!WriteUpdatesFile(path, parameters.remote_updatesfile_format, parameters.remote_file)) {
    sys::DeleteFile(sys::JoinPath(folder, parameters.remote_file));
    return false;
  }
  LogInfo("CGenerateXMLFileJob::Execute - XML updates file written successfully [%s]", path);
  for (const std::string& archive : parameters.archives_to_merge) {
    if (sys::DeleteFile(archive)) continue;
    LogError("CGenerateXMLFileJob::Execute - unable to delete [%s]! GetLastError[%d]", archive, sys::LastError());
  }
  return true;
}

}  // namespace jobs
