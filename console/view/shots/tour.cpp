/*
 * Works the console through its model and hands a picture's worth of it at a time to a callback.
 * Run walks the nodes, their sheets and their buttons; what a click opens comes back through the
 * overrides of Open and ShowBox, which have it looked at and closed again. Look is the one way to
 * the callback and drops names that it has had. place_ gives the pages the name of their node, and
 * seen_ tells VisitTheRest which dialogs are still to be shown.
 */
#include "console/view/shots/tour.h"

#include <QRegularExpression>

#include "console/framework/snapin_ids.h"
#include "console/view/help_topics.h"
#include "console/view/help_window.h"
#include "console/view/main_window.h"
#include "console/view/shots/stage.h"
#include "console/view/texts.h"
#include "console/view/windows.h"
#include "platform/net/dns.h"
#include "platform/ui/loop.h"
#include "platform/ui/sheet.h"
#include "platform/ui/user.h"

namespace view {
namespace {

constexpr const char* kResourceLibraries[] = {"cfgconsoleres.dll", "addrbookres.dll"};

QString PathOf(const ui::TreeItem& node) {
  static const QRegularExpression kGaps("\\W+");
  const QString name = ToQt(node.name).toLower().replace(kGaps, "-");
  // The root is left out of the names of those below it: "Settings" in "Anti-Spam" below the root
  // gives "anti-spam-settings".
  return node.parent && node.parent->parent ? PathOf(*node.parent) + u'-' + name : name;
}

// A wizard goes on only with a name.
void FillEmptyEdits(ui::Control& control) {
  auto* const edit = dynamic_cast<ui::EditControl*>(&control);
  if (edit && edit->text().empty()) ui::user::Type(*edit, u"sample");
  for (ui::Control* const child : control.children()) FillEmptyEdits(*child);
}

}  // namespace

void Tour::Run() {
  net::SetSystemDnsServer("127.0.0.1:9");  // no button may ask a real one
  ui::Frame frame(CLSID_Snapin);
  MainWindow window(frame, *this);
  window.show();
  // This picture is taken before the notices are dismissed, those of the nodes after it.
  Look("start", window);
  window.DismissNotices();
  VisitNode(frame, window, frame.root());
  window.ShowAbout();
  for (const HelpPage& page : HelpPages()) {
    // The qualified name is needed, since the member ShowHelp(int) hides the function. The part
    // before the first dot names the picture, so "rules.html" gives "help-rules".
    Look("help-" + QString(page.file).section(u'.', 0, 0), *view::ShowHelp(page.file, &window));
  }
  // VisitDialog reads this for its names, so it must be set before the dialogs that are left are
  // opened.
  is_bare_ = true;
  for (const char* const library : kResourceLibraries) VisitTheRest(ui::Resources::Of(library));
}

void Tour::VisitNode(ui::Frame& frame, QWidget& window, const ui::TreeItem& node) {
  place_ = PathOf(node);
  frame.Select(node);
  Look("node-" + place_, window);
  frame.Do(MMC_VERB_PROPERTIES);
  VisitSheet(frame.sheet());
  // The loop walks a copy, because carrying out a command may change the frame's own list.
  for (const CONTEXTMENUITEM& command : std::vector(frame.actions().commands)) {
    if (command.lInsertionPointID != CCM_INSERTIONPOINTID_PRIMARY_NEW) continue;
    frame.DoCommand(command.lCommandID, ui::Frame::Target::kNode);
    if (frame.sheet()) frame.sheet()->Discard();
  }
  if (!frame.pane().rows.empty() && !frame.pane().rows.front().item) VisitRow(frame, window);
  for (const auto& child : node.children) VisitNode(frame, window, *child);
}

void Tour::VisitRow(ui::Frame& frame, QWidget& window) {
  // The longer name needs no undoing: the next VisitNode sets place_ anew.
  place_ += "-row";
  frame.SelectRow(0);
  Look("node-" + place_, window);
  frame.Do(MMC_VERB_PROPERTIES);
  VisitSheet(frame.sheet());
}

// Each page gets a sheet's first look before any is explored, which may leave it in a state that it refuses.
void Tour::VisitSheet(ui::Sheet* sheet) {
  if (!sheet) return;
  for (size_t index = 0; index < sheet->pages().size() && sheet->Turn(index); ++index) {
    Look(QString("page-%1-%2").arg(place_).arg(sheet->page().id()), *WindowOf(sheet), &sheet->page());
  }
  for (ui::Page* const page : sheet->pages()) {
    if (page->has_controls()) Explore(page->root());
  }
  // A click may have started work that is still going on, so the sheet is discarded when it is no
  // longer busy.
  ui::Loop::RunUntil([sheet] { return !sheet->busy(); });
  sheet->Discard();
}

void Tour::VisitWizard(ui::Sheet& wizard) {
  do {
    // The picture comes before the edits are filled, so it shows the page as it opens.
    Look(QString("wizard-%1").arg(wizard.page().id()), *WindowOf(&wizard), &wizard.page());
    FillEmptyEdits(wizard.page().root());
  } while (wizard.Next());
  ui::Loop::RunUntil([&wizard] { return !wizard.busy(); });
  wizard.Discard();
}

void Tour::VisitDialog(ui::Dialog& dialog) {
  // Look enters the dialog in seen_ before Explore clicks its buttons. If one of them leads back
  // to the same dialog, that second one is merely closed, and the visits come to an end.
  if (!seen_.contains(&dialog.element())) {
    // The two libraries have some ids in common.
    const char* const library = &dialog.resources() == &Library() ? "" : "addrbook-";
    Look(QString("%1-%2%3").arg(is_bare_ ? "bare" : "dialog", library).arg(dialog.id()), *WindowOf(&dialog), &dialog);
    Explore(dialog.root());
  }
  // Escape is tried first, as a person would; EndDialog is for a dialog that is still open after
  // it.
  ui::user::Key(dialog, ui::KeyCode::kEscape);
  ui::Loop::RunUntil([&dialog] { return !dialog.working(); });
  if (dialog.is_open()) dialog.EndDialog(ui::kCancel);
}

void Tour::VisitTheRest(const ui::Resources& resources) {
  for (const auto& [id, element] : resources.dialogs()) {
    if (seen_.contains(&element)) continue;
    if (element.kind == ui::Kind::kDialog) {
      // DoModal comes back to Open, which posts VisitDialog; that closes the dialog, and so this
      // call returns.
      ui::Dialog(id, resources).DoModal();
      continue;
    }
    ui::Page page(id, resources);
    ui::Sheet sheet(element.text, {&page});
    sheet.Open();
    Look(QString("bare-%1").arg(id), *WindowOf(&sheet), &page);
  }
}

// Ticks and selects on its way, so that the buttons below come alive.
void Tour::Explore(ui::Control& control) {
  if (auto* const list = dynamic_cast<ui::ListControl*>(&control)) ui::user::Select(*list, {size_t(0)});
  if (auto* const button = dynamic_cast<ui::ButtonControl*>(&control)) {
    const bool is_push = button->kind() == ui::Kind::kButton;
    // Push buttons are clicked when their caption ends in "…", so one that acts at once is left
    // alone. Other buttons are clicked when not yet checked, as a second click could take the tick
    // away.
    if (is_push ? button->caption().ends_with(u'…') : !button->checked()) ui::user::Click(*button);
  }
  for (ui::Control* const child : control.children()) Explore(*child);
}

void Tour::Look(const QString& name, QWidget& window, const ui::Dialog* dialog) {
  // This comes before the test of the name, so a dialog counts as seen even when its picture has
  // been taken.
  if (dialog) seen_.insert(&dialog->element());
  if (!names_.insert(name).second) return;
  window.activateWindow();
  // The callback measures and draws the window, so pending layout has to be done by then.
  Settle();
  look_({name, window, dialog});
}

void Tour::Open(ui::Dialog& dialog, bool modal) {
  QtHost::Open(dialog, modal);
  if (!modal) return;
  // It may have ended by itself before its turn comes.
  ui::Loop::Post([this, &dialog, window = QPointer<QWidget>(WindowOf(&dialog))] {
    // The visit is posted so that Open can return first. QPointer turns null when the window is
    // destroyed, and the dialog is not touched then.
    if (window && window->isVisible()) VisitDialog(dialog);
  });
}

void Tour::Open(ui::Sheet& sheet) {
  QtHost::Open(sheet);
  // Other sheets are left to VisitNode and VisitRow, which ask the frame for them.
  if (sheet.is_wizard()) ui::Loop::Post([this, &sheet] { VisitWizard(sheet); });
}

size_t Tour::ShowBox(const ui::Box& box) {
  BoxWindow window(box, Front());
  window.Present();
  Look(QString("box-%1").arg(box.id), window);
  // The answer is the last button, 2 of three. Without buttons it is 0, as the subtraction would
  // wrap around.
  return box.buttons.empty() ? 0 : box.buttons.size() - 1;
}

}  // namespace view
