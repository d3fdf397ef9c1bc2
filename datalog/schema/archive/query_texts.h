// The named queries through which others read the mail archive, as data. A query that both kinds of database have is
// written once, unless its results differ.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace datalog::archive {

enum class Form {
  kRows,        // a SELECT, on both kinds
  kRowsOfFile,  // a SELECT that only a file has
  kView,        // a SELECT that is a view of a server
  kFunction,    // of a server: all of its definition behind the name
};

struct Parameter {
  std::string_view name;  // "@ID"
  std::string_view type;  // on a server
};

struct StoredQuery {
  std::string_view name;
  Form form;
  std::string text;
  // What a server needs to know of a kRows query.
  std::vector<Parameter> parameters = {};
  std::string columns = {};
  std::string server_text = {};  // where it is another
};

std::span<const StoredQuery> StoredQueries();  // in the order of their creation

}  // namespace datalog::archive
