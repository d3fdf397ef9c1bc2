/*
 * Reads the logging database through a COM component and hands the rows to a producer's function.
 * QueryText builds the SQL from a statement and the user's selection; Records runs it, reports
 * progress and tells whether anything was found. The constructor must first learn which kind of
 * database is behind the component, because the two count days differently. VariantToInt64 and
 * DateIn turn fields into plain values, with 0 for null.
 */
#include "reports/records.h"

#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace reports {
namespace {

// An OLE date counts from 30 December 1899, so day 45000 is 44998 to a server.
constexpr double kServerDayShift = 2;  // a server counts its days from 1900
// 0.95 seconds as a fraction of a day.
constexpr double kNearlyASecond = 0.000011;
constexpr std::u16string_view kEmptyPhrase = u"General exception in initialize method. ";  // the cause follows

// Throws an error with the same HRESULT and a sentence fit for the user. The component's general
// opening phrase is cut off, leaving only the cause.
void CheckDatabase(HRESULT result) {
  if (SUCCEEDED(result)) return;
  const _com_error error(result, com::TakeDescription());
  std::u16string_view reason = com::ReasonOf(error);
  if (reason.starts_with(kEmptyPhrase)) reason.remove_prefix(kEmptyPhrase.size());
  throw _com_error(result, text::Format(u"The logging database cannot be read: %s", reason));
}

}  // namespace

std::u16string QueryText(const Statement& statement, const Selection& selection, bool is_server) {
  std::u16string conditions;
  const auto add = [&](const std::u16string& condition) {
    // Each condition has parentheses of its own, so an OR inside one cannot change what the others
    // select.
    conditions += (conditions.empty() ? u" WHERE (" : u" AND (") + condition + u")";
  };
  if (selection.start != 0 || selection.end != 0) {
    const double shift = is_server ? kServerDayShift : 0;
    add(text::Format(u"[date] >= %f", selection.start - shift));
    // %f keeps six decimals, and the added second makes up for the rounding, so a record at the
    // very end of the range is still found. An end of 45000 becomes 45000.000011, or 44998.000011
    // on a server.
    add(text::Format(u"[date] <= %f", selection.end - shift + kNearlyASecond));
  }
  if (statement.condition) add(statement.condition);
  if (!selection.filter.empty()) {
    // The filter goes between the quotes as it stands, so it must already be in the escaped form
    // that NamesExcludedUser undoes. With LIKE, its % and _ act as wildcards.
    add(text::Format(u"RTRIM([%s]) LIKE '", statement.filter_column) + selection.filter + u"'");
  }
  return statement.select + conditions + statement.tail;
}

Records::Records(const CHelper& helper, const char16_t* if_not_created)
    : helper_(helper), acquire_(com::Create<IDatalogAcquire>(CLSID_DatalogAcquire)) {
  if (!acquire_) helper_.Fail(if_not_created);
  // Must succeed before the component is asked anything else, including the kind of database
  // below.
  CheckDatabase(acquire_->Initialize(text::FromUtf8(CHelper::InProductFolder(sys::kRegistryKeyFile)).c_str(), 1, 1));
  LONG is_server = 0;
  CheckDatabase(acquire_->get_IsBackendSQLServer(&is_server));
  is_server_ = is_server == 1;
}

com::Ptr<_Recordset> Records::Query(const std::u16string& sql) const {
  com::Variant result;
  CheckDatabase(acquire_->Query(sql.c_str(), &result));
  return result.Object<_Recordset>();
}

com::Ptr<_Recordset> Records::QueryTable(const char16_t* table, const std::u16string& sql) const {
  helper_.Info(u"Query %s table [%s]...", table, sql);
  com::Ptr<_Recordset> rows = Query(sql);
  helper_.Info(u"Query %s table ok.", table);
  helper_.Info(rows ? u"Query returned valid recordset." : u"Query returned empty recordset.");
  return rows;
}

bool Records::Read(const QueryStep& step, const Statement& statement, const Selection& selection,
                   const std::function<void(_Recordset&)>& read) const {
  helper_.Info(step.initializing);
  helper_.Info(step.running);
  helper_.Progress(607);
  const com::Ptr<_Recordset> rows = QueryTable(step.table, QueryText(statement, selection, is_server_));
  // No recordset means that nothing was found: `read` is not called, and progress stays at 607.
  if (!rows) return false;
  helper_.Progress(608, step.step_when_found);
  helper_.Info(step.processing);
  helper_.Progress(609);
  read(*rows);
  helper_.Progress(610, step.step_when_read);
  return true;
}

LONGLONG VariantToInt64(const VARIANT& value) {
  switch (value.vt) {
    case VT_I4:
      return value.lVal;
    case VT_R4:
      // The conversion cuts the fraction off: 2.9 becomes 2.
      return LONGLONG(value.fltVal);
    case VT_R8:
      return LONGLONG(value.dblVal);
    case VT_UI8:
      return LONGLONG(value.ullVal);
    case VT_DECIMAL:
      return LONGLONG(value.decVal.Lo64);
    case VT_I1:
    case VT_I2:
    case VT_I8:
    case VT_INT:
    case VT_UI1:
    case VT_UI2:
    case VT_UI4:
    case VT_UINT:
      return com::Variant(value).As(VT_I8).llVal;
    default:
      // Null and empty values end here, so a sum over no rows counts as 0.
      return 0;
  }
}

text::OleDate DateIn(ado::Field& field) {
  const com::Variant value = field.Value();
  if (value.vt == VT_DATE) return value.date;
  // Null gives 0, the value that a Selection uses for no date. Other types, such as text, are
  // converted.
  return value.vt == VT_NULL ? 0 : value.As(VT_DATE).date;
}

}  // namespace reports
