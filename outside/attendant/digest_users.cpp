#include "outside/attendant/digest_users.h"

#include "outside/attendant/digest_mail.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/service.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"

namespace attendant {

DigestUsersCheck::DigestUsersCheck(const com::Ptr<_Connection>& config) : users_(config) {
  const std::string mail_server = smtp::ReadServiceSettings(sys::ProductKey() + u"\\Smtp").mail_server;
  if (!mail_server.empty()) mail_server_.emplace(mail_server, [](std::string_view) {});
}

bool DigestUsersCheck::Exists(const text::Address& address) {
  const std::optional<bool> is_user = users_.Has(address);
  if (is_user && (*is_user || users_.is_check_on())) return *is_user;
  const std::string name = address.utf8();
  if (!mail_server_) return sys::FolderExists(smtp::MailboxFolder(name));
  const std::optional<smtp::Answer> answer = mail_server_->Ask("", name);
  if (!answer || answer->kind == smtp::Answer::kNone)
    throw MustWait(E_FAIL, u"The mail server cannot be asked for its users");
  return answer->kind == smtp::Answer::kTaken;
}

}  // namespace attendant
