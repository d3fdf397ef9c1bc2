#include "update/updfetch/target.h"

#include "platform/system/folder_flush.h"
#include "platform/system/folders.h"
#include "platform/text/compare.h"
#include "platform/zip/archive.h"

namespace updfetch {
namespace {

constexpr char kTemporary[] = ".tmp";
constexpr std::string_view kStampShape = "0000-00-00-00:00:00";

std::optional<text::FileTime> ParseStamp(const std::string& stamp) {
  const auto fits = [](char c, char shape) { return shape == '0' ? text::IsDigit(c) : c == shape; };
  if (!std::ranges::equal(stamp, kStampShape, fits)) return std::nullopt;
  const auto number = [&](size_t at) { return atoi(stamp.c_str() + at); };
  return text::ToFileTime({.year = number(0),
                           .month = number(5),
                           .day = number(8),
                           .hour = number(11),
                           .minute = number(14),
                           .second = number(17)});
}

}  // namespace

Target::Target(DownloadStateContext& context, const std::string& path, ULONGLONG size_limit)
    : context_(context),
      size_limit_(size_limit),
      path_(path),
      version_file_(LocalVersionFile(path)),
      unpack_folder_(UnpackFolder(path)) {}

bool Target::IsOutdated(Source& source) {
  const std::string offer = version_file_ + kTemporary;
  Receive(source, &Source::FetchVersionFile, offer);
  const std::optional<text::FileTime> offered = ReadVersionFile(offer);
  if (!offered) {
    context_.Error(u"The server's %S holds no valid time stamp", sys::FileNameOf(version_file_));
    sys::DeleteFile(offer);
    throw Failure{Aborted};
  }
  const std::optional<text::FileTime> local = ReadVersionFile(version_file_);
  return !local || *offered > *local;
}

void Target::Replace(Source& source) {
  const std::string offer = path_ + kTemporary;
  Receive(source, &Source::FetchFile, offer);
  if (!TestArchive(offer)) {
    sys::DeleteFile(version_file_ + kTemporary);
    throw Failure{ArchiveCorrupt};
  }
  Move(offer, path_);
}

void Target::KeepVersion() {
  Move(version_file_ + kTemporary, version_file_);
}

// Only a stop leaves a part of the file: one that is too large, or has filled the disk, would hold up the mail.
void Target::Receive(Source& source, Fetch fetch, const std::string& path) {
  sys::DeleteFile(path);
  sys::File file;
  if (!sys::MakeLastingFolders(sys::FolderOf(path)) ||
      !file.Open(path, {.disposition = sys::Disposition::kCreateNew, .write = true})) {
    const int number = errno;
    context_.Error(u"Failed to create '%S': %s", path, sys::ErrorText(sys::LastError()));
    context_.Error(u"Failed to open temporary version file: %d", number);
    throw Failure{OtherError};
  }
  const auto written = [&](bool is_written) {
    if (is_written) return true;
    context_.Error(u"Failed to write '%S': %s", path, sys::ErrorText(sys::LastError()));
    throw Failure{OtherError};
  };
  try {
    (source.*fetch)([&](std::string_view piece) { return written(file.Write(piece)); });
    written(file.Flush());
  } catch (const Failure& failure) {
    if (failure.status != Aborted) sys::DeleteFile(path);
    throw;
  }
}

std::optional<text::FileTime> Target::ReadVersionFile(const std::string& path) const {
  sys::File file;
  if (!file.Open(path, {})) return std::nullopt;
  std::string stamp(kStampShape.size() + 1, '\0');
  const std::optional<size_t> size = file.Read(stamp.data(), stamp.size());
  if (!size) context_.Error(u"_fgetts() errno=%d", errno);
  return ParseStamp(stamp.substr(0, size.value_or(0)));
}

bool Target::TestArchive(const std::string& path) {
  if (!text::ToLowerAscii(path_).ends_with(".zip")) {
    context_.Info(u"not a zip file");
    return true;
  }
  const char16_t* failed_step = u"Failed to open zip file=%S";
  try {
    zipfile::Archive archive(path, &context_.stop());
    failed_step = u"Failed to test zip file=%S";
    ULONGLONG left = size_limit_;
    for (size_t i = 0; i < archive.count(); ++i) left -= archive.Test(i, left);
    return true;
  } catch (const zipfile::Error& error) {
    context_.Error(failed_step, path);
    Explain(error);
    if (error.cause() == zipfile::Error::kTooLarge) sys::DeleteFile(path);
    return false;
  }
}

void Target::Unpack() {
  if (!sys::MakeLastingFolder(unpack_folder_)) {
    context_.Error(u"Failed to create directory '%S' err=%lu", unpack_folder_, sys::LastError());
    throw Failure{UnpackError};
  }
  EmptyUnpackFolder();
  const char16_t* failed_step = u"Failed to open zip file=%S dir=%S";
  try {
    zipfile::Archive archive(path_, &context_.stop());
    failed_step = u"Failed to unzip file=%S dir=%S";
    ULONGLONG left = size_limit_;
    for (size_t i = 0; i < archive.count(); ++i) {
      if (!archive.IsFolder(i)) left -= archive.Extract(i, unpack_folder_, sys::PlainFileName(archive.Name(i)), left);
    }
  } catch (const zipfile::Error& error) {
    context_.Error(failed_step, path_, unpack_folder_);
    Explain(error);
    EmptyUnpackFolder();
    throw Failure{error.cause() == zipfile::Error::kTooLarge ? ArchiveCorrupt : UnpackError};
  }
}

void Target::EmptyUnpackFolder() {
  const auto files = sys::FindFiles(unpack_folder_, "*");
  if (!files) {
    context_.Error(u"delete_all_files_in_directory: Failed to find first file '%S/*.*' err=%lu", unpack_folder_,
                   sys::LastError());
    throw Failure{OtherError};
  }
  for (const sys::FoundFile& file : *files) {
    const std::string path = sys::JoinPath(unpack_folder_, file.name);
    if (sys::DeleteFile(path)) continue;
    context_.Error(u"delete_all_files_in_directory: Failed to delete file '%S' err=%lu", path, sys::LastError());
  }
}

void Target::Move(const std::string& from, const std::string& to) const {
  if (sys::MoveFile(from, to, true) && sys::FlushFolder(sys::FolderOf(to))) return;
  context_.Error(u"Failed to move '%S' into place: %s", from, sys::ErrorText(sys::LastError()));
  throw Failure{OtherError};
}

void Target::Explain(const zipfile::Error& error) const {
  if (error.cause() == zipfile::Error::kStopped) context_.EndAsStopped();
  context_.Error(u"ZipArchive error: %S", error.what());
}

}  // namespace updfetch
