// Saving a recordset.
#include <libxml/tree.h>
#include <unicode/utf8.h>

#include "platform/ado/recordset.h"
#include "platform/ado/saved/types.h"
#include "platform/ado/saved_recordset.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace ado {
namespace {

// SaveRecordset fills in the name spaces in the order s, dt, rs, z, and the other pieces rely on
// these prefixes. The ElementType stays open for the columns until kMiddle closes it.
constexpr char kHead[] = R"(<xml xmlns:s="%s" xmlns:dt="%s"
     xmlns:rs="%s" xmlns:z="%s">
<s:Schema id="RowsetSchema"><s:ElementType name="row" content="eltOnly" rs:updatable="true">
)";
constexpr char kColumn[] = R"(  <s:AttributeType name="%s" rs:number="%d" rs:nullable="true" rs:write="true">
    <s:datatype dt:type="%s" dt:maxLength="%d"/></s:AttributeType>
)";
constexpr char kMiddle[] = "  <s:extends type=\"rs:rowbase\"/></s:ElementType></s:Schema>\n<rs:data>\n";
constexpr char kTail[] = "</rs:data>\n</xml>\n";

// Line ends and tabs would come back as blanks.
void AppendEscaped(std::string_view utf8, std::string* xml) {
  constexpr std::string_view kSpecial = "&<>\"\t\n\r";
  // In the order of kSpecial, since an index found there is used here.
  constexpr const char* kReferences[] = {"&amp;", "&lt;", "&gt;", "&quot;", "&#9;", "&#10;", "&#13;"};
  for (size_t at = 0; at < utf8.size();) {
    const size_t start = at;
    UChar32 character;
    // Moves `at` past one whole character, or past a malformed sequence, for which `character`
    // becomes negative.
    U8_NEXT(utf8.data(), at, utf8.size(), character);
    // No special character lies above '>', so the search is spared for those. A malformed sequence
    // gets here too, but its first byte is above 0x7F and matches nothing, so it ends as U+FFFD,
    // like the control characters that XML forbids.
    if (const size_t special = character <= '>' ? kSpecial.find(utf8[start]) : kSpecial.npos;
        special != kSpecial.npos) {
      *xml += kReferences[special];
    } else if (character < ' ' || character == 0xFFFE || character == 0xFFFF) {  // below 0: no UTF-8
      *xml += "\uFFFD";
    } else {
      xml->append(utf8, start, at - start);
    }
  }
}

// Columns become attributes of each row, so their names must be valid XML names without a colon:
// "Unit Price" is refused for its blank.
std::string AttributeName(const Column& column) {
  std::string name = text::ToUtf8(column.name);
  if (xmlValidateNCName(BAD_CAST name.c_str(), 0) != 0) {
    throw _com_error(kInvalidArgument, u"The column \"" + column.name + u"\" needs a plainer name to be saved.");
  }
  return name;
}

}  // namespace

void SaveRecordset(const com::Ptr<_Recordset>& records, const std::string& path) {
  using namespace saved;
  CRecordset& recordset = *records.As<CRecordset>().get();
  // Stores what is pending in the current record first, so that the rows read below contain it.
  recordset.Update();
  const Rows& rows = recordset.OpenRows();

  // The document is built whole in memory, so a column or value that is refused throws before the
  // file at `path` is touched.
  std::string xml = text::Format(kHead, kSchemaSpace, kTypeSpace, kRowsetSpace, kRowSpace);
  std::vector<std::string> names;
  for (const Column& column : rows.columns()) {
    names.push_back(AttributeName(column));
    // The name is already in the list, so the numbers start at 1.
    xml += text::Format(kColumn, names.back(), names.size(), TypeFor(column.type).name, TypeFor(column.type).size);
  }
  xml += kMiddle;
  // FirstShown returns the number of rows when none is left, which ends the loop. Rows that aren't
  // shown are not saved.
  for (size_t row = recordset.FirstShown(0); row < rows.size(); row = recordset.FirstShown(row + 1)) {
    xml += "<z:row";
    // Counts the columns only, so a row id behind them is not written.
    for (size_t column = 0; column < names.size(); ++column) {
      const Value& value = rows.At(row, column);
      // NULL is told by a missing attribute, whereas an empty text is written as an empty one.
      if (value.kind == Value::kNull) continue;
      if (value.kind == Value::kLeftOut) throw _com_error(kInvalidArgument, u"Bytes in a database cannot be saved.");
      xml.append(" ").append(names[column]).append("=\"");
      AppendEscaped(Spell(value, rows.columns()[column].type), &xml);
      xml += '"';
    }
    xml += "/>\n";
  }
  if (sys::ReplaceFile(path, xml += kTail)) return;
  // Fetched before the message is built, as calls made for that could change it.
  const DWORD error = sys::LastError();
  throw _com_error(HRESULT_FROM_WIN32(error), text::Format(u"Could not write '%S': %s", path, sys::ErrorText(error)));
}

}  // namespace ado
