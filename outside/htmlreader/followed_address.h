// Where a mail program goes with an address that a page names.
#pragma once

#include <string>
#include <string_view>

namespace html {

// What may stand in front of the "@" of an address, beside letters and digits.
constexpr std::string_view kAccountSigns = "-._~!$&()*+,;=:%@";

// The address with its host as it is looked up; empty for one without a host, or with one that DNS has no room for.
std::u16string AsFollowed(std::u16string_view address);

// A page may call a link by the end of its address only, which then begins like its base; without one, "//host/" is
// whole. The base is as AsFollowed gives it.
std::u16string Completed(std::u16string_view address, std::u16string_view base);
// The same for any link of the page, as it is followed; empty for one that leads nowhere.
std::u16string Followed(std::u16string_view address, std::u16string_view base);

}  // namespace html
