// pullsvc, the service that fetches mail from POP3 mailboxes. Its arguments install or remove it; without any it runs,
// also when it was started by hand.
#include <cstdio>

#include "platform/com/activation.h"
#include "platform/text/convert.h"
#include "pullsvc/command_line.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/service_module.h"
#include "pullsvc/service_setup.h"

namespace pullsvc {
namespace {

// Stands for unreadable settings and for arguments that make no sense. An exception ends the
// program with 1 instead.
constexpr int kCannotBegin = -1;

int Complain(const std::string& text, int exit_code) {
  std::fputs(("Fetchwell Service: " + text + '\n').c_str(), stderr);
  return exit_code;
}

int Main(const std::string& arguments) {
  CScheme scheme;
  if (!scheme.Init()) {
    DebugLog(kAlways, "WinMain - Scheme::Init returned FALSE");
    return Complain("The settings cannot be read; log/PopService.log tells why.", kCannotBegin);
  }
  // Needs the registry root of a scheme whose Init() has succeeded, and comes before the arguments
  // are acted on, so that the debug mode already holds while the service runs or is installed.
  SetDebugMode(scheme.registry_root());
  const CommandLine line = ParseCommandLine(arguments);
  switch (line.action) {
    case CommandLine::kRun:
      return CServiceModule(scheme).Start();
    case CommandLine::kIncompatible:
      return Complain("Incompatible command line parameters:\n" + arguments, kCannotBegin);
    case CommandLine::kInvalid:
      return Complain("Invalid command line parameters:\n" + arguments, kCannotBegin);
    case CommandLine::kInstall:
    case CommandLine::kReinstall:
      InstallService(scheme.service_name(), line.dependencies);
      break;
    case CommandLine::kRemove:
      RemoveService(scheme.service_name());
      break;
  }
  return 0;
}

}  // namespace
}  // namespace pullsvc

int main(int count, char** arguments) {
  std::string joined;
  // One blank goes between two arguments and none in front of the first: "a" and "b c" become "a b
  // c", so ParseCommandLine no longer sees which words were quoted together.
  for (int i = 1; i < count; ++i) joined.append(i > 1 ? " " : "").append(arguments[i]);
  // Comes before Main, so that COM is ready on this thread for whatever is called from there.
  CoInitializeEx(nullptr, COINIT_MULTITHREADED);
  try {
    return pullsvc::Main(joined);
  } catch (const std::exception& error) {
    return pullsvc::Complain(error.what(), 1);
  }
}
