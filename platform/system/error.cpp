/*
 * Keeps an error number for each thread and translates errno values into such numbers and the
 * numbers into English texts. After a failed system call FailWithErrno reads errno, lets
 * ErrorOfErrno choose the number and stores it with SetLastError; the false it returns is passed
 * on, and LastError tells the reason. The number stays until the next SetLastError on the same
 * thread, so it means something only after a failure was reported. ErrorText and HasErrorText both
 * ask FindText and so agree on which numbers are known.
 */
#include "platform/system/error.h"

#include <sys/stat.h>

#include <cerrno>

#include "platform/system/path.h"
#include "platform/text/format.h"

namespace sys {
namespace {

// Each thread has its own, so a failure elsewhere cannot replace the number between a failed call
// and LastError. A new thread starts with success.
thread_local DWORD last_error = ERROR_SUCCESS;

constexpr DWORD kReadOnly = 19;
// No errno value leads to this one; it has a text for code that sets it directly.
constexpr DWORD kBadConfiguration = 1610;
constexpr DWORD kAddressInUse = 10048;
constexpr DWORD kAddressNotAvailable = 10049;

struct ErrnoEntry {
  int value;
  DWORD error;
};
// Several errno values share one error, so there is no way back: EACCES, EPERM and EISDIR all
// become ERROR_ACCESS_DENIED. EWOULDBLOCK is what flock with LOCK_NB gives while another holds the
// file, hence the sharing violation. EIO counts as a read fault here; File::Write reports its own
// fault before it would come to this table.
constexpr ErrnoEntry kErrnoTable[] = {
    {0, ERROR_SUCCESS},
    {ENOENT, ERROR_FILE_NOT_FOUND},
    {ENOTDIR, ERROR_PATH_NOT_FOUND},
    {EMFILE, ERROR_TOO_MANY_OPEN_FILES},
    {ENFILE, ERROR_TOO_MANY_OPEN_FILES},
    {EACCES, ERROR_ACCESS_DENIED},
    {EPERM, ERROR_ACCESS_DENIED},
    {EROFS, kReadOnly},
    {EISDIR, ERROR_ACCESS_DENIED},
    {EBADF, ERROR_INVALID_HANDLE},
    {ENOMEM, ERROR_OUTOFMEMORY},
    {EXDEV, ERROR_NOT_SAME_DEVICE},
    {EIO, ERROR_READ_FAULT},
    {EWOULDBLOCK, ERROR_SHARING_VIOLATION},
    {EBUSY, ERROR_SHARING_VIOLATION},
    {ETXTBSY, ERROR_SHARING_VIOLATION},
    {EEXIST, ERROR_FILE_EXISTS},
    {EINVAL, ERROR_INVALID_PARAMETER},
    {ENOSPC, ERROR_DISK_FULL},
    {EDQUOT, ERROR_DISK_FULL},
    {EFBIG, ERROR_DISK_FULL},
    {ENOTEMPTY, ERROR_DIR_NOT_EMPTY},
    {ENAMETOOLONG, ERROR_FILENAME_EXCED_RANGE},
    {ETIMEDOUT, ERROR_TIMEOUT},
    {EADDRINUSE, kAddressInUse},
    {EADDRNOTAVAIL, kAddressNotAvailable},
};

struct TextEntry {
  DWORD error;
  const char16_t* text;
};
// A result code from 0x80070000 to 0x8007FFFF must be entered as its lower half, because FindText
// strips the upper half before it searches. An entry with the whole code would never be found.
constexpr TextEntry kTexts[] = {
    {ERROR_SUCCESS, u"The operation completed successfully."},
    {ERROR_FILE_NOT_FOUND, u"The file was not found."},
    {ERROR_PATH_NOT_FOUND, u"The folder was not found."},
    {ERROR_TOO_MANY_OPEN_FILES, u"Too many files are open."},
    {ERROR_ACCESS_DENIED, u"Access is denied."},
    {ERROR_INVALID_HANDLE, u"The handle is invalid."},
    {ERROR_OUTOFMEMORY, u"There is not enough memory."},
    {kReadOnly, u"The folder is read-only for this program."},
    {ERROR_NOT_SAME_DEVICE, u"The file cannot be moved to another disk."},
    {ERROR_WRITE_FAULT, u"The disk could not be written."},
    {ERROR_READ_FAULT, u"The disk could not be read."},
    {ERROR_GEN_FAILURE, u"The system reported a failure."},
    {ERROR_SHARING_VIOLATION, u"The file is in use by another process."},
    {ERROR_BAD_NETPATH, u"The network path was not found."},
    {ERROR_FILE_EXISTS, u"The file exists."},
    {ERROR_INVALID_PARAMETER, u"The parameter is incorrect."},
    {ERROR_DISK_FULL, u"There is not enough space on the disk."},
    {ERROR_INSUFFICIENT_BUFFER, u"The buffer is too small."},
    {ERROR_MOD_NOT_FOUND, u"The library was not found."},
    {ERROR_PROC_NOT_FOUND, u"The function was not found in the library."},
    {ERROR_DIR_NOT_EMPTY, u"The folder is not empty."},
    {ERROR_ALREADY_EXISTS, u"A file or object of that name exists already."},
    {ERROR_FILENAME_EXCED_RANGE, u"The file name is too long."},
    {ERROR_MORE_DATA, u"More data is available."},
    {ERROR_NO_MORE_ITEMS, u"No more data is available."},
    {ERROR_SERVICE_REQUEST_TIMEOUT, u"The service did not answer in time."},
    {ERROR_SERVICE_ALREADY_RUNNING, u"The service is running already."},
    {ERROR_SERVICE_DISABLED, u"The service is disabled."},
    {ERROR_SERVICE_DOES_NOT_EXIST, u"The service is not installed."},
    {ERROR_SERVICE_CANNOT_ACCEPT_CTRL, u"The service cannot accept controls at this time."},
    {ERROR_SERVICE_NOT_ACTIVE, u"The service has not been started."},
    {ERROR_SERVICE_MARKED_FOR_DELETE, u"The service is marked for deletion."},
    {ERROR_SERVICE_EXISTS, u"The service exists already."},
    {ERROR_TIMEOUT, u"The time-out passed."},
    {kBadConfiguration, u"The settings are incomplete or not valid; the log says more."},
    {kAddressInUse, u"The port is in use already."},
    {kAddressNotAvailable, u"The address is not one of this machine."},
    {DWORD(E_NOTIMPL), u"Not implemented."},
    {DWORD(E_NOINTERFACE), u"The interface is not supported."},
    {DWORD(E_POINTER), u"Invalid pointer."},
    {DWORD(E_ABORT), u"The operation was aborted."},
    {DWORD(E_FAIL), u"Unspecified error."},
    {DWORD(E_UNEXPECTED), u"Unexpected failure."},
    {DWORD(DISP_E_MEMBERNOTFOUND), u"The member was not found."},
    {DWORD(DISP_E_TYPEMISMATCH), u"The type does not match."},
    {DWORD(DISP_E_UNKNOWNNAME), u"The name is unknown."},
    {DWORD(DISP_E_BADVARTYPE), u"The variable type is invalid."},
    {DWORD(DISP_E_OVERFLOW), u"The value is out of range."},
    {DWORD(DISP_E_BADINDEX), u"The index is invalid."},
    {DWORD(STG_E_INVALIDFUNCTION), u"The operation is invalid here."},
    {DWORD(STG_E_FILENOTFOUND), u"The stored file was not found."},
    {DWORD(STG_E_ACCESSDENIED), u"Access to the storage is denied."},
    {DWORD(STG_E_INVALIDPOINTER), u"Invalid pointer for the storage."},
    {DWORD(STG_E_READFAULT), u"The storage could not be read."},
    {DWORD(STG_E_MEDIUMFULL), u"There is not enough space for the storage."},
    {DWORD(CLASS_E_NOAGGREGATION), u"The class does not support aggregation."},
    {DWORD(CLASS_E_CLASSNOTAVAILABLE), u"The library does not offer the class."},
    {DWORD(REGDB_E_CLASSNOTREG), u"The class is not registered."},
    {DWORD(CO_E_CLASSSTRING), u"The class name is invalid."},
};

// 0x80070005 becomes 5 and finds "Access is denied.", while a code with another upper half is
// looked up whole. Null when the table has no such number.
const char16_t* FindText(DWORD error) {
  // A result code made from an error number has that number's text.
  if ((error & 0xFFFF0000) == 0x80070000) error &= 0xFFFF;
  for (const TextEntry& entry : kTexts) {
    if (entry.error == error) return entry.text;
  }
  return nullptr;
}

// Follows symbolic links, so a link to a folder counts as one. A failing stat means false and
// changes errno.
bool IsFolder(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

}  // namespace

DWORD LastError() {
  return last_error;
}

void SetLastError(DWORD error) {
  last_error = error;
}

// ENOENT alone doesn't tell whether the file or its folder is missing, so the folder is looked up.
// With "temp" there but no "temp/no", the path "temp/no/folder" gives ERROR_PATH_NOT_FOUND and
// "temp/missing" gives ERROR_FILE_NOT_FOUND. An empty folder name leaves the answer to the table.
DWORD ErrorOfErrno(int value, const std::string& path) {
  if (value == ENOENT) {
    const std::string folder = FolderOf(path);
    if (!folder.empty() && !IsFolder(folder)) return ERROR_PATH_NOT_FOUND;
  }
  for (const ErrnoEntry& entry : kErrnoTable) {
    if (entry.value == value) return entry.error;
  }
  return ERROR_GEN_FAILURE;
}

bool FailWithErrno(const std::string& path) {
  // Here errno is copied into an argument before the stat in IsFolder can change it. Callers must
  // likewise let nothing touch errno between the failed call and this one.
  SetLastError(ErrorOfErrno(errno, path));
  return false;
}

std::u16string ErrorText(DWORD error) {
  if (const char16_t* text = FindText(error)) return text;
  // FindText shortened only its own copy, so an unknown result code is shown whole.
  return text::Format(u"Unknown error 0x%08lX", error);
}

bool HasErrorText(DWORD error) {
  return FindText(error) != nullptr;
}

}  // namespace sys
