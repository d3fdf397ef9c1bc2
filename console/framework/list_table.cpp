#include "console/framework/list_table.h"

#include "console/common/config_database.h"

namespace console {
namespace {

std::u16string Where(const TableRows& rows) {
  if (!rows.owner_column.empty()) return u" WHERE [" + rows.owner_column + u"] = ?";
  return rows.condition.empty() ? u"" : u" WHERE " + rows.condition;
}

Values OwnerOf(const TableRows& rows) {
  return rows.owner_column.empty() ? Values() : Values{rows.owner};
}

}  // namespace

com::Ptr<_Recordset> TableRows::Read() const {
  const std::u16string order = position_column.empty() ? u"" : u" ORDER BY " + position_column;
  return ExecuteConfig(u"SELECT * FROM " + table + Where(*this) + order, OwnerOf(*this));
}

Values TableRows::ValuesOf(_Recordset& record) const {
  Values values;
  for (const std::u16string& column : columns) values.push_back(record.Field(column).Value());
  return values;
}

void TableRows::DeleteAll() const {
  ExecuteConfig(u"DELETE FROM " + table + Where(*this), OwnerOf(*this));
}

std::function<void(Values)> TableRows::Inserter() const {
  const com::Ptr<_Recordset> records = OpenConfig(u"SELECT * FROM " + table + u" WHERE 1 = 0", ado::Lock::kAppendOnly);
  std::vector<ado::Field*> fields;
  for (const std::u16string& column : columns) fields.push_back(&records->Field(column));
  if (!kept_column.empty()) fields.push_back(&records->Field(kept_column));
  ado::Field* const owner_field = owner_column.empty() ? nullptr : &records->Field(owner_column);
  ado::Field* const position_field = position_column.empty() ? nullptr : &records->Field(position_column);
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
  for (const com::Variant& value : values) (signature += value.Text()) += u'\0';
  return signature;
}

}  // namespace console
