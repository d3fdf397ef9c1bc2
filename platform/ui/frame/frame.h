// The console's main window without a screen: a tree of nodes, a pane for the selected one, what can be done with it,
// and the sheets that are open. A snap-in fills it; a view, or a test, reads it and tells it what the person does.
//
//   ui::Frame frame(CLSID_Snapin);
//   frame.Select(*frame.Find(u"Anti-spam/Anti-spam settings"));
//   frame.Do(MMC_VERB_PROPERTIES);
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/ui/frame/snapin.h"

namespace ui {

class Sheet;

// A node of the tree. It stays at its address until Change::kTree.
struct TreeItem {
  HSCOPEITEM id = 0;
  MMC_COOKIE cookie = 0;
  std::u16string name;
  int image = 0;
  TreeItem* parent = nullptr;
  std::vector<std::unique_ptr<TreeItem>> children;
};

// As the title of a window has it: "Anti-spam – Whitelists", but "Anti-spam settings". Null for an item of the root.
PLATFORM_API std::u16string TitleOf(const TreeItem* folder, const std::u16string& name);

struct Pane {
  enum class Kind { kList, kMessage, kPage };
  struct Row {
    bool operator==(const Row&) const = default;

    MMC_COOKIE cookie = 0;
    int image = 0;
    std::vector<std::u16string> cells;
    const TreeItem* item = nullptr;  // of a row that stands for a child in the tree
  };

  bool operator==(const Pane&) const = default;

  Kind kind = Kind::kList;
  std::u16string title;  // the node's name, unless it has given another
  std::u16string body;   // plain text; may be empty above a list
  IconIdentifier icon = Icon_None;
  std::u16string address;  // of a page: a file's path, or an http or https address
  std::vector<std::u16string> columns;
  std::vector<Row> rows;
  std::optional<size_t> selected_row;
};

// What can be done with a node or a row.
struct Actions {
  bool Has(MMC_CONSOLE_VERB verb) const { return std::find(verbs.begin(), verbs.end(), verb) != verbs.end(); }

  std::vector<MMC_CONSOLE_VERB> verbs;
  MMC_CONSOLE_VERB default_verb = MMC_VERB_NONE;
  std::vector<CONTEXTMENUITEM> commands;
};

// A page of a node's sheet.
struct PageSummary {
  int id = 0;
  std::u16string title;
  std::u16string guide;
};

struct About {
  std::u16string name;
  std::u16string description;
  std::u16string provider;
  std::u16string version;
  int image = 0;
};

class PLATFORM_API Frame {
 public:
  enum class Change {
    kTree,       // items came or went
    kPane,       // another node is selected, or its pane or its actions have changed
    kSelection,  // only the selected row, with its actions and the status
  };
  enum class Target {
    kSelection,  // the selected row, and without one the selected node
    kNode,
  };

  static constexpr int kDiscardQuestion = 20001;  // the text that Close needs of the default resources

  // Both need a ui::Host. They build the whole tree and select its root; a failure is a _com_error.
  explicit Frame(const CLSID& snapin);
  explicit Frame(com::Ptr<IComponentData> snapin);
  ~Frame();  // closes the sheets without asking

  // Also called while an operation below still runs, which may show a dialog.
  void Observe(std::function<void(Change)> observer);

  const TreeItem& root() const;
  // By the names from below the root on, with "/" between them, in any case. Null when there is none.
  const TreeItem* Find(std::u16string_view path) const;
  const TreeItem& selected() const;
  const Pane& pane() const;
  const Actions& actions(Target target = Target::kSelection) const;
  std::u16string status() const;  // the description of what is selected
  About about() const;            // empty for a snap-in that was not made by its class id

  void Select(const TreeItem& item);
  void SelectRow(std::optional<size_t> row);
  // These do nothing that `actions` does not offer. A row is renamed by Rename, once the new name has been typed.
  void Do(MMC_CONSOLE_VERB verb, Target target = Target::kSelection);
  void DoDefault(Target target = Target::kSelection);  // a double click, or Enter
  void DoCommand(LONG command, Target target = Target::kSelection);
  bool Rename(std::u16string_view name);
  void Help();
  // For the links of local pages. "console:General/General settings#10036" selects that node and opens its settings, if
  // it has any, at that page, if one is named. False for any other kind of address.
  bool FollowLink(std::u16string_view address);

  // What the settings of the selected node consist of, and the way straight to one of them.
  std::vector<PageSummary> pages() const;
  void OpenPage(int id);

  Sheet* sheet(Target target = Target::kSelection) const;  // null unless it is open
  // Closes all sheets, after asking if one has unsaved changes. False when one stays, and the window with it.
  bool Close();

 private:
  class Console;
  com::Ptr<Console> console_;
};

}  // namespace ui
