/*
 * Generates mails as text straight into files, with contents drawn from a seeded generator. A
 * MailWriter writes the header of a mail as it is constructed, without the empty line that ends
 * it. The next call has to add a Content-Type and that empty line: a text, an attachment or a
 * multipart. The same holds behind each BeginPart, so the tree of parts comes from the order of
 * the calls alone.
 */
#include "mime/bench/mails.h"

#include <fstream>
#include <random>

namespace mime_bench {
namespace {

// Writes the pieces that mails consist of. No content is ever held in memory: peak memory is one of the figures.
class MailWriter {
 public:
  MailWriter(const std::string& path, unsigned seed) : file_(path, std::ios::binary), random_(seed) {
    // Set after opening: if the file could not be opened, failbit is set already and this call
    // throws.
    file_.exceptions(std::ios::failbit | std::ios::badbit);
    Line("Return-Path: <ann@example.com>");
    for (int hop = 0; hop < 4; ++hop) {
      Line("Received: from relay" + Number() + ".example.com (relay.example.com [192.0.2." + Number(255) + "])");
      Line("\tby mx" + Number() + ".example.net (Postfix) with ESMTPS id " + Number() + Number());
      Line("\tfor <bob@example.net>; Sat, 26 Dec 2026 09:05:00 +0100 (CET)");
    }
    Line("From: =?utf-8?Q?Ann_M=C3=BCller?= <ann@example.com>");
    Line("To: Bob <bob@example.net>, \"Carol, Sales\" <carol@example.net>");
    Line("Subject: Offer " + Number() + " and what we " + Word() + " last " + Word());
    Line("Date: Sat, 26 Dec 2026 09:05:00 +0100");
    Line("Message-ID: <" + Number() + "." + Number() + "@example.com>");
    Line("X-Mailer: Mailer 1.0");
    Line("MIME-Version: 1.0");
  }

  size_t written() { return size_t(file_.tellp()); }
  // From 0 to end - 1, so end must not be 0. The C++ standard fixes the sequence of mt19937, but
  // not the results of its distributions.
  size_t Random(size_t end) { return random_() % end; }

  void Line(const std::string& text = {}) { file_ << text << "\r\n"; }

  void BeginMultipart(const std::string& type, const std::string& boundary) {
    Line("Content-Type: " + type + ";");
    Line("\tboundary=\"" + boundary + "\"");
    Line();
  }
  void BeginPart(const std::string& boundary) { Line("--" + boundary); }
  void EndMultipart(const std::string& boundary) {
    Line("--" + boundary + "--");
    Line();
  }

  void PlainText(size_t lines) {
    Line("Content-Type: text/plain; charset=utf-8");
    Line("Content-Transfer-Encoding: 8bit");
    Line();
    for (; lines > 0; --lines) Line(Words(5 + Random(8)));
  }

  void QuotedPrintable(const std::string& type, size_t lines) {
    Line("Content-Type: " + type + "; charset=utf-8");
    Line("Content-Transfer-Encoding: quoted-printable");
    Line();
    // About two of three lines end in a soft break, which a decoder joins with the next line. The
    // blank before the = survives because it does not end the line.
    for (; lines > 0; --lines) Line(Words(8) + " gr=C3=BC=C3=9Fe" + (Random(3) > 0 ? " =" : ""));
    // The break in front of a delimiter belongs to the delimiter, so without this line a last soft
    // break would lose its line end.
    Line();
  }

  void Attachment(const std::string& type, size_t bytes) {
    const std::string name = Word() + Number();
    Line("Content-Type: " + type + "; name=\"" + name + "\"");
    Line("Content-Transfer-Encoding: base64");
    Line("Content-Disposition: attachment; filename=\"" + name + "\"");
    Line();
    constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string line(76, '\0');
    // Here bytes is the size in the file, not the decoded one: a line has 76 characters and its
    // break. For 2000 that makes 2000 / 78 + 1 = 26 lines, or 2028 bytes; even 0 gives one line.
    // Each line decodes to 57 bytes, so no padding is needed.
    for (size_t lines = bytes / 78 + 1; lines > 0; --lines) {
      for (char& c : line) c = kAlphabet[random_() % 64];
      Line(line);
    }
  }

 private:
  std::string Number(size_t end = 100000) { return std::to_string(Random(end)); }
  std::string Word() {
    static const std::string kWords[] = {"the",  "and",   "offer",   "week",  "please",  "find",    "attached",
                                         "we",   "would", "like",    "to",    "confirm", "meeting", "thanks",
                                         "your", "order", "invoice", "about", "tomorrow"};
    return kWords[Random(std::size(kWords))];
  }
  std::string Words(size_t count) {
    std::string words = Word();
    for (; count > 1; --count) words += ' ' + Word();
    return words;
  }

  std::ofstream file_;
  std::mt19937 random_;
};

// Three levels: mixed holds related and a PDF, related holds alternative and an image, alternative
// holds a plain text and an HTML one. A nested multipart starts right behind BeginPart because its
// Content-Type is the header of that part.
void WriteNested(MailWriter& mail) {
  mail.BeginMultipart("multipart/mixed", "outer_4711");
  mail.Line("This is a multi-part message in MIME format.");
  mail.BeginPart("outer_4711");
  mail.BeginMultipart("multipart/related", "middle_4711");
  mail.BeginPart("middle_4711");
  mail.BeginMultipart("multipart/alternative", "inner_4711");
  mail.BeginPart("inner_4711");
  mail.QuotedPrintable("text/plain", 10 + mail.Random(40));
  mail.BeginPart("inner_4711");
  mail.QuotedPrintable("text/html", 30 + mail.Random(100));
  mail.EndMultipart("inner_4711");
  mail.BeginPart("middle_4711");
  mail.Attachment("image/png", 2000 + mail.Random(10000));
  mail.EndMultipart("middle_4711");
  mail.BeginPart("outer_4711");
  mail.Attachment("application/pdf", 5000 + mail.Random(30000));
  mail.EndMultipart("outer_4711");
}

void WriteWithAttachment(MailWriter& mail, size_t bytes) {
  mail.BeginMultipart("multipart/mixed", "part_0815");
  mail.BeginPart("part_0815");
  mail.PlainText(10);
  mail.BeginPart("part_0815");
  mail.Attachment("application/octet-stream", bytes);
  mail.EndMultipart("part_0815");
}

}  // namespace

const char* NameOf(Kind kind) {
  constexpr const char* kNames[] = {"small text mails", "nested multiparts", "large attachments"};
  return kNames[size_t(kind)];
}

// The number is file name and seed in one, so a mail depends on its kind and number, not on how
// many are written. The last mail may go beyond bytes. The folder has to exist, as opening a file
// does not create it.
void WriteMails(Kind kind, size_t bytes, const std::string& folder) {
  unsigned number = 0;
  for (size_t written = 0; written < bytes; ++number) {
    MailWriter mail(folder + "/" + std::to_string(number) + ".eml", number);
    if (kind == Kind::kSmallTexts) mail.PlainText(10 + mail.Random(100));
    if (kind == Kind::kNestedMultiparts) WriteNested(mail);
    if (kind == Kind::kLargeAttachments) WriteWithAttachment(mail, (1 + mail.Random(8)) << 20);
    written += mail.written();
  }
}

void WriteMailWithAttachment(size_t bytes, const std::string& path) {
  MailWriter mail(path, 1);
  WriteWithAttachment(mail, bytes);
}

void WriteMailOfParts(size_t parts, const std::string& path) {
  MailWriter mail(path, 1);
  mail.BeginMultipart("multipart/mixed", "part_0815");
  for (; parts > 0; --parts) {
    mail.BeginPart("part_0815");
    mail.PlainText(3);
  }
  mail.EndMultipart("part_0815");
}

}  // namespace mime_bench
