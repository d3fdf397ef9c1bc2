// Splitting a long HTML report into pages that link to each other.
#include <charconv>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"
#include "reports/output/output.h"

namespace reports {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr char kFooterMarker[] = "<!--Footer-->";
constexpr char kEndOfPage[] = "</html>";

// The closing quote is part of the marker; without it, the search for row 1 would also stop at row
// 10.
std::string RowMarker(size_t row) {
  return "<tr ID=\"" + std::to_string(row) + "\"";
}

// report.html, report1.html, report2.html
std::string PathOfPage(std::string path, size_t page) {
  // The search for the dot begins at the file name, so a dot in a folder's name is not taken for
  // it. It finds the first dot: report.v2.html becomes report1.v2.html. With no dot, the number
  // goes at the end.
  const size_t extension = std::min(path.find('.', path.size() - sys::FileNameOf(path).size()), path.size());
  return page == 1 ? path : path.insert(extension, std::to_string(page - 1));
}

// Page 2 of 3 gets all four links; the first page lacks the two that lead back, and the last page
// the two that lead on. Links hold the file name without its folder, so the pages work as long as
// they stay together.
std::string NavigationRow(const std::string& path, size_t page, size_t pages) {
  const auto link = [&](size_t to, const char* words) {
    return text::Format("<a href='%s'>%s</a>", text::PercentEncoded(sys::FileNameOf(PathOfPage(path, to)), "-._~"),
                        words);
  };
  std::string row = "<tr><td height='15' align='right' valign='bottom' class='normal' colspan='5' bgcolor='#ffffff'>";
  if (page > 1) row += link(1, "First Page") + " " + link(page - 1, "Previous Page");
  row += text::Format(" Page %u of %u", page, pages);
  if (page < pages) row += " " + link(page + 1, "Next Page") + " " + link(pages, "Last Page");
  return row + "</td></tr>";
}

// With a byte-order mark, and CR LF at the end of each line.
std::string AsTextFile(std::initializer_list<std::string_view> pieces) {
  std::string file(kByteOrderMark);
  for (std::string_view rest : pieces) {
    for (size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
      file += rest.substr(0, end);
      // Looks at what has been written so far, which is never empty thanks to the byte-order mark.
      // A line that already ends in CR gets only the LF: "a\nb\r\n" becomes "a\r\nb\r\n".
      file += file.back() == '\r' ? "\n" : "\r\n";
    }
    file += rest;
  }
  return file;
}

// Cuts the page by positions in the text it was given and copies nothing until a page is written.
// The text and the path must both outlive it.
class Splitter {
 public:
  // The byte-order mark is dropped because AsTextFile puts one in front of every page; otherwise
  // each page would begin with two.
  Splitter(const CHelper& helper, const std::string& path, std::string_view html)
      : helper_(helper),
        path_(path),
        html_(html.substr(html.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0)) {}

  size_t CountOfRows() const {
    const size_t start = Find("<!--", 0) + 4;
    const std::string_view digits = html_.substr(start, Find("-->", start) - start);
    size_t count = 0;
    // The number must follow the opening of the comment directly: <!--120--> gives 120, but a
    // space before the digits fails. Anything behind the digits is ignored.
    if (std::from_chars(digits.begin(), digits.end(), count).ec != std::errc()) Lacks("the number of rows");
    return count;
  }

  // Needs at least one row and a page size above zero. SplitHTML calls it only when there are more
  // rows than fit on one page.
  void WritePages(size_t rows, size_t rows_per_page) const {
    // Rounds up: 120 rows at 50 a page give (120 + 49) / 50 = 3 pages.
    const size_t pages = (rows + rows_per_page - 1) / rows_per_page;
    // For 120 rows at 50 a page these are the positions of rows 1, 51 and 101. Each search goes on
    // from the row found before, so the rows must stand in ascending order.
    std::vector<size_t> starts = {Find(RowMarker(1), 0)};
    while (starts.size() < pages) starts.push_back(Find(RowMarker(starts.size() * rows_per_page + 1), starts.back()));
    const size_t footer = Find(kFooterMarker, starts.back());
    const size_t end = Find(kEndOfPage, footer) + std::strlen(kEndOfPage);
    // With the footer as one more entry, starts[page] is the end of every page, the last one
    // included.
    starts.push_back(footer);

    for (size_t page = 1; page <= pages; ++page) {
      // A full page stops right after </html>; a last page with fewer rows also takes whatever
      // follows that in the file. With 120 rows, pages 1 and 2 are full, and page 3 is not, since
      // 150 > 120.
      const bool is_full = page * rows_per_page <= rows;
      OutputFile(helper_, PathOfPage(path_, page))
          .Write(AsTextFile({Between(0, starts[0]), Between(starts[page - 1], starts[page]),
                             NavigationRow(path_, page, pages), Between(footer, is_full ? end : html_.size())}));
    }
  }

 private:
  std::string_view Between(size_t start, size_t end) const { return html_.substr(start, end - start); }

  size_t Find(const std::string& marker, size_t from) const {
    const size_t at = html_.find(marker, from);
    if (at == html_.npos) Lacks(marker);
    return at;
  }

  // The attribute holds only because CHelper::Fail raises. Find relies on it, as it would
  // otherwise return npos as a position.
  [[noreturn]] void Lacks(const std::string& what) const {
    helper_.Fail(text::Format(u"Cannot split [%S] into pages: its stylesheet has not written %S.", path_, what));
  }

  const CHelper& helper_;
  const std::string& path_;
  const std::string_view html_;
};

}  // namespace

void SplitHTML(const CHelper& helper, const std::string& path, UINT rows_per_page) {
  helper.Info(u"SplitHTML function called...");
  // The whole text is read before any page is written, since page 1 goes to this same path.
  const std::optional<std::string> html = sys::ReadWholeFile(path);
  if (!html) helper.FailOnFile(u"Cannot open file [%S]", path);
  helper.Info(u"HTML file size: %u bytes", html->size());
  if (html->empty()) helper.Fail(text::Format(u"Output file to split not found -> [%S]", path));

  const Splitter splitter(helper, path, *html);
  const size_t rows = splitter.CountOfRows();
  helper.Info(u"[%u] RecordsPerPage - [%i] TotalRecords", rows_per_page, rows);
  // 50 rows at 50 a page stay in one file without a navigation row. That is logged as an error,
  // but the call still succeeds.
  if (rows > rows_per_page) {
    splitter.WritePages(rows, rows_per_page);
  } else {
    helper.Error(u"No need to split HTML file. There are less records than requested per page.");
  }
  helper.Info(u"SplitHTML function succeeded.");
}

}  // namespace reports
