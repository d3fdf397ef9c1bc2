/*
 * Builds the report to a sender as a multipart/report mail with three parts: a text for people, a
 * delivery status for programs, and the undelivered mail or its header. MakeFailureReport writes
 * them in this order into a new mail, whose id serves as Message-ID and as boundary. Whether the
 * mail goes back whole is decided first, since both the text and the type of the last part depend
 * on it.
 */
#include "platform/smtp/service/failure_report.h"

#include <unicode/utf16.h>

#include "platform/com/error.h"
#include "platform/smtp/client/reply.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/system/clock.h"
#include "platform/system/machine.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/mail_date.h"

namespace smtp {
namespace {

// A header that is longer gets cut here.
constexpr ULONG kMostOfHeader = 64 * 1024;
// Of a mail that its sender gets back whole. What has been too large for one server may be so for the next one too.
constexpr ULONGLONG kLargestReturned = 1024 * 1024;

// Ends without the empty line that closes a header: the line break in front of the first boundary
// supplies it.
std::string Head(const NewMail& report, const std::string& receiver, const std::string& boundary) {
  return text::Format(
      "From: Mail Delivery System <MAILER-DAEMON@%s>\r\n"
      "To: <%s>\r\n"
      "Subject: Your mail was not delivered\r\n"
      "Date: %s\r\n"
      "Message-ID: <%s@%s>\r\n"
      "Auto-Submitted: auto-replied\r\n"
      "MIME-Version: 1.0\r\n"
      "Content-Type: multipart/report; report-type=delivery-status; boundary=\"%s\"\r\n"
      "Content-Transfer-Encoding: 8bit\r\n",
      sys::FullyQualifiedName(), receiver, text::MailDate(sys::Now()), report.id(), sys::FullyQualifiedName(),
      boundary);
}

std::string TextFor(const std::vector<Recipient*>& recipients, bool is_whole) {
  std::string text = text::Format("These recipients did not get your mail, %s attached:\r\n",
                                  is_whole ? "which is" : "whose header is");
  for (const Recipient* recipient : recipients) {
    text += text::Format("\r\n%s\r\n    %s\r\n", recipient->Address(), recipient->failure);
  }
  return text;
}

// With other letters than those of ASCII an address has a form of its own, which any server can pass on.
std::string TypedAddress(const std::string& address) {
  if (text::IsAscii(address)) return "rfc822; " + address;
  const std::u16string units = text::FromUtf8(address);
  std::string typed = "utf-8; ";
  // U16_NEXT moves i on by one unit or by two, so a surrogate pair becomes one code point: ü turns
  // into \x{FC}, and the pair D83D DE00 into \x{1F600}.
  for (size_t i = 0; i < units.size();) {
    UChar32 letter;
    U16_NEXT(units.data(), i, units.size(), letter);
    typed += letter < 0x80 ? std::string(1, char(letter)) : text::Format("\\x{%lX}", DWORD(letter));
  }
  return typed;
}

std::string StatusOf(const std::vector<Recipient*>& recipients) {
  std::string status = "Reporting-MTA: dns; " + sys::FullyQualifiedName() + "\r\n";
  for (const Recipient* recipient : recipients) {
    const std::string_view code = StatusIn(recipient->failure);
    // A failure in which no status code is found counts as 5.0.0, a permanent error of no closer
    // kind.
    status += text::Format("\r\nFinal-Recipient: %s\r\nAction: failed\r\nStatus: %s\r\n",
                           TypedAddress(recipient->Address()), code.empty() ? std::string_view("5.0.0") : code);
    // Only a text that begins with a digit, as in "550 no such user", is passed on as the reply of
    // a server. The failure must not be empty, since front() needs a character.
    if (text::IsDigit(recipient->failure.front())) {
      status += "Diagnostic-Code: smtp; " + recipient->failure + "\r\n";
    }
  }
  return status;
}

}  // namespace

std::string HeaderOf(Mail& mail) {
  std::string start(kMostOfHeader, '\0');
  ULONG size = 0;
  com::Check(mail.OpenContent()->Read(start.data(), kMostOfHeader, &size));
  start.resize(size);
  // The search stops before the line break of the last field, which is therefore added again: "A:
  // 1\r\n\r\nbody" gives "A: 1\r\n". A mail that begins with an empty line has no header. Without
  // any empty line in what was read, all of it counts as header.
  return start.starts_with("\r\n") ? "" : start.substr(0, start.find("\r\n\r\n")) + "\r\n";
}

com::Ptr<Mail> MakeFailureReport(const std::string& folder, Mail& mail, const std::vector<Recipient*>& recipients,
                                 bool is_for_own_user) {
  NewMail report(folder);
  // Looks at all recipients of the mail, not just at those who failed: one handler among them is
  // enough to hold back the body.
  const bool is_secret = std::ranges::any_of(mail.record().recipients, &Recipient::is_for_handler);
  const bool is_whole = is_for_own_user && !is_secret && mail.ContentSize() <= kLargestReturned;
  // The leading line break belongs to the boundary, so each part may end without one of its own.
  const std::string next_part = "\r\n--" + report.id() + "\r\nContent-Type: ";
  report.Write(Head(report, mail.Sender(), report.id()));
  report.Write(next_part + "text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" +
               TextFor(recipients, is_whole));
  report.Write(next_part + "message/delivery-status\r\n\r\n" + StatusOf(recipients));
  report.Write(next_part + (is_whole ? "message/rfc822" : "text/rfc822-headers") +
               "\r\nContent-Transfer-Encoding: 8bit\r\n\r\n");
  if (is_whole) {
    // Copied piece by piece, so the mail need not be in memory as a whole.
    ReadInPieces(mail.OpenContent().get(), [&](std::string_view piece) { report.Write(piece); });
  } else {
    report.Write(HeaderOf(mail));
  }
  // The two hyphens after the id mark the end of the last part.
  report.Write("\r\n--" + report.id() + "--\r\n");
  com::Ptr<Mail> finished = report.Finish({.recipients = {mail.Sender()}, .is_report = true});
  // Takes the client's address over from the failed mail, as the report itself came in through no
  // connection.
  finished->record().properties.PutText(kReportedClient, mail.record().properties.Text(kConnectionAddress));
  return finished;
}

}  // namespace smtp
