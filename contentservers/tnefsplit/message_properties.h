// What the MAPI properties of a message say about it, for the item that the message is unpacked from.
#pragma once

#include "contentservers/tnefsplit/mapi.h"
#include "outside/packitem/packitem.h"

namespace tnefsplit {

class MessageProperties {
 public:
  static constexpr std::array<DWORD, 11> kTags = {PR_IMPORTANCE,
                                                  PR_SUBJECT,
                                                  WideTag(PR_SUBJECT),
                                                  PR_CLIENT_SUBMIT_TIME,
                                                  PR_SENDER_NAME,
                                                  WideTag(PR_SENDER_NAME),
                                                  PR_INTERNET_CPID,
                                                  PR_SENDER_ADDRTYPE,
                                                  WideTag(PR_SENDER_ADDRTYPE),
                                                  PR_SENDER_EMAIL_ADDRESS,
                                                  WideTag(PR_SENDER_EMAIL_ADDRESS)};

  explicit MessageProperties(IPackedFile& root) : root_(root) {}

  // Others are ignored.
  void Take(DWORD tag, std::string_view value);
  void WriteSender() const;

  const std::optional<DWORD>& code_page() const { return code_page_; }

 private:
  IPackedFile& root_;
  std::optional<DWORD> code_page_;
  std::u16string sender_name_;
  std::u16string sender_address_type_;
  std::u16string sender_address_;
};

// "Ann"<SMTP:ann@example.com>, or "Ann"<ann@example.com> without a type.
std::u16string FormatAddress(std::u16string_view name, std::u16string_view type, std::u16string_view address);

}  // namespace tnefsplit
