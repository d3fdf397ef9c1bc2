/*
 * Decides whether a logged address belongs to a real user. Exists goes from the known users to the
 * mail server or, without one, to the mailbox folders. Since a server may accept any name,
 * IsOneOfAny first tries an invented one; where that is accepted, having written mail is what
 * counts. The results of these trials and the list of writers are kept for the life of the object.
 */
#include "outside/attendant/digest_users.h"

#include "outside/attendant/digest_mail.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/neighbours.h"
#include "platform/system/bare_guid.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"

namespace attendant {

DigestUsersCheck::DigestUsersCheck(const com::Ptr<_Connection>& config)
    : users_(config),
      mail_server_("mail server", smtp::ReadMailServer(sys::ProductKey() + u"\\Smtp"), [](std::string_view) {}) {}

bool DigestUsersCheck::Exists(const text::Address& address) {
  const std::optional<bool> is_user = users_.Has(address);
  if (is_user == true) return true;
  const std::string name = address.utf8();
  if (!mail_server_.exists()) return !(is_user && users_.is_check_on()) && sys::FolderExists(smtp::MailboxFolder(name));
  if (IsOneOfAny(address)) return HasWritten(address);
  return seen_recipients_.Has(name) || IsTaken(name);
}

// Then the server takes mail for a name that nobody can have. With many servers a user also gets whatever follows his
// name behind a plus.
bool DigestUsersCheck::IsOneOfAny(const text::Address& address) {
  const std::string name = text::ToUtf8(address.Lower());
  const std::string start = name.substr(0, name.find('+') + 1), domain = '@' + address.domain().utf8();
  const auto known = takes_any_.find(start + domain);
  if (known != takes_any_.end()) return known->second;
  // IsTaken runs before the map gets its entry, so when it throws, nothing is remembered.
  return takes_any_[start + domain] =
             IsTaken(start + "nobody-" + text::ToUtf8(sys::BareGuidText(sys::NewGuid())) + domain);
}

bool DigestUsersCheck::IsTaken(const std::string& address) {
  using smtp::Answer;
  const Answer::Kind kind = mail_server_.Ask("", address).kind;
  if (kind == Answer::kNone || kind == Answer::kAway || kind == Answer::kStopped)
    throw MustWait(E_FAIL, u"The mail server cannot be asked for its users");
  return kind == Answer::kTaken;
}

bool DigestUsersCheck::HasWritten(const text::Address& address) {
  if (!writers_) {
    writers_.emplace();
    for (const std::u16string& writer : Writers()) writers_->emplace(writer);
  }
  return writers_->contains(address);
}

}  // namespace attendant
