#include "console/content/disclaimer_senders.h"

#include "common/wildcards/wildcards.h"
#include "console/common/config_database.h"
#include "console/framework/page_conditions.h"
#include "platform/text/compare.h"

namespace console {
namespace {

enum Field { kOfDomain = 1001, kDomain, kOfUser, kUser, kChoose, kNoNextHop = 1012 };
enum Message { kNoDomain = 23810, kNoUser = 23811 };

}  // namespace

DisclaimerSenders::DisclaimerSenders(ui::Dialog& dialog, std::function<void()> picked) : dialog_(dialog) {
  dialog.On(ui::Event::kClicked, {kOfDomain, kOfUser}, [this] { UpdateControls(); });
  dialog.On(ui::Event::kClicked, {kChoose}, [this, picked = std::move(picked)] {
    if (PickUser()) picked();
  });
}

// A row that was not made here may lack its type, and a domain may have ceased to be local.
void DisclaimerSenders::Show(const ChosenObject& stored) {
  std::vector<std::u16string> domains = ReadLocalDomains();
  const auto local =
      std::ranges::find_if(domains, [&](const auto& one) { return EntryKey(one) == EntryKey(stored.id); });
  const bool is_user = !stored.id.empty() && local == domains.end() && stored.type != Party::kTyped;
  const bool is_domain = !stored.id.empty() && !is_user;
  const int position = is_domain ? int(local - domains.begin()) : 0;
  if (is_domain && local == domains.end()) domains.push_back(stored.id);
  dialog_.Combo(kDomain).SetItems(domains);
  dialog_.Combo(kDomain).Select(position);
  user_ = is_user ? Party::Stored(stored.id, Party::kPicked).Named() : Party();
  dialog_.Edit(kUser).SetText(user_.shown);
  dialog_.Button(is_user ? kOfUser : kOfDomain).Choose();
  UpdateControls();
}

void DisclaimerSenders::UpdateControls() const {
  dialog_.Item(kNoNextHop).Show(!CanMailLeave());
  dialog_.Enable({kDomain}, dialog_.Button(kOfDomain).checked());
  dialog_.Enable({kUser, kChoose}, dialog_.Button(kOfUser).checked());
}

bool DisclaimerSenders::lacks_user() const {
  return dialog_.Button(kOfUser).checked() && user_.id.empty();
}

bool DisclaimerSenders::PickUser() {
  const std::optional<Party> user = Party::Pick(Party::kUsersAndGroups, u"Failed to initialize Address book (discl)");
  if (!user) return false;
  user_ = *user;
  dialog_.Edit(kUser).SetText(user_.shown);
  return true;
}

std::optional<ChosenObject> DisclaimerSenders::Take() const {
  const bool is_user = dialog_.Button(kOfUser).checked();
  const Party senders = is_user ? user_ : Party::Typed(dialog_.Combo(kDomain).text());
  if (!senders.id.empty()) return ChosenObject{senders.id, senders.type};
  is_user ? dialog_.Refuse(kNoUser, kChoose) : dialog_.Refuse(kNoDomain, kDomain);
  return std::nullopt;
}

}  // namespace console
