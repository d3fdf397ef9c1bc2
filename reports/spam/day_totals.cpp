/*
 * Turns the rows of the logging tables, and the names that the recipient check refused, into one
 * record for each day. The counting functions need their input in date order, because RecordOfDay
 * compares a row only with the last record. Joined relies on the same order when it merges two
 * such lists, and SumOf folds a list into one total.
 */
#include "reports/spam/day_totals.h"

#include "datalog/refused_names.h"
#include "outside/scanfw/actions.h"
#include "reports/series.h"

namespace reports {
namespace {

constexpr char16_t kByDate[] = u" ORDER BY [date]";

}  // namespace

void DayTotals::CountVerdict(LONGLONG module, LONGLONG action, bool is_spam) {
  // Verdicts that are not spam count for their module too, so the modules can add up to more than
  // `spam`.
  if (IsModule(module)) ++modules[module - 1];
  if (!is_spam) return;
  ++spam;
  // The division drops the lower nine bits, so an odd quotient means that bit 512 is set: 544
  // gives 1 and is not processed, while 32 gives 0 and 1056 gives 2, which are.
  const LONGLONG upper_bits = action / kNotProcessed;
  if (upper_bits >= 0 && upper_bits % 2 == 0) ++processed;
}

// Leaves `day` alone: a joined record keeps its day, and the result of SumOf has day 0.
void DayTotals::operator+=(const DayTotals& more) {
  processed += more.processed;
  spam += more.spam;
  for (size_t i = 0; i < modules.size(); ++i) modules[i] += more.modules[i];
}

double DayTotals::Percentage() const {
  return processed > 0 && spam <= processed ? double(spam) / double(processed) * 100 : 0;
}

Days CountInboundDays(const Records& records, const Selection& selection) {
  Days days;
  records.Read(kInboundStep, {u"SELECT [date] FROM log_in", u"mto", kByDate}, selection, [&](_Recordset& rows) {
    for (ado::Field& date = rows.Field(u"date"); !rows.Eof(); rows.MoveNext()) {
      ++RecordOfDay(&days, DateIn(date)).processed;
    }
  });
  return days;
}

Days CountSpamDays(const Records& records, const Selection& selection, std::vector<SpamItem>* list) {
  const Statement statement = {list ? u"SELECT [date], [module_id], [mfrom], [subject], [action_id] FROM log_as"
                                    : u"SELECT [date], [module_id], [action_id] FROM log_as",
                               u"mto", kByDate};
  Days days;
  records.Read(kVerdictStep, statement, selection, [&](_Recordset& rows) {
    ado::Field &date = rows.Field(u"date"), &module = rows.Field(u"module_id"), &action = rows.Field(u"action_id");
    for (; !rows.Eof(); rows.MoveNext()) {
      const LONGLONG filter = NumberIn(module), done = NumberIn(action);
      const bool is_spam = filter != kFirstSender && !(done & QLS_ACTION_DELAY_TRANSMISSION);
      RecordOfDay(&days, DateIn(date)).CountVerdict(filter, done, is_spam);
      if (!list || !is_spam) continue;
      list->push_back({DateIn(date), rows.Field(u"mfrom").Text(), rows.Field(u"subject").Text(), filter, done});
    }
  });
  if (list) std::sort(list->begin(), list->end());  // no database says how it orders rows of the same date
  return days;
}

Days CountRefusedDays(const Selection& selection) {
  Days days;
  if (!selection.filter.empty()) return days;
  const bool is_all = selection.start == 0 && selection.end == 0;
  for (const auto& [day, count] : datalog::RefusedNames()) {
    // The start is rounded down because days are whole numbers: a selection from 46083.5 still
    // takes day 46083, with its full count.
    if (!is_all && (day < std::floor(selection.start) || day > selection.end)) continue;
    DayTotals& totals = RecordOfDay(&days, day);
    totals.processed = totals.spam = totals.modules[kCheckUsers - 1] = count;
  }
  return days;
}

Days Joined(const Days& first, const Days& second) {
  Days days;
  Merge(first, second, kCompareDays, [&](const DayTotals* one, const DayTotals* other) {
    days.push_back(one ? *one : *other);
    if (one && other) days.back() += *other;
  });
  return days;
}

Days ComposeDays(const CHelper& helper, const Days& inbound, const Days& verdicts) {
  helper.Info(u"Initializing composite data structure.");
  helper.Info(u"Compositing inbound and anti-spam data into composite data structure.");
  return Joined(inbound, verdicts);
}

DayTotals SumOf(const Days& days) {
  DayTotals sum;
  for (const DayTotals& day : days) sum += day;
  return sum;
}

}  // namespace reports
