/*
 * Finds a sender's rights by looking him up in the user database and matching his identifier, then
 * those of his groups, with the allowance list. RightsOf answers at once if the security level
 * asks for no check; otherwise it makes a Lookup. That runs on the spot, or, if the database is a
 * directory, is left in the bag for the engine to run, and the next call for the same bag reads
 * the rights from it.
 */
#include "modules/dirrobot/rights.h"

#include "modules/framework/findings.h"
#include "outside/userlocator/lookup_time.h"
#include "outside/userlocator/userlocator.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"

namespace dirrobot {
namespace {

// For the log alone: a right without a row here is still returned, just not named.
constexpr struct {
  Right right;
  const char* commands;
} kLoggedRights[] = {{kMayBlock, "ADDBLIST command"},
                     {kMayAddKeywords, "ADDBODY and ADDSUBJECT commands"},
                     {kMayTrain, "ADDASGOODMAIL and ADDASSPAM commands"}};

// Outside the message's turn, beside changes of the context's settings.
class Lookup final : public framework::Questions {
 public:
  // Copies the list and the address, since Ask may run after the call that made the lookup has
  // returned. The log is held by reference and must outlive it.
  Lookup(const CContext& context, com::Ptr<IUserLookups> users, const text::Address& sender)
      : log_(context.log()),
        allowance_list_(context.settings().allowance_list),
        users_(std::move(users)),
        sender_(sender.text()) {}

  void Ask() override {
    try {
      // If this throws, the field keeps its initial kUnknownRights.
      rights = LookUp();
    } catch (const _com_error& error) {
      log_.Error("CMessageProcessor::Process: exception occured during user lookup - '%S ( hr = 0x%X )', exiting...",
                 com::ReasonOf(error), error.Error());
    }
  }

  DWORD rights = kUnknownRights;

 private:
  // The line gets the identifier.
  std::optional<DWORD> EntryOf(IUserEntry& user, const char* line) const {
    // No value means no entry, which differs from an entry of 0: only the former sends LookUp on
    // to the groups.
    com::Bstr id;
    com::CheckDescribed(user.GetId(id.Out()));
    log_.Info(line, id.view());
    // A walk and not the map's find, which would tell upper from lower case.
    for (const auto& [name, rights] : allowance_list_) {
      if (text::EqualNoCase(name, id.view())) return rights;
    }
    return std::nullopt;
  }

  DWORD LookUp() const {
    const userlocator::LookupTime time;
    com::Ptr<IUserEntry> user;
    com::CheckDescribed(users_->FindUser(kUserByAddress, sender_.c_str(), user.Out()));
    // Success without a user means an unknown sender. He gets 0, not kUnknownRights, for the
    // lookup itself did not fail.
    if (!user) {
      log_.Info("User %S not found in the user database, exiting...", sender_);
      return 0;
    }
    // An own entry of 0 ends the search too, so it shuts a user out whatever his groups may do.
    if (const auto own = EntryOf(*user, "User with ID %S found by lookup service")) return Logged(*own);

    time.RequireSomeLeft();
    com::CheckDescribed(user->Open());
    time.RequireSomeLeft();
    com::Ptr<IUserEntryEnum> groups;
    // Success without an enumerator counts as a failure, as the loop below needs one.
    if (const HRESULT result = user->GetAssociatedUOs(kGroupsOfUser, groups.Out()); FAILED(result) || !groups) {
      log_.Error("Associated UOs is NULL ( hr = 0x%X ), exiting...", result);
      return kUnknownRights;
    }
    log_.Info("User is not directly in the list, checking groups...");
    // The first group with an entry decides, in the order of the enumeration; rights of several
    // groups are not added up.
    for (com::Ptr<IUserEntry> group; groups->Next(1, group.Out(), nullptr) == S_OK;) {
      if (const auto groups_own = EntryOf(*group, "Associated UO ID: %S")) return Logged(*groups_own);
    }
    return Logged(0);
  }

  // Gives back what it gets, so that each result can be logged in the return statement.
  DWORD Logged(DWORD found) const {
    if (!found) {
      log_.Info(
          "CMessageProcessor::Process: User '%S' is not listed on the allowance list or is not allowed to perform any "
          "operation, exiting...",
          sender_);
      return found;
    }
    log_.Info("CMessageProcessor::Process: User <%S> is present on the allowance list and allowed", sender_);
    for (const auto& [right, commands] : kLoggedRights) {
      if (found & right) log_.Info("                               to issue %s", commands);
    }
    return found;
  }

  const logging::ComponentLog& log_;
  const std::map<std::u16string, DWORD> allowance_list_;
  const com::Ptr<IUserLookups> users_;
  const std::u16string sender_;
};

}  // namespace

std::optional<DWORD> RightsOf(const CContext& context, IPropertyBag* bag, const VARIANT& users,
                              const text::Address& sender) {
  if (context.settings().security_level <= 0) return kAllRights;
  // Has a value on the second call only, after LeaveQuestions; without this check the lookup would
  // be left again.
  if (const auto* const asked = framework::FindingsIn<Lookup>(bag)) return asked->rights;
  const auto lookups = com::Variant(users).Object<IUserLookups>();
  if (!lookups) {
    context.log().Error(users.vt == VT_EMPTY
                            ? "Channel for user database is empty, exiting..."
                            : "Unexpected: user database channel doesn't support user locator interface, exiting...");
    return kUnknownRights;
  }
  const auto lookup = com::Make<Lookup>(context, lookups, sender);
  // No value tells the caller to wait, whereas 0 would be a final answer.
  if (lookups->IsDirectory()) return framework::LeaveQuestions(bag, lookup), std::nullopt;
  lookup->Ask();
  return lookup->rights;
}

}  // namespace dirrobot
