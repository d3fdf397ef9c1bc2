// A new installation and a screen that needs no display, for pictures, tests and benchmarks.
#pragma once

#include <QApplication>
#include <QSize>
#include <optional>

#include "console/view/look.h"
#include "platform/testing/installation.h"

namespace view {

struct StageOptions {
  Shade shade = Shade::kLight;
  double font_scale = 1;
  QSize screen = {1280, 720};
  bool on_display = false;  // that of the environment
};

class Stage : public testing_support::TestInstallation {
 public:
  explicit Stage(const StageOptions& options = {});

  // Runs the files of sample/ on config.mdb, so that lists and folders have something to show.
  void FillWithSamples() const;

 private:
  int argument_count_ = 1;
  std::string program_ = "quillon-console";
  char* arguments_[2] = {program_.data(), nullptr};
  std::optional<QApplication> application_;
};

// Lets Qt lay out and draw what has changed.
void Settle();

}  // namespace view
