// Messages in Outlook's own formats, for tests and benchmarks: described once, and written as a TNEF stream
// ("winmail.dat") or as a message file (".msg").
//
//   outlook::Message message;
//   message.subject = u"Minutes";
//   message.attachments.push_back({.name = u"minutes.doc", .data = "..."});
//   const std::string winmail = outlook::WriteTnef(message);
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

namespace outlook {

struct Recipient {
  DWORD type = 1;  // 1 To, 2 Cc, 3 Bcc
  std::u16string name = {};
  std::u16string address = {};
  std::u16string address_type = u"SMTP";
};

enum Method : DWORD { kByValue = 1, kEmbeddedMessage = 5, kOleObject = 6 };

struct Attachment {
  std::u16string name = {};
  std::string data = {};  // of an embedded message in TNEF: its own stream
  Method method = kByValue;
  std::u16string content_id = {};
  std::optional<bool> hidden = {};
  std::optional<DWORD> flags = {};  // 4: the HTML refers to it
};

// What is empty or 0 is left out.
struct Message {
  std::u16string subject = {};
  std::u16string sender_name = {};
  std::u16string sender_address = {};
  std::u16string sender_address_type = u"SMTP";
  std::vector<Recipient> recipients = {};
  DWORD code_page = 0;
  std::string text = {};  // bodies are bytes in the code page
  std::string html = {};
  std::string rtf = {};
  std::vector<Attachment> attachments = {};
};

std::string WriteTnef(const Message& message);
std::string WriteMsg(const Message& message);

// Compressed RTF as mails hold it, made of literals only.
std::string CompressRtf(std::string_view rtf);
std::string CompressRepeated(char c, size_t count);  // in an eighth of the space; up to 16 more than asked for
std::string StoreRtf(std::string_view rtf);          // the uncompressed kind

// Both formats write numbers with the low byte first.
std::string Bytes(ULONGLONG number, size_t size);
std::string Utf16(std::u16string_view text);  // without a terminator

}  // namespace outlook
