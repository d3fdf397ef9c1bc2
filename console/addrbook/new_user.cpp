/*
 * Asks for the address of a new user and closes with OK only when its syntax holds. The text is
 * cut at its first "@": IsLocalPart checks what stands before, IsDomain what follows. Both go byte
 * by byte through UTF-8, where a character beyond ASCII has bytes above 0x7F and is refused.
 */
#include "console/addrbook/new_user.h"

#include "common/wildcards/wildcards.h"
#include "console/addrbook/picker.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace addrbook {
namespace {

enum { kAddress = 216, kNoAddress = 2 };

bool MayBeginLocalPart(BYTE c) {
  return c >= 0x20 && c <= 0x7F && c != '@';
}

bool IsLocalCharacter(BYTE c) {
  return MayBeginLocalPart(c) && c != '*';
}

bool IsLocalPart(std::string_view part) {
  if (part.starts_with('"')) {
    // The closing quote is sought from position 2, so there is at least one character between the
    // quotes, and it has to be the last of the part.
    if (part.size() < 3 || part.find('"', 2) != part.size() - 1) return false;
    part = part.substr(1, part.size() - 2);
  }
  return !part.empty() && MayBeginLocalPart(part[0]) && std::ranges::all_of(part.substr(1), IsLocalCharacter);
}

bool IsDomain(std::string_view domain) {
  if (domain.empty() || domain.starts_with('.') || domain.ends_with('.') || domain.find("..") != domain.npos)
    return false;
  return std::ranges::all_of(domain, [](char c) { return c != ' ' && IsLocalCharacter(c); });
}

}  // namespace

bool IsValidAddressA(std::string_view text) {
  text = text::Trim(text);
  const size_t at = text.find('@');
  return at != text.npos && IsLocalPart(text.substr(0, at)) && IsDomain(text.substr(at + 1));
}

CNewUserAddressDlg::CNewUserAddressDlg() : Dialog(10022, OwnResources()) {}

void CNewUserAddressDlg::OnOK() {
  address = text::Trim(Edit(kAddress).text());
  const auto is_foreign = [](char16_t unit) { return unit > 0x7F; };
  // ASCII addresses stay as typed.
  if (std::ranges::any_of(address, is_foreign)) address = PlainEntry(address);  // ann@bücher.example
  if (IsValidAddressA(text::ToUtf8(address))) {
    EndDialog(ui::kOk);
    return;
  }
  ShowMessage(kNoAddress);
  Edit(kAddress).Focus();
}

}  // namespace addrbook
