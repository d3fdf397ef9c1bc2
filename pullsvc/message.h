// A downloaded mail, as bytes, and the envelope that the session gives it.
#pragma once

#include <set>
#include <string>

#include "platform/text/address.h"
#include "pullsvc/message_header.h"

namespace pullsvc {

class COrvelMessage {
 public:
  // The text has lost the dots that POP3 adds.
  void SetMessage(std::string text);
  const COrvelMsgHeader& header() const { return header_; }
  size_t hash() const { return hash_; }  // of the text as it came
  // The same for all copies of a mail that a provider has stored, whatever he has written above them. Empty for a mail
  // without a Message-ID, which could be another one with the same text.
  std::string IdOfCopies() const;
  // Marks it as fetched by this machine, which the header checks want to know.
  void TagMessage();

  // The server that has delivered the mail has written its sender into Return-Path, which may be nobody. The field is
  // taken out, since whoever delivers the mail next writes it anew. Without one the sender is who stands in From.
  void FindSender();
  const std::string& sender() const { return sender_; }  // as the field has it
  bool may_lack_sender() const { return may_lack_sender_; }
  void AddRecipient(const text::Address& address);
  void LeaveOut(const std::set<text::Address>& recipients);
  void ClearRecipients() { recipients_.clear(); }
  const std::set<text::Address>& recipients() const { return recipients_; }

  bool Save(const std::string& path) const;

 private:
  COrvelMsgHeader header_;
  std::string body_;
  size_t hash_ = 0;
  std::string sender_;
  bool may_lack_sender_ = false;
  std::set<text::Address> recipients_;
};

}  // namespace pullsvc
