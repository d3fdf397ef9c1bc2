// The one way to the logging database: statements put together from fixed pieces, and run by the data logging engine.
#pragma once

#include "datalog/datalog.h"
#include "platform/ado/ado.h"
#include "reports/helper.h"

namespace reports {

// Which records count.
struct Selection {
  std::u16string filter;  // a LIKE pattern with its apostrophes doubled; empty for all
  text::OleDate start;    // both 0 for all
  text::OleDate end;
};

struct Statement {
  std::u16string select;
  const char16_t* filter_column;
  std::u16string tail;
  const char16_t* condition = nullptr;  // one more that always holds
};

std::u16string QueryText(const Statement& statement, const Selection& selection, bool is_server);

// What the log and the progress callback are told about a query.
struct QueryStep {
  const char16_t* initializing;
  const char16_t* running;
  const char16_t* table;  // "Inbound" in "Query Inbound table ok."
  const char16_t* processing;
  LONG step_when_found = 3;
  LONG step_when_read = 7;
};
constexpr QueryStep kInboundStep = {u"Initializing inbound data structure array.", u"Running query on inbound table.",
                                    u"Inbound", u"Processing inbound query result recordset."};
constexpr QueryStep kOutboundStep = {u"Initializing outbound data structure array.",
                                     u"Running query on outbound table.", u"Outbound",
                                     u"Processing outbound query result recordset."};
constexpr QueryStep kVerdictStep = {u"Initializing data structure array.", u"Running query on anti-spam table.",
                                    u"Anti-spam", u"Processing query result recordset."};

// A failure of the database is raised as a _com_error with its reason.
class Records {
 public:
  explicit Records(const CHelper& helper, const char16_t* if_not_created = u"Cannot create IDatalogAcquire instance.");

  bool is_server() const { return is_server_; }
  com::Ptr<_Recordset> Query(const std::u16string& sql) const;  // null without rows
  // The same, with the log's lines about that table.
  com::Ptr<_Recordset> QueryTable(const char16_t* table, const std::u16string& sql) const;

  // `read` goes through the rows. False when there are none.
  bool Read(const QueryStep& step, const Statement& statement, const Selection& selection,
            const std::function<void(_Recordset&)>& read) const;

 private:
  const CHelper& helper_;
  com::Ptr<IDatalogAcquire> acquire_;
  bool is_server_ = false;
};

// Fractions are dropped; what is no number, such as NULL, gives 0.
LONGLONG VariantToInt64(const VARIANT& value);

inline LONGLONG NumberIn(ado::Field& field) {
  return VariantToInt64(field.Value());
}
text::OleDate DateIn(ado::Field& field);  // 0 for NULL

}  // namespace reports
