/*
 * Builds two reports from the spam log: daily counts with their totals, and the hits of each rule
 * by module. DailySpam gets its days from QuerySpamDays and passes them through kColumns, which
 * sets one order for headers, daily values and totals. RulesReport gets its counts from QueryRules
 * and writes them under the entries of kModules. Both return no file when the selection names an
 * excluded user or the queries find nothing, and begin a document only after that is settled.
 */
#include "reports/spam/producer.h"

#include <cmath>

#include "datalog/refused_names.h"
#include "reports/output/document.h"
#include "reports/spam/day_totals.h"

namespace reports {
namespace {

// Ties the value of a column to its element names, its label and the limit that may be set on it.
struct Column {
  enum Kind { kProcessed, kSpam, kPercentage, kModule };

  double ValueIn(const DayTotals& day) const {
    if (kind == kPercentage) return day.Percentage();
    return double(kind == kProcessed ? day.processed : kind == kSpam ? day.spam : day.Of(module));
  }
  // Gives "TOT_TP" for the processed mail; a module's column uses its tag here as well.
  std::string TotalElement() const { return std::string("TOT_") + total; }

  Kind kind;
  const char* element;
  const char* total;
  const char16_t* label;
  ReportLimit limit;
  // Read only for kModule. The other kinds leave it zero, which must not reach DayTotals::Of,
  // since that subtracts 1 to get an index.
  ModuleId module = {};
};

constexpr Column ColumnOf(ModuleId id, ReportLimit limit) {
  return {Column::kModule, ModuleOf(id).tag, ModuleOf(id).tag, ModuleOf(id).label, limit, id};
}

// The order here is the order in the report. Headers, days and totals all loop over this table, so
// they stay aligned when a column is added or moved.
constexpr Column kColumns[] = {
    {Column::kProcessed, "TOTAL", "TP", u"total_processed", kLimitOnProcessed},
    ColumnOf(kFirstSender, kLimitOnFirstSender),
    {Column::kSpam, "SPAM", "TS", u"total_spam", kLimitOnSpam},
    ColumnOf(kKc, kLimitOnKc),
    ColumnOf(kHc, kLimitOnHc),
    ColumnOf(kBlwl, kLimitOnBlwl),
    ColumnOf(kBm, kLimitOnBm),
    ColumnOf(kDnsbl, kLimitOnDnsbl),
    ColumnOf(kSpf, kLimitOnSpf),
    ColumnOf(kCheckUsers, kLimitOnCheckUsers),
    ColumnOf(kSurbl, kLimitOnSurbl),
    ColumnOf(kPhishCheck, kLimitOnPhishCheck),
    ColumnOf(kScorvan, kLimitOnScorvan),
    ColumnOf(kGreylist, kLimitOnGreylist),
    {Column::kPercentage, "PRCNT", "SP", u"prcnt_spam", kLimitOnPercent},
};

// Empty without any mail.
Days QuerySpamDays(const CHelper& helper, const Selection& selection) {
  const Records records(helper);
  helper.Info(u"Generating total processed from inbound table.");
  const Days inbound = CountInboundDays(records, selection);
  helper.Info(inbound.empty() ? u"Inbound table generated nothing." : u"Inbound table generated result.");
  const Days verdicts = Joined(CountSpamDays(records, selection), CountRefusedDays(selection));
  // A day is present as soon as it has a verdict, even one that is not spam. This failure
  // therefore means mail without a single verdict, and it carries the number of mails after
  // kNoSpam.
  if (verdicts.empty() && !inbound.empty()) {
    throw Failure{text::Format(u"%s%I64d", kNoSpam, SumOf(inbound).processed)};
  }
  if (verdicts.empty()) return {};
  helper.Progress(623);
  helper.Info(u"Calling ComDailySpamData method.");
  Days days = ComposeDays(helper, inbound, verdicts);
  helper.Info(u"ComDailySpamData method succeeded.");
  helper.Progress(624, 10);
  return days;
}

void WriteDay(Document* document, const Request& request, const DayTotals& day) {
  document->Begin("DAY");
  document->Day(day.day);
  for (const Column& column : kColumns) {
    const double value = column.ValueIn(day);
    // The written value is rounded but the limit is compared with the truncated one: 66.7 percent
    // is written as 67 and compared as 66.
    document->Limited(column.element, std::llround(value), request.Exceeds(column.limit, LONGLONG(value)));
  }
  document->End();
}

struct RuleTotal {
  LONGLONG module;
  std::u16string name;
  LONGLONG count;
};

std::vector<RuleTotal> QueryRules(const CHelper& helper, const Selection& selection) {
  // Rows are grouped by reason alone, so the module has to be an aggregate; MAX picks one for the
  // group.
  const Statement statement = {
      u"SELECT MAX([module_id]) AS [moduleid], MAX([reason_id]) AS [reasonid], COUNT(*) AS [count] FROM log_as", u"mto",
      u" GROUP BY [reason_id] ORDER BY [reason_id]"};
  QueryStep step = kVerdictStep;
  step.step_when_found = 9;
  step.step_when_read = 21;
  std::vector<RuleTotal> rules;
  const auto name_of = [&](LONGLONG reason) {
    return helper.GetResourceStringVesk(text::Format(u"%d", reason), 1023, CHelper::kRuleNames);
  };
  Records(helper).Read(step, statement, selection, [&](_Recordset& rows) {
    for (; !rows.Eof(); rows.MoveNext()) {
      rules.push_back({NumberIn(rows.Field(u"moduleid")), name_of(NumberIn(rows.Field(u"reasonid"))),
                       NumberIn(rows.Field(u"count"))});
      helper.Info(u"GetResourceStringVesk ok");
    }
  });
  const LONGLONG refused = SumOf(CountRefusedDays(selection)).spam;
  // Refused names are not rows of log_as, so they are added here. They go to the first rule of the
  // recipient check, or become a rule of their own if it has none: 4 logged and 3 refused make 7.
  // With nothing refused no rule is added, so that an empty result stays empty.
  const auto rule = std::ranges::find(rules, LONGLONG(kCheckUsers), &RuleTotal::module);
  if (rule != rules.end())
    rule->count += refused;
  else if (refused > 0)
    rules.push_back({kCheckUsers, name_of(datalog::kUnknownRecipient), refused});
  return rules;
}

// Takes the rules by value because it erases those of other modules from its copy. A module
// without rules still gets a TOTAL of 0.
void WriteRulesOf(Document* document, const Request& request, ModuleId module, std::vector<RuleTotal> rules) {
  std::erase_if(rules, [&](const RuleTotal& rule) { return rule.module != module; });
  LONGLONG total = 0;
  for (const RuleTotal& rule : rules) total += rule.count;
  document->Number("TOTAL", total);
  for (const RuleTotal& rule : rules) {
    document->Begin("RULE");
    document->Text("NAME", rule.name);
    document->Limited("TOTAL", rule.count, request.Exceeds(kLimitOnRules, rule.count));
    document->End();
  }
}

}  // namespace

XmlFile CProdQLAS::DailySpam(const Request& request) const {
  const CHelper& helper = services_.helper;
  if (services_.NamesExcludedUser(request.selection)) return std::nullopt;
  const Days days = QuerySpamDays(helper, request.selection);
  if (days.empty()) return std::nullopt;

  Document document(helper, request.selection, "DAYS");
  std::vector<std::u16string> labels = {helper.Label(u"day")};
  for (const Column& column : kColumns) {
    labels.push_back(helper.Label(column.label));
    if (column.limit == request.limit_on) document.Limit(labels.back(), request.limit_level);
  }
  document.Headers(labels);
  for (const DayTotals& day : days) WriteDay(&document, request, day);
  const DayTotals sum = SumOf(days);
  document.Begin("TOTALS");
  // The percentage is worked out from the summed counts, not from the daily percentages: days with
  // 1 spam of 1 mail and 1 of 3 give 2 of 4, thus 50.
  for (const Column& column : kColumns) document.Number(column.TotalElement(), std::llround(column.ValueIn(sum)));
  document.End();
  return document.Finish();
}

XmlFile CProdQLAS::RulesReport(const Request& request) const {
  const CHelper& helper = services_.helper;
  if (services_.NamesExcludedUser(request.selection)) return std::nullopt;
  const std::vector<RuleTotal> rules = QueryRules(helper, request.selection);
  if (rules.empty()) return std::nullopt;

  Document document(helper, request.selection, "RULES");
  if (request.limit_on == kLimitOnRules) document.Limit(u"Rules", request.limit_level);
  for (const Module& module : kModules) {
    document.Begin("PLUG_IN");
    document.Text("NAME", helper.Label(module.label));
    WriteRulesOf(&document, request, module.id, rules);
    document.End();
  }
  return document.Finish();
}

}  // namespace reports
