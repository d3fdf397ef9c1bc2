/*
 * Splits a fetched mail into header and body, works out its sender and an identity for its copies,
 * and writes it to a file. SetMessage has to come first, since the other steps work on the header
 * and body that it stores. FindSender and TagMessage change the header, so Save writes it as they
 * have left it, while the hash stays that of the text before.
 */
#include "pullsvc/message.h"

#include <openssl/sha.h>

#include "platform/smtp/pickup.h"
#include "platform/system/file.h"
#include "platform/system/machine.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {

void COrvelMessage::SetMessage(std::string text) {
  const size_t size = HeaderSize(text);
  // The header takes up the whole text when no empty line was found, but also when the body is
  // empty; the ending tells the second case.
  if (size == text.size() && size > 2 && !text.ends_with("\r\n\r\n")) {
    DebugLog(kAlways, "COrvelMessage::ParseMessage() - Did not find end of header chars 0xd0xa0xd0xa");
  }
  hash_ = std::hash<std::string>()(text);
  header_ = COrvelMsgHeader(text.substr(0, size));
  text.erase(0, size);
  body_ = text.empty() ? std::string() : std::move(text);  // an empty one would keep the memory of all
}

void COrvelMessage::TagMessage() {
  header_.InsertField(smtp::kFetchedField, text::ToUtf8(sys::ComputerName()));
}

void COrvelMessage::FindSender() {
  const std::optional<std::string> return_path = header_.TakeFields("return-path");
  // An empty Return-Path counts as present: the sender is then empty, and From is not asked.
  may_lack_sender_ = return_path.has_value();
  sender_ = return_path ? *return_path : header_.GetFieldValue("from");
}

std::string COrvelMessage::IdOfCopies() const {
  if (header_.GetFieldValue("message-id").empty()) return "";
  std::string text;
  for (const char* field : {"message-id", "date", "from", "to", "cc", "subject", "content-type"}) {
    // The line feed keeps neighbours apart, so that "ab", "c" and "a", "bc" differ; no value holds
    // one itself.
    text.append(header_.GetFieldValue(field)).append("\n");
  }
  text += body_;
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const BYTE*>(text.data()), text.size(), reinterpret_cast<BYTE*>(digest.data()));
  return digest;
}

void COrvelMessage::AddRecipient(const text::Address& address) {
  if (!address.empty()) recipients_.insert(address);
}

void COrvelMessage::LeaveOut(const std::set<text::Address>& recipients) {
  for (const text::Address& address : recipients) recipients_.erase(address);
}

bool COrvelMessage::Save(const std::string& path) const {
  sys::File file;
  if (!file.Open(path, {.disposition = sys::Disposition::kCreateAlways, .write = true})) {
    DebugLog(kAlways, "COrvelMessage:Save() - can not open file");
    return false;
  }
  if (file.Write(header_.GetHeader()) && file.Write(body_)) return true;
  DebugLog(kAlways, "COrvelMessage:Save() - can not write file");
  return false;
}

}  // namespace pullsvc
