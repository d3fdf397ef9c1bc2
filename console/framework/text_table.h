// The table of a list whose rows are single texts, for ListPage::BindList. Empty ones are left out.
#pragma once

#include "console/framework/list_table.h"

namespace console {

// `rows` names one column.
inline ListTable<std::u16string> TextTable(const TableRows& rows) {
  return {.rows = rows,
          .read =
              [column = rows.columns.at(0)](_Recordset& record) {
                std::u16string text = record.Field(column).Text();
                return text.empty() ? std::nullopt : std::optional(std::move(text));
              },
          .write = [](const std::u16string& text) { return Values{com::Variant(text)}; }};
}

}  // namespace console
