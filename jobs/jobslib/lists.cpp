#include "jobs/jobslib/lists.h"

#include <charconv>

#include "jobs/jobslib/log.h"
#include "modules/lists/decision_time.h"
#include "platform/ado/saved_recordset.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace jobs {
namespace {

ado::Field* DescriptionField(const List& list, _Recordset& records) {
  return list.is_counted ? nullptr : &records.Field(u"description");
}

// Null also for a file of an older build.
ado::Field* DecidedField(const List& list, _Recordset& records) {
  try {
    return list.is_counted ? nullptr : &records.Field(u"decided");
  } catch (const _com_error&) {
    return nullptr;
  }
}

// A file may declare any type for the column, and nothing is rounded.
LONG WholeNumber(const com::Variant& value) {
  if (value.vt == VT_I4) return value.lVal;
  const std::string digits = text::ToUtf8(value.Text());
  LONG number = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error != std::errc() || end != digits.data() + digits.size()) throw _com_error(DISP_E_TYPEMISMATCH);
  return number;
}

}  // namespace

std::vector<Row> ReadRows(const List& list, _Recordset& records, const std::string& source) {
  ado::Field& entry = records.Field(u"entry");
  ado::Field& number = records.Field(list.number_column());
  ado::Field* const description = DescriptionField(list, records);
  ado::Field* const decided = DecidedField(list, records);
  std::vector<Row> rows;
  rows.reserve(records.RecordCount());
  for (size_t position = 1; !records.Eof(); records.MoveNext(), ++position) {
    try {
      Row row = {entry.Text(), WholeNumber(number.Value()), std::nullopt};
      if (decided) row.decided = decided->Text().substr(0, lists::kDecisionTimeSize);
      if (row.entry.empty()) throw _com_error(DISP_E_TYPEMISMATCH);
      if (description && !description->IsNull()) row.description = description->Text();
      rows.push_back(std::move(row));
    } catch (const _com_error&) {
      LogError("Row %d of [%s] is skipped: it needs an entry, and a whole number as its %S", position, source,
               list.number_column());
    }
  }
  return rows;
}

std::vector<Row> ReadExchangeFile(const List& list, const std::string& path, size_t most_bytes) {
  return ReadRows(list, *ado::OpenSavedRecordset(path, most_bytes).get(), path);
}

RowAppender::RowAppender(const List& list, com::Ptr<_Recordset> records)
    : records_(std::move(records)),
      entry_(records_->Field(u"entry")),
      number_(records_->Field(list.number_column())),
      description_(DescriptionField(list, *records_.get())),
      decided_(DecidedField(list, *records_.get())) {}

void RowAppender::Append(const Row& row) const {
  records_->AddNew();
  entry_.SetValue(com::Variant(row.entry));
  number_.SetValue(com::Variant(row.number));
  if (row.description) description_->SetValue(com::Variant(*row.description));
  if (decided_) decided_->SetValue(com::Variant(row.decided));
  records_->Update();
}

std::u16string SchemaQuery(const List& list) {
  return text::Format(u"SELECT %s FROM %s WHERE 1 = 0", list.file_columns, list.table);
}

void WriteExchangeFile(const List& list, const std::vector<Row>& rows, const std::string& path, const RunState& run) {
  ado::SaveRecordset((run.*list.database)->Execute(SchemaQuery(list)), path);
  if (rows.empty()) return;
  const com::Ptr<_Recordset> records = ado::OpenSavedRecordset(path);
  const RowAppender appender(list, records);
  for (const Row& row : rows) appender.Append(row);
  ado::SaveRecordset(records, path);
}

}  // namespace jobs
