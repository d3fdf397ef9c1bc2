// The output stage: a stylesheet turns the temporary XML file into the file that the caller has named, and a long HTML
// page is split into several. Failures are raised; the temporary file then stays.
#pragma once

#include "platform/system/file.h"
#include "reports/helper.h"

namespace reports {

// `template_name` is the stylesheet's name without "_html.xsl" or "_csv.xsl". Sets `uiSplitForced`.
void FinishReport(const CHelper& helper, const std::string& xml_path, const char* template_name, ReportParams* request);

// The page's first comment is the number of its rows, each of which begins with <tr ID="n", and <!--Footer--> follows
// the last. What stands before and behind the rows is repeated on every page.
void SplitHTML(const CHelper& helper, const std::string& path, UINT rows_per_page);

// Only its owner may read a new one.
class OutputFile {
 public:
  OutputFile(const CHelper& helper, const std::string& path);
  void Write(std::string_view content);

 private:
  void Require(bool is_done) const;

  const CHelper& helper_;
  const std::string path_;
  sys::File file_;
};

}  // namespace reports
