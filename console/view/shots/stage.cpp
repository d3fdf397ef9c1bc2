/*
 * Sets up the surroundings in which the console's windows can be shown and fills its database on
 * request. The constructor writes the description of the screen and sets the environment before it
 * creates the QApplication, which reads them as it starts; font and look follow, as they need the
 * application. FillWithSamples works on the database file alone, and is of use before a window
 * reads it.
 */
#include "console/view/shots/stage.h"

#include <QFont>
#include <filesystem>
#include <fstream>
#include <set>

#include "platform/ado/collation.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/sqlite.h"

namespace view {
namespace {

constexpr char kScreen[] = R"({"screens": [{"name": "stage", "x": 0, "y": 0, "width": %1, "height": %2,
                                            "logicalDpi": 96, "logicalBaseDpi": 96, "dpr": 1}]})";

// Qt remarks on each window that this screen can't raise it.
void SayUnlessRoutine(QtMsgType, const QMessageLogContext&, const QString& message) {
  if (!message.startsWith("This plugin does not support")) std::fprintf(stderr, "%s\n", qPrintable(message));
}

}  // namespace

Stage::Stage(const StageOptions& options) {
  if (!options.on_display) {
    const std::string screen = sys::JoinPath(sys::TempFolder(), "screen.json");
    // The unnamed stream is closed at the end of this statement, so the file is complete before Qt
    // opens it.
    std::ofstream(screen) << qPrintable(QString(kScreen).arg(options.screen.width()).arg(options.screen.height()));
    qputenv("QT_QPA_PLATFORM", ("offscreen:configfile=" + screen).c_str());
  }
  for (const char* const place : {"XDG_RUNTIME_DIR", "XDG_CONFIG_HOME"}) qputenv(place, folder().c_str());
  qInstallMessageHandler(SayUnlessRoutine);
  // QApplication keeps referring to the argument count and the array, which is why both are
  // members that outlive it.
  application_.emplace(argument_count_, arguments_);
  QFont font("DejaVu Sans");
  font.setPointSizeF(9 * options.font_scale);
  QApplication::setFont(font);
  ApplyLook(options.shade);
}

void Stage::FillWithSamples() const {
  sqlite3* opened = nullptr;
  sqlite3_open(sys::JoinPath(folder(), sys::kConfigDatabase).c_str(), &opened);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> config(opened, sqlite3_close);
  ado::AddTextRules(config.get());
  const std::filesystem::directory_iterator files(QUILLON_SAMPLES);
  // A directory is listed in no particular order; the set sorts the paths, so the files run in the
  // order of their names.
  for (const std::filesystem::path& file : std::set<std::filesystem::path>(begin(files), end(files))) {
    // A file runs as one transaction. Its last statement needs its own semicolon, or COMMIT would
    // become part of it; the line break keeps a closing comment from swallowing COMMIT.
    sqlite::Execute(config.get(), ("BEGIN;\n" + sys::ReadWholeFile(file).value() + "\nCOMMIT").c_str());
  }
}

void Settle() {
  // A layout that has changed asks the one above it, a round later.
  for (int round = 0; round < 8; ++round) QCoreApplication::processEvents();
}

}  // namespace view
