/*
 * Plays the person from a queue of expectations. Whatever the program shows goes through Take,
 * which compares it with the front of the queue by kind and number, and a mismatch fails the test
 * without stopping it. Scripts run at once, inside the call that opened their dialog or wizard,
 * and may cause and expect further things, so later_ notes where the expectations of each running
 * script belong. Waits without end are cut short, so a forgotten dialog can't hang the tests.
 */
#include "platform/ui/testing/scripted_host.h"

#include <gtest/gtest.h>
#include <poll.h>

#include "platform/system/wait.h"
#include "platform/text/convert.h"
#include "platform/ui/sheet.h"
#include "platform/ui/user.h"

namespace ui {
namespace {

// Milliseconds. A dialog without a worker waits for nothing but a last message.
constexpr int kPatience = 120'000, kPatienceWithIdleDialog = 10'000;

std::string Named(const char* kind, int id) {
  return text::Format("%s %d", kind, id);
}

}  // namespace

ScriptedHost::ScriptedHost() {
  SetHost(this);
}

ScriptedHost::~ScriptedHost() {
  Verify();
  SetHost(nullptr);
}

void ScriptedHost::Verify() {
  for (const Expected& expected : expected_) ADD_FAILURE() << expected.what << " was expected and did not come";
  // Emptied so that the destructor doesn't report the same ones again after a test has called this
  // itself.
  expected_.clear();
}

void ScriptedHost::Expect(Expected expected) {
  // What a running script expects comes before what was waiting when it began. With B still
  // waiting, later_.back() is 1, so C goes in before B, and a following D between C and B. Outside
  // a script it goes to the end.
  expected_.insert(expected_.end() - (later_.empty() ? 0 : later_.back()), std::move(expected));
}

void ScriptedHost::ExpectBox(int text_id, size_t button) {
  Expect({.what = Named("box", text_id), .answer = button});
}

void ScriptedHost::ExpectDialog(int id, std::function<void(Dialog&)> script) {
  Expect({.what = Named("dialog", id), .dialog = std::move(script)});
}

void ScriptedHost::ExpectEntry(int dialog_id, int edit, std::u16string text) {
  // The script runs after this function has returned, so it holds copies of the number and the
  // text.
  ExpectDialog(dialog_id, [=](Dialog& dialog) {
    user::Type(dialog.Edit(edit), text);
    user::Click(dialog.Button(kOk));
  });
}

void ScriptedHost::ExpectWizard(std::function<void(Sheet&)> script) {
  Expect({.what = "a wizard", .wizard = std::move(script)});
}

void ScriptedHost::ExpectFile(std::optional<FileChoice> choice) {
  Expect({.what = "a file chooser", .file = std::move(choice)});
}

void ScriptedHost::ExpectMenu(int item_id) {
  Expect({.what = "a menu", .answer = size_t(item_id)});
}

std::optional<ScriptedHost::Expected> ScriptedHost::Take(const std::string& what, const std::string& detail) {
  // On a mismatch the queue stays as it is, so the expected one can still come later.
  if (expected_.empty() || expected_.front().what != what) {
    ADD_FAILURE() << what << " (" << detail << ") came where "
                  << (expected_.empty() ? "nothing" : expected_.front().what) << " was expected";
    return std::nullopt;
  }
  Expected expected = std::move(expected_.front());
  expected_.pop_front();
  // A script may also use up what was expected before it began. The marks shrink along with the
  // queue, or Expect would count back past its beginning.
  for (size_t& later : later_) later = std::min(later, expected_.size());
  return expected;
}

void ScriptedHost::Play(const std::function<void()>& script) {
  later_.push_back(expected_.size());
  script();
  later_.pop_back();
}

void ScriptedHost::Open(Dialog& dialog, bool modal) {
  const std::string what = Named("dialog", dialog.id());
  // A modeless dialog that is not next in the queue is left alone, without a failure.
  if (!modal && (expected_.empty() || expected_.front().what != what)) return;
  if (const std::optional<Expected> expected = Take(what, text::ToUtf8(dialog.title()))) {
    Play([&] { expected->dialog(dialog); });
  } else {
    // Nobody will answer an unexpected dialog, so it is cancelled here rather than waited for.
    dialog.EndDialog(kCancel);
  }
  // Entered only after the script, so that a wait inside the script isn't blamed on this dialog.
  if (modal) waited_for_.push_back(&dialog);
}

void ScriptedHost::Close(Dialog& dialog) {
  std::erase(waited_for_, &dialog);
}

void ScriptedHost::Open(Sheet& sheet) {
  sheets.push_back(&sheet);
  if (!sheet.is_wizard()) return;
  if (const std::optional<Expected> expected = Take("a wizard", text::ToUtf8(sheet.title()))) {
    Play([&] { expected->wizard(sheet); });
    EXPECT_FALSE(sheet.is_open()) << "the script has left the wizard open";
  }
  // Ends a wizard that wasn't expected or that its script left open. After a finished one it does
  // nothing, as the sheet is closed by then.
  sheet.Discard();
}

void ScriptedHost::Raise(Sheet& sheet) {
  // Taken out first, so that the sheet stands in the list once and last, as the one in front.
  Close(sheet);
  sheets.push_back(&sheet);
}

void ScriptedHost::Close(Sheet& sheet) {
  std::erase(sheets, &sheet);
}

size_t ScriptedHost::ShowBox(const Box& box) {
  boxes.push_back(box);
  // An unexpected box gets its last button: 1 of two. A box without buttons counts as having one,
  // which gives 0 and keeps the subtraction from wrapping round.
  const size_t last = std::max<size_t>(box.buttons.size(), 1) - 1;
  const std::optional<Expected> expected = Take(Named("box", box.id), text::ToUtf8(box.text));
  if (!expected) return last;
  EXPECT_LE(expected->answer, last) << "box " << box.id << " has no such button";
  return expected->answer;
}

std::optional<FileChoice> ScriptedHost::ChooseFile(const FileRequest& request) {
  file_requests.push_back(request);
  const std::optional<Expected> expected = Take("a file chooser", text::ToUtf8(request.title));
  return expected ? expected->file : std::nullopt;
}

int ScriptedHost::PopUp(const std::vector<MenuItem>& items, const Control& at) {
  last_menu = items;
  const std::optional<Expected> expected = Take("a menu", Named("at control", at.id()));
  // An expected 0 means that the menu is closed without a choice, which is no failure.
  if (!expected || expected->answer == 0) return 0;
  const auto item = std::ranges::find(items, int(expected->answer), &MenuItem::id);
  if (item != items.end() && item->enabled) return item->id;
  ADD_FAILURE() << "the menu's item " << expected->answer << " can't be chosen";
  return 0;
}

bool ScriptedHost::OpenAddress(std::u16string_view address) {
  addresses.emplace_back(address);
  return true;
}

void ScriptedHost::WaitForEvents(std::span<const int> descriptors, DWORD milliseconds) {
  std::vector<pollfd> entries;
  for (const int descriptor : descriptors) entries.push_back({descriptor, POLLIN, 0});
  const bool endless = milliseconds == sys::kInfinite;
  // Only the innermost dialog whose script has ended counts. If its worker runs, it may still end
  // itself, and gets the longer time.
  const Dialog* idle = waited_for_.empty() || waited_for_.back()->working() ? nullptr : waited_for_.back();
  if (descriptors.size() > 1) idle = nullptr;  // a wait for something else
  const int time = !endless ? int(milliseconds) : idle ? kPatienceWithIdleDialog : kPatience;
  // poll gives 0 when the time is over. That is normal for a wait with a limit, but in an endless
  // one it means that nothing will come: after 10 seconds the idle dialog is named, otherwise
  // after 120 the loop itself.
  if (poll(entries.data(), entries.size(), time) == 0 && endless)
    throw std::runtime_error(idle ? Named("the script has left open dialog", idle->id()) : "the loop waits in vain");
}

}  // namespace ui
