// Makes an installation ready to run, or adds what a newer version needs to one that is there; settings stay. With
// --set it changes them, and with --refresh it has the running suite read them again.
#include <cstdio>

#include "platform/system/installation.h"
#include "setup/setup.h"

constexpr char kUsage[] =
    "usage: quillon-setup [FOLDER]     the installation's folder, if it is not the program's own\n"
    "       quillon-setup --set FILE   change settings; the file has the form of setup/smtp.registry\n"
    "       quillon-setup --refresh    have the running filters read their settings again\n";

int main(int count, char** arguments) {
  const std::string first = count > 1 ? arguments[1] : "";
  const bool changes_settings = first == "--set" && count == 3;
  const bool refreshes = first == "--refresh" && count == 2;
  if (!changes_settings && !refreshes && (count > 2 || first.starts_with('-'))) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  try {
    if (changes_settings) {
      for (const std::string& warning : setup::ChangeSettings(arguments[2])) {
        std::fprintf(stderr, "quillon-setup: warning: %s\n", warning.c_str());
      }
      setup::Refresh();
    } else if (refreshes) {
      setup::Refresh();
    } else {
      setup::Install(count == 2 ? first : sys::InstallationFolder(), setup::AllSeeds());
    }
  } catch (const std::exception& error) {
    std::fputs(("quillon-setup: " + std::string(error.what()) + "\n").c_str(), stderr);
    return 1;
  }
}
