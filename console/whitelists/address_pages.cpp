// The page with the senders and recipients whose mail is welcome, and the one for the addresses that the suite learns.
#include <set>

#include "console/antispam/address_list_page.h"
#include "console/common/feature_switch.h"
#include "console/framework/console_app.h"
#include "modules/teaching/learnt_addresses.h"
#include "platform/text/compare.h"

namespace console {
namespace {

// Holds the settings for learning addresses: whether the suite learns them, whether they are
// welcome, and how many it keeps, at least 1. The other page asks this one, through
// `AreLearntWelcome`, whether to list them.
class CPageWhitelist2 final : public ConfigPage {
 public:
  CPageWhitelist2()
      : ConfigPage(22301, {.load_failed = u"CPageWhitelist2: Error loading settings (0x%X)",
                           .save_failed = u"CPageWhitelist2: Error saving settings (0x%X)"}) {
    Bind(u"SELECT * FROM autoallowplugin",
         {column::TickAtOne(kLearn, u"enable_autoallow"), column::TickAtOne(kWelcome, kWelcomeColumn),
          column::Number(kMost, u"max_records", {.lowest = 1})});
  }

  // As the sheet has it, whether that is applied or not.
  static bool AreLearntWelcome(const ui::Sheet& sheet) {
    // A page that is ready answers with its tick, even if that is not saved. If there is none, the
    // stored setting counts.
    for (const ui::Page* page : sheet.pages()) {
      const auto* own = dynamic_cast<const CPageWhitelist2*>(page);
      if (own && own->ready()) return own->Button(kWelcome).checked();
    }
    CFeatureEDWrapper features;
    features.Init(g_spConfigConnection);
    bool is_on = false;
    features.GetStatus(u"autoallowplugin", kWelcomeColumn, &is_on);
    return is_on;
  }

 private:
  enum { kLearn = 1017, kWelcome = 1018, kMost = 1019 };
  static constexpr char16_t kWelcomeColumn[] = u"enable_autoallowfiltering";

  // The limit can be edited only while learning is on.
  void UpdateControls() override { Edit(kMost).Enable(Button(kLearn).checked()); }
};

AddressEntry Learnt(std::u16string address) {
  return {.entry = std::move(address), .is_learnt = true};
}

// While learnt addresses are welcome, they stand among the entries.
class CPageWhitelist final : public AddressListPage {
 public:
  CPageWhitelist()
      : AddressListPage({.dialog_id = 22300,
                         .table = u"antispam2_whitelist",
                         .switch_column = u"checkwhitelist",
                         .log_texts = {.load_failed = u"Error LoadList (whitelist) (0x%X)",
                                       .save_failed = u"Error SaveList (whitelist) (0x%X)"},
                         .bad_row_log = u"Error getting a whitelist entry (0x%X)"}) {}

 private:
  enum { kLearntUnreadable = 1003 };

  void OnSetActive() override {
    // The tick may have changed on the other page in the meantime, so it is looked up each time
    // this page comes up. Rows are read again only if the answer differs.
    if (ready() && CPageWhitelist2::AreLearntWelcome(*sheet()) != shows_learnt_) ShowLearnt(!shows_learnt_);
  }

  void UpdateControls() override {
    AddressListPage::UpdateControls();
    // Learnt rows stay within reach with the page's own switch off, so that they can still be
    // removed. This comes after the base class, which could otherwise undo it.
    Item(kListAndButtons).Enable(Button(kOn).checked() || !learnt_.empty());
  }

  // A file takes the place of the entries only.
  void ImportFile(const std::string& path, bool replace) override {
    // Rows that the user took out are noted before the import. Otherwise they would still be in
    // `learnt_` and come back with the rows that are added again after a replacement.
    NoteRemoved();
    AddressListPage::ImportFile(path, replace);
    if (replace) AddLearntRows();
  }

  void AfterSave() override {
    NoteRemoved();
    if (removed_.empty()) return;
    // Has its own copy of the addresses, so it does not depend on `removed_`, which is cleared
    // below.
    const auto forget = [addresses = std::vector<text::Address>(removed_.begin(), removed_.end())] {
      teaching::Forget(addresses, {.command_timeout = {}});
    };
    CConsoleApp::Get()->DoInTime(u"Error forgetting the learnt addresses that were removed (0x%X)", forget);
    removed_.clear();
  }

  // Puts the learnt rows in or takes them out. Removals by the user are noted first, while
  // `learnt_` still tells what was there; after that the rows can be dropped without counting as
  // removed.
  void ShowLearnt(bool show) {
    NoteRemoved();
    entries_.RemoveIf(std::mem_fn(&AddressEntry::is_learnt));
    learnt_.clear();
    shows_learnt_ = show;
    // A failure does not stop the page: it is logged and a notice appears, and rows read before it
    // are still listed.
    const std::optional<Failure> failure = show ? FailureOf([this] { ReadLearnt(); }) : std::nullopt;
    if (failure) g_consoleSettings.Log(kError, u"Error reading the learnt addresses (0x%X)", failure->code);
    Item(kLearntUnreadable).Show(failure.has_value());
    AddLearntRows();
    UpdateControls();
  }

  void ReadLearnt() {
    const com::Ptr<_Connection> database = teaching::OpenLearntAddresses();
    for (const auto records = database->Execute(u"SELECT entry FROM autoallow"); !records->Eof(); records->MoveNext()) {
      std::u16string address = text::ToLowerAscii(records->Field(u"entry").Text());
      // An address that was removed but not yet saved stays away, even if the rows are hidden and
      // read again. Both sides of the comparison are in lower case, as `removed_` is filled from
      // these rows.
      if (!address.empty() && !removed_.contains(address)) learnt_.push_back(Learnt(std::move(address)));
    }
  }

  void AddLearntRows() {
    if (!learnt_.empty()) entries_.AddAll(learnt_);
  }

  // Finds removals by comparison: a learnt row that the list no longer has moves to `removed_`. It
  // therefore has to run before any step that takes such rows out by itself.
  void NoteRemoved() {
    std::erase_if(learnt_, [this](const AddressEntry& row) {
      if (entries_.Contains(row)) return false;
      removed_.insert(row.entry);
      return true;
    });
  }

  // Starts as false, so the first visit reads the addresses if they are welcome.
  bool shows_learnt_ = false;
  std::vector<AddressEntry> learnt_;  // those that the list had at the last look
  std::set<std::u16string> removed_;  // from the list, but not yet from the database
};

const PagePlace kAddressesPlace(SheetId::kWhitelist, 1, MakePage<CPageWhitelist>);
const PagePlace kLearntPlace(SheetId::kWhitelist, 2, MakePage<CPageWhitelist2>);

}  // namespace
}  // namespace console
