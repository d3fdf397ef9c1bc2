// The base of every page of settings. It promises that a page is not changed by being opened, that it saves all or
// nothing and says why not, and that one which could not be read never saves. console/admin/dns_server_page.cpp is an
// example; ListPage (list_page.h) adds what pages with lists need.
#pragma once

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/framework/columns.h"
#include "console/framework/property_page.h"

namespace console {

// The first two take the failure's code, and may take its reason. The others are information, and may be left out.
struct LogTexts {
  const char16_t* load_failed;
  const char16_t* save_failed;
  const char16_t* loading = nullptr;
  const char16_t* loaded = nullptr;
  const char16_t* saving = nullptr;
  const char16_t* saved = nullptr;
};

class ConfigPage : public CMMCPropertyPage {
 public:
  // A note of the dialog with this id is shown while the page has changes that are not applied.
  static constexpr int kApplyFirst = 20099;

  bool ready() const { return ready_; }  // it has been loaded

 protected:
  ConfigPage(int dialog_id, const LogTexts& log_texts, const ui::Resources& resources = ui::DefaultResources());

  // For the constructor. The first row of the query is shown before Load, and stored before Save: these columns only,
  // and of what others have changed meanwhile only that which the page has changed too. The rest of that is shown.
  void Bind(std::u16string query, std::vector<Column> columns);
  // The same for a value that counts as a whole, such as all that names one database. Value needs an operator==.
  template <class Value>
  struct Whole {
    std::function<Value()> read;
    std::function<void(const Value&)> show;
    std::function<Value()> shown;
    std::function<void(const Value&)> store;  // within the transaction
    // Of a list that both the page and others have changed since `before`: what is to be stored.
    std::function<Value(Value own, const Value& before, const Value& now)> merge = {};
  };
  template <class Value>
  void BindWhole(Whole<Value> whole);
  // Whatever a person ticks, chooses, types or slides changes the page, but for these controls and read-only edits.
  void NotStored(std::initializer_list<int> ids) { not_stored_.insert(not_stored_.end(), ids); }
  void OnClick(int button, std::function<void()> handler) { On(ui::Event::kClicked, {button}, std::move(handler)); }

  // What a page may add. Load and Save fail by an exception.
  virtual void Load() {}
  virtual void LookAround() {}                // reads what others store; after Load, and whenever it may have changed
  virtual void Loaded() {}                    // the page is ready: boxes may be shown, and Changed counts
  virtual void UpdateControls() {}            // after the load, and after every change and every selection in a list
  virtual bool Validate() { return true; }    // when the page is left, changed or not; see Refuse
  virtual bool BeforeSave() { return true; }  // the last moment for a box; false refuses the apply
  virtual void Save() {}                      // within the transaction: no box, no dialog, no wait
  // Committed. What the page keeps elsewhere follows, which may take its time; false refuses the apply all the same.
  virtual bool SaveElsewhere() { return true; }
  virtual void AfterSave() {}  // all is stored, and the suite has been told

  void Changed();  // for what the page changes itself
  // What Apply does, for this page alone; also for one that is not changed.
  bool SaveNow();
  // Drops what was changed and loads the page anew, also after a failed load. Load has to empty its own lists.
  void Reload();

  static com::Ptr<_Recordset> Open(std::u16string_view query, ado::Lock lock = ado::Lock::kReadOnly) {
    return OpenConfig(query, lock);
  }

  // A part of what the page stores, besides Load and Save.
  struct Binding {
    std::function<void()> load = [] {};
    std::function<void()> save = [] {};
    std::function<void()> committed = [] {};
    std::function<bool()> check = [] { return true; };
    std::function<void()> follow = [] {};                // shows what others have changed
    std::function<bool()> waits = [] { return false; };  // it has to ask a server first: `follow` comes again
  };
  void AddBinding(Binding binding) { bindings_.push_back(std::move(binding)); }

 private:
  void OnInitDialog() final;
  bool OnKillActive() final;
  bool OnApply() final;
  bool OnRefresh() final;

  void Hear(const ui::Report& report);
  void Update();
  void ShowUnheard(const std::function<void()>& show);  // changes controls, which is no change of the page
  void ShowLoadFailure(const Failure& failure);

  const LogTexts log_texts_;
  std::vector<Binding> bindings_;
  std::vector<int> not_stored_;
  bool ready_ = false, has_failed_ = false;
};

template <class Value>
void ConfigPage::BindWhole(Whole<Value> whole) {
  struct Seen {
    Value stored, shown;
  };
  const auto seen = std::make_shared<Seen>();
  const auto show = [=] {
    seen->stored = whole.read();
    whole.show(seen->stored);
    seen->shown = whole.shown();
  };
  const auto save = [=] {
    const Value now = whole.read();
    Value own = whole.shown();
    if (own == seen->shown && now != seen->stored) return;
    if (whole.merge) own = whole.merge(std::move(own), seen->stored, now);
    if (own != now) whole.store(own);
  };
  const auto follow = [=] {
    const Value now = whole.read(), own = whole.shown();
    if (now != seen->stored && (own == seen->shown || own == now)) show();
  };
  AddBinding({.load = show, .save = save, .committed = show, .follow = follow});
}

}  // namespace console
