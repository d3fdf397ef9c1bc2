/*
 * Runs the wizard for a new list, whose pages all write into the one NewList that CLSWizSheet
 * holds and its caller reads after DoModal.
 */
#include "console/lists/list_wizard.h"

namespace console {
namespace {

constexpr int kTitle = 436;

// Where a newsletter's subscribers are kept, and whether their table is there already.
class CLSDBSettings final : public ui::Page {
 public:
  explicit CLSDBSettings(NewList& list) : Page(132), list_(list) {}

 private:
  enum { kFile = 1027, kNewTable = 1048 };

  void OnInitDialog() override {
    Button(kFile).Choose();
    Button(kNewTable).Choose();
  }

  int OnWizardNext() override {
    // Stored on Next, so going back and choosing otherwise overwrites the earlier choice.
    list_.subscribers.database.backend =
        Button(kFile).checked() ? CDBSettingsRecord::kFile : CDBSettingsRecord::kServer;
    list_.kind.type = Button(kNewTable).checked() ? ListKind::kOwnTable : ListKind::kMappedTable;
    return kNeighbour;
  }

  NewList& list_;
};

}  // namespace

int CLSWizSheet::DoModal() {
  const std::unique_ptr<ui::Page> general = NewGeneralStep(list_), database = NewDatabaseStep(list_),
                                  mapping = NewMappingStep(list_);
  CLSDBSettings settings(list_);
  std::vector<ui::Page*> pages = {general.get(), database.get()};
  // Only a newsletter may use a mapped table, so a discussion list goes straight from its name to
  // the database and keeps the type it began with.
  if (list_.kind.is_newsletter()) pages = {general.get(), &settings, database.get(), mapping.get()};
  return ui::Sheet(ui::Text(kTitle), std::move(pages)).DoModal();
}

}  // namespace console
