// The host of the tests: it plays the person. Every box, dialog, chooser and menu must have been expected, in the order
// in which they come, and every expected one must come; else the test fails.
#pragma once

#include <deque>
#include <functional>

#include "platform/ui/host.h"

namespace ui {

// It is the host as long as it exists.
class ScriptedHost : public Host {
 public:
  ScriptedHost();
  ~ScriptedHost() override;

  void ExpectBox(int text_id, size_t button = kYes);
  // The script runs when the dialog is up, and ends it; a dialog whose worker runs may end itself later. A dialog that
  // only accompanies work need not be expected. What a script causes is expected before it, or in it.
  void ExpectDialog(int id, std::function<void(Dialog&)> script);
  void ExpectEntry(int dialog_id, int edit, std::u16string text);  // it is typed into that field, and then OK
  void ExpectWizard(std::function<void(Sheet&)> script);
  void ExpectFile(std::optional<FileChoice> choice);  // nothing: cancelled
  void ExpectMenu(int item_id);
  void Verify();  // nothing is left to come

  // What has been shown so far.
  std::vector<Box> boxes, notices;
  std::vector<FileRequest> file_requests;
  std::vector<MenuItem> last_menu;
  std::vector<int> help_numbers;
  std::vector<std::u16string> addresses;
  std::vector<Sheet*> sheets;  // open ones; the one in front is last

  void Open(Dialog& dialog, bool modal) override;
  void Close(Dialog& dialog) override;
  void Open(Sheet& sheet) override;
  void Raise(Sheet& sheet) override;
  void Close(Sheet& sheet) override;
  size_t ShowBox(const Box& box) override;
  void ShowNotice(const Box& notice) override { notices.push_back(notice); }
  std::optional<FileChoice> ChooseFile(const FileRequest& request) override;
  int PopUp(const std::vector<MenuItem>& items, const Control& at) override;
  void ShowHelp(int number) override { help_numbers.push_back(number); }
  bool OpenAddress(std::u16string_view address) override;
  void WaitForEvents(std::span<const int> descriptors, DWORD milliseconds) override;
  void SetWaiting(bool) override {}

 private:
  struct Expected {
    std::string what;  // as in "box 127"
    size_t answer = 0;
    std::function<void(Dialog&)> dialog = {};
    std::function<void(Sheet&)> wizard = {};
    std::optional<FileChoice> file = {};
  };
  void Expect(Expected expected);
  std::optional<Expected> Take(const std::string& what, const std::string& detail);
  void Play(const std::function<void()>& script);

  std::deque<Expected> expected_;
  std::vector<size_t> later_;        // for each running script: how many at the end were expected before it began
  std::vector<Dialog*> waited_for_;  // modal dialogs whose script has ended
};

}  // namespace ui
