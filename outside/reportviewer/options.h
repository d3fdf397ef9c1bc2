// The command line of ./quillon report.
#pragma once

#include <stdexcept>
#include <string>

#include "outside/reportviewer/catalogue.h"

namespace viewer {

constexpr std::string_view kTotals = "totals";

// Says what would have been right.
struct BadOption : std::runtime_error {
  using runtime_error::runtime_error;
};

// The file's name stays empty unless one is given.
ReportParams ReadOptions(const Report& report, std::span<const std::string_view> words);

std::string Usage();
std::string NamesOfReports();

}  // namespace viewer
