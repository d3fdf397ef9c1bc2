// ./quillon report: writes a report on mail and spam, as a page for the browser or as CSV.
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "command/output.h"
#include "datalog/datalog.h"
#include "outside/reportviewer/options.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/com/handles.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace viewer {
namespace {

constexpr char kCommand[] = "report";
constexpr char kNoDataYet[] =
    "There is no data yet: a mail shows here a minute or two after ./quillon serve has had it.";
// Goes back to the start of the line and clears it to its end.
constexpr char kEraseLine[] = "\r\033[K";

// The texts of the engine's steps, one after the other in the same line of a terminal.
class ProgressLine {
 public:
  explicit ProgressLine(IORVELMerge& engine) {
    if (!is_shown_) return;
    // Show is static and uses no member, so a pointer that the engine holds on to does not depend
    // on the life of this object.
    com::Variant handle(com::PutHandle(reinterpret_cast<void*>(&Show)));
    com::CheckDescribed(engine.SetProgressCallbackFunc(&handle));
    com::RemoveHandle(handle.ulVal);
  }
  ~ProgressLine() {
    if (is_shown_) std::fputs(kEraseLine, stderr);
  }

 private:
  // Erasing first keeps the tail of a longer text from showing behind a shorter one.
  static void Show(const char16_t* text, LONG*) { std::fputs((kEraseLine + text::ToUtf8(text)).c_str(), stderr); }

  // Set before the constructor's body runs, which relies on it. With stderr in a file or a pipe,
  // neither texts nor escape sequences are written.
  const bool is_shown_ = isatty(STDERR_FILENO);
};

// The first transfer makes it.
bool LoggingFileIsMissing() {
  const std::u16string settings = text::FromUtf8(sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile));
  const com::Ptr<IDatalogConfig> config = com::Create<IDatalogConfig>(CLSID_DatalogConfig);
  com::Variant type, path, server, database, user, password;
  LONG is_done = 0;
  if (!config || FAILED(config->Initialize(settings.c_str(), 1, 1, &is_done)) ||
      FAILED(config->GetBackendDBSettings(&type, &path, &server, &database, &user, &password, &is_done)) || !is_done) {
    // Settings that cannot be read do not count as a missing file, so HasData goes on and asks the
    // engine instead of saying that there is no data.
    return false;
  }
  std::string file = text::ToUtf8(path.Text());
  // Strips quotes around the path: '/a/b' has 6 characters, and the 4 from index 1 on are /a/b.
  // The test of the size keeps size - 2 from wrapping around on a lone quote.
  if (file.size() > 1 && (file[0] == '"' || file[0] == '\'')) file = file.substr(1, file.size() - 2);
  // Only ENOENT means missing. A file that is there but cannot be reached, for lack of rights say,
  // is left to the engine.
  return type.Number() == 0 && access(file.c_str(), F_OK) != 0 && errno == ENOENT;
}

bool HasData(IORVELMerge& engine) {
  if (LoggingFileIsMissing()) return false;
  com::Variant has_data(false);
  com::CheckDescribed(engine.DataAvailable(&has_data));
  // A true VARIANT_BOOL is -1, so it is compared with 0 and not with 1.
  return has_data.boolVal != 0;
}

std::u16string UsualFile(const Report& report, UINT output) {
  const std::string folder = sys::JoinPath(sys::InstallationFolder(), reports::kOutputFolder);
  // From the second run on the folder is usually there, which is no failure.
  if (!sys::MakeFolder(folder) && sys::LastError() != ERROR_ALREADY_EXISTS) {
    throw std::runtime_error(text::Format("%s cannot be made: %S", folder, sys::ErrorText(sys::LastError())));
  }
  return text::Format(u"%S/%S.%s", folder, report.name, output == kReportAsCsv ? u"csv" : u"html");
}

// An older report of that name would be taken for the answer.
int SayInPlaceOf(const std::string& file, std::string_view sentence) {
  struct stat status = {};
  // lstat does not follow links, so a link, or a device such as /dev/null given with --out, stays,
  // and only a regular file is deleted.
  if (lstat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode)) sys::DeleteFile(file);
  Say(sentence);
  return 0;
}

Outcome WriteWithProgress(const Report& report, IORVELMerge& engine, ReportParams* request) {
  // Its destructor erases the line when this function is left, also by an exception, and so before
  // the caller prints anything.
  const ProgressLine progress(engine);
  return Write(report, engine, request);
}

// Takes the request as a copy of its own, because the file name is filled in here and the engine
// gets a pointer to it.
int WriteReport(const Report& report, ReportParams request) {
  if (request._bsFilename.empty()) request._bsFilename = UsualFile(report, request.uiOutput);
  const std::string file = text::ToUtf8(request._bsFilename);
  const com::Ptr<IORVELMerge> engine = StartEngine();
  if (!HasData(*engine)) return SayInPlaceOf(file, kNoDataYet);
  const Outcome outcome = WriteWithProgress(report, *engine, &request);
  if (!outcome.is_written) {
    const std::u16string& mails = outcome.mails_without_spam;
    const auto day = [](text::OleDate date) { return text::FormatDateForUser(text::FromOleDate(date)); };
    // Without --to, CompletePeriod has set kNoEndDate, which is no day to show to a user.
    const bool has_end = request.EndDate < kNoEndDate;
    const std::u16string period = has_end ? u"from " + day(request.StartDate) + u" to " + day(request.EndDate)
                                          : u"since " + day(request.StartDate);
    // With mails "12" and no pattern this reads: There is no spam since DAY. Received mails: 12.
    return SayInPlaceOf(file, text::Format("There is %s%s %S.%s", mails.empty() ? "nothing to report" : "no spam",
                                           request._bsFilter.empty() ? "" : " for that pattern", period,
                                           mails.empty() ? "" : text::Format(" Received mails: %S.", mails)));
  }
  // No option sets uiSplitForced, so it is read only after the engine has had the request. CSV has
  // no pages to speak of.
  if (request.uiSplitForced && request.uiOutput == kReportAsHtml) {
    Say("The report is so large that a page holds at most 50 rows.");
  }
  Say(file);
  return 0;
}

int PrintTotals() {
  // The engine is needed for this question only and is released once the condition is decided.
  if (!HasData(*StartEngine())) {
    Say(kNoDataYet);
    return 0;
  }
  LONG processed = 0, spam = 0;
  com::CheckDescribed(GetStatistics(&processed, &spam));
  Say(text::Format("Processed: %d", processed));
  Say(text::Format("Spam: %d", spam));
  return 0;
}

int Run(std::string_view name, std::span<const std::string_view> options) {
  if (name == kTotals) {
    if (!options.empty()) throw BadOption("\"totals\" counts all records, and takes no options");
    return RunCommand(kCommand, PrintTotals);
  }
  const Report* const report = FindReport(name);
  if (!report) throw BadOption(text::Format("\"%s\" is none of the reports %s", name, NamesOfReports()));
  // Options are read outside RunCommand, so a BadOption reaches main and ends in exit code 2.
  const ReportParams request = ReadOptions(*report, options);
  return RunCommand(kCommand, [&] { return WriteReport(*report, request); });
}

}  // namespace
}  // namespace viewer

int main(int count, char** arguments) {
  // The views point into the arguments, which last as long as the program.
  const std::vector<std::string_view> words(arguments + 1, arguments + count);
  if (words.empty() || words[0] == "--help") {
    std::fputs(viewer::Usage().c_str(), stdout);
    return 0;
  }
  try {
    return viewer::Run(words[0], std::span(words).subspan(1));
  } catch (const viewer::BadOption& error) {
    Fail(viewer::kCommand, error.what());
    return 2;
  }
}
