#include "jobs/jobslib/key_jobs.h"

#include "jobs/jobslib/files.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"

namespace jobs {
namespace {

// A key file is UTF-16: a byte-order mark, and the text filled up with zeros.
constexpr size_t kFileUnits = 1 + 261;
constexpr size_t kLongestKey = 10;

std::optional<std::u16string> ReadKey(const std::string& path) {
  sys::File file;
  std::u16string text(kFileUnits, 0);
  if (!file.Open(path, {}) || !file.Read(text.data(), kFileUnits * 2)) {
    LogError("CProcessXMLKeysJob::CheckKeys - Error: cannot open file to read from XML updates file! - Error: %d",
             sys::LastError());
    return std::nullopt;
  }
  LogInfo("CProcessXMLKeysJob::CheckKeys - XML key file read successfully [%s]", path);
  constexpr std::u16string_view kOpen = u"<key>";
  const size_t start = text.find(kOpen), end = text.find(u"</key>", start);
  if (end != text.npos) return text.substr(start + kOpen.size(), end - start - kOpen.size());
  LogError("CProcessXMLKeysJob::CheckKeys - Error: cannot find <%skey> tag", start == text.npos ? "" : "/");
  return std::nullopt;
}

// Of a file that was unpacked: "key_<server>.xml", "blacklist_<server>.xml".
std::string_view ServerOf(std::string_view name) {
  name = name.substr(0, name.rfind('.'));
  return name.find('_') == name.npos ? "" : name.substr(name.find('_') + 1);
}

bool DeleteFilesOf(std::string_view server, const std::string& folder) {
  return IsServerName(server) && std::ranges::all_of(ListFiles(folder, "*"), [&](const sys::FoundFile& file) {
           const bool is_his = IsArchiveName(file.name) ? IsArchiveOf(server, file.name)
                                                        : text::EqualNoCase(ServerOf(file.name), server);
           return !is_his || sys::DeleteFile(sys::JoinPath(folder, file.name));
         });
}

bool CheckKey(const std::string& folder, const std::string& name, const std::u16string& expected) {
  const std::optional<std::u16string> key = ReadKey(sys::JoinPath(folder, name));
  if (key == expected) {
    LogInfo("CProcessXMLKeysJob::CheckKeys - keys match");
  } else if (key) {
    LogError("CProcessXMLKeysJob::CheckKeys - keys do not match, deleting associated files");
    if (!DeleteFilesOf(ServerOf(name), folder)) {
      return LogError("CProcessXMLKeysJob::CheckKeys - Error: failed to delete files!");
    }
    LogInfo("CProcessXMLKeysJob::CheckKeys - files deleted");
  }
  return key == expected;
}

}  // namespace

bool CGenerateXMLKeyJob::Run(CJobParameters& parameters) {
  std::u16string text = u"\uFEFF" + Fill(parameters.key_file_format, {parameters.key_to_write.substr(0, kLongestKey)});
  text.resize(kFileUnits);
  text.back() = 0;
  const std::string path = sys::JoinPath(parameters.work_dir, WithHostName(parameters.key_file_name));
  if (!sys::ReplaceFile(path, {reinterpret_cast<const char*>(text.data()), kFileUnits * 2})) {
    return LogError("CGenerateXMLKeyJob::Execute - Error: cannot write XML updates file!");
  }
  LogInfo("CGenerateXMLKeyJob::Execute - XML key file written successfully [%s]", path);
  return true;
}

bool CProcessXMLKeysJob::Run(CJobParameters& parameters) {
  const std::string& folder = parameters.PublishedFolder();
  const std::vector<sys::FoundFile> files = ListFiles(folder, "key*.xml");
  LogInfo("CProcessXMLKeysJob::Execute - found %d files", files.size());
  bool is_any_right = false;
  for (const sys::FoundFile& file : files) is_any_right |= CheckKey(folder, file.name, parameters.key_to_expect);
  return is_any_right;
}

}  // namespace jobs
