/*
 * Turns a producer's XML file into the HTML or CSV file that the request names. FinishReport picks
 * the stylesheet, has Transform write the output, splits a long HTML page, and deletes the XML
 * last. Transform works in two passes: first the document without its mails, then the mails of
 * each row, read back from the XML file while the output is being written. A Failure is logged by
 * the stage it ends and passed on, so the deletion is not reached.
 */
#include "reports/output/output.h"

#include <malloc.h>

#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/xml/xslt.h"
#include "reports/output/rows_apart.h"

namespace reports {
namespace {

// Stands for no limit while remaining a number: the stylesheet gets it as 4294967290, and
// FinishReport splits only below it.
constexpr UINT kUnlimited = 0xFFFFFFFA;
// 5,242,880 bytes, compared with the size of the XML file, not of the output.
constexpr ULONGLONG kMostXmlForOnePage = 0x500000;
constexpr UINT kForcedRowsPerPage = 50;

// By ReportSortKey: the value of "sortby", and the log's word for it.
constexpr std::pair<const char*, const char*> kSortKeys[] = {
    {"", nullptr},
    {"email", "Email"},
    {"in_size", "Size"},
    {"in_amount", "Amount"},
    {"out_size", "Size"},
    {"out_amount", "Amount"},
    {"date", "Date"},
    {"tp", "total processed"},
    {"ts", "total spam"},
    {"hc", "header checking"},
    {"kc", "keyword checking"},
    {"blwl", "blacklist / whitelist"},
    {"bm", "bayesian analysis"},
    {"percent", "spam percentage"},
    {"dnsbl", "DNSBL"},
    {"spf", "SPF"},
    {"checkusers", "CHECKUSERS"},
    {"surbl", "SURBL"},
    {"firstsender", "FIRSTSENDER"},
    {"phishcheck", "PHISHCHECK"},
    {"scorvan", "SCORVANE"},
    {"greylist", "GREYLIST"},
};
// Breaks the build when a sort key is added without its row. It checks the number of rows only;
// their order must be kept the same as the enum's by hand.
static_assert(std::size(kSortKeys) == kSortByGreylist + 1);

// A count of zero in the request means no limit.
UINT OrUnlimited(UINT count) {
  return count == 0 ? kUnlimited : count;
}

xml::Parameters XslParams(const CHelper& helper, const ReportParams& request) {
  const auto& [sort_by, in_log] = kSortKeys[request.uiSortBy];
  // The first key has no word for the log, so nothing is logged for it.
  if (in_log) helper.Info(u"Output sorted by %S.", in_log);
  return {{"sortby", sort_by},
          {"GraphicsPath", CHelper::InProductFolder("reporter/graphics")},
          {"ConfigDBPath", CHelper::InProductFolder(sys::kConfigDatabase)},
          {"ListnRecords", std::to_string(OrUnlimited(request.uiListnRecords))}};
}

template <class Load>
auto Loaded(const CHelper& helper, const std::string& path, int progress, Load load) {
  helper.Info(u"Loading [%S]...", path);
  helper.Progress(progress);
  try {
    auto loaded = load(path);
    helper.Info(u"[%S] loaded successfully.", path);
    helper.Progress(progress + 1, 10);
    return loaded;
  } catch (const xml::Error& error) {
    const std::u16string line = text::Format(u"At line [%u] -> [%S]", error.line(), error.what());
    helper.Error(u"%s", line);
    throw Failure{error.line() > 0 ? line : text::Format(u"Cannot load %S", error.what())};
  }
}

// Writes the output piece by piece: the mails of a row are transformed when their place in it comes.
void Transform(const CHelper& helper, const std::string& xml_path, const std::string& stylesheet_path,
               const xml::Parameters& parameters, const std::string& output_path) try {
  const auto stylesheet = Loaded(helper, stylesheet_path, 615, [](auto& path) { return xml::Stylesheet(path); });
  // Keeps offsets into the XML file and reads from it again in PutMailsInto, so the file must stay
  // as it is until then.
  const RowsApart rows(xml_path);
  // The lambda ignores the path, which is passed for the log only: RowsApart already knows its
  // file.
  const auto document = Loaded(helper, xml_path, 617, [&](auto&) { return rows.DocumentWithoutMails(); });
  helper.Progress(619);
  helper.Info(u"Transforming...");
  try {
    // This first output still has a mark wherever the mails of a row belong.
    const std::string output = stylesheet.Transform(document, parameters);
    helper.Info(u"Transformed successfully.");
    helper.Progress(620, 5);
    helper.Progress(621);
    helper.Info(u"Saving output to [%S]", output_path);
    // Opened only now because opening empties an existing file: if the first pass fails, an older
    // output stays as it was.
    OutputFile file(helper, output_path);
    rows.PutMailsInto(
        output, [&](const xml::Document& row) { return stylesheet.Transform(row, parameters); },
        [&](std::string_view piece) { file.Write(piece); });
  } catch (const xml::Error& error) {
    // Also reached by errors in the rows' own transformations, since PutMailsInto runs inside this
    // try.
    helper.Fail(text::Format(u"Transformation failed. %S", error.what()));
  }
  helper.Info(u"Transformed Output saved to [%S]", output_path);
  helper.Progress(622, 5);
} catch (const Failure&) {
  // The handler covers the whole function, so failures in loading, transforming and saving all get
  // this line before they go on to the caller.
  helper.Error(u"XML failed to transform.");
  throw;
}

void Split(const CHelper& helper, const std::string& path, UINT rows_per_page) try {
  helper.Progress(613);
  helper.Info(u"Splitting HTML output");
  SplitHTML(helper, path, rows_per_page);
  helper.Info(u"HTML output split successfully");
  helper.Progress(614, 10);
} catch (const Failure&) {
  helper.Error(u"SplitHTML function failed.");
  throw;
}

}  // namespace

void FinishReport(const CHelper& helper, const std::string& xml_path, const char* template_name,
                  ReportParams* request) {
  malloc_trim(0);  // what the producer has freed, which may be hundreds of megabytes
  const bool is_html = request->uiOutput == kReportAsHtml;
  helper.Info(is_html ? u"Final output in HTML format." : u"Final output in CSV format.");
  const std::string stylesheet = sys::JoinPath(CHelper::InProductFolder(kTemplatesFolder),
                                               text::Format("%s_%s.xsl", template_name, is_html ? "html" : "csv"));
  const xml::Parameters parameters = XslParams(helper, *request);
  const std::string output_path = text::ToUtf8(request->_bsFilename);
  helper.Info(u"Transforming XML to [%S].", output_path);
  Transform(helper, xml_path, stylesheet, parameters, output_path);
  helper.Info(u"XML transformed successfully.");

  UINT rows_per_page = OrUnlimited(request->uiRecordsPerPage);
  // A size that cannot be read counts as 0 and forces nothing. Above the limit, the fixed number
  // of rows replaces the requested one, even a smaller one.
  if (const ULONGLONG size = sys::FileSize(xml_path).value_or(0); size > kMostXmlForOnePage) {
    helper.Info(u"HTML file size bigger than 5MB, forcing splitting. [%u]", size);
    request->uiSplitForced = 1;
    rows_per_page = kForcedRowsPerPage;
  }
  // Only HTML is split; a CSV file stays whole whatever its size.
  if (is_html && rows_per_page < kUnlimited) Split(helper, output_path, rows_per_page);

  // The report is complete by now, so a file that cannot be deleted is logged and does not fail
  // it.
  if (sys::DeleteFile(xml_path)) {
    helper.Info(u"XML file deleted successfully [%S]", xml_path);
  } else {
    helper.Error(u"XML file could not be deleted [%S] [%u]", xml_path, sys::LastError());
  }
}

// An existing file is replaced, which is how the first page of a split report takes the place of
// the unsplit one.
OutputFile::OutputFile(const CHelper& helper, const std::string& path) : helper_(helper), path_(path) {
  Require(file_.Open(path, {.disposition = sys::Disposition::kCreateAlways, .read = false, .write = true}));
}

void OutputFile::Write(std::string_view content) {
  Require(file_.Write(content));
}

// Serves both opening and writing, so the message is the same for either.
void OutputFile::Require(bool is_done) const {
  if (!is_done) helper_.FailOnFile(u"Cannot create output file [%S]", path_);
}

}  // namespace reports
