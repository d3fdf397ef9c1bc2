// quillon-console: the configuration console, until its window is closed.
#include <unistd.h>

#include <QApplication>
#include <QMessageBox>
#include <clocale>
#include <cstdio>
#include <cstdlib>

#include "command/installation_check.h"
#include "command/output.h"
#include "console/framework/snapin_ids.h"
#include "console/view/guard.h"
#include "console/view/look.h"
#include "console/view/main_window.h"
#include "console/view/qt_host.h"
#include "console/view/texts.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/suite_access.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace {

constexpr char kCommand[] = "console";
constexpr int kUnusable = 20736, kIsMissing = 20737;
constexpr char kNoDisplay[] = "no display can be opened; on a server, log in with ssh -X and start it again";

// Without a display Qt writes several lines of its own, and aborts.
void EndWithoutDisplay(QtMsgType type, const QMessageLogContext&, const QString&) {
  if (type == QtFatalMsg) std::_Exit(Fail(kCommand, kNoDisplay));
}

int RunConsole(char* program) {
  int count = 1;
  char* arguments[] = {program, nullptr};
  qInstallMessageHandler(EndWithoutDisplay);
  const QApplication application(count, arguments);
  qInstallMessageHandler(nullptr);
  // Qt has taken the person's locale for the C library too, and with it perhaps a decimal comma.
  std::setlocale(LC_NUMERIC, "C");
  view::ApplyLook();

  view::QtHost host;
  ui::Frame frame(CLSID_Snapin);
  view::MainWindow window(frame, host);
  window.show();
  window.activateWindow();
  const auto is_closed = [&window] { return !window.isVisible(); };
  while (!is_closed()) view::Guard([&] { ui::Loop::RunUntil(is_closed); });
  return 0;
}

// Whoever has started the console from a menu sees no terminal.
int TellInAWindow(char* program, const std::string& unusable) {
  Fail(kCommand, unusable);
  int count = 1;
  char* arguments[] = {program, nullptr};
  qInstallMessageHandler([](QtMsgType type, const QMessageLogContext&, const QString&) {
    if (type == QtFatalMsg) std::_Exit(1);  // there is no display
  });
  const QApplication application(count, arguments);
  view::ApplyLook();
  std::u16string reason = text::FromUtf8(unusable);
  if (reason.front() >= u'a' && reason.front() <= u'z') reason.front() -= u'a' - u'A';  // it may begin with a path
  QString advice = view::ToQt(text::Format(view::Library().Text(kUnusable), reason));
  const auto is_missing = [](const char* name) {  // and not only out of sight for this account
    return !sys::FileExists(sys::JoinPath(sys::InstallationFolder(), name)) && sys::LastError() != ERROR_ACCESS_DENIED;
  };
  if (is_missing(sys::kConfigDatabase) || is_missing(sys::kRegistryFile))
    advice += "\n\n" + view::ToQt(view::Library().Text(kIsMissing));
  QMessageBox(QMessageBox::Critical, view::Say(view::Word::kProduct), advice).exec();
  return 1;
}

// The key to root's display, which the installation's account could not read.
void KeepDisplay() {
  const char* const named = std::getenv("XAUTHORITY");
  const char* const home = std::getenv("HOME");
  const std::string file = named ? named : sys::JoinPath(home ? home : "/", ".Xauthority");
  if (geteuid() == 0) setenv("XAUTHORITY", sys::KeptReadable(file).c_str(), 1);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 1) {
    std::fputs("usage: quillon-console\n", stderr);
    return 2;
  }
  KeepDisplay();
  sys::ActAsOwner();
  const std::string unusable = FindUnusableFile();
  if (!unusable.empty()) return TellInAWindow(arguments[0], unusable);
  return RunCommand(kCommand, [arguments] { return RunConsole(arguments[0]); });
}
