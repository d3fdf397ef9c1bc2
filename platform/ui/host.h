// All that needs a person or a screen. The view is one host, the tests' script another.
#pragma once

#include <optional>

#include "platform/ui/resources.h"

namespace ui {

class Control;
class Dialog;
class Sheet;

enum class Icon { kInformation, kWarning, kError, kQuestion };

struct Box {
  int id = 0;  // of its text
  Icon icon = Icon::kInformation;
  std::u16string text = {};
  std::vector<std::u16string> buttons = {};  // none: OK. The last one is what Escape chooses
  size_t preset = 0;                         // the button that Enter chooses
  std::u16string title = {};                 // empty: the program's name
};

struct FileRequest {
  enum class For { kOpening, kSaving, kAppending /* a file that may exist */, kFolder };
  struct Filter {
    std::u16string name, patterns;  // as in "*.txt *.xml"
  };
  For purpose = For::kOpening;
  std::u16string title = {};
  std::vector<Filter> filters = {};
  std::string start = {};            // a folder or a file
  std::string extension = {};        // without the dot, for a name that is typed without one
  std::u16string tick_caption = {};  // of a check box in the chooser; empty: none
  bool ticked = false;
};
struct FileChoice {
  std::string path;
  bool ticked = false;
};

struct MenuItem {
  int id = 0;  // 0: a separator
  std::u16string text = {};
  bool enabled = true;
};

class Host {
 public:
  virtual ~Host() = default;

  // These return at once. A dialog or wizard keeps the person out of all other windows until it is closed; `modal` is
  // false for a dialog that only accompanies its caller's work. After Close the host watches none of its controls.
  virtual void Open(Dialog& dialog, bool modal) = 0;
  virtual void Close(Dialog& dialog) = 0;
  virtual void Open(Sheet& sheet) = 0;
  virtual void Raise(Sheet& sheet) = 0;
  virtual void Close(Sheet& sheet) = 0;

  virtual size_t ShowBox(const Box& box) = 0;      // which button
  virtual void ShowNotice(const Box& notice) = 0;  // in its bar; without text, the one with that id goes
  virtual std::optional<FileChoice> ChooseFile(const FileRequest& request) = 0;
  virtual int PopUp(const std::vector<MenuItem>& items, const Control& at) = 0;  // the item's id, or 0
  virtual void ShowHelp(int number) = 0;
  virtual bool OpenAddress(std::u16string_view address) = 0;  // in the person's browser; the caller has checked it

  // For the loop. Lets the windows work, and returns when they have, a descriptor is readable or the time is up.
  virtual void WaitForEvents(std::span<const int> descriptors, DWORD milliseconds) = 0;
  // While it holds, the windows that are open are drawn but take no input. Calls nest.
  virtual void SetWaiting(bool waiting) = 0;
};

PLATFORM_API void SetHost(Host* host);
PLATFORM_API Host& host();

// A box with a numbered text. A question's text ends in the words of its buttons: "Remove them? [Remove|*Keep]". Enter
// chooses the one with the star, or else the first.
PLATFORM_API Box MakeBox(const Resources& resources, int text_id, Icon icon, text::Args values = {});
template <class... T>
Box MakeBox(int text_id, Icon icon, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return MakeBox(DefaultResources(), text_id, icon, text::Args(args, sizeof...(T)));
}

template <class... T>
void Inform(int text_id, const T&... values) {
  host().ShowBox(MakeBox(text_id, Icon::kInformation, values...));
}
template <class... T>
void Warn(int text_id, const T&... values) {
  host().ShowBox(MakeBox(text_id, Icon::kWarning, values...));
}
template <class... T>
void ShowError(int text_id, const T&... values) {
  host().ShowBox(MakeBox(text_id, Icon::kError, values...));
}

enum Answer : size_t { kYes, kNo };  // the first and the second button
template <class... T>
bool Ask(int text_id, const T&... values) {
  return host().ShowBox(MakeBox(text_id, Icon::kQuestion, values...)) == kYes;
}

// A menu of the resources at a control; the chosen item's id, or 0.
PLATFORM_API int PopUp(int menu_id, const Control& at, const std::vector<int>& disabled = {});

}  // namespace ui
