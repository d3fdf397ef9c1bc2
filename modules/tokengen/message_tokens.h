// What the token text of one mail is made of: its subject, its body, and classes for its sizes and attachments. Token
// files were learnt by these rules, so every count and every cut has to stay as it is.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "mta/shown_texts.h"

namespace tokengen {

// What fails in the MIME objects raises a _com_error.
class CMessageTokens {
 public:
  void ProcessSubject(std::u16string_view subject);
  // Finds the texts that people see, which are the body together, and the attachments.
  void ProcessMessage(IMimeMessage* mail, Worksheet* sheet);

  // The tokens for the shape, and the subject behind them.
  std::string GetTokens() const;

  const std::string& subject() const { return subject_; }
  const std::vector<ShownText>& body() const { return body_; }

 private:
  struct AttachmentToken {
    DWORD size_class;
    std::string extension;
  };

  void FindAttachments(IMimeEntity* entity);
  void ProcessAttachment(IMimeEntity* part, const std::string& type);
  void AddAttachment(std::string_view extension, DWORD size);
  DWORD BodyClass() const;

  std::vector<ShownText> body_;
  std::vector<AttachmentToken> attachments_;
  DWORD subject_class_ = 0;
  std::string subject_;
};

}  // namespace tokengen
