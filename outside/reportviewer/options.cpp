/*
 * Turns the words of the command line into a ReportParams. Each option is looked up in kOptions,
 * and the function of its entry gets a Given, which checks the value and writes it into the
 * request, or throws a BadOption that says what would fit. When all words are read, CompletePeriod
 * settles the first and the last day. The usage text and the error messages draw on the same
 * tables of options and reports, so they follow a change there.
 */
#include "outside/reportviewer/options.h"

#include <charconv>
#include <cmath>

#include "platform/system/clock.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace viewer {
namespace {

constexpr int kUsualDays = 30;
// 23:59:59 as a fraction of a day, since an OleDate counts days and keeps the time behind the
// point.
constexpr double kLastSecondOfDay = 86399.0 / 86400;

// Items with an empty name are left out. Sort and Mark use this to hide the columns that do not
// serve them.
template <class Range, class Name>
std::string Listed(const Range& items, Name name) {
  std::string list;
  for (const auto& item : items) {
    if (!name(item).empty()) list.append(list.empty() ? "" : ", ").append(name(item));
  }
  return list;
}

std::optional<LONGLONG> ToNumber(std::string_view digits) {
  LONGLONG number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
  // Takes the whole text or nothing: "12" gives 12, while "12x", "+12", "-12", an empty text or a
  // number too large give none. digits[0] is read only after a number was found, so not on an
  // empty text.
  return error == std::errc() && end == digits.end() && digits[0] != '-' ? std::optional(number) : std::nullopt;
}

// An option that was given, and the request that it changes.
struct Given {
  [[noreturn]] void Refuse(const std::string& takes) const {
    throw BadOption(text::Format("%s takes %s, not \"%s\"", option, takes, value));
  }

  text::OleDate Day() const {
    // Called only for a value of 10 characters, so substr stays in range. A part that is no number
    // becomes 0.
    const auto part = [&](size_t at, size_t size) { return int(ToNumber(value.substr(at, size)).value_or(0)); };
    const bool has_form = value.size() == 10 && value[4] == '-' && value[7] == '-';
    const auto day = has_form ? text::ToOleDate({part(0, 4), part(5, 2), part(8, 2)}) : std::nullopt;
    // From day 30 on, the default start 29 days earlier is at least 1. It cannot become 0, which
    // CompletePeriod takes for "not given".
    if (!day || *day < kUsualDays) Refuse("a date such as 2026-03-31");
    return *day;
  }

  UINT Count() const {
    const LONGLONG count = ToNumber(value).value_or(0);
    // What is no number has become 0 and is refused here too. The upper bound is that of a LONG,
    // so the cast to UINT loses nothing.
    if (count < 1 || count > std::numeric_limits<LONG>::max()) Refuse("a number from 1 on");
    return UINT(count);
  }

  std::u16string Text() const {
    if (value.empty()) Refuse("a text");
    return text::FromUtf8(value);
  }

  void Sort() const {
    const auto name = [](const Column& column) { return column.sort_key == kNotSorted ? "" : column.name; };
    const std::string names = Listed(report.columns, name);
    // So it is for "rules", whose only column has no sort key.
    if (names.empty()) throw BadOption(text::Format("the report \"%s\" takes no --sort", report.name));
    const auto column = std::ranges::find(report.columns, value, name);
    if (column == report.columns.end()) Refuse("one of " + names);
    request.uiSortBy = column->sort_key;
  }

  void Mark() const {
    const auto name = [](const Column& column) { return column.limit == kNoLimit ? "" : column.name; };
    const size_t equals = value.find('=');
    const auto column = std::ranges::find(report.columns, value.substr(0, equals), name);
    // "received=100" gives the column "received" and the level 100. Without an equals sign the
    // level is 0, which is refused below.
    const LONGLONG level = equals == value.npos ? 0 : ToNumber(value.substr(equals + 1)).value_or(0);
    // An empty column, as in "=5", matches the first column without a limit, because the lambda
    // gives that one an empty name too. Hence the test of the limit.
    if (column == report.columns.end() || column->limit == kNoLimit || level < 1) {
      Refuse("COLUMN=LEVEL, with a level from 1 on and one of " + Listed(report.columns, name));
    }
    // The request holds one limit, so a second --mark replaces the first.
    request.uiLimitOn = column->limit;
    request.i64LimitLevel = level;
  }

  // ReadOptions fills these by position, so their order matters.
  std::string_view option, value;
  const Report& report;
  ReportParams& request;
};

struct Option {
  std::string_view name;
  std::string_view value;  // empty for one that takes none
  std::string_view description;
  // A plain function pointer, which lambdas without captures convert to, so the table can be
  // constexpr.
  void (*take)(const Given&);
};

constexpr Option kOptions[] = {
    {"--from", "DATE", "the first day, as 2026-03-01; else the report covers 30 days",
     [](const Given& given) { given.request.StartDate = given.Day(); }},
    {"--to", "DATE", "the last day; else up to the newest mail",
     [](const Given& given) { given.request.EndDate = given.Day(); }},
    {"--match", "PATTERN", "only this user, or in \"domains\" this domain; % stands for any text",
     [](const Given& given) { given.request._bsFilter = text::Address(given.Text()).text(); }},
    {"--sort", "COLUMN", "the order of the rows; numbers go from large to small",
     [](const Given& given) { given.Sort(); }},
    {"--mark", "COLUMN=LEVEL", "let values above the level stand out; sizes are in bytes",
     [](const Given& given) { given.Mark(); }},
    {"--top", "N", "only the first N rows", [](const Given& given) { given.request.uiListnRecords = given.Count(); }},
    {"--per-page", "N", "split the HTML into pages of N rows",
     [](const Given& given) { given.request.uiRecordsPerPage = given.Count(); }},
    {"--csv", "", "CSV for a spreadsheet, in place of HTML",
     [](const Given& given) { given.request.uiOutput = kReportAsCsv; }},
    {"--out", "FILE", "where to write; else into reporter/output/ of the installation",
     [](const Given& given) { given.request._bsFilename = given.Text(); }},
};

// In the time zone of the service, whose records these are, a new day may have begun already.
void CompletePeriod(ReportParams* request) {
  // A date of 0 means that the option was not given. With only --to 2026-03-31, the start becomes
  // 2026-03-02, which makes 30 days with both ends counted, and the end becomes 23:59:59 of the
  // last day.
  const bool has_end = request->EndDate != 0;
  const text::OleDate last_day = has_end ? request->EndDate : std::floor(text::ToOleDate(sys::LocalTime()).value());
  if (request->StartDate == 0) request->StartDate = last_day - (kUsualDays - 1);
  if (has_end && request->StartDate > last_day) throw BadOption("the period would end before the day of --from");
  request->EndDate = has_end ? last_day + kLastSecondOfDay : kNoEndDate;
}

}  // namespace

ReportParams ReadOptions(const Report& report, std::span<const std::string_view> words) {
  ReportParams request = {.uiSortBy = report.columns.front().sort_key};
  for (auto word = words.begin(); word != words.end(); ++word) {
    const Option* const option = std::ranges::find(kOptions, *word, &Option::name);
    if (option == std::end(kOptions)) {
      throw BadOption(text::Format("\"%s\" is none of the options %s", *word,
                                   Listed(kOptions, [](const Option& known) { return known.name; })));
    }
    // The next word is taken whatever it looks like: in "--from --csv" the word "--csv" is refused
    // as a date. An option at the end of the line gets an empty value, which each function that
    // needs one refuses.
    const bool has_value = !option->value.empty() && word + 1 != words.end();
    option->take({option->name, has_value ? *++word : "", report, request});
  }
  // Only now, since --from and --to may come in either order.
  CompletePeriod(&request);
  return request;
}

std::string Usage() {
  constexpr char kLine[] = "  %-24s%s\n";
  std::string usage = "usage: ./quillon report NAME [options]\n\nReports:\n";
  for (const Report& report : Reports()) usage += text::Format(kLine, report.name, report.description);
  usage += text::Format(kLine, kTotals, "prints how much mail was processed in all, and how much of it was spam");
  usage += "\nOptions:\n";
  for (const Option& option : kOptions) {
    usage += text::Format(kLine, text::Format("%s %s", option.name, option.value), option.description);
  }
  return usage;
}

std::string NamesOfReports() {
  // The totals are no Report and not in the table, so their name is added here.
  return Listed(Reports(), [](const Report& report) { return report.name; }).append(", ").append(kTotals);
}

}  // namespace viewer
