// The reports and their columns, by the names that the command line has for them.
#pragma once

#include <span>
#include <string_view>

#include "reports/reports.h"

namespace viewer {

struct Column {
  std::string_view name;
  ReportSortKey sort_key;  // kNotSorted and kNoLimit where the column serves only the other purpose
  ReportLimit limit;
};

struct Report {
  std::string_view name;
  std::string_view description;
  std::span<const Column> columns;  // it is sorted by the first unless another is asked for
  HRESULT (*method)(IORVELMerge& engine, VARIANT* request);
};

std::span<const Report> Reports();
const Report* FindReport(std::string_view name);  // null for an unknown one

// These raise a failure as a _com_error with its reason.
com::Ptr<IORVELMerge> StartEngine();
struct Outcome {
  bool is_written = false;            // not with nothing to report
  std::u16string mails_without_spam;  // how many there were, for a report on spam that found none
};
Outcome Write(const Report& report, IORVELMerge& engine, ReportParams* request);

}  // namespace viewer
