/*
 * Chooses a picker by the name of the source and passes the calls on to it. Initialize has to
 * succeed first: until then there is no picker, Launch gives false and the getters give nothing.
 * After Launch the getters read the picker's list of picked entries, which its dialog fills when
 * it ends with OK.
 */
#include "console/addrbook/address_book.h"

#include "console/addrbook/picker.h"
#include "platform/text/compare.h"

COrvelAddrBook::COrvelAddrBook() = default;
// Defined here, where Picker is a complete type, because the unique_ptr needs that to delete it.
COrvelAddrBook::~COrvelAddrBook() = default;

bool COrvelAddrBook::Initialize(DWORD flags, std::u16string_view source) {
  try {
    addrbook::OwnResources();
  } catch (const std::runtime_error&) {
    return false;
  }
  const auto is = [&](std::u16string_view name) { return text::EqualNoCase(source, name); };
  if (is(u"ADO")) picker_ = addrbook::NewUserPicker(flags);
  if (is(u"AD") || is(u"ORVELADCACHE")) picker_ = addrbook::NewDirectoryPicker(flags, false);
  if (is(u"QUARANTINE")) picker_ = addrbook::NewDirectoryPicker(kUsers | kGroups | kSeveral, true);
  return picker_ != nullptr;
}

bool COrvelAddrBook::Launch() {
  return picker_ && picker_->Launch();
}

void COrvelAddrBook::AskBeforeNewUsers(std::function<bool(const std::vector<std::u16string>&)> agrees) {
  if (picker_) picker_->may_store = std::move(agrees);
}

void COrvelAddrBook::Uninitialize() {
  if (picker_) picker_->Uninitialize();
}

size_t COrvelAddrBook::GetNumEntries() const {
  return picker_ ? picker_->picked.size() : 0;
}

std::optional<std::u16string> COrvelAddrBook::GetID(size_t index) const {
  // No picker and an empty list both give nothing; once there are entries, at() throws for an
  // index past the last.
  return GetNumEntries() ? picker_->picked.at(index).id : std::nullopt;
}

std::optional<std::u16string> COrvelAddrBook::GetDisplay(size_t index) const {
  return GetNumEntries() ? picker_->picked.at(index).display : std::nullopt;
}

std::optional<std::u16string> COrvelAddrBook::GetSAMAccount(size_t index) const {
  return GetNumEntries() ? picker_->picked.at(index).account : std::nullopt;
}

std::optional<COrvelAddrBook::SecurityUser> COrvelAddrBook::GetSecurityUser(size_t index) const {
  return GetNumEntries() ? picker_->picked.at(index).security : std::nullopt;
}
