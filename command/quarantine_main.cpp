// ./quillon quarantine: lists, shows, releases and deletes quarantined mail. It needs no running service.
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>

#include "command/output.h"
#include "command/product.h"
#include "outside/scanfw/quarantine.h"
#include "platform/system/clock.h"
#include "platform/system/service.h"
#include "platform/text/format.h"

namespace {

constexpr char kCommand[] = "quarantine";
constexpr char kUsage[] =
    "usage: ./quillon quarantine                  list the quarantined mails\n"
    "       ./quillon quarantine show ID          print one\n"
    "       ./quillon quarantine release ID...    deliver them to their recipients, without a new scan\n"
    "       ./quillon quarantine clear DAYS       delete what came more than so many days ago\n";

// A line for each mail, with tabs between its fields.
int List() {
  const std::vector<scanfw::QuarantinedMail> mails = scanfw::ListQuarantine();
  Say(mails.empty() ? "The quarantine is empty." : "ID\tTime\tSender\tRecipients\tFilter\tReason\tSubject");
  // Each mail is a copy, for its reason is changed below; a tab left in there would look like the
  // start of another field.
  for (scanfw::QuarantinedMail mail : mails) {
    const text::DateTime& time = mail.time;
    std::ranges::replace(mail.reason, '\t', ' ');  // which may quote the mail
    Say(text::Format("%I64d\t%04d-%02d-%02d %02d:%02d\t%s\t%s\t%s\t%s\t%s", mail.id, time.year, time.month, time.day,
                     time.hour, time.minute, mail.sender.empty() ? "<>" : mail.sender, mail.recipients, mail.module_id,
                     mail.reason, mail.subject));
  }
  return 0;
}

int FailForMissing(LONGLONG id) {
  return Fail(kCommand, text::Format("there is no mail %I64d", id));
}

// Cuts the mail at each line feed and drops a carriage return before it, so "a\r\nb" comes out as
// the lines "a" and "b". Each goes through Printable on its way.
void PrintLines(std::string_view mail) {
  while (!mail.empty()) {
    std::string_view line = mail.substr(0, mail.find('\n'));
    // The last line may have no line feed. For "ab" the line has 2 characters, and min(3, 2)
    // removes 2, not one more than there are.
    mail.remove_prefix(std::min(line.size() + 1, mail.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::puts(Printable(line).c_str());
  }
}

// A file gets the mail byte for byte. What goes to another program may still end in a terminal.
int Show(LONGLONG id) {
  const std::optional<std::string> mail = scanfw::ReadQuarantined(id);
  if (!mail) return FailForMissing(id);
  struct stat output = {};
  // When fstat fails, the output is treated like a terminal and the mail goes through PrintLines.
  if (fstat(STDOUT_FILENO, &output) == 0 && S_ISREG(output.st_mode))
    std::fwrite(mail->data(), 1, mail->size(), stdout);
  else
    PrintLines(*mail);
  // Output is buffered, so a full disk may show only at the flush; ferror also remembers a write
  // that failed before it.
  return std::fflush(stdout) == 0 && !std::ferror(stdout) ? 0 : Fail(kCommand, "the output cannot be written");
}

int Release(LONGLONG id) {
  if (!scanfw::ReleaseQuarantined(id)) return FailForMissing(id);
  sys::ServiceStatus server;
  // The state is asked for after the release and changes only the wording: the mail is released
  // whether the service runs or not.
  sys::QueryServiceStatus(kMailService, &server);
  Say(text::Format("Mail %I64d is released%s.", id,
                   server.state == SERVICE_RUNNING ? "" : ", and is delivered when ./quillon serve runs"));
  return 0;
}

// One that fails doesn't keep the others back.
int ReleaseAll(const std::vector<LONGLONG>& ids) {
  // Results are joined bit by bit, so the program returns 0 only when each release gave 0.
  int result = 0;
  for (const LONGLONG id : ids) {
    result |= RunCommand(
        kCommand, [id] { return Release(id); }, text::Format("mail %I64d stays: ", id));
  }
  return result;
}

int Clear(LONGLONG days) {
  // OLE dates count in days, so days can be subtracted as they are: 45000.5 less 7 is 44993.5, the
  // same time of day a week before. With 0 the limit is the present moment.
  const text::OleDate now = text::ToOleDate(sys::LocalTime()).value();
  Say(text::Format("Deleted mails: %I64d", scanfw::ClearQuarantine(now - text::OleDate(days))));
  return 0;
}

// Empty when one of them is no number.
std::vector<LONGLONG> ReadNumbers(std::span<char*> arguments) {
  std::vector<LONGLONG> ids;
  for (const std::string_view digits : arguments) {
    // The number is read straight into the new last element. A minus sign is accepted here, which
    // is why main checks the days of `clear` for being negative.
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), ids.emplace_back());
    // Both checks are needed: the first catches "x" and numbers too large for a LONGLONG, the
    // second "12x", where reading stops after 12 without an error.
    if (error != std::errc() || end != digits.end()) return {};
  }
  return ids;
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 1) return RunCommand(kCommand, List);
  const std::string_view order = arguments[1];
  // All numbers are read before any order is carried out, so one mistyped ID in `release` leaves
  // every mail where it is. An order without numbers gives an empty range, and so the usage text.
  const std::vector<LONGLONG> ids = ReadNumbers({arguments + 2, arguments + count});
  if (order == "show" && ids.size() == 1) return RunCommand(kCommand, [&] { return Show(ids[0]); });
  if (order == "release" && !ids.empty()) return ReleaseAll(ids);
  if (order == "clear" && ids.size() == 1 && ids[0] >= 0) return RunCommand(kCommand, [&] { return Clear(ids[0]); });
  std::fputs(kUsage, stderr);
  return 2;
}
