// Property sheets and wizards: pages that are shown one at a time, and stored together.
#pragma once

#include "platform/ui/dialog.h"

namespace ui {

class Sheet;

// A page outlives its sheets. Its controls are made anew, and OnInitDialog runs, when a sheet first shows it.
class PLATFORM_API Page : public Dialog {
 public:
  using Dialog::Dialog;

  Sheet* sheet() const { return sheet_; }  // null while it is in none
  bool modified() const { return modified_; }
  void SetModified(bool modified = true);  // a successful OnApply clears it

  // What the page shows may have been changed elsewhere. None of its handlers and workers runs. False: it has to ask a
  // server first, and wants to be told again in a moment.
  virtual bool OnRefresh() { return true; }

 protected:
  static constexpr int kNeighbour = 0, kStay = -1;

  virtual void OnSetActive() {}
  virtual bool OnKillActive() { return true; }  // false: the page stays in front
  virtual bool OnApply() { return true; }       // of every page that was shown, modified or not; false refuses

  // In a wizard: the dialog id of the page to go to, kNeighbour or kStay. Going back asks the page nothing.
  virtual int OnWizardNext() { return kNeighbour; }
  virtual bool OnWizardFinish() { return true; }  // of the last page only; no OnApply runs

 private:
  friend class Sheet;
  Sheet* sheet_ = nullptr;
  bool modified_ = false;
};

// Its public calls are also what a person does: the view and the tests make the same ones.
class PLATFORM_API Sheet {
 public:
  struct WizardButtons {
    bool back = false, next = false, finish = false;
  };

  Sheet(std::u16string title, std::vector<Page*> pages);
  virtual ~Sheet();
  Sheet(const Sheet&) = delete;
  Sheet& operator=(const Sheet&) = delete;

  const std::u16string& title() const { return title_; }
  const std::vector<Page*>& pages() const { return pages_; }
  size_t current() const { return current_; }
  Page& page() const { return *pages_[current_]; }
  bool is_open() const { return open_; }
  bool is_wizard() const { return wizard_; }
  bool modified() const;
  bool busy() const;  // a page's worker or handler runs: it can't be closed

  // Modeless, with tabs. `closed` is the last thing that the sheet does, so it may delete it.
  void Open(std::function<void()> closed = {}, size_t first_page = 0);
  void Raise();
  bool Turn(size_t index);    // false when the page in front refuses to be left
  Page& Show(int dialog_id);  // turns to that page, or throws
  bool Apply();
  bool Ok();
  bool Cancel();  // asks before it drops changes
  bool Discard();
  static constexpr int kDiscardQuestion = 20008;  // a text of the page's resources

  // As a modal wizard; kOk after Finish. Its buttons are set for the place of each page before its OnSetActive.
  int DoModal();
  const WizardButtons& wizard_buttons() const { return buttons_; }
  void SetWizardButtons(WizardButtons buttons);
  bool Back();
  bool Next();
  bool Finish();

  // For the view: the page in front, `modified` or the wizard's buttons have changed.
  void Watch(std::function<void()> watcher) { watcher_ = std::move(watcher); }

 private:
  friend class Page;
  void Begin(size_t first_page);
  void Activate(size_t index);
  bool Leave();
  void Close(int result);
  void Release();
  size_t IndexOf(int dialog_id) const;
  void Notify() const;

  std::u16string title_;
  std::vector<Page*> pages_;
  std::vector<size_t> trail_;  // of a wizard: the pages before this one
  size_t current_ = 0;
  bool open_ = false, wizard_ = false;
  int stepping_ = 0;
  int result_ = kCancel;
  WizardButtons buttons_;
  std::function<void()> closed_, watcher_;
};

}  // namespace ui
