// Operations on files and folders by their paths. Results are non-zero for success.
#pragma once

#include "common/util/text_arg.h"
#include "platform/text/types.h"

namespace util {

int HlpFileExists(const TextArg& path);  // a file or a folder; the name may be a pattern
int HlpFolderExists(const TextArg& folder);
LONGLONG HlpGetFileSize(const TextArg& path);       // -1 when it cannot be measured
LONGLONG HlpGetDiskFreeSpace(const TextArg& path);  // of the disk that holds the path, there or not; -1 on failure

// To the distance, or by it. Any other mode only tells whether the file could be opened for it.
enum ResizeMode : DWORD { kResizeTo = 0, kShrinkBy = 1, kGrowBy = 2 };
int HlpResizeFile(const TextArg& path, LONGLONG distance, DWORD mode);

int HlpCreateFolder(const TextArg& path);  // the parent must exist
void HlpGetTempFolder(TextOut folder);

// The folder with everything in it. A symbolic link is removed, never what it points to. What cannot be deleted does
// not keep the rest; the result tells whether the folder is gone.
int HlpDeleteTree(const TextArg& folder);

// The files directly in the folder; then the folder itself, when that is wanted and no folder is left in it.
int HlpDeleteFiles(const TextArg& folder, bool remove_folder);

// Looks every 500 milliseconds, and once more when the time is up.
int HlpWaitForFile(const TextArg& path, DWORD milliseconds);

}  // namespace util
