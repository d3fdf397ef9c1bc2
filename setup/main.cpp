// Makes an installation ready to run, or adds what a newer version needs to one that is there; settings stay. With
// --set it changes them, and with --refresh it has the running suite read them again. The last option is for
// ./quillon install.
#include <cstdio>

#include "datalog/records_server.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/suite_access.h"
#include "platform/text/convert.h"
#include "setup/setup.h"

namespace {

// Turns the command line into one of four jobs: installing, changing settings, refreshing the
// running suite, or asking about the records' database server. A command line that fits no job
// prints the usage and ends with 2. Each job calls sys::ActAsOwner before it goes on to the setup
// or datalog function that does the work. Any std::exception from a job becomes one line on stderr
// and exit code 1.
constexpr char kUsage[] =
    "usage: quillon-setup [FOLDER]                     the installation's folder, if it is not the program's own\n"
    "       quillon-setup --set KEY 'NAME = VALUE'...  change settings of that key of the registry\n"
    "       quillon-setup --set FILE                   change those of a file in the form of setup/smtp.registry\n"
    "       quillon-setup --refresh                    have the running filters read their settings again\n"
    "       quillon-setup --records                    say why the records' database server can't be used\n";

std::string ReadSettings(const std::string& file) {
  const std::optional<std::string> text = sys::ReadWholeFile(file);
  if (!text) throw std::runtime_error(file + ": " + text::ToUtf8(sys::ErrorText(sys::LastError())));
  return *text;
}

// Builds the text that a settings file would hold, so that both forms of --set take the same way
// through ChangeSettings. The key SOFTWARE\Test with the value Port = 3 becomes the line
// [SOFTWARE\Test] and below it Port = 3.
std::string SettingsOf(const std::string& key, std::span<char*> values) {
  std::string text = "[" + key + "]\n";
  for (const char* value : values) text.append(value).append("\n");
  return text;
}

}  // namespace

int main(int count, char** arguments) {
  const std::string first = count > 1 ? arguments[1] : "";
  const bool changes_settings = first == "--set" && count >= 3;
  const bool refreshes = first == "--refresh" && count == 2;
  const bool asks_server = first == "--records" && count == 2;
  // A lone argument without a leading dash is taken for a folder, and no argument at all also
  // leads to an installation. An unknown option, --set with nothing behind it, or --refresh with
  // something behind it ends here.
  if (!changes_settings && !refreshes && !asks_server && (count > 2 || first.starts_with('-'))) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  try {
    if (changes_settings) {
      const std::string source = arguments[2];
      const std::string settings =
          count == 3 ? ReadSettings(source) : SettingsOf(source, {arguments + 3, arguments + count});
      sys::ActAsOwner();
      for (const std::string& warning : setup::ChangeSettings({source, settings})) {
        std::fprintf(stderr, "quillon-setup: warning: %s\n", warning.c_str());
      }
      // ChangeSettings writes the registry but does not tell the running suite. When it throws,
      // this is not reached.
      setup::Refresh();
    } else if (refreshes) {
      sys::ActAsOwner();
      setup::Refresh();
    } else if (asks_server) {
      sys::ActAsOwner();
      std::puts(datalog::FaultOfRecordsServer().c_str());
    } else {
      if (count == 2) sys::SetInstallationFolder(first);
      sys::ActAsOwner();
      setup::Install(sys::InstallationFolder(), setup::AllSeeds());
    }
  } catch (const std::exception& error) {
    std::fputs(("quillon-setup: " + std::string(error.what()) + "\n").c_str(), stderr);
    return 1;
  }
}
