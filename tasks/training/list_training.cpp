// The three folders that fill the blacklist and the whitelist.
#include "modules/teaching/learnt_addresses.h"
#include "modules/teaching/teaching.h"
#include "platform/ado/locked_error.h"
#include "platform/text/compare.h"
#include "platform/text/mail_address.h"
#include "tasks/training/commands.h"

namespace training {

struct ListHandler {
  const char* name;
  const char16_t* table;
  LONG type;
  std::optional<std::u16string_view> description;

  std::string Line(std::string_view text) const { return std::string(name).append(": ").append(text); }
};

namespace {

constexpr LONG kRecipientType = 0;
constexpr LONG kSenderType = 1;
constexpr ListHandler kBlockedSenders = {"ProcessBList", teaching::kBlacklist, kSenderType, u""};
constexpr ListHandler kAllowedSenders = {"ProcessWList", teaching::kWhitelist, kSenderType, u""};
constexpr ListHandler kNewsletters = {"ProcessNewsLetters", teaching::kWhitelist, kRecipientType, std::nullopt};

constexpr size_t kLongestEntry = 255;

// With a wildcard, a stranger could have a whole domain allowed or blocked. An encoded word can also hold a zero, at
// which the readers of the list would end the entry.
bool IsStrange(std::u16string_view address) {
  return address.size() > kLongestEntry ||
         std::ranges::any_of(address, [](char16_t c) { return c == u'*' || c == u'?' || c < u' '; });
}

void AddUnlessListed(const Log& log, const com::Ptr<_Connection>& connection, const ListHandler& handler,
                     const text::Address& address) {
  if (IsStrange(address.text())) return log.Warning("%s: strange address[%S]", handler.name, Shortened(address.text()));
  const teaching::ListEntry entry = {handler.table, address, handler.type};
  try {
    // The allow lists are asked before the blacklist.
    if (&handler == &kBlockedSenders) teaching::RemoveEntriesOfSender(connection, teaching::kWhitelist, address);
    if (teaching::RenewEntry(connection, entry)) return;
  } catch (const _com_error& error) {
    return log.Error("%s: failed to filter the recordset[%S], error[0x%X, %S]", handler.name, address.text(),
                     error.Error(), com::ReasonOf(error));
  }
  Attempt(log, handler.Line("failed to update record[0x%X, %s]"),
          [&] { teaching::InsertEntry(connection, entry, handler.description); });
}

}  // namespace

HRESULT CPFCommands::ProcessBList(const Mail& mail) {
  return ListSenders(kBlockedSenders, mail);
}

HRESULT CPFCommands::ProcessWList(const Mail& mail) {
  return ListSenders(kAllowedSenders, mail);
}

HRESULT CPFCommands::ListSenders(const ListHandler& handler, const Mail& mail) {
  if (!mail.fields.from) {
    log_.Error("%s: general exception while calling extractemailsfromfields", handler.name);
    return E_FAIL;
  }
  const text::Address sender = text::SenderIn(*mail.fields.from);
  if (sender.empty()) {
    log_.Warning("%s: no emails were found in MIME FROM field[%S]", handler.name, Shortened(*mail.fields.from));
    return S_OK;
  }
  const bool is_blocked = &handler == &kBlockedSenders;
  if (IsOurs(sender)) {  // spammers like to write in their victim's name
    log_.Warning("%s: an own user is not %s[%S]", handler.name,
                 is_blocked ? "blocked" : "allowed, for anybody can write in his name", Shortened(*mail.fields.from));
    return S_OK;
  }
  if (is_blocked && !ForgetLearnt(sender)) return kCannotStoreNow;
  return AddToList(handler, {&sender, 1});
}

// False while others hold the file. After another failure the sender is blocked all the same.
bool CPFCommands::ForgetLearnt(const text::Address& sender) {
  bool is_locked = false;
  Attempt(log_, "ProcessBList: failed to forget a learnt address[0x%X, %s]", [&] {
    try {
      teaching::Forget({&sender, 1});
    } catch (const ado::LockedError&) {
      is_locked = true;
      throw;
    }
  });
  return !is_locked;
}

HRESULT CPFCommands::ProcessNewsLetters(const Mail& mail) {
  std::vector<text::Address> addresses;
  for (const std::u16string* field : {&mail.fields.to, &mail.fields.cc}) {
    std::ranges::move(text::AddressesIn(*field), std::back_inserter(addresses));
  }
  std::erase_if(addresses, std::bind_front(&CPFCommands::IsOurs, this));
  return AddToList(kNewsletters, addresses);
}

bool CPFCommands::IsOurs(const text::Address& address) const {
  return local_domains_.Has(address);
}

// One transaction for a mail, however many addresses it has. Without it no address is listed.
HRESULT CPFCommands::AddToList(const ListHandler& handler, std::span<const text::Address> addresses) {
  std::optional<ado::Transaction> transaction;
  const HRESULT begun =
      Attempt(log_, handler.Line("failed to open " + text::ToUtf8(handler.table) + " table[0x%X, %s]"),
              [&] { transaction.emplace(connection_); });
  if (FAILED(begun)) return kCannotStoreNow;
  for (const text::Address& address : addresses) AddUnlessListed(log_, connection_, handler, address);
  const HRESULT committed =
      Attempt(log_, handler.Line("failed to update record[0x%X, %s]"), [&] { transaction->Commit(); });
  return FAILED(committed) ? kCannotStoreNow : S_OK;
}

}  // namespace training
