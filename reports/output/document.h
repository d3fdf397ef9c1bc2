// The temporary XML file of a report: the frame that all reports share, and elements on lines of their own.
#pragma once

#include <vector>

#include "platform/system/file.h"
#include "reports/producer.h"

namespace reports {

class Document {
 public:
  // Makes a file of its own, and writes the frame up to the range of dates.
  Document(const CHelper& helper, const Selection& selection, const char* root);

  void Limit(const std::u16string& on, LONGLONG level, const std::optional<std::u16string>& display_level = {});
  void Headers(const std::vector<std::u16string>& labels);

  void Begin(const char* element);
  void End();
  void Text(std::string_view element, std::u16string_view text);
  void CData(std::string_view element, std::u16string_view text);
  void Number(std::string_view element, LONGLONG number);
  void Limited(std::string_view element, LONGLONG number, bool exceeds_limit);
  // DATE. Its attribute Day is the day's number, by which a chart finds the gaps between the days.
  void Day(text::OleDate day);

  std::string Finish();  // its path

 private:
  void Create();
  void Element(std::string_view name, std::string_view attributes, std::string_view content);
  void Line(std::initializer_list<std::string_view> pieces);
  void Flush();

  const CHelper& helper_;
  sys::File file_;
  std::string path_;
  std::string pending_;
  std::vector<const char*> open_elements_;
};

std::string TemporaryFolder();

}  // namespace reports
