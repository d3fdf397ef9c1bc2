// Goes through the whole console as a curious person would, and stores nothing: every node, every page of every sheet,
// and what the buttons that end in "…" open. A dialog that none of them has opened is then shown as its file has it.
#pragma once

#include <QString>
#include <set>

#include "console/view/qt_host.h"
#include "platform/ui/frame/frame.h"

namespace view {

struct Sight {
  QString name;  // as "node-anti-spam-settings", "page-anti-spam-settings-1134", "dialog-10022", "bare-103", "box-127"
  QWidget& window;
  const ui::Dialog* dialog = nullptr;  // or page
};

class Tour final : private QtHost {
 public:
  explicit Tour(std::function<void(const Sight&)> look) : look_(std::move(look)) {}
  void Run();

 private:
  void VisitNode(ui::Frame& frame, QWidget& window, const ui::TreeItem& node);
  void VisitRow(ui::Frame& frame, QWidget& window);
  void VisitSheet(ui::Sheet* sheet);
  void VisitWizard(ui::Sheet& wizard);
  void VisitDialog(ui::Dialog& dialog);
  void VisitTheRest(const ui::Resources& resources);
  void Explore(ui::Control& control);
  void Look(const QString& name, QWidget& window, const ui::Dialog* dialog = nullptr);

  void Open(ui::Dialog& dialog, bool modal) override;
  void Open(ui::Sheet& sheet) override;
  size_t ShowBox(const ui::Box& box) override;
  std::optional<ui::FileChoice> ChooseFile(const ui::FileRequest&) override { return std::nullopt; }
  int PopUp(const std::vector<ui::MenuItem>&, const ui::Control&) override { return 0; }
  void ShowHelp(int) override {}
  bool OpenAddress(std::u16string_view) override { return true; }

  const std::function<void(const Sight&)> look_;
  QString place_;  // the path of the node, as in a name
  bool is_bare_ = false;
  std::set<QString> names_;
  std::set<const ui::Element*> seen_;
};

}  // namespace view
