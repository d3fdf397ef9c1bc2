#include "outside/scanfw/delivery_report.h"

#include "outside/scanfw/mail_header.h"
#include "platform/system/bare_guid.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/machine.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/mail_date.h"

namespace scanfw {
namespace {

constexpr size_t kLongestLine = 76;
constexpr size_t kMostOfHeader = 32 * 1024;

// What the administrator wrote, else a text of our own.
std::string TextOf(const Request& request) {
  if (const auto file = sys::ReadWholeFile(request.report_template); file && !file->empty()) {
    return text::ToUtf8(text::FromAnsi(*file));
  }
  std::string text = "Your message was not delivered to these recipients:\n\n";
  for (const std::string& recipient : request.report_recipients) text += "  " + recipient + "\n";
  return text + "\nIts subject was: " + text::ToUtf8(request.subject) + "\n";
}

std::string QuotedPrintable(std::string_view text) {
  std::string lines;
  size_t line = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '\n') {
      lines += "\r\n";
      line = lines.size();
      continue;
    }
    if (c == '\r' && i + 1 < text.size() && text[i + 1] == '\n') continue;
    if (lines.size() - line + 4 > kLongestLine) {
      lines += "=\r\n";
      line = lines.size();
    }
    const bool is_blank_at_end = c == ' ' && (i + 1 == text.size() || text[i + 1] == '\r' || text[i + 1] == '\n');
    lines += c < ' ' || c > '~' || c == '=' || is_blank_at_end ? text::Format("=%02X", BYTE(c)) : std::string(1, c);
  }
  return lines;
}

std::string StatusOf(const Request& request) {
  std::string status = "Reporting-MTA: dns; " + sys::FullyQualifiedName() + "\r\n";
  for (const std::string& recipient : request.report_recipients) {
    status += "\r\nFinal-Recipient: rfc822; " + recipient + "\r\nAction: failed\r\nStatus: 5.0.0\r\n";
  }
  return status;
}

// Whole lines, so many as people may want to see.
std::string_view StartOf(std::string_view header) {
  if (header.size() <= kMostOfHeader) return header;
  return header.substr(0, header.rfind('\n', kMostOfHeader) + 1);
}

}  // namespace

std::string MakeDeliveryReport(const Request& request, std::string_view header) {
  const std::string boundary = text::ToUtf8(sys::BareGuidText(sys::NewGuid()));
  const std::string next_part = "\r\n--" + boundary + "\r\nContent-Type: ";
  std::string mail = text::Format(
      "From: Mail Delivery System <MAILER-DAEMON@%s>\r\n"
      "To: %s\r\n"
      "Subject: %s\r\n"
      "Date: %s\r\n"
      "Message-ID: <%s@%s>\r\n"
      "Auto-Submitted: auto-replied\r\n"
      "MIME-Version: 1.0\r\n"
      "Content-Type: multipart/report; report-type=delivery-status; boundary=\"%s\"\r\n",
      sys::FullyQualifiedName(), request.report_receiver, EncodeHeaderText(u"Undelivered: " + request.subject),
      text::MailDate(sys::Now()), boundary, sys::FullyQualifiedName(), boundary);
  mail += next_part + "text/plain; charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n";
  mail += QuotedPrintable(TextOf(request));
  mail += next_part + "message/delivery-status\r\n\r\n" + StatusOf(request);
  mail += next_part + "text/rfc822-headers\r\nContent-Transfer-Encoding: 8bit\r\n\r\n";
  mail += StartOf(header);
  return mail += "\r\n--" + boundary + "--\r\n";
}

}  // namespace scanfw
