// The entries of lists in texts: what a person types into one field, and the files that people and spreadsheets save.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace console {

// What stands between the separators, without blank ones. An entry that holds a separator stands in quotes, and in
// these a quote is doubled: casino, "dear friend, hello"
std::vector<std::u16string> EntriesIn(std::u16string_view text, std::u16string_view separators = u",");

// The lines of a file in which entries are to be sought, or nothing for what is no list. Of a table they are the cells
// of the first column in which half of the rows have an entry. Rows without one go into `left_out`. A list without
// `is_address` is one of words, and its heading goes there, too.
std::optional<std::vector<std::u16string>> ReadListLines(
    const std::string& path, std::vector<std::u16string>* left_out,
    const std::function<bool(std::u16string_view cell)>& is_address = {});

// As many of them as a message has room for.
std::u16string FirstOf(const std::vector<std::u16string>& lines);

}  // namespace console
