// console_shots: writes a picture of every node, page and dialog of the console, and says what is wrong with its
// layout.
#include <QDir>
#include <QWidget>
#include <cstdio>

#include "console/view/shots/flaws.h"
#include "console/view/shots/stage.h"
#include "console/view/shots/tour.h"

namespace {

constexpr char kUsage[] = R"(usage: console_shots [--dark] [--large] [--small] [--empty] [--display] FOLDER [WORD...]
Writes the pictures whose name has one of the words, such as "greylisting", "1134" or "node-"; without a word, all.
  --dark     with the dark palette
  --large    with a font half as large again
  --small    on a screen of 700 × 450
  --empty    of a new installation, without the rows of console/view/shots/sample/
  --display  on the display, such as that of xvfb-run, and not on a screen in memory
)";

}  // namespace

int main(int count, char** arguments) {
  QStringList words(arguments + 1, arguments + count);
  // removeAll() returns how many it took out, so the options may stand anywhere, and what is left
  // is the folder and then the words.
  const bool is_small = words.removeAll("--small") > 0;
  const view::StageOptions options = {.shade = words.removeAll("--dark") ? view::Shade::kDark : view::Shade::kLight,
                                      .font_scale = words.removeAll("--large") ? 1.5 : 1,
                                      .screen = is_small ? QSize(700, 450) : QSize(1280, 720),
                                      .on_display = words.removeAll("--display") > 0};
  const bool is_empty = words.removeAll("--empty");
  // An unknown option is still in the list; at its front it leads here rather than becoming the
  // name of a folder.
  if (words.isEmpty() || words.front().startsWith(u'-')) return std::fputs(kUsage, stderr), 2;
  const QDir folder(words.takeFirst());
  QDir().mkpath(folder.path());

  // The stage owns the QApplication, so it must exist before the first widget and outlive the
  // tour.
  const view::Stage stage(options);
  if (!is_empty) stage.FillWithSamples();
  int faults = 0;
  view::Tour([&](const view::Sight& sight) {
    const auto is_in_name = [&](const QString& word) { return sight.name.contains(word, Qt::CaseInsensitive); };
    // One matching word is enough, in either case of letters. A sight passed over here is neither
    // examined nor counted.
    if (!words.isEmpty() && std::ranges::none_of(words, is_in_name)) return;
    const QString file = folder.filePath(sight.name + ".png");
    QStringList flaws = view::FindLayoutFlaws(sight.window, sight.dialog, is_small || options.font_scale > 1);
    // A picture that can't be saved counts as a flaw, so it too makes the program fail.
    if (!sight.window.grab().save(file)) flaws.append("it could not be written");
    std::puts(qPrintable(file));
    for (const QString& flaw : flaws) std::printf("  FLAW: %s\n", qPrintable(flaw));
    faults += int(flaws.size());
  }).Run();
  // The count itself would not do as an exit status, of which the system keeps eight bits: 256
  // flaws would read as 0.
  return faults != 0;
}
