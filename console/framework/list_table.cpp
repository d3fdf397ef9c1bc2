/*
 * Builds and runs the SQL for the rows that a TableRows describes. Read and DeleteAll share one
 * WHERE clause, so that a rewrite deletes just the rows that a read would give. Remover and
 * Inserter prepare their command or record set once and return a function to be called for each
 * row.
 */
#include "console/framework/list_table.h"

#include "platform/text/format.h"

namespace console {
namespace {

std::u16string Where(const TableRows& rows) {
  // An owner column takes precedence over `condition`, which is then ignored. Execute tests the
  // same column, so the placeholder and its value come together.
  if (!rows.owner_column.empty()) return u" WHERE [" + rows.owner_column + u"] = ?";
  return rows.condition.empty() ? u"" : u" WHERE " + rows.condition;
}

com::Ptr<_Recordset> Execute(const TableRows& rows, const std::u16string& statement) {
  const Values owner = rows.owner_column.empty() ? Values() : Values{rows.owner};
  return ado::NewCommand(rows.database(), statement)->Execute(owner);
}

}  // namespace

com::Ptr<_Recordset> TableRows::Read() const {
  const std::u16string order = position_column.empty() ? u"" : u" ORDER BY " + position_column;
  return Execute(*this, u"SELECT * FROM " + table + Where(*this) + order);
}

void TableRows::DeleteAll() const {
  Execute(*this, u"DELETE FROM " + table + Where(*this));
}

// The first comparison of each column is as the table's index has it, the second one exact.
std::function<void(const Values&)> TableRows::Remover() const {
  // The condition that is true for every row lets each column add its part with AND.
  std::u16string statement = u"DELETE FROM " + table + u" WHERE 1 = 1";
  // Both comparisons of a column use the same number, so columns a and b need just two values, @0
  // and @1, in column order.
  for (size_t i = 0; i < columns.size(); ++i)
    statement +=
        text::Format(u" AND [%s] IS @%lu AND [%s] IS @%lu COLLATE BINARY", columns[i], DWORD(i), columns[i], DWORD(i));
  return [remove = ado::NewCommand(database(), statement)](const Values& values) { remove->Execute(values); };
}

std::function<void(Values)> TableRows::Inserter() const {
  const com::Ptr<_Recordset> records = ado::NewRecordset();
  // No row meets this condition: the record set only serves to append.
  records->Open(u"SELECT * FROM " + table + u" WHERE 1 = 0", database(), ado::Lock::kAppendOnly);
  std::vector<ado::Field*> fields;
  for (const std::u16string& column : columns) fields.push_back(&records->Field(column));
  ado::Field* const owner_field = owner_column.empty() ? nullptr : &records->Field(owner_column);
  ado::Field* const position_field = position_column.empty() ? nullptr : &records->Field(position_column);
  // The position belongs to the returned function and starts at 0, so a rewrite must put all its
  // rows through one inserter.
  return [=, owner = owner, position = LONG(0)](const Values& values) mutable {
    records->AddNew();
    for (size_t i = 0; i < values.size(); ++i) fields.at(i)->SetValue(values[i]);
    if (owner_field) owner_field->SetValue(owner);
    if (position_field) position_field->SetValue(com::Variant(position++));
    records->Update();
  };
}

std::u16string SignatureOf(const Values& values) {
  std::u16string signature;
  // The closing null keeps the values apart: without it, "ab", "c" and "a", "bc" would both give
  // "abc".
  for (const com::Variant& value : values) (signature += value.Text()) += u'\0';
  return signature;
}

}  // namespace console
