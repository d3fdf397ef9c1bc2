/*
 * Takes a page of settings through loading, editing, following others and saving. OnInitDialog
 * fills the controls through the bindings and Load, and sets ready_ only if nothing threw; without
 * it Hear, Changed and SaveNow do nothing, so a page that failed to load is not stored. SaveNow
 * writes the bindings and Save in one ChangeConfig, then lets the bindings show what is stored
 * now. ShowUnheard clears ready_ while bindings and LookAround fill controls, so that this does
 * not count as an edit.
 */
#include "console/framework/config_page.h"

#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kLoadFailed = 20004, kSaveFailed = 20005;

void Note(const char16_t* line) {
  if (line) g_consoleSettings.Log(kInfo, u"%s", line);
}

// A selection counts in a combo, but not in a list, where it only moves the focus of the buttons.
// A read-only edit changes by code alone, so its event is no input.
bool IsInput(const ui::Dialog& page, const ui::Report& report) {
  const ui::Kind kind = page.Item(report.id).kind();
  switch (report.event) {
    case ui::Event::kClicked:
      return kind == ui::Kind::kCheck || kind == ui::Kind::kRadio;
    case ui::Event::kChanged:
      return kind != ui::Kind::kEdit || !page.Edit(report.id).read_only();
    case ui::Event::kSelectionChanged:
      return kind == ui::Kind::kCombo;
    case ui::Event::kTickChanged:
      return true;
    default:
      return false;
  }
}

}  // namespace

ConfigPage::ConfigPage(int dialog_id, const LogTexts& log_texts, const ui::Resources& resources)
    : CMMCPropertyPage(dialog_id, resources), log_texts_(log_texts) {
  OnEvery([this](const ui::Report& report) { Hear(report); });
}

void ConfigPage::Bind(std::u16string query, std::vector<Column> columns) {
  // The five callbacks share this one row, which lives as long as the binding does.
  const auto row = std::make_shared<BoundRow>(std::move(query), std::move(columns));
  AddBinding({.load = [=, this] { row->Show(*this); },
              .save = [=, this] { row->Store(*this); },
              .committed = [=, this] { row->Show(*this); },
              .check = [=, this] { return row->Check(*this); },
              .follow = [=, this] { row->Follow(*this); }});
}

void ConfigPage::Hear(const ui::Report& report) {
  if (!ready_ || !Has(report.id)) return;
  const bool is_input = IsInput(*this, report);
  // Input into a control of not_stored_, such as a search box, still updates the buttons, but
  // leaves the page unmodified.
  if (is_input && std::ranges::find(not_stored_, report.id) == not_stored_.end())
    Changed();
  else if (is_input || report.event == ui::Event::kSelectionChanged)
    Update();
}

void ConfigPage::Update() {
  UpdateControls();
  if (Has(kApplyFirst)) Item(kApplyFirst).Show(modified());
}

void ConfigPage::Changed() {
  if (!ready_) return;
  SetModified();
  Update();
}

void ConfigPage::OnInitDialog() {
  // Cleared first because Reload comes here too: the events of the controls being filled must not
  // reach Changed.
  ready_ = has_failed_ = false;
  Note(log_texts_.loading);
  const std::optional<Failure> failure = FailureOf([this] {
    for (const Binding& binding : bindings_) binding.load();
    Load();
    LookAround();
    Update();
  });
  if (failure) return ShowLoadFailure(*failure);
  Note(log_texts_.loaded);
  ready_ = true;
  Loaded();
}

void ConfigPage::Reload() {
  for (ui::Control* control : root().children()) {
    // Takes back what ShowLoadFailure did to captions and controls. If the load fails again,
    // OnInitDialog puts it all back.
    if (control->kind() == ui::Kind::kGuide) control->SetCaption(control->element().text);
    control->Enable();
  }
  OnInitDialog();
  SetModified(false);
}

// In place of the guide, which alone stays legible.
void ConfigPage::ShowLoadFailure(const Failure& failure) {
  has_failed_ = true;
  g_consoleSettings.Log(kError, log_texts_.load_failed, failure.code, failure.reason);
  for (ui::Control* control : root().children()) {
    if (control->kind() == ui::Kind::kGuide)
      control->SetCaption(ui::Text(kLoadFailed, failure.reason));
    else
      control->Enable(false);
  }
}

bool ConfigPage::OnKillActive() {
  const auto passes = [](const Binding& binding) { return binding.check(); };
  // A page that is not ready has nothing to check and can be left. The checks stop at the first
  // binding that refuses, and Validate runs only if all pass.
  return !ready_ || (std::ranges::all_of(bindings_, passes) && Validate());
}

// What fails here can be read at the next look.
void ConfigPage::ShowUnheard(const std::function<void()>& show) {
  ready_ = false;
  const std::optional<Failure> failure = FailureOf(show);
  ready_ = true;
  if (failure) g_consoleSettings.Log(kError, log_texts_.load_failed, failure->code, failure->reason);
}

// What could not be read may have been locked.
bool ConfigPage::OnRefresh() {
  if (has_failed_) {
    // Stays true if IsConfigBusy itself throws, so that no reload is tried then.
    bool is_busy = true;
    FailureOf([&] { is_busy = IsConfigBusy(); });
    if (!is_busy) Reload();
    return !is_busy;
  }
  if (!ready_) return true;
  ShowUnheard([this] {
    for (const Binding& binding : bindings_) binding.follow();
    LookAround();
  });
  Update();
  return std::ranges::none_of(bindings_, [](const Binding& binding) { return binding.waits(); });
}

bool ConfigPage::OnApply() {
  return !ready_ || !modified() || SaveNow();
}

bool ConfigPage::SaveNow() {
  if (!ready_ || !BeforeSave()) return false;
  Note(log_texts_.saving);
  const auto save = [this] {
    for (const Binding& binding : bindings_) binding.save();
    Save();
  };
  if (!Attempt(log_texts_.save_failed, kSaveFailed, [&] { ChangeConfig(save); })) return false;
  ShowUnheard([this] {
    for (const Binding& binding : bindings_) binding.committed();
    LookAround();
  });
  Update();
  // The transaction is committed by now. On false the page stays modified, so the next apply runs
  // the whole save again.
  if (!SaveElsewhere()) return false;
  Note(log_texts_.saved);
  AfterSave();
  if (!CMMCPropertyPage::OnApply()) return false;
  SetModified(false);
  Update();  // some buttons wait for the apply
  return true;
}

}  // namespace console
