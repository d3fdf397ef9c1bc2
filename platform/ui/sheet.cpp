/*
 * Keeps one page of a set in front, and carries the set from opening to storing or dropping. Begin
 * ties the pages to the sheet and shows the first; Release runs their OnDestroy and unties them,
 * so that they can serve another sheet. Turn and Next ask the page in front through Leave before
 * Activate brings the other one, while Back asks nothing. stepping_ counts the steps under way,
 * and busy() reads it, so that a page's handler can't close the sheet that is calling it.
 */
#include "platform/ui/sheet.h"

#include "platform/ui/host.h"
#include "platform/ui/loop.h"
#include "platform/ui/scope.h"

namespace ui {

void Page::SetModified(bool modified) {
  modified_ = modified;
  if (sheet_) sheet_->Notify();
}

Sheet::Sheet(std::u16string title, std::vector<Page*> pages) : title_(std::move(title)), pages_(std::move(pages)) {}

// A sheet destroyed while open still calls into its pages, so they must outlive it. closed_ isn't
// called on this way.
Sheet::~Sheet() {
  if (!open_) return;
  host().Close(*this);
  Release();
}

bool Sheet::modified() const {
  return std::ranges::any_of(pages_, &Page::modified);
}

bool Sheet::busy() const {
  return stepping_ > 0 || std::ranges::any_of(pages_, [](Page* page) { return page->working() || page->handling(); });
}

void Sheet::Notify() const {
  if (watcher_) watcher_();
}

size_t Sheet::IndexOf(int dialog_id) const {
  const auto found = std::ranges::find(pages_, dialog_id, &Page::id);
  if (found == pages_.end()) throw std::out_of_range(text::Format("the sheet has no page %d", dialog_id));
  return found - pages_.begin();
}

void Sheet::Begin(size_t first_page) {
  for (Page* page : pages_) {
    page->sheet_ = this;
    page->modified_ = false;
  }
  trail_.clear();
  result_ = kCancel;
  // A first page that throws must not leave the pages pointing to a sheet that never opened, so
  // they are untied before the exception goes on.
  if (const std::exception_ptr fault = Caught([&] { Activate(first_page); })) {
    Release();
    std::rethrow_exception(fault);
  }
  // Set before the host is called, as a host may play a whole wizard inside Open, and Next, Back
  // and Finish refuse while this is false.
  open_ = true;
  host().Open(*this);
}

void Sheet::Open(std::function<void()> closed, size_t first_page) {
  closed_ = std::move(closed);
  Begin(first_page);
}

void Sheet::Raise() {
  if (open_) host().Raise(*this);
}

void Sheet::Activate(size_t index) {
  const Counted counted(stepping_);
  Page& next = *pages_.at(index);
  const bool last = index + 1 == pages_.size();
  // The trail must be up to date before this call: Next pushes and Back pops first. On the first
  // of three pages, with an empty trail, only `next` is on; on the third only `finish` and, after
  // a Next, `back`.
  buttons_ = {.back = !trail_.empty(), .next = !last, .finish = last};
  if (!next.has_controls()) {
    next.MakeControls();
    next.OnInitDialog();
  }
  // Moved only after OnInitDialog has returned, so a page that throws there leaves the old one in
  // front. OnSetActive comes last and may replace the buttons set above.
  current_ = index;
  Notify();
  next.OnSetActive();
}

bool Sheet::Leave() {
  const Counted counted(stepping_);
  return page().TextsFit() && page().OnKillActive();
}

bool Sheet::Turn(size_t index) {
  if (!open_ || wizard_) return false;
  if (index == current_) return true;
  if (!Leave()) {
    // Nothing has changed, but a view that has already moved its tab learns here that it must go
    // back.
    Notify();
    return false;
  }
  Activate(index);
  return true;
}

Page& Sheet::Show(int dialog_id) {
  if (page().id() != dialog_id && !Turn(IndexOf(dialog_id)))
    throw std::runtime_error(text::Format("page %d refuses to be left", page().id()));
  return page();
}

bool Sheet::Apply() {
  // handling() is not asked, unlike in busy(), so a page's own handler may apply. Ok is stricter,
  // since it also closes.
  if (!open_ || stepping_ > 0 || std::ranges::any_of(pages_, &Page::working) || !Leave()) return false;
  const Counted counted(stepping_);
  for (size_t i = 0; i < pages_.size(); ++i) {
    if (!pages_[i]->has_controls()) continue;
    if (!pages_[i]->OnApply()) {
      // The page that refuses is brought to the front without asking the current one again. If the
      // second of three refuses, the first stays stored and unmodified, and the third isn't asked.
      if (i != current_) Activate(i);
      return false;
    }
    pages_[i]->SetModified(false);
  }
  return true;
}

bool Sheet::Ok() {
  // Asked again because OnApply may have started a worker, whose page must not lose its controls.
  if (busy() || !Apply() || busy()) return false;
  Close(kOk);
  return true;
}

bool Sheet::Cancel() {
  if (!open_ || busy()) return false;
  if (modified()) {
    // Makes the sheet busy while the question is up, so a second Cancel or a Discard from
    // elsewhere is refused. It ends with this block, or the Discard below would be refused too.
    const Counted counted(stepping_);
    if (host().ShowBox(MakeBox(page().resources(), kDiscardQuestion, Icon::kQuestion)) != kYes) return false;
  }
  return Discard();
}

bool Sheet::Discard() {
  if (!open_ || busy()) return false;
  Close(kCancel);
  return true;
}

void Sheet::Close(int result) {
  result_ = result;
  open_ = false;
  host().Close(*this);
  watcher_ = nullptr;
  Release();
  // Moved into a local first, because the call may delete the sheet; no member may be touched
  // after it.
  if (const std::function<void()> closed = std::exchange(closed_, nullptr)) closed();
}

void Sheet::Release() {
  for (Page* page : pages_) {
    // OnDestroy has to run before DropControls, while the page can still read its controls.
    if (page->has_controls()) page->OnDestroy();
    page->DropControls();
    page->sheet_ = nullptr;
    page->modified_ = false;
  }
}

int Sheet::DoModal() {
  wizard_ = true;
  const std::exception_ptr fault = Caught([this] {
    Begin(0);
    Loop::RunUntil([this] { return !open_; });
  });
  if (open_) Close(kCancel);  // while the pages, members of a derived class, are still there
  if (fault) std::rethrow_exception(fault);
  return result_;
}

void Sheet::SetWizardButtons(WizardButtons buttons) {
  buttons_ = buttons;
  Notify();
}

bool Sheet::Back() {
  if (!open_ || busy() || !buttons_.back || trail_.empty()) return false;
  const size_t index = trail_.back();
  trail_.pop_back();
  Activate(index);
  return true;
}

bool Sheet::Next() {
  if (!open_ || busy() || !buttons_.next || !Leave()) return false;
  const Counted counted(stepping_);
  const int id = page().OnWizardNext();
  if (id == Page::kStay) return false;
  const size_t index = id == Page::kNeighbour ? current_ + 1 : IndexOf(id);
  // The trail holds the way taken, not the order of the pages: a jump from page 0 to page 3 pushes
  // 0, and Back then returns to 0 and not to 2.
  trail_.push_back(current_);
  Activate(index);
  return true;
}

bool Sheet::Finish() {
  if (!open_ || busy() || !buttons_.finish || !Leave()) return false;
  if (const Counted counted(stepping_); !page().OnWizardFinish()) return false;
  Close(kOk);
  return true;
}

}  // namespace ui
