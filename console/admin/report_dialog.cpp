/*
 * Lets the user choose a report, a period, a format and a file, and runs the report program with
 * them in a worker. OnOK() checks the entries and collects the arguments before the worker starts,
 * and Ended() turns the program's exit code and output into a message. The worker fills end_,
 * which is read after it has finished. cancelled_ is shared with the running program's
 * supervision: cancelling during a run just sets it, and the dialog closes once the run has ended.
 */
#include "console/admin/report_dialog.h"

#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/system/clock.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/escape.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Control { kFields = 1000, kReport, kFirstDay, kLastDay, kFormat, kFile, kBrowse, kProgress };
// The texts are numbered on from kBadDate, so kOpenIt is 23517. A new entry in the middle would
// shift those after it.
enum Message {
  kBadDate = 23510,
  kBadPeriod,
  kBadFile,
  kSaveTitle,
  kNotStarted,
  kFailed,
  kSentence,
  kOpenIt,
  kNotOpened,
  kExitCode,
};

// In the order of the dialog's entries.
constexpr const char* kReports[] = {"spam",     "rules",
                                    "users",    "days",
                                    "domains",  "conversations",
                                    "received", "received-conversations",
                                    "sent",     "sent-conversations"};
// Indexed by the entry chosen in kFormat, so the order must be that of the combo box.
constexpr const char* kExtensions[] = {"html", "csv"};
constexpr int kUsualDays = 30;

std::string Program() {
  return sys::JoinPath(sys::ProgramFolder(), "quillon-report");
}

std::u16string DayText(text::OleDate day) {
  const text::DateTime date = text::FromOleDate(day);
  return text::Format(u"%04d-%02d-%02d", date.year, date.month, date.day);
}

// sscanf() is lenient, so the day is written out again and compared with what was typed.
// "2024-3-1" is read as a day but comes back as "2024-03-01" and is refused, as is a date with
// text after it.
std::optional<text::OleDate> DayOf(const std::u16string& typed) {
  text::DateTime date;
  std::sscanf(text::ToUtf8(typed).c_str(), "%4d-%2d-%2d", &date.year, &date.month, &date.day);
  const std::optional<text::OleDate> day = text::ToOleDate(date);
  return day && DayText(*day) == typed ? day : std::nullopt;
}

// A blank becomes %20, while the slashes stay and keep the path's folders apart.
std::u16string AddressOf(std::string_view path) {
  return u"file://" + text::FromUtf8(text::PercentEncoded(path, "/.-_"));
}

}  // namespace

ReportDialog::ReportDialog() : Dialog(23501) {
  On(ui::Event::kClicked, {kBrowse}, [this] { Browse(); });
  On(ui::Event::kSelectionChanged, {kFormat}, [this] { FollowFormat(); });
}

void ReportDialog::OnInitDialog() {
  const text::OleDate today = text::ToOleDate(sys::LocalTime()).value();
  Combo(kReport).Select(0);
  Combo(kFormat).Select(0);
  // Both ends count, so 30 days begin 29 days before today.
  Edit(kFirstDay).SetText(DayText(today - (kUsualDays - 1)));
  Edit(kLastDay).SetText(DayText(today));
  Progress(kProgress).SetRange(0, 0);
}

std::string ReportDialog::Extension() const {
  return kExtensions[Combo(kFormat).selected()];
}

void ReportDialog::Browse() {
  const std::optional<ui::FileChoice> choice =
      ui::host().ChooseFile({.purpose = ui::FileRequest::For::kSaving,
                             .title = ui::Text(kSaveTitle),
                             .filters = {{Combo(kFormat).text(), u"*." + text::FromUtf8(Extension())}},
                             .start = text::ToUtf8(Edit(kFile).text()),
                             .extension = Extension()});
  if (choice) Edit(kFile).SetText(text::FromUtf8(choice->path));
}

// Swaps the extension just when it is one of the two formats: report.html becomes report.csv,
// while report.txt and an empty field stay as typed.
void ReportDialog::FollowFormat() {
  const std::string file = text::ToUtf8(Edit(kFile).text()), old = sys::ExtensionOf(file);
  if (std::ranges::find(kExtensions, old) != std::end(kExtensions))
    Edit(kFile).SetText(text::FromUtf8(file.substr(0, file.size() - old.size()) + Extension()));
}

// A period of a single day is fine. The file may be left empty, and Arguments() then leaves out
// --out; otherwise it needs a full path.
bool ReportDialog::Validate() {
  const std::optional<text::OleDate> first = DayOf(Edit(kFirstDay).text()), last = DayOf(Edit(kLastDay).text());
  if (!first || !last) return Refuse(kBadDate, first ? kLastDay : kFirstDay);
  if (*last < *first) return Refuse(kBadPeriod, kLastDay);
  return Edit(kFile).text().empty() || Edit(kFile).text().starts_with('/') || Refuse(kBadFile, kFile);
}

std::vector<std::string> ReportDialog::Arguments() const {
  const auto typed = [this](int edit) { return text::ToUtf8(Edit(edit).text()); };
  std::vector<std::string> arguments = {
      Program(), kReports[Combo(kReport).selected()], "--from", typed(kFirstDay), "--to", typed(kLastDay)};
  // HTML needs no option; it is what the program is left to write without --csv.
  if (Extension() == "csv") arguments.push_back("--csv");
  if (!typed(kFile).empty()) arguments.insert(arguments.end(), {"--out", typed(kFile)});
  return arguments;
}

void ReportDialog::OnOK() {
  // A second OK during a run is ignored.
  if (working() || !Validate()) return;
  cancelled_ = false;
  ShowWorking(true);
  // The arguments are read from the controls here and copied into the worker, which therefore does
  // not touch the dialog's fields.
  StartWorker([this, arguments = Arguments()] { end_ = RunProgram(arguments, &cancelled_); },
              [this](std::exception_ptr fault) { Ended(fault); });
}

void ReportDialog::OnCancel() {
  // The flag is set even when nothing runs. During a run the dialog must stay, because the worker
  // still uses its members; Ended() closes it.
  cancelled_ = true;
  if (!working()) EndDialog(ui::kCancel);
}

void ReportDialog::ShowWorking(bool working) {
  Enable({kFields, ui::kOk}, !working);
  Item(kProgress).Show(working);
}

// The last line of a run that has written a report is its path.
void ReportDialog::Ended(std::exception_ptr fault) {
  ShowWorking(false);
  // Tested before the fault and the exit code, so a program that was stopped on request is not
  // reported as failed.
  if (cancelled_) return void(EndDialog(ui::kCancel));
  if (fault) {
    g_consoleSettings.Log(kError, u"Failed to launch %S", Program());
    return ui::ShowError(kNotStarted, FailureOf([&] { std::rethrow_exception(fault); })->reason);
  }
  // Trimming first keeps a final line break from making the last line empty. With a single line
  // rfind() gives npos, and npos + 1 is 0, so the whole output is taken.
  const std::string output(text::Trim(end_.output)), last_line = output.substr(output.rfind('\n') + 1);
  if (end_.exit_code != 0)
    return ui::ShowError(kFailed, output.empty() ? ui::Text(kExitCode, end_.exit_code) : text::FromUtf8(output));
  // A run that succeeded without naming a file has something to say instead, and its output is
  // shown as it is.
  if (!last_line.starts_with('/')) return ui::Inform(kSentence, text::FromUtf8(output));
  const std::u16string file = text::FromUtf8(last_line);
  if (ui::Ask(kOpenIt, file) && !ui::host().OpenAddress(AddressOf(last_line))) ui::Warn(kNotOpened, file);
}

}  // namespace console
