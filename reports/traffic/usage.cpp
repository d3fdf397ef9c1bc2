// How much mail there was: by day, by local user, and by the other side's domain.
#include "platform/text/compare.h"
#include "reports/series.h"
#include "reports/traffic/traffic.h"

namespace reports {
namespace {

// Offers key() as AddressTotals does, so that Composite can begin a row from either kind of
// record.
struct DayUsage {
  text::OleDate key() const { return day; }

  text::OleDate day;
  Volume volume;
};

struct AddressTotals {
  // The view points into the record's own string and must not outlive or be kept across a move of
  // it.
  std::u16string_view key() const { return address; }

  std::u16string address;  // or a domain
  Volume volume;
};

// Ignores case, both when Regrouped joins neighbours and when Composite merges the two directions,
// so an address spelt differently in the two tables still gets one row.
int CompareAddresses(const AddressTotals& a, const AddressTotals& b) {
  return text::CompareNoCase(a.address, b.address);
}

// Nothing when the query has brought no rows.
template <class Record>
using List = std::optional<std::vector<Record>>;

// Reads one row per mail and sums here rather than in SQL: each mail adds 1 to the count and its
// size to the record that RecordOfDay returns for its date.
List<DayUsage> QueryDays(const Records& records, const MailTable& table, const Selection& selection) {
  const Statement statement = {text::Format(u"SELECT [date], [size] FROM %s", table.name), table.user,
                               u" ORDER BY date"};
  List<DayUsage> days;
  records.Read(table.step, statement, selection, [&](_Recordset& rows) {
    ado::Field &date = rows.Field(u"date"), &size = rows.Field(u"size");
    for (days.emplace(); !rows.Eof(); rows.MoveNext()) RecordOfDay(&*days, DateIn(date)).volume += {1, NumberIn(size)};
  });
  return days;
}

// On a server the sizes are widened before they are summed, because SQL Server sums an int column
// as int: three mails of 1 GiB make 3,221,225,472, more than the 2,147,483,647 an int holds.
// ReadSums relies on the aliases TotalSize and Count.
Statement SumsBy(const char16_t* column, const MailTable& table, bool is_server) {
  return {text::Format(u"SELECT [%s], SUM(%s) as [TotalSize], COUNT([size]) as [Count] FROM %s", column,
                       is_server ? u"CAST([size] as BIGINT)" : u"[size]", table.name),
          column, text::Format(u" GROUP BY [%s] ORDER BY [%s]", column, column)};
}

// Outside ASCII a server groups and orders by its own locale.
std::vector<AddressTotals> Regrouped(const CHelper& helper, std::vector<AddressTotals> groups) {
  // Brings spellings that differ only in case next to each other, which the loop below needs, as
  // it compares a group only with the last one kept. Being stable, the sort lets the spelling that
  // the query gave first stand in the report.
  std::ranges::stable_sort(groups, text::LessNoCase(), &AddressTotals::key);
  std::vector<AddressTotals> list;
  for (AddressTotals& group : groups) {
    if (!list.empty() && CompareAddresses(list.back(), group) == 0) {
      list.back().volume += group.volume;
    } else if (IsFull(helper, list.size())) {
      break;
    } else {
      list.push_back(std::move(group));
    }
  }
  return list;
}

std::vector<AddressTotals> ReadSums(_Recordset& rows, const char16_t* column) {
  ado::Field &key = rows.Field(column), &size = rows.Field(u"TotalSize"), &count = rows.Field(u"Count");
  std::vector<AddressTotals> groups;
  for (; !rows.Eof(); rows.MoveNext()) groups.push_back({key.Text(), {NumberIn(count), NumberIn(size)}});
  return groups;
}

// The step is a parameter of its own because the one-way reports announce the same query with
// other texts.
List<AddressTotals> QueryUsers(const Services& services, const Records& records, const MailTable& table,
                               const QueryStep& step, const Selection& selection) {
  List<AddressTotals> users;
  records.Read(step, SumsBy(table.user, table, records.is_server()), selection, [&](_Recordset& rows) {
    // Made inside the callback, so the domain and configuration databases are opened only when
    // there are rows to check.
    const ListedUsers listed(services);
    std::vector<AddressTotals> groups = ReadSums(rows, table.user);
    // Must come before Regrouped: otherwise addresses that are not listed would use up places in
    // the limited list.
    std::erase_if(groups, [&](const AddressTotals& group) { return !listed.Has(group.address); });
    users = Regrouped(services.helper, std::move(groups));
  });
  return users;
}

List<AddressTotals> QueryDomains(const CHelper& helper, const Records& records, const MailTable& table,
                                 const Selection& selection) {
  Statement statement = SumsBy(u"domains", table, records.is_server());
  // Without this, GROUP BY would gather the mails that have no domain into a group of their own.
  statement.condition = u"[domains] IS NOT NULL";
  List<AddressTotals> domains;
  records.Read(table.step, statement, selection,
               [&](_Recordset& rows) { domains = Regrouped(helper, ReadSums(rows, u"domains")); });
  return domains;
}

// `query` gives the list of one table.
template <class Query, class Compare>
XmlFile Composite(const CHelper& helper, const Request& request, const Key& key, Compare compare, Query query) {
  const Records records(helper);
  auto inbound = query(records, kMailTables[kIn]);
  auto outbound = query(records, kMailTables[kOut]);
  // There is no report only when both queries brought nothing. If just one did, an empty list
  // takes its place and its direction shows zeros.
  if (!inbound && !outbound) return std::nullopt;
  if (!inbound) inbound.emplace();
  if (!outbound) outbound.emplace();

  AnnounceMerge(helper);
  TrafficDocument document(helper, request, key, kCompositeUsage);
  Merge(*inbound, *outbound, compare, [&](const auto* in, const auto* out) {
    // Either pointer may be null, but not both. For a day with three mails received and none sent,
    // `out` is null: the key comes from `in`, and the sent volume is 0 mails and 0 bytes.
    document.BeginRow((in ? in : out)->key(), {in ? in->volume : Volume(), out ? out->volume : Volume()});
    document.End();
  });
  return document.FinishWithTotals();
}

}  // namespace

XmlFile CProdQL::DailyUsageStats(const Request& request) const {
  // Daily sums carry no addresses, so an excluded user could not be taken out of them later; the
  // request is turned down before any query. UserUsageStats instead drops such users from its
  // list.
  if (services_.NamesExcludedUser(request.selection)) return std::nullopt;
  return Composite(
      services_.helper, request, kByDay, kCompareDays,
      [&](const Records& records, const MailTable& table) { return QueryDays(records, table, request.selection); });
}

XmlFile CProdQL::UserUsageStats(const Request& request) const {
  return Composite(services_.helper, request, kByUser, CompareAddresses,
                   [&](const Records& records, const MailTable& table) {
                     return QueryUsers(services_, records, table, table.step, request.selection);
                   });
}

XmlFile CProdQL::DomainUsageStats(const Request& request) const {
  return Composite(services_.helper, request, kByDomain, CompareAddresses,
                   [&](const Records& records, const MailTable& table) {
                     // The domains are not checked against ListedUsers, which knows local
                     // mailboxes only.
                     return QueryDomains(services_.helper, records, table, request.selection);
                   });
}

XmlFile OneWayProducer::UserUsageStats(const Request& request) const {
  const List<AddressTotals> users = QueryUsers(services_, Records(services_.helper), kMailTables[direction_],
                                               OneWayStep(direction_), request.selection);
  // A list that is there but empty, because none of its users is listed, still gives a document,
  // with zero totals.
  if (!users) return std::nullopt;
  TrafficDocument document(services_.helper, request, kByUser, kOneWay[direction_]);
  for (const AddressTotals& user : *users) {
    // The other direction stays zero and is not printed, since this layout has only cells of
    // direction_.
    Volumes volumes;
    volumes[direction_] = user.volume;
    document.BeginRow(user.address, volumes);
    document.End();
  }
  return document.FinishWithTotals();
}

}  // namespace reports
