// The tables of lists whose rows are texts, for ListPage::BindList. Empty ones are left out.
#pragma once

#include "console/framework/list_table.h"

namespace console {

inline Values TextValues(const std::u16string& text) {
  return {com::Variant(text)};
}

// `rows` names one column.
inline ListTable<std::u16string> TextTable(const TableRows& rows) {
  const auto read = [column = rows.columns.at(0)](_Recordset& record) {
    std::u16string text = record.Field(column).Text();
    return text.empty() ? std::nullopt : std::optional(std::move(text));
  };
  return {.rows = rows, .read = read, .write = TextValues};
}

}  // namespace console
