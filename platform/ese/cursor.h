// An open table and the cursor in it. Every move and every read is a statement that ends at once: a statement kept open
// for a pass over the whole table would let the file's log grow until the pass is over.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/ese/connection.h"
#include "platform/ese/ese.h"

namespace ese {

class Cursor {
 public:
  Cursor(std::shared_ptr<Connection> connection, std::string_view table);

  const std::shared_ptr<Connection>& connection() const { return connection_; }
  const std::vector<JET_COLUMNINFO>& ReadColumns();
  JET_COLUMNID AddColumn(std::string_view name, const JET_COLUMNDEF& definition);
  void CreateIndex(std::string_view name, std::span<const std::string_view> columns);

  void SetIndex(std::string_view name);
  void MakeKey(std::string_view value, bool is_new_key);
  bool Seek();
  bool Move(JET_MOVE move);

  bool Read(JET_COLUMNID column, std::string* value) const;  // false when it is null
  void Delete();
  void PrepareUpdate(JET_PREP kind);
  void SetColumn(const JET_SETCOLUMN& column);
  void Update();

 private:
  // The order in which the cursor moves, as parts of statements.
  struct Order {
    std::vector<JET_COLUMNID> columns;  // of the index; none for the order of insertion
    std::string names;                  // a, b
    std::string marks;                  // ?, ?
    std::string select;                 // SELECT rowid, a, b FROM table INDEXED BY index
    std::string forwards;               // ORDER BY a, b, rowid LIMIT 1
    std::string backwards;
  };
  // The cursor can stand beside its row, which may be gone.
  enum class Place { kBefore, kOnRow, kAfter };

  Order OrderBy(std::vector<JET_COLUMNID> columns, const std::string& index) const;
  template <class... Values>
  bool Find(const std::string& condition, bool backwards, const Values&... values);
  bool FindNeighbour(bool backwards);
  bool FindEqual(bool backwards, LONGLONG row);
  LONGLONG CurrentRow() const;
  const std::string& ColumnName(JET_COLUMNID column) const;
  void Insert();
  void Replace();

  const std::shared_ptr<Connection> connection_;
  const std::string table_;
  const std::string quoted_table_;
  std::vector<JET_COLUMNINFO> columns_;

  std::string index_;
  Order order_;
  std::vector<std::string> sought_;

  LONGLONG row_ = 0;
  std::vector<std::string> key_;  // the row's values in the index
  Place place_ = Place::kBefore;

  std::optional<JET_PREP> update_;
  std::map<JET_COLUMNID, std::string> new_values_;
};

}  // namespace ese
