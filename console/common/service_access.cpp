/*
 * Tests whether the suite's services could write to a path, and asks the person about one that
 * they could not use or that lies outside the installation.
 */
#include "console/common/service_access.h"

#include <unistd.h>

#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/suite_access.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {

bool ServicesMayWrite(const std::string& path) {
  const std::string folder = sys::FolderExists(path) ? path : sys::FolderOf(path);
  const bool is_file = folder != path && sys::FileExists(path);
  // A file that is still to be made needs W_OK and X_OK on its folder instead.
  return sys::SuiteCanReach(folder) &&
         (is_file ? sys::SuiteMay(R_OK | W_OK, path) : sys::SuiteMay(W_OK | X_OK, folder));
}

bool AgreesToPlace(const std::string& path) {
  constexpr int kMayNotWrite = 20512, kOutside = 20513;
  const bool is_open = ServicesMayWrite(path);
  // The slash keeps /opt/ab from passing as inside /opt/a.
  return (is_open && path.starts_with(sys::InstallationFolder() + '/')) ||
         ui::Ask(is_open ? kOutside : kMayNotWrite, text::FromUtf8(path));
}

}  // namespace console
