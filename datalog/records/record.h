// The steps that all writers share. A check that fails is logged and thrown as a Failure.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "datalog/com_class.h"
#include "datalog/log/log_engine.h"
#include "datalog/record_values.h"
#include "datalog/records/writers.h"

namespace datalog {

constexpr VARTYPE kBytes = VT_ARRAY | VT_UI1;

// A text as both kinds of database take it: no U+0000, and one character less than `limit` when it is longer than that.
std::u16string Cut(std::u16string_view text, size_t limit = 255);

// An array of a record: a list of values, or of entries with several items each. What is not there, or no text where
// one is asked for, is logged with `what` and raised as a _com_error.
class Entries {
 public:
  explicit Entries(const CDatalogLogContext& log, const SAFEARRAY* array = nullptr) : log_(log), array_(array) {}

  LONG count() const { return UpperBound(1) + 1; }
  LONG items() const { return UpperBound(2) + 1; }

  const VARIANT& Item(LONG entry, LONG item, const char16_t* what) const;
  std::u16string_view Text(LONG entry, LONG item, const char16_t* what) const;

 private:
  LONG UpperBound(UINT dimension) const;
  [[noreturn]] void Miss(const char16_t* what) const;

  const CDatalogLogContext& log_;
  const SAFEARRAY* array_;
};

// A row that is being filled. It is dropped unless it is stored.
class Row {
 public:
  using Values = std::vector<std::pair<const char16_t*, com::Variant>>;

  Row(Cache& cache, const std::u16string& table, double id, const Values& values = {});
  ~Row();
  Row(const Row&) = delete;
  Row& operator=(const Row&) = delete;

  Row& Set(const char16_t* column, const VARIANT& value);
  Row& Set(const char16_t* column, std::u16string_view text) { return Set(column, com::Variant(text)); }
  Row& Set(const char16_t* column, LONG number) { return Set(column, com::Variant(number)); }
  Row& Append(const char16_t* column, std::string_view bytes);
  void Store();

 private:
  SharedTransaction& transaction_;
  _Recordset& rows_;
  const std::string table_;
  std::string columns_, values_;  // as they stand in a statement
  bool has_bytes_ = false;
};

class Record {
 public:
  // Reads all properties, and checks their types and the date.
  Record(LogEngine& engine, const Writer& writer, LONG kind, IDatalogPropertyBag& bag);

  const CDatalogLogContext& log() const { return engine_.log(); }
  const char16_t* writer_name() const { return writer_.name; }
  LONG kind() const { return kind_; }
  const com::Variant& operator[](std::u16string_view property) const;

  // An array with one dimension, and one with two and so many items. `what` is its name in the log.
  Entries List(const char16_t* property, const char16_t* what) const;
  Entries Table(const char16_t* property, const char16_t* what, LONG items, const char16_t* if_other_items) const;
  // As many attachments as the property `count` says. Without a text for it, their items are not counted.
  Entries Attachments(const char16_t* count, const char16_t* property, LONG items,
                      const char16_t* if_other_items) const;

  // Runs `write` under the log lock, with a new record id. Rows can be made only there. It runs once more, for the
  // other cache, when the first proves to be damaged.
  void Store(const std::function<void()>& write);
  double id() const { return id_; }
  Row NewMainRow() const;  // has the properties that name a column
  Row NewRow(std::u16string_view table_suffix) const;

 private:
  void Read(IDatalogPropertyBag& bag);
  void CheckType(const Property& property, const VARIANT& value) const;
  void FormMainValues();
  void StoreTogether(LogEngine::Access* access, const std::function<void()>& write);
  Entries Shaped(const char16_t* property, const char16_t* what, UINT dimensions) const;

  LogEngine& engine_;
  const Writer& writer_;
  const LONG kind_;
  std::vector<com::Variant> values_;  // as the writer lists the properties
  Row::Values main_values_;
  Cache* cache_ = nullptr;
  double id_ = 0;
};

// Rows that several writers have alike.

// Name, size and number of the attachment, whose size is the item `size_item`.
void FillAttachment(Row& row, const Entries& attachments, LONG attachment, LONG size_item);
// The column stays NULL for what is no array of bytes.
void FillAttachmentContent(const CDatalogLogContext& log, Row& row, LONG attachment, const VARIANT& content);
// Of the properties Body and BodyType; none for a NULL body.
void StoreBody(const Record& record);

}  // namespace datalog
