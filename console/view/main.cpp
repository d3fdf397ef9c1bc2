// quillon-console: the configuration console, until its window is closed.
#include <QApplication>
#include <clocale>
#include <cstdio>
#include <cstdlib>

#include "command/output.h"
#include "console/framework/snapin_ids.h"
#include "console/view/guard.h"
#include "console/view/look.h"
#include "console/view/main_window.h"
#include "console/view/qt_host.h"
#include "platform/ui/loop.h"

namespace {

constexpr char kCommand[] = "console";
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

}  // namespace

int main(int count, char** arguments) {
  if (count != 1) {
    std::fputs("usage: quillon-console\n", stderr);
    return 2;
  }
  return RunCommand(kCommand, [arguments] { return RunConsole(arguments[0]); });
}
