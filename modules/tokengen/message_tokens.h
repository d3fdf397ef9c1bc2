// What the token text of one mail is made of: its subject, its body, and classes for its sizes and attachments. Token
// files were learnt by these rules, so every count and every cut has to stay as it is.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "mime/mimeobj/mimeobj.h"

namespace tokengen {

// What fails in the MIME objects raises a _com_error.
class CMessageTokens {
 public:
  void ProcessSubject(std::u16string_view subject);
  // Finds the body and the attachments: the last HTML part without a file name, or else the first plain text.
  void ProcessMessage(IMimeEntity* entity);

  // The tokens for the shape, and the subject behind them.
  std::string GetTokens() const;

  const std::string& subject() const { return subject_; }
  IStream* body() const { return body_.get(); }  // null when the mail has none
  const std::u16string& body_charset() const { return body_charset_; }

 private:
  struct AttachmentToken {
    DWORD size_class;
    std::string extension;
  };

  void TakeBody(IMimeEntity* part);
  void ProcessAttachment(IMimeEntity* part, const std::string& type);
  void AddAttachment(std::string_view extension, DWORD size);
  DWORD BodyClass() const;

  com::Ptr<IStream> body_;
  std::u16string body_charset_;
  std::vector<AttachmentToken> attachments_;
  DWORD subject_class_ = 0;
  std::string subject_;
};

}  // namespace tokengen
