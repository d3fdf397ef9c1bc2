/*
 * Runs a dialog from its resource element to its result. Start makes the controls, lets
 * OnInitDialog fill them and opens the dialog on the host; reports from controls then come to
 * Handle, which runs the matching handlers. EndDialog stores the result, and Finish closes the
 * dialog on the host and calls OnDestroy. A modal dialog does this inside DoModal's loop, a
 * modeless one from EndDialog. Work on another thread comes back through the loop, and the dialog
 * can't be ended until then.
 */
#include "platform/ui/dialog.h"

#include "platform/system/threads.h"
#include "platform/ui/host.h"
#include "platform/ui/list.h"
#include "platform/ui/loop.h"
#include "platform/ui/scope.h"
#include "platform/ui/sheet.h"

namespace ui {
namespace {

std::unique_ptr<Control> NewControl(Kind kind) {
  // The range tests rely on the order of the values in Kind. Kinds without a class of their own,
  // such as rows and groups, get a plain Control.
  if (kind >= Kind::kGuide && kind <= Kind::kPicture) return std::make_unique<LabelControl>();
  if (kind >= Kind::kButton && kind <= Kind::kRadio) return std::make_unique<ButtonControl>();
  if (kind == Kind::kSlider || kind == Kind::kProgress) return std::make_unique<RangeControl>();
  if (kind == Kind::kEdit) return std::make_unique<EditControl>();
  if (kind == Kind::kCombo) return std::make_unique<ComboControl>();
  if (kind == Kind::kList) return std::make_unique<ListControl>();
  if (kind == Kind::kHtml) return std::make_unique<HtmlControl>();
  if (kind == Kind::kWeek) return std::make_unique<WeekControl>();
  return std::make_unique<Control>();
}

// Returns the limit that a field breaks, or null. Fields that are disabled or hidden are passed
// over, since a person couldn't shorten them, and so is a combo box with a chosen item.
const TextLimit* BrokenLimit(const Control& control) {
  if (!control.enabled() || !control.visible()) return nullptr;
  const auto broken = [](const auto& field) { return field.limit().Allows(field.text()) ? nullptr : &field.limit(); };
  if (control.kind() == Kind::kEdit) return broken(static_cast<const EditControl&>(control));
  if (control.kind() != Kind::kCombo) return nullptr;
  const auto& combo = static_cast<const ComboControl&>(control);
  return combo.selected() == ComboControl::kNone ? broken(combo) : nullptr;
}

}  // namespace

Dialog::Dialog(int id, const Resources& resources)
    : resources_(resources),
      element_(resources.Dialog(id)),
      title_(element_.text),
      help_(int(element_.Number("help"))) {
  // Only a real dialog gets the handling of OK and Cancel. Being added first, these handlers also
  // run before any added later for the same buttons.
  if (element_.kind != Kind::kDialog) return;
  On(Event::kClicked, {kOk}, [this] {
    if (TextsFit()) OnOK();
  });
  On(Event::kClicked, {kCancel}, [this] { OnCancel(); });
}

Dialog::~Dialog() {
  if (on_screen_) host().Close(*this);
}

void Dialog::SetTitle(std::u16string title) {
  title_ = std::move(title);
  if (root_) root_->SetCaption(title_);
}

void Dialog::MakeControls() {
  DropControls();
  int radio_group = 0;
  root_ = &Make(element_, nullptr, radio_group);
  root_->SetCaption(title_);
}

Control& Dialog::Make(const Element& element, Control* parent, int& radio_group) {
  const auto own = element.kind == Kind::kList ? own_lists_.find(element.id) : own_lists_.end();
  // Lists that the dialog already has are placed again, not made anew, and so are not in owned_.
  Control& control = own != own_lists_.end() ? *own->second : *owned_.emplace_back(NewControl(element.kind));
  control.Place(*this, element, parent);
  // The root and controls with id 0 can't be found by id. If an id occurs twice, the later control
  // is found.
  if (parent && element.id != 0) by_id_[element.id] = &control;
  // The counter is shared by the whole recursion and goes up at each button marked "first":
  // marked, unmarked, marked gives groups 1, 1 and 2.
  if (element.kind == Kind::kRadio)
    static_cast<ButtonControl&>(control).radio_group_ = radio_group += element.Has("first");
  for (const Element& child : element.children) {
    // Items and columns are data of the control above them and get no control.
    if (child.kind != Kind::kItem && child.kind != Kind::kColumn) Make(child, &control, radio_group);
  }
  return control;
}

void Dialog::DropControls() {
  for (const auto& [id, list] : own_lists_) {
    Control& control = *list;
    // Lists not in use are skipped. Clearing the dialog first also means that nothing the reset
    // does can be reported.
    if (!std::exchange(control.dialog_, nullptr)) continue;
    control.parent_ = nullptr;
    control.watcher_ = nullptr;
    control.children_.clear();
    control.Reset();
  }
  // The pointers into owned_ go before the controls they point to.
  root_ = focused_ = nullptr;
  by_id_.clear();
  owned_.clear();
}

void Dialog::Start(bool modal) {
  MakeControls();
  result_ = kCancel;
  // Set before OnInitDialog, so that EndDialog works from within it. The host then never gets to
  // see the dialog.
  open_ = true;
  modal_ = modal;
  OnInitDialog();
  on_screen_ = open_;  // OnInitDialog may have ended it
  if (on_screen_) host().Open(*this, modal);
}

void Dialog::Finish() {
  open_ = false;
  // The flag is cleared as it is read, so the destructor doesn't close the dialog a second time.
  // The controls stay, and their values can still be read.
  if (std::exchange(on_screen_, false)) host().Close(*this);
  OnDestroy();
}

int Dialog::DoModal() {
  try {
    Start(true);
    // Runs the loop here until EndDialog clears open_; only then does the caller go on.
    Loop::RunUntil([this] { return !open_; });
  } catch (...) {
    Loop::RunUntil([this] { return !working(); });  // the worker uses what our caller is about to destroy
    Finish();
    throw;
  }
  Finish();
  return result_;
}

void Dialog::Open() {
  Start(false);
}

void Dialog::OnCancel() {
  // The question comes only when there is work to lose, and any answer but yes keeps the dialog
  // open.
  if (!HasWork() || host().ShowBox(MakeBox(resources_, Sheet::kDiscardQuestion, Icon::kQuestion)) == kYes)
    EndDialog(kCancel);
}

// False only while a worker runs. Ending a dialog that has already ended is fine and keeps the
// first result.
bool Dialog::EndDialog(int result) {
  if (working()) return false;
  if (!std::exchange(open_, false)) return true;
  result_ = result;
  // A modal dialog is finished by DoModal, once its loop has returned.
  if (!modal_) Finish();
  return true;
}

Control& Dialog::root() const {
  if (!root_) throw std::out_of_range(text::Format("dialog %d is not shown", id()));
  return *root_;
}

// A control of the wrong class is treated like a missing one: both throw, with the dialog, the
// kind and the id in the message.
template <class Wanted>
Wanted& Dialog::Find(int id, const char* kind) const {
  const auto found = by_id_.find(id);
  auto* control = found == by_id_.end() ? nullptr : dynamic_cast<Wanted*>(found->second);
  if (!control) throw std::out_of_range(text::Format("dialog %d has no %s %d", this->id(), kind, id));
  return *control;
}

// clang-format off
Control& Dialog::Item(int id) const { return Find<Control>(id, "control"); }
LabelControl& Dialog::Label(int id) const { return Find<LabelControl>(id, "label"); }
ButtonControl& Dialog::Button(int id) const { return Find<ButtonControl>(id, "button"); }
EditControl& Dialog::Edit(int id) const { return Find<EditControl>(id, "edit"); }
ComboControl& Dialog::Combo(int id) const { return Find<ComboControl>(id, "combo box"); }
ListControl& Dialog::Rows(int id) const { return Find<ListControl>(id, "list"); }
RangeControl& Dialog::Slider(int id) const { return Find<RangeControl>(id, "slider or progress bar"); }
HtmlControl& Dialog::Html(int id) const { return Find<HtmlControl>(id, "HTML view"); }
WeekControl& Dialog::Week(int id) const { return Find<WeekControl>(id, "week grid"); }
// clang-format on

void Dialog::Enable(std::initializer_list<int> ids, bool enable) const {
  // An unknown id throws, and the controls before it in the list stay changed.
  for (const int id : ids) Item(id).Enable(enable);
}

void Dialog::On(Event event, std::initializer_list<int> ids, std::function<void()> handler) {
  On(event, ids, [handler = std::move(handler)](const Report&) { handler(); });
}

void Dialog::On(Event event, std::initializer_list<int> ids, std::function<void(const Report&)> handler) {
  handlers_.push_back({event, ids, std::move(handler)});
}

void Dialog::OnKey(int list, KeyCode key, std::function<void()> handler) {
  On(Event::kKey, {list}, [key, handler = std::move(handler)](const Report& report) {
    if (report.key == key) handler();
  });
}

void Dialog::OnEvery(std::function<void(const Report&)> handler) {
  // No event means that every report matches, whatever its id.
  handlers_.push_back({std::nullopt, {}, std::move(handler)});
}

void Dialog::Handle(const Report& report) {
  const Counted counted(handling_);
  // By index, and with the size read anew each time, because a handler may add others and so move
  // the vector. One added now still gets this report if it matches.
  for (size_t i = 0; i < handlers_.size(); ++i) {
    const Handler& handler = handlers_[i];
    if (handler.event && (handler.event != report.event || std::ranges::count(handler.ids, report.id) == 0)) continue;
    std::function(handler.run)(report);  // a copy, for it may add handlers
  }
}

void Dialog::StartWorker(std::function<void()> work, std::function<void(std::exception_ptr)> done) {
  if (working()) throw std::logic_error(text::Format("dialog %d has a worker already", id()));
  // Tells finish whether the dialog still has this worker. It is filled in only after the thread
  // has been made, which is early enough because finish runs from the loop and not on the worker's
  // thread.
  auto self = std::make_shared<std::weak_ptr<sys::Thread>>();
  const auto finish = [this, self, done = std::move(done)](std::exception_ptr fault) {
    if (self->expired()) return;  // with the dialog
    // Cleared before `done` runs, so that `done` may end the dialog or start the next worker.
    worker_.reset();
    const Counted counted(handling_);
    done(fault);
  };
  *self = worker_ = std::make_shared<sys::Thread>(
      [work = std::move(work), finish] { Loop::Post([finish, fault = Caught(work)] { finish(fault); }); });
}

bool Dialog::TextsFit() {
  for (const auto& control : owned_) {
    if (const TextLimit* const limit = BrokenLimit(*control)) {
      const text::Arg most[] = {DWORD(limit->most())};
      // Stops at the first field that is too long, so a person sees one message at a time.
      return RefuseWith(kTooLong, *control, most);
    }
  }
  return true;
}

// Shows the message, then puts the focus on the field, with an edit's text selected for retyping.
// The result is always false, so a check can return it directly.
bool Dialog::RefuseWith(int text_id, Control& field, text::Args values) {
  host().ShowBox(MakeBox(resources_, text_id, Icon::kWarning, values));
  field.Focus();
  if (field.kind() == Kind::kEdit) static_cast<EditControl&>(field).SelectAll();
  return false;
}

}  // namespace ui
