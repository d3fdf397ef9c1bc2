/*
 * Counts processed mail and spam over the whole log, without a selection. GetStatistics makes a
 * CGetTotals for the one call, which opens the records on first use and runs its counting queries
 * through QueryTotal. Refused names are added to both numbers, as they are not in the tables.
 */
#include "reports/spam/totals.h"

#include "datalog/record_values.h"
#include "outside/scanfw/actions.h"
#include "reports/spam/day_totals.h"

namespace reports {
namespace {

// Tests one bit by division, in the dialect of the server or of Access, so `action` must be a
// power of two. For 512, an action_id of 544 gives 1 and is left out, while 1056 gives 2 and
// stays.
std::u16string WithoutAction(LONGLONG action, bool is_server) {
  return text::Format(is_server ? u"(CAST(([action_id] / %d) AS int) %% 2) = 0" : u"(([action_id] \\ %d) MOD 2) = 0",
                      action);
}

// A count of 3000000000 becomes 2147483647 instead of wrapping to a negative number.
LONG AtMost32Bits(LONGLONG count) {
  return LONG(std::min<LONGLONG>(count, std::numeric_limits<LONG>::max()));
}

}  // namespace

const Records& CGetTotals::InitAcquire() {
  if (!records_) {
    records_.emplace(helper_, u"Cannot create m_pIDatalogAcquire instance.");
    helper_.Info(u"m_pDatalogAcquire initialized successfully.");
  }
  return *records_;
}

LONGLONG CGetTotals::QueryTotal(const std::u16string& sql) {
  helper_.Info(u"Query [%s]...", sql);
  const com::Ptr<_Recordset> rows = InitAcquire().Query(sql);
  helper_.Info(u"Query executed ok.");
  const LONGLONG total = rows ? NumberIn(rows->Field(u"total")) : 0;
  helper_.Info(rows ? u"Returned value = %d" : u"Query returned empty recordset.", total);
  return total;
}

HRESULT CGetTotals::Get_InOut_Antispam_Totals(LONG* processed, LONG* spam) {
  helper_.Info(u"CGetTotals::Get_InOut_Antispam_Totals() invoked.");
  *processed = *spam = 0;
  // If the records cannot be opened, the caller gets success with both counts at 0; failures of
  // the later queries are returned.
  if (FAILED(helper_.Guard([&] { InitAcquire(); }))) return S_OK;
  return helper_.Guard([&] {
    helper_.Info(u"Constructing inbound SQL query...");
    LONGLONG count = QueryTotal(u"SELECT COUNT(1) AS [total] FROM log_in");
    helper_.Info(u"Constructing outbound SQL query...");
    count += QueryTotal(u"SELECT COUNT(1) AS total FROM log_out");
    helper_.Info(u"Constructing anti-spam SQL query...");
    const bool is_server = records_->is_server();
    const LONGLONG refused = SumOf(CountRefusedDays({})).spam;
    const std::u16string spam_query =
        text::Format(u"SELECT COUNT(1) AS total FROM log_as WHERE %s AND [module_id] <> %d",
                     WithoutAction(QLS_ACTION_DELAY_TRANSMISSION, is_server), kFirstSender);
    // With 10 received, 5 sent, 2 refused and 4 spam verdicts, one of them with bit 512, processed
    // is 10 + 5 + 2 + 3 = 20 and spam is 2 + 4 = 6.
    count += refused + QueryTotal(spam_query + u" AND " + WithoutAction(kNotProcessed, is_server) + u" AND " +
                                  WithoutAction(datalog::kSentNevertheless, is_server));
    *processed = AtMost32Bits(count);
    helper_.Info(u"Total Processed emails = %d", *processed);
    helper_.Info(u"Constructing anti-spam SQL query for total spam...");
    *spam = AtMost32Bits(refused + QueryTotal(spam_query));
    helper_.Info(u"Total AntiSpam = %d", *spam);
  });
}

}  // namespace reports

HRESULT GetStatistics(LONG* processed, LONG* spam) {
  if (!processed || !spam) return E_POINTER;
  return com::Guard([&] { return reports::CGetTotals().Get_InOut_Antispam_Totals(processed, spam); });
}
