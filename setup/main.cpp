// Makes an installation ready to run, or adds what a newer version needs to one that is there; settings stay.
#include <cstdio>

#include "platform/system/installation.h"
#include "setup/setup.h"

int main(int count, char** arguments) {
  if (count > 2 || (count == 2 && *arguments[1] == '-')) {
    std::fputs("usage: quillon-setup [FOLDER]   the installation's folder, if it is not the program's own\n", stderr);
    return 2;
  }
  try {
    setup::Install(count == 2 ? arguments[1] : sys::InstallationFolder(), setup::AllSeeds());
  } catch (const std::exception& error) {
    std::fputs(("quillon-setup: " + std::string(error.what()) + "\n").c_str(), stderr);
    return 1;
  }
}
