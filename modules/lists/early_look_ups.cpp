/*
 * Puts the lists' questions about a mail ahead of its turn and drops the results, since only the
 * remembered answers count. Both entry points work out the addresses before they take the lock,
 * then use connections that are opened at the first call and kept for later mails.
 */
#include "modules/lists/early_look_ups.h"

#include "platform/ado/open_file.h"

namespace lists {
namespace {

constexpr size_t kMostAddresses = 10;  // the answer about many is not remembered

}  // namespace

void EarlyLookUps::AskFor(IPropertyBag* bag, const char16_t* table) {
  framework::CMessageWrapper message = framework::MessageIn(bag);
  const std::vector<text::Address> all = AddressesOf(message);
  const std::lock_guard hold(lock_);
  if (!configuration_) configuration_.emplace(silent_, ado::OpenConfiguration());
  // A no for all addresses together ends the work here, without the four questions by type.
  if (!MayHaveEntry(*configuration_, table, all)) return;
  const std::pair<ListType, std::vector<text::Address>> kinds[] = {{kMimeTo, message.MimeRecipients()},
                                                                   {kMimeFrom, {MimeSenderOf(message)}},
                                                                   {kSmtpTo, message.SmtpRecipients()},
                                                                   {kSmtpFrom, {SenderOf(message)}}};
  for (const auto& [type, addresses] : kinds) {
    // With 11 envelope recipients that kind is left out, while the two senders are still asked
    // about.
    if (addresses.size() <= kMostAddresses) HasAnyOf(*configuration_, QueryOfType(table, type), addresses);
  }
}

void EarlyLookUps::AskForLearnt(IPropertyBag* bag) {
  framework::CMessageWrapper message = framework::MessageIn(bag);
  const text::Address sender = MimeSenderOf(message);
  const std::lock_guard hold(lock_);
  if (!auto_allow_.is_usable()) auto_allow_.Open();
  auto_allow_.Has(sender);
}

}  // namespace lists
