#include "modules/dirrobot/rights.h"

#include "outside/userlocator/lookup_time.h"
#include "outside/userlocator/userlocator.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"

namespace dirrobot {
namespace {

constexpr struct {
  Right right;
  const char* commands;
} kLoggedRights[] = {{kMayBlock, "ADDBLIST command"},
                     {kMayAddKeywords, "ADDBODY and ADDSUBJECT commands"},
                     {kMayTrain, "ADDASGOODMAIL and ADDASSPAM commands"}};

// The line gets the identifier.
std::optional<DWORD> EntryOf(const CContext& context, IUserEntry& user, const char* line) {
  com::Bstr id;
  com::CheckDescribed(user.GetId(id.Out()));
  context.log().Info(line, id.view());
  for (const auto& [name, rights] : context.settings().allowance_list) {
    if (text::EqualNoCase(name, id.view())) return rights;
  }
  return std::nullopt;
}

// Nothing when a line has told why he cannot be judged.
std::optional<DWORD> LookUp(const CContext& context, IUserLookups& lookups, const std::u16string& sender) {
  const userlocator::LookupTime time;
  com::Ptr<IUserEntry> user;
  com::CheckDescribed(lookups.FindUser(kUserByAddress, sender.c_str(), user.Out()));
  if (!user) {
    context.log().Info("User %S not found in the user database, exiting...", sender);
    return std::nullopt;
  }
  if (const auto rights = EntryOf(context, *user, "User with ID %S found by lookup service")) return rights;

  time.RequireSomeLeft();
  com::CheckDescribed(user->Open());
  time.RequireSomeLeft();
  com::Ptr<IUserEntryEnum> groups;
  if (const HRESULT result = user->GetAssociatedUOs(kGroupsOfUser, groups.Out()); FAILED(result) || !groups) {
    context.log().Error("Associated UOs is NULL ( hr = 0x%X ), exiting...", result);
    return std::nullopt;
  }
  context.log().Info("User is not directly in the list, checking groups...");
  for (com::Ptr<IUserEntry> group; groups->Next(1, group.Out(), nullptr) == S_OK;) {
    if (const auto rights = EntryOf(context, *group, "Associated UO ID: %S")) return rights;
  }
  return 0;
}

void LogRights(const logging::ComponentLog& log, const std::u16string& sender, DWORD rights) {
  if (!rights) {
    return log.Info(
        "CMessageProcessor::Process: User '%S' is not listed on the allowance list or is not allowed to perform any "
        "operation, exiting...",
        sender);
  }
  log.Info("CMessageProcessor::Process: User <%S> is present on the allowance list and allowed", sender);
  for (const auto& [right, commands] : kLoggedRights) {
    if (rights & right) log.Info("                               to issue %s", commands);
  }
}

}  // namespace

DWORD RightsOf(const CContext& context, const VARIANT& users, const std::u16string& sender) {
  if (context.settings().security_level <= 0) return kAllRights;
  const auto lookups = com::Variant(users).Object<IUserLookups>();
  if (!lookups) {
    context.log().Error(users.vt == VT_EMPTY
                            ? "Channel for user database is empty, exiting..."
                            : "Unexpected: user database channel doesn't support user locator interface, exiting...");
    return 0;
  }
  try {
    const std::optional<DWORD> rights = LookUp(context, *lookups, sender);
    if (rights) LogRights(context.log(), sender, *rights);
    return rights.value_or(0);
  } catch (const _com_error& error) {
    context.log().Error(
        "CMessageProcessor::Process: exception occured during user lookup - '%S ( hr = 0x%X )', exiting...",
        com::ReasonOf(error), error.Error());
    return 0;
  }
}

}  // namespace dirrobot
