// Opening a saved recordset. The file may come from anywhere: it is read as a stream, and can name nothing outside it.
#include <libxml/xmlreader.h>

#include "platform/ado/recordset.h"
#include "platform/ado/saved/types.h"
#include "platform/ado/saved_recordset.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace ado {
namespace {

using namespace saved;

constexpr size_t kMostColumns = 255;  // each takes memory in every row, also in an empty one
// The library compares each attribute of an element with all others. So the bytes of one are limited, and an element
// with more attributes than a row has columns ends the reading.
constexpr size_t kLongestElement = 64 << 10;

std::string_view View(const xmlChar* text) {
  return text::View(reinterpret_cast<const char*>(text));
}

// The elements of a file, one after the other.
class Elements {
 public:
  explicit Elements(const std::string& path);
  ~Elements();
  Elements(const Elements&) = delete;
  Elements& operator=(const Elements&) = delete;

  // Goes to the next child of the element at that depth, which the present one is or lies in; false after the last.
  bool NextChild(int parent_depth);
  int depth() const { return xmlTextReaderDepth(reader_); }
  bool Is(std::string_view space, std::string_view name) const {
    return View(xmlTextReaderConstLocalName(reader_)) == name && Space() == space;
  }

  // Hands over the names and values of the present element's attributes in that name space.
  template <class Use>
  void ForAttributes(std::string_view space, Use use) {
    while (xmlTextReaderMoveToNextAttribute(reader_) == 1) {
      if (Space() == space) use(View(xmlTextReaderConstLocalName(reader_)), View(xmlTextReaderConstValue(reader_)));
    }
    xmlTextReaderMoveToElement(reader_);
  }
  std::string Attribute(std::string_view space, std::string_view name);

  [[noreturn]] void Refuse(std::string_view why) const {
    throw _com_error(kNotASavedRecordset, text::FromUtf8(text::Format("'%s' is no saved recordset: %s", path_, why)));
  }

 private:
  std::string_view Space() const {
    const xmlNode* const node = xmlTextReaderCurrentNode(reader_);
    return node->type != XML_NAMESPACE_DECL && node->ns ? View(node->ns->href) : std::string_view();
  }
  [[noreturn]] void FailToRead(DWORD error) const {
    throw _com_error(HRESULT_FROM_WIN32(error), text::Format(u"Could not read '%S': %s", path_, sys::ErrorText(error)));
  }
  bool NextElement();

  const std::string path_;
  sys::File file_;
  DWORD read_error_ = ERROR_SUCCESS;
  size_t bytes_read_ = 0;
  std::string complaint_;  // the first
  xmlTextReader* reader_ = nullptr;
  bool is_ahead_ = false;  // the present element was met while looking for a child of another
};

Elements::Elements(const std::string& path) : path_(path) {
  if (!file_.Open(path, {})) FailToRead(sys::LastError());
  const auto read = [](void* context, char* buffer, int size) {
    Elements& self = *static_cast<Elements*>(context);
    const std::optional<size_t> count = self.file_.Read(buffer, size);
    if (!count) self.read_error_ = sys::LastError();
    self.bytes_read_ += count.value_or(0);
    if (!self.reader_ || self.bytes_read_ - xmlTextReaderByteConsumed(self.reader_) <= kLongestElement)
      return int(count.value_or(0));
    self.complaint_ = "an element is too long";
    return -1;
  };
  xmlInitParser();
  // The thread's handler, since errors of an encoding never reach that of a reader.
  xmlSetStructuredErrorFunc(&complaint_, [](void* context, xmlErrorPtr error) {
    std::string& complaint = *static_cast<std::string*>(context);
    if (complaint.empty() && error->level >= XML_ERR_ERROR) complaint = text::Trim(text::View(error->message));
  });
  reader_ = xmlReaderForIO(read, nullptr, this, nullptr, nullptr, XML_PARSE_NONET | XML_PARSE_COMPACT);
}

Elements::~Elements() {
  xmlFreeTextReader(reader_);
  xmlSetStructuredErrorFunc(nullptr, nullptr);
}

bool Elements::NextElement() {
  for (;;) {
    const int result = xmlTextReaderRead(reader_);
    if (read_error_) FailToRead(read_error_);
    if (result < 0 || !complaint_.empty()) Refuse(complaint_);
    if (result == 0) return false;
    const xmlElementType type = xmlTextReaderCurrentNode(reader_)->type;
    if (type == XML_DTD_NODE) Refuse("it has a document type");
    if (type != XML_ELEMENT_NODE || xmlTextReaderNodeType(reader_) != XML_READER_TYPE_ELEMENT) continue;
    if (xmlTextReaderAttributeCount(reader_) > int(kMostColumns)) Refuse("an element has too many attributes");
    return true;
  }
}

bool Elements::NextChild(int parent_depth) {
  while (std::exchange(is_ahead_, false) || NextElement()) {
    is_ahead_ = depth() <= parent_depth;
    if (depth() <= parent_depth + 1) return !is_ahead_;
  }
  return false;
}

std::string Elements::Attribute(std::string_view space, std::string_view name) {
  std::string found;
  ForAttributes(space, [&](std::string_view other, std::string_view value) {
    if (other == name) found = value;
  });
  return found;
}

// Each of its steps begins at the element that it reads.
class Reader {
 public:
  Reader(const std::string& path, size_t most_bytes) : elements_(path), bytes_left_(most_bytes) {}

  std::unique_ptr<Rows> Read() && {
    if (!elements_.NextChild(-1) || !elements_.Is("", "xml")) elements_.Refuse("it is another document");
    bool has_data = false;
    ForChildren([&] {
      if (elements_.Is(kSchemaSpace, "Schema") && !rows_)
        ReadSchema();
      else if (elements_.Is(kRowsetSpace, "data") && rows_)
        ReadRows(), has_data = true;
    });
    if (!has_data) elements_.Refuse("it lacks its columns or its rows");
    return std::move(rows_);
  }

 private:
  template <class Step>
  void ForChildren(Step step) {
    for (const int depth = elements_.depth(); elements_.NextChild(depth);) step();
  }

  void ReadSchema() {
    std::vector<Column> columns;
    ForChildren([&] {
      if (!elements_.Is(kSchemaSpace, "ElementType") || !columns.empty()) return;
      ForChildren([&] {
        if (elements_.Is(kSchemaSpace, "AttributeType")) columns.push_back(ReadColumn());
      });
    });
    if (columns.empty() || columns.size() > kMostColumns) elements_.Refuse("it has no columns, or too many");
    row_.resize(columns.size());
    rows_ = std::make_unique<Rows>(std::move(columns), true);
  }

  Column ReadColumn() {
    const std::string name = elements_.Attribute("", "name");
    if (xmlValidateNCName(BAD_CAST name.c_str(), 0) != 0 || std::count(names_.begin(), names_.end(), name) > 0) {
      elements_.Refuse("a column has no name of its own");
    }
    if (names_.size() <= kMostColumns) names_.push_back(name);
    std::string type = elements_.Attribute(kTypeSpace, "type");
    ForChildren([&] {
      if (elements_.Is(kSchemaSpace, "datatype")) type = elements_.Attribute(kTypeSpace, "type");
    });
    return {text::FromUtf8(name), TypeNamed(type).type, "row", name};
  }

  // Those that wait to be deleted are passed over.
  void ReadRows() {
    ForChildren([&] {
      if (elements_.Is(kRowSpace, "row"))
        TakeValues(), AddRow();
      else if (elements_.Is(kRowsetSpace, "insert"))
        ReadRows();
      else if (elements_.Is(kRowsetSpace, "update"))
        TakeUpdate(), AddRow();
    });
  }

  // The new row names only the values that differ from its original's.
  void TakeUpdate() {
    ForChildren([&] {
      if (elements_.Is(kRowSpace, "row")) return TakeValues();
      if (!elements_.Is(kRowsetSpace, "original")) return;
      ForChildren([&] { TakeValues(true); });
    });
  }

  void TakeValues(bool only_missing = false) {
    elements_.ForAttributes("", [&](std::string_view name, std::string_view value) {
      const size_t column = std::find(names_.begin(), names_.end(), name) - names_.begin();
      if (column == names_.size() || (only_missing && row_[column].kind != Value::kNull)) return;
      TakeRoom(value.size());
      row_[column] = Parse(value, rows_->columns()[column].type, rows_.get());
    });
  }

  void TakeRoom(size_t bytes) {
    if (bytes > bytes_left_) elements_.Refuse("it is too large");
    bytes_left_ -= bytes;
  }

  void AddRow() {
    TakeRoom((row_.size() + 1) * sizeof(Value));
    for (Value& value : row_) rows_->Add(std::exchange(value, {}));
    rows_->Add({.integer = 0, .kind = Value::kInteger});  // with an id a row can be changed
  }

  Elements elements_;
  size_t bytes_left_;
  std::vector<std::string> names_;  // of the columns
  std::vector<Value> row_;          // that is being read
  std::unique_ptr<Rows> rows_;
};

}  // namespace

com::Ptr<_Recordset> OpenSavedRecordset(const std::string& path, size_t most_bytes) {
  const com::Ptr<CRecordset> recordset = com::Make<CRecordset>();
  recordset->Show(Reader(path, most_bytes).Read());
  return recordset;
}

}  // namespace ado
