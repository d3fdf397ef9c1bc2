// Keeps the password of a command mail out of replies and logs. It does not rely on the parser, for a mail that is
// answered is usually a wrong one: what follows "PASSWORD", in any case, is hidden up to the line's end or the next
// command.
#pragma once

#include <string>
#include <string_view>

namespace dirrobot {

bool MentionsPassword(std::u16string_view text);
std::u16string MaskPasswords(std::u16string_view text);
// The same for a part, which is a view into the text.
std::u16string MaskPasswords(std::u16string_view text, std::u16string_view part);

}  // namespace dirrobot
