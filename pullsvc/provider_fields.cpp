#include "pullsvc/provider_fields.h"

#include <algorithm>

#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace pullsvc {
namespace {

constexpr std::string_view kDeliveredTo = "delivered-to";
constexpr std::string_view kFields[] = {"x-original-to", "envelope-to", "x-envelope-to", "x-rcpt-to", kDeliveredTo};

// qmail puts the account of the domain in front of the user's name, as in firm.example-ann@firm.example. Only that form
// shows that it is a recipient. Another account can't be told from a name, unless it has a figure: web12-ann.
void ReadAccounts(NamedByProvider* named) {
  named->are_recipients = false;
  std::vector<text::Address> users;
  for (const text::Address& address : named->addresses) {
    const std::u16string lower = address.Lower(), account = lower.substr(0, lower.find(u'-') + 1);
    const std::u16string own_account = address.domain().text() + u"-";
    if (lower.starts_with(own_account)) {
      named->are_recipients = true;
      users.emplace_back(std::u16string_view(lower).substr(own_account.size()));
    } else if (std::ranges::none_of(account, text::IsDigit<char16_t>)) {
      users.push_back(address);
    }
  }
  named->addresses = std::move(users);
}

bool IsPartOfWord(char c) {
  return text::IsLetter(c) || text::IsDigit(c);
}

}  // namespace

// The uppermost field counts: those below it come from earlier ways of the mail.
NamedByProvider FindNamedByProvider(const COrvelMsgHeader& header, const LocalDomains& domains) {
  if (domains.empty()) return {};  // then the provider's own names would seem to be local
  for (const std::string_view field : kFields) {
    for (const std::string& value : header.GetFieldValues(field)) {
      NamedByProvider named = {CVirtualSMTP::LocalAddressesIn(value, domains), true};
      if (field == kDeliveredTo) ReadAccounts(&named);
      if (!named.addresses.empty()) return named;
    }
  }
  return {};
}

bool IsNameOfMailbox(const text::Address& address, std::string login) {
  const std::string user = text::ToUtf8(address.local()), domain = address.domain().utf8();
  if (const size_t at = text::FindNoCase(login, domain); at != login.npos) login.erase(at, domain.size());
  for (size_t at = text::FindNoCase(login, user); at != login.npos; at = text::FindNoCase(login, user, at + 1)) {
    const size_t end = at + user.size();
    if ((at == 0 || !text::IsLetter(login[at - 1])) && (end == login.size() || !IsPartOfWord(login[end]))) return true;
  }
  return false;
}

}  // namespace pullsvc
