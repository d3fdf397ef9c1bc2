/*
 * Keeps the mails of a large report out of memory while the rest of it is transformed. The
 * constructor scans the file once, noting the byte offsets of each row's threads and collecting
 * all other lines with a mark in place of the threads. DocumentWithoutMails parses that shorter
 * text, and PutMailsInto replaces each mark in the transformed output with the row's mails, read
 * back by offset. The file must therefore not change between the two.
 */
#include "reports/output/rows_apart.h"

#include <charconv>
#include <fstream>
#include <random>

#include "platform/text/format.h"

namespace reports {
namespace {

constexpr ULONGLONG kLargestPart = 1 << 20;  // but for a conversation that is larger

std::string NewMark() {
  std::random_device random;
  return text::Format("threads-%08x%08x-", random(), random());
}

// What the HTML output has in front of every tree.
std::string_view WithoutDoctype(std::string_view output) {
  // Each transformation of a part brings its own doctype, which must not appear in the middle of
  // the page. If it has no '>', npos + 1 wraps to 0 and nothing is cut.
  if (output.starts_with("<!DOCTYPE")) output.remove_prefix(std::min(output.find('>') + 1, output.size()));
  return output;
}

}  // namespace

// No text in the file holds a CR, so only an element's line follows CR LF.
RowsApart::RowsApart(const std::string& xml_path) : path_(xml_path), mark_(NewMark()) {
  std::ifstream file(path_, std::ios::binary);
  bool follows_crlf = true;
  ULONGLONG at = 0, begin = 0;
  size_t threads = 0;  // of the present row
  // The 1 stands for the LF that getline removes; without it, the offsets would drift by a byte a
  // line.
  for (std::string line; std::getline(file, line); at += line.size() + 1, follows_crlf = line.ends_with('\r')) {
    const auto is = [&](std::string_view element) { return follows_crlf && line == element; };
    if (is("\t<ADDRESS>\r")) begin = at;
    if (is("\t\t<THREAD>\r")) {
      if (threads++ == 0) rows_.push_back({begin, {at}});
      // A part ends only where a thread begins. With threads at 100, 900,000 and 1,100,000, the
      // last opens a new part, as 1,099,900 exceeds 1,048,576.
      if (std::vector<ULONGLONG>& parts = rows_.back().parts; at - parts.back() > kLargestPart) parts.push_back(at);
    } else if (threads > 0 && is("\t</ADDRESS>\r")) {
      rows_.back().parts.push_back(at);
      // Three threads in the first row leave Count="3" and the mark followed by "0;". Resetting
      // the count here also lets the closing ADDRESS line through to the rest below.
      rest_ +=
          text::Format("<THREADS Count=\"%u\">%s%u;</THREADS>", std::exchange(threads, 0), mark_, rows_.size() - 1);
    }
    if (threads == 0) rest_.append(line).append("\n");
  }
}

xml::Document RowsApart::DocumentWithoutMails() const {
  return rows_.empty() ? xml::Document::FromFile(path_) : xml::Document::FromText(rest_);
}

void RowsApart::PutMailsInto(std::string_view output,
                             const std::function<std::string(const xml::Document& row)>& transform,
                             const std::function<void(std::string_view piece)>& write) const {
  for (size_t at; (at = output.find(mark_)) != output.npos;) {
    write(output.substr(0, at));
    output.remove_prefix(at + mark_.size());
    // Starts as an index past the end, so that a mark without a readable number makes at() throw
    // instead of picking a row.
    size_t number = rows_.size();
    const auto [end, error] = std::from_chars(output.begin(), output.end(), number);
    // The 1 skips the semicolon behind the number.
    output.remove_prefix(end - output.begin() + 1);
    const Row& row = rows_.at(number);
    for (size_t part = 0; part + 1 < row.parts.size(); ++part) {
      // Every part repeats the start of its ADDRESS, up to the first thread, so the stylesheet
      // sees the row's own data each time. The closing tags are added below, because the ranges
      // stop before them.
      const std::string xml = "<ROW>" + Read(row.begin, row.parts[0]) + Read(row.parts[part], row.parts[part + 1]);
      write(WithoutDoctype(transform(xml::Document::FromText(xml + "</ADDRESS></ROW>"))));
    }
  }
  write(output);
}

std::string RowsApart::Read(ULONGLONG begin, ULONGLONG end) const {
  std::string text(end - begin, '\0');
  std::ifstream file(path_, std::ios::binary);
  file.seekg(std::streamoff(begin));
  file.read(text.data(), std::streamsize(text.size()));
  return text;
}

}  // namespace reports
