// The view's own words, of strings.txt, and the library that holds them with the icons and the help.
#pragma once

#include "console/view/look.h"
#include "platform/ui/host.h"

namespace view {

// clang-format off
enum class Word {
  kOk = 20700, kCancel, kApply, kHelp, kBack, kNext, kFinish, kStep,
  kFileMenu = 20710, kActionMenu, kHelpMenu, kQuit, kSettings, kProduct, kRename, kRemove, kHelpOnThis, kContents, kAbout,
  kVersion, kFeatures, kForward, kHelpTitle, kFind, kEmptyFolder, kOnTheWeb, kOpenInBrowser, kUnreadable, kNoBrowser,
  kFailed, kDays, kWeekTip, kDismiss, kReadMore,
  kNotOnThisPage = 20740, kNotInTheHelp,
};
// clang-format on

inline const ui::Resources& Library() {
  return ui::Resources::Of("cfgconsoleres.dll");
}

template <class... T>
QString Say(Word word, const T&... values) {
  return ToQt(text::Format(Library().Text(int(word)), values...));
}

inline ui::Box MessageOf(Word word, ui::Icon icon, std::u16string_view value) {
  return {.id = int(word), .icon = icon, .text = Say(word, value).toStdU16String()};
}

}  // namespace view
