/*
 * Builds a report's XML in memory and writes it in blocks to a new file in the product's temporary
 * folder. The constructor creates the file and writes the frame, leaving the root element open.
 * Producers then add elements, nesting them with Begin and End, and Finish closes the root and
 * returns the path. All output goes through Line, which indents by the number of open elements.
 * Finish closes one element only, so each Begin of a producer needs its own End before it.
 */
#include "reports/output/document.h"

#include "platform/system/clock.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/xml/escape.h"

namespace reports {
namespace {

constexpr size_t kBlockSize = 64 * 1024;

// 5 March 2024, 14:07:09 and 30 ms give 050320241407090030.xml. Four digits for the milliseconds
// leave room for Create to count on past 999.
std::string MakeTempName(const text::DateTime& time) {
  return text::Format("%02d%02d%d%02d%02d%02d%04u.xml", time.day, time.month, time.year, time.hour, time.minute,
                      time.second, time.millisecond);
}

// The leading space lets callers put the result straight behind an element's name or another
// attribute.
std::string Attribute(const char* name, std::u16string_view value) {
  return text::Format(" %s=\"%s\"", name, text::ToUtf8(xml::Escape(value)));
}

}  // namespace

std::string TemporaryFolder() {
  return CHelper::InProductFolder(kTemporaryFolder);
}

Document::Document(const CHelper& helper, const Selection& selection, const char* root) : helper_(helper) {
  helper_.Progress(611);
  Create();
  helper_.Info(u"Generating XML file.");
  Line({"\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"utf-8\"?>"});
  Line({"<?xml-stylesheet type=\"text/xsl\"?>"});
  Begin(root);
  Begin("BRAND_DATA");
  Text("COMPANY", helper_.brand().company);
  Text("COPYRIGHT", helper_.brand().copyright);
  Text("PRODUCT", helper_.brand().product);
  End();
  // Zero for either date means that no range was chosen, so DATE_RANGE is left out. An open end
  // leaves out END alone.
  if (selection.start == 0 || selection.end == 0) return;
  Begin("DATE_RANGE");
  Text("START", CHelper::FormatDay(selection.start));
  if (selection.end < kNoEndDate) Text("END", CHelper::FormatDay(selection.end));
  End();
}

void Document::Create() {
  const std::string folder = TemporaryFolder();
  if (!sys::FolderExists(folder)) {
    helper_.Info(u"Reporting engine temporary folder not found. [%S]", folder);
    helper_.Info(u"Creating reporting engine temporary folder [%S]", folder);
    // Another process may make the folder after the check above, so finding it there now counts as
    // success.
    if (!sys::MakeFolder(folder) && sys::LastError() != ERROR_ALREADY_EXISTS) {
      const DWORD error = sys::LastError();
      helper_.Error(u"Failed to create reporting engine temporary folder [%u]", error);
      throw Failure{text::Format(u"Cannot create the folder [%S] %s", folder, sys::ErrorText(error))};
    }
  }
  // The milliseconds serve as a counter here: when the name ending in 0030 is taken, 0031 is tried
  // next. kCreateNew refuses an existing file, so two reports made at the same moment never share
  // one. Any other error goes to FailOnFile.
  for (text::DateTime time = sys::LocalTime();; ++time.millisecond) {
    path_ = sys::JoinPath(folder, MakeTempName(time));
    if (file_.Open(path_, {.disposition = sys::Disposition::kCreateNew, .read = false, .write = true})) return;
    if (sys::LastError() != ERROR_FILE_EXISTS && sys::LastError() != ERROR_ALREADY_EXISTS) {
      helper_.FailOnFile(u"Creating temporary XML file. [%S]", path_);
    }
  }
}

void Document::Limit(const std::u16string& on, LONGLONG level, const std::optional<std::u16string>& display_level) {
  Line({"<LIMIT", Attribute("On", on), Attribute("Level", text::Format(u"%I64i", level)),
        display_level ? Attribute("DisplayLevel", *display_level) : "", "/>"});
}

void Document::Headers(const std::vector<std::u16string>& labels) {
  Begin("HEADERS");
  for (const std::u16string& label : labels) Text("HEADER", label);
  End();
}

void Document::Begin(const char* element) {
  // The tag is written before the push, and End pops before it writes, so both tags stand at the
  // depth of the parent. Only the pointer is kept, so the name must live until End.
  Line({"<", element, ">"});
  open_elements_.push_back(element);
}

void Document::End() {
  const char* const element = open_elements_.back();
  open_elements_.pop_back();
  Line({"</", element, ">"});
}

void Document::Text(std::string_view element, std::u16string_view text) {
  Element(element, "", text::ToUtf8(xml::Escape(text)));
}

void Document::CData(std::string_view element, std::u16string_view text) {
  Element(element, "", text::ToUtf8(xml::CData(text)));
}

void Document::Number(std::string_view element, LONGLONG number) {
  Element(element, "", std::to_string(number));
}

void Document::Limited(std::string_view element, LONGLONG number, bool exceeds_limit) {
  Element(element, exceeds_limit ? " Limit=\"1\"" : " Limit=\"0\"", std::to_string(number));
}

// Expects a whole day, because %.0f rounds: 45000 gives Day="45000", but 45000.75 would give
// 45001.
void Document::Day(text::OleDate day) {
  Element("DATE", Attribute("Day", text::Format(u"%.0f", day)), text::ToUtf8(xml::Escape(CHelper::FormatDay(day))));
}

std::string Document::Finish() {
  // Closes the root. Flush must come before Close, since the last lines are still in memory.
  End();
  Flush();
  file_.Close();
  helper_.Progress(612, 10);
  return path_;
}

void Document::Element(std::string_view name, std::string_view attributes, std::string_view content) {
  Line({"<", name, attributes, ">", content, "</", name, ">"});
}

// RowsApart finds its elements by exactly this layout: one tab for each open element, and CR LF at
// the end. A change here must be made there too.
void Document::Line(std::initializer_list<std::string_view> pieces) {
  pending_.append(open_elements_.size(), '\t');
  for (const std::string_view piece : pieces) pending_ += piece;
  pending_ += "\r\n";
  if (pending_.size() >= kBlockSize) Flush();
}

void Document::Flush() {
  if (!file_.Write(pending_)) helper_.FailOnFile(u"Cannot write temporary XML file [%S]", path_);
  pending_.clear();
}

}  // namespace reports
