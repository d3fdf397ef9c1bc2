/*
 * Packs files into ZIP archives and reads them back through libzip, with failures thrown as an
 * Error that names the cause. Test and Extract share Read, which hands on an entry block by block
 * and checks its size and checksum on the way. Extract collects the blocks in a successor file
 * that takes the final name only once Read has returned. Create likewise builds the archive under
 * a hidden name, flushes it and moves it into place last.
 */
#include "platform/zip/archive.h"

#include <sys/stat.h>
#include <zip.h>

#include "platform/system/error.h"
#include "platform/system/folder_flush.h"
#include "platform/system/guid.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace zipfile {
namespace {

using Handle = std::unique_ptr<zip, void (*)(zip*)>;

constexpr size_t kBlockSize = 64 << 10;
constexpr zip_uint32_t kDeflateLevel = 6;  // libzip's own choice is the slowest

// What is neither a stop nor the system's doing counts as damage, so a wrong checksum or a file
// that is no archive gives kDamaged.
Error ErrorOf(zip_error_t* error) {
  const int code = zip_error_code_zip(error);
  // An invalid argument is an offset that the archive names.
  const bool is_system = (zip_error_system_type(error) == ZIP_ET_SYS && zip_error_code_system(error) != EINVAL) ||
                         code == ZIP_ER_NOENT || code == ZIP_ER_MEMORY;
  const Error::Cause cause = code == ZIP_ER_CANCELLED ? Error::kStopped : is_system ? Error::kSystem : Error::kDamaged;
  return Error(cause, zip_error_strerror(error));
}

Error SystemError(const std::string& path) {
  return Error(Error::kSystem, text::Format("%s: %S", path, sys::ErrorText(sys::LastError())));
}

Handle Open(const std::string& path, int flags) {
  int code = 0;
  // zip_discard drops the handle without writing, so an archive under construction is given up
  // when an exception passes.
  Handle archive(zip_open(path.c_str(), flags, &code), zip_discard);
  if (archive) return archive;
  zip_error_t error;
  // This takes the system's error from errno where the code has one, so no call that could change
  // errno may come between zip_open and here.
  zip_error_init_with_code(&error, code);
  const std::unique_ptr<zip_error_t, void (*)(zip_error_t*)> finished(&error, zip_error_fini);
  throw ErrorOf(&error);
}

bool IsLinkOrDevice(zip* archive, size_t index) {
  zip_uint8_t system = 0;
  zip_uint32_t attributes = 0;
  zip_file_get_external_attributes(archive, index, 0, &system, &attributes);
  // Unix keeps the mode in the upper 16 bits: 0xA1FF0000 gives 0120777, whose type is that of a
  // link. Entries from other systems carry no such mode and count as plain.
  const mode_t type = system == ZIP_OPSYS_UNIX ? attributes >> 16 & S_IFMT : 0;
  return S_ISLNK(type) || S_ISCHR(type) || S_ISBLK(type);
}

void Add(zip* archive, const std::string& file) {
  zip_source_t* const source = zip_source_file(archive, file.c_str(), 0, -1);
  const zip_int64_t index = source ? zip_file_add(archive, sys::FileNameOf(file).c_str(), source, 0) : -1;
  // The archive owns the source only once the file has been added; until then it has to be freed
  // here. The content is not read before zip_close.
  if (index < 0) zip_source_free(source);
  if (index < 0 || zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, kDeflateLevel) != 0) {
    throw ErrorOf(zip_get_error(archive));
  }
}

}  // namespace

Archive::Archive(const std::string& path, sys::Waitable* stop) : archive_(Open(path, ZIP_RDONLY)), stop_(stop) {}

void Archive::Create(const std::string& path, const std::vector<std::string>& files, sys::Waitable* stop) {
  // On closing, libzip leaves no file for an archive without entries, so there would be nothing to
  // flush or move.
  if (files.empty()) throw Error(Error::kSystem, "There are no files to pack");
  // libzip flushes nothing, and takes its mode from a file that it replaces.
  const std::string hidden = sys::JoinPath(sys::FolderOf(path), "." + text::ToUtf8(sys::GuidText(sys::NewGuid())));
  sys::File draft;
  // The empty draft gives libzip a file whose mode it can take over. It stays open until the
  // function ends, so that delete_on_close also covers a failure on the way.
  if (!draft.Open(hidden, {.disposition = sys::Disposition::kCreateNew, .write = true, .delete_on_close = true})) {
    throw SystemError(path);
  }
  Handle archive = Open(hidden, ZIP_TRUNCATE);
  for (const std::string& file : files) Add(archive.get(), file);
  if (stop) {
    // A wait of 0 only asks for the present state. Anything but 0 makes zip_close give up.
    const auto is_stopped = [](zip*, void* event) { return int(sys::WaitFor(*static_cast<sys::Waitable*>(event), 0)); };
    zip_register_cancel_callback_with_state(archive.get(), is_stopped, nullptr, stop);
  }
  if (zip_close(archive.get()) != 0) throw ErrorOf(zip_get_error(archive.get()));
  // A successful zip_close has freed the handle, which must not be discarded again. After a
  // failure it still exists, and its destructor discards it.
  archive.release();
  sys::File written;
  // The file is opened anew because libzip has put another one in the draft's place. Content is
  // flushed before the move and the folder after it, so that the final name cannot outlast a crash
  // without its content.
  if (!written.Open(hidden, {.write = true}) || !written.Flush() || !sys::MoveFile(hidden, path, true) ||
      !sys::FlushFolder(sys::FolderOf(path))) {
    throw SystemError(path);
  }
}

size_t Archive::count() const {
  return size_t(zip_get_num_entries(archive_.get(), 0));
}

std::string Archive::Name(size_t index) const {
  const char* const name = zip_get_name(archive_.get(), index, 0);
  if (!name) throw ErrorOf(zip_get_error(archive_.get()));
  return name;
}

// libzip tells a wrong checksum only in the read behind the last byte, and a wrong size not at all.
template <class Take>
ULONGLONG Archive::Read(size_t index, ULONGLONG most_bytes, Take take) {
  if (IsLinkOrDevice(archive_.get(), index)) throw Error(Error::kDamaged, "An entry is no plain file");
  zip_stat_t declared;
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> entry(zip_fopen_index(archive_.get(), index, 0), zip_fclose);
  if (!entry || zip_stat_index(archive_.get(), index, 0, &declared) != 0) throw ErrorOf(zip_get_error(archive_.get()));
  std::string block(kBlockSize, '\0');
  for (ULONGLONG size = 0;;) {
    if (stop_ && sys::WaitFor(*stop_, 0)) throw Error(Error::kStopped, "Stopped");
    const zip_int64_t count = zip_fread(entry.get(), block.data(), block.size());
    if (count < 0) throw ErrorOf(zip_file_get_error(entry.get()));
    size += count;
    // If 7 bytes come out where 6 are declared, the block that exceeds them fails at once; where 8
    // are declared, the read at the end finds 7 and fails.
    if (count == 0 ? size != declared.size : size > declared.size) {
      throw Error(Error::kDamaged, "An entry has not the size that it declares");
    }
    if (count == 0) return size;
    // Tested before the block is handed on, so `take` never gets more than the limit in all. An
    // entry of exactly most_bytes passes.
    if (size > most_bytes) throw Error(Error::kTooLarge, "The archive unpacks to more than is allowed");
    take(std::string_view(block.data(), count));
  }
}

ULONGLONG Archive::Test(size_t index, ULONGLONG most_bytes) {
  return Read(index, most_bytes, [](std::string_view) {});
}

ULONGLONG Archive::Extract(size_t index, const std::string& folder, const std::string& name, ULONGLONG most_bytes) {
  // The name is refused, not mended: "../a" would lead out of the folder.
  if (name.empty() || sys::PlainFileName(name) != name) throw Error(Error::kDamaged, "An entry has no plain name");
  const std::string path = sys::JoinPath(folder, name);
  sys::Successor successor;
  if (!successor.Open(folder, 0600)) throw SystemError(path);
  const ULONGLONG size = Read(index, most_bytes, [&](std::string_view piece) {
    if (!successor.file().Write(piece)) throw SystemError(path);
  });
  // Reached only after the whole entry has passed its checks. An exception before this leaves
  // whatever stood at `path` untouched.
  if (!successor.TakePlace(path, true)) throw SystemError(path);
  return size;
}

}  // namespace zipfile
