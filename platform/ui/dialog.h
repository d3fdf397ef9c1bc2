// A dialog: the controls of one dialog file, and the handlers that a derived class hangs on them.
#pragma once

#include <exception>
#include <memory>

#include "platform/ui/control.h"

namespace sys {
class Thread;
}

namespace ui {

class ListControl;

constexpr int kOk = 1, kCancel = 2;  // the two buttons, and what DoModal returns

class PLATFORM_API Dialog {
 public:
  explicit Dialog(int id, const Resources& resources = DefaultResources());
  virtual ~Dialog();
  Dialog(const Dialog&) = delete;
  Dialog& operator=(const Dialog&) = delete;

  int id() const { return element_.id; }
  const Element& element() const { return element_; }
  const Resources& resources() const { return resources_; }
  const std::u16string& title() const { return title_; }
  void SetTitle(std::u16string title);  // the view hears it as Change::kCaption of root()
  int help() const { return help_; }    // 0: none
  void SetHelp(int number) { help_ = number; }

  // Makes the controls, runs OnInitDialog and returns when the dialog has ended; the loop goes on meanwhile. The
  // controls can still be read afterwards.
  int DoModal();
  // The same for a caller that works while it is shown, and calls Loop::Pump now and then. EndDialog takes it away.
  void Open();
  bool EndDialog(int result);  // refused while the worker runs
  bool is_open() const { return open_; }

  // The controls. One that is not there, or of another kind, is a std::out_of_range that names it.
  bool has_controls() const { return root_ != nullptr; }
  bool Has(int id) const { return by_id_.contains(id); }
  Control& root() const;  // disabling it disables all
  Control& Item(int id) const;
  LabelControl& Label(int id) const;
  ButtonControl& Button(int id) const;
  EditControl& Edit(int id) const;
  ComboControl& Combo(int id) const;
  ListControl& Rows(int id) const;
  RangeControl& Slider(int id) const;
  RangeControl& Progress(int id) const { return Slider(id); }
  HtmlControl& Html(int id) const;
  WeekControl& Week(int id) const;
  Control* focused() const { return focused_; }  // as code has last asked
  void Enable(std::initializer_list<int> ids, bool enable) const;

  // Handlers last as long as the object, so constructors add them. They run in the order in which they were added.
  void On(Event event, std::initializer_list<int> ids, std::function<void()> handler);
  void On(Event event, std::initializer_list<int> ids, std::function<void(const Report&)> handler);
  void OnKey(int list, KeyCode key, std::function<void()> handler);
  void OnEvery(std::function<void(const Report&)> handler);

  // Runs `work` on a thread, which may touch no control, and then `done` on the loop, with what the work has thrown.
  // One at a time.
  void StartWorker(std::function<void()> work, std::function<void(std::exception_ptr)> done);
  bool working() const { return worker_ != nullptr; }
  bool handling() const { return handling_ > 0; }  // one of its handlers has not returned yet

  // Whether each field that a person can reach keeps to its limit; else he is told. The text is one of the resources.
  bool TextsFit();
  static constexpr int kTooLong = 20007;

  // Shows the message, focuses the field and selects its text. Always false.
  template <class... T>
  bool Refuse(int text_id, int field, const T&... values) {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    return RefuseWith(text_id, Item(field), text::Args(args, sizeof...(T)));
  }

 protected:
  virtual void OnInitDialog() {}
  virtual void OnOK() { EndDialog(kOk); }         // button 1
  virtual void OnCancel();                        // button 2, Escape and the close box
  virtual bool HasWork() const { return false; }  // that a person would miss: cancelling asks before it drops it
  virtual void OnDestroy() {}                     // the controls are still there

  void MakeControls();
  void DropControls();

 private:
  friend class ButtonControl;
  friend class Control;
  friend class ListControl;
  friend struct Person;
  struct Handler {
    std::optional<Event> event;
    std::vector<int> ids;
    std::function<void(const Report&)> run;
  };

  Control& Make(const Element& element, Control* parent, int& radio_group);
  template <class Wanted>
  Wanted& Find(int id, const char* kind) const;
  void Start(bool modal);
  void Finish();
  void Handle(const Report& report);
  bool RefuseWith(int text_id, Control& field, text::Args values);

  const Resources& resources_;
  const Element& element_;
  std::u16string title_;
  int help_;
  std::vector<std::unique_ptr<Control>> owned_;
  std::map<int, ListControl*> own_lists_;  // members of the derived class
  std::map<int, Control*> by_id_;
  Control* root_ = nullptr;
  Control* focused_ = nullptr;
  std::vector<Handler> handlers_;
  std::shared_ptr<sys::Thread> worker_;
  int handling_ = 0;
  bool open_ = false, modal_ = false, on_screen_ = false;
  int result_ = kCancel;
};

}  // namespace ui
