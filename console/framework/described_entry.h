// A list of entries, such as domains or addresses, each with a description. New ones go to its top.
#pragma once

#include "common/wildcards/wildcards.h"
#include "console/framework/list_table.h"
#include "platform/text/compare.h"
#include "platform/ui/list.h"

namespace console {

struct DescribedEntry {
  using Compare = int (*)(const DescribedEntry&, const DescribedEntry&, int column);

  // For ListPage::BindList: a table with the columns "entry" and "description", which keeps its order.
  static ListTable<DescribedEntry> Table(const char16_t* name, const char16_t* duplicate_log) {
    const auto read = [](_Recordset& record) {
      DescribedEntry row{record.Field(u"entry").Text(), record.Field(u"description").Text()};
      return row.entry.empty() ? std::nullopt : std::optional(std::move(row));
    };
    return {.rows = {name, {u"entry", u"description"}},
            .read = read,
            .write =
                [](const DescribedEntry& row) {
                  return Values{com::Variant(row.entry), com::Variant(row.description)};
                },
            .last_first = true,
            .duplicate_log = duplicate_log};
  }

  // Without `compare`, the header sorts by language.
  static ui::ListSwitches<DescribedEntry> Switches(Compare compare = nullptr) {
    return {
        .text = [](const DescribedEntry& row, int column) { return column == 0 ? row.entry : row.description; },
        .key = [](const DescribedEntry& row) { return EntryKey(row.entry); },
        .rules = {.order = ui::Order::kLanguage, .sorting = ui::Sorting::kFirstColumn, .new_row = ui::Place::kFirst},
        .compare = compare};
  }

  bool operator==(const DescribedEntry&) const = default;

  std::u16string entry, description;
};

}  // namespace console
