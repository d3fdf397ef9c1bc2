// The page with a list's name and domain, and the addresses that follow from them.
#include "console/common/file_prompts.h"
#include "console/common/user_directory.h"
#include "console/common/validation.h"
#include "console/framework/config_page.h"
#include "console/lists/list_server_node.h"
#include "console/lists/list_wizard.h"
#include "outside/userlocator/userlocator.h"
#include "platform/smtp/mailbox.h"
#include "platform/system/file.h"
#include "platform/text/address.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSGeneralDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSGeneralDlg::SaveSettings Error saving settings (0x%X)"};

// It is the first part of an address, and of a file's name.
bool IsListName(std::u16string_view name) {
  // The validator takes whole addresses, so the name is tried with a fixed domain. The file-name
  // test alone would not do, for it is true for an empty name, which the address test has to
  // refuse.
  return IsValidEmailAddressW(std::u16string(name) + u"@example.com") &&
         std::ranges::all_of(name, IsValidFileNameCharW);
}

class CLSGeneralDlg final : public ConfigPage {
 public:
  // Nothing is bound here, for a new list has no row yet. kind_ refers into the wizard's NewList,
  // which must outlive the page, so a type chosen on a later step is seen here too.
  explicit CLSGeneralDlg(NewList& list) : ConfigPage(10060, kLogTexts), kind_(list.kind), new_list_(&list) {}

  explicit CLSGeneralDlg(const CLSItem& list)
      : ConfigPage(10060, kLogTexts), kind_(list.kind()), list_id_(list.list_id()) {
    // The domain has its own pair of functions because its combo must be filled before the stored
    // text can be chosen.
    Bind(RowsOfList(u"ls_settings", list_id_),
         {column::Trimmed(kName, u"listname"),
          column::Tick(kUnsubscribe, u"unsubndr"),
          column::Trimmed(kFolder, u"ndrfolder"),
          {u"domain", [this](ui::Dialog&, ado::Field& stored) { OfferDomains(stored.Text()); },
           [this](ui::Dialog&, ado::Field&) { return com::Variant(Combo(kDomain).text()); }}});
    OnClick(kBrowse, [this] { Browse(); });
  }

 private:
  enum { kDomain = 1001, kName = 1006, kAddresses = 1007, kReturnedMail = 1022, kUnsubscribe = 1023, kFolder = 1024 };
  enum { kBrowse = 1133 };
  // The numbers run on from 23601, so kBadFolder is 23603 and kUsersAddress 23606. An entry put in
  // between would shift those below it away from their texts.
  enum {
    kNameTaken = 462,
    kNotRead = 20003,
    kBadName = 23601,
    kNoDomain,
    kBadFolder,
    kChooserTitle,
    kExample,
    kUsersAddress
  };

  void Load() override {
    if (!new_list_) return;
    OfferDomains(u"");
    Item(kReturnedMail).Show(false);
  }

  // The list's own stays, also when it is no local domain any more.
  void OfferDomains(const std::u16string& own) {
    std::vector<std::u16string> domains = ReadLocalDomains();
    // With localhost as the one local domain and a stored gone.example, the combo offers both and
    // shows the second. The comparison is exact, so a spelling with other capitals becomes an
    // entry of its own.
    if (!own.empty() && std::ranges::count(domains, own) == 0) domains.push_back(own);
    Combo(kDomain).SetItems(domains);
    if (!own.empty()) return Combo(kDomain).SetText(own);
    Combo(kDomain).Select(0);
  }

  std::u16string Name() const { return std::u16string(TrimBlanks(Edit(kName).text())); }

  void UpdateControls() override {
    Enable({kFolder, kBrowse}, Button(kUnsubscribe).checked());
    const std::u16string name = Name().empty() ? ui::Text(kExample) : Name();
    Label(kAddresses).SetText(BuildListWelcomeText(kind_, name, Combo(kDomain).text()).plain);
  }

  void OnSetActive() override {
    if (ready()) UpdateControls();
  }

  void Browse() {
    if (const auto folder = PromptFolder(kChooserTitle, Edit(kFolder).text()))
      Edit(kFolder).SetText(text::FromUtf8(*folder));
  }

  // The form of the name comes first, so only a well-formed one is looked up. DoesListExist has
  // shown its own message, hence the plain false. The folder counts only while the box is ticked;
  // an empty one is then refused, as it has no leading slash.
  bool Validate() override {
    if (!IsListName(Name())) return Refuse(kBadName, kName);
    if (DoesListExist(Name())) return false;
    if (Combo(kDomain).text().empty()) return Refuse(kNoDomain, kDomain);
    const std::u16string_view folder = TrimBlanks(Edit(kFolder).text());
    return !Button(kUnsubscribe).checked() || (folder.starts_with('/') && IsValidPathCharsW(folder)) ||
           Refuse(kBadFolder, kFolder);
  }

  // Or whether that cannot be told. The person has been told either.
  bool DoesListExist(const std::u16string& name) {
    bool exists = false;
    const auto look = [&] {
      // The list's own row is left out, or saving an unchanged name would clash with itself. IS
      // NOT, unlike <>, also finds rows whose listid is NULL.
      exists = !ExecuteConfig(u"SELECT listid FROM ls_settings WHERE listname = ? AND listid IS NOT ?",
                              {com::Variant(name), com::Variant(list_id_)})
                    ->Eof();
    };
    // A failed lookup counts as a hit, so that Validate stops rather than let through a name that
    // may be taken.
    if (!Attempt(u"CLSGeneralDlg::DoesListExist failed (0x%X)", kNotRead, look)) return true;
    if (!exists) return false;
    g_consoleSettings.Log(kInfo, u"List %s already exists", name);
    return !Refuse(kNameTaken, kName, name);
  }

  // Whether the list may have that address. A list takes all mail for it.
  bool MayTakeAddress(const std::u16string& name, const std::u16string& domain) {
    const std::u16string address = name + u"@" + domain;
    bool is_users = false;
    const auto look = [&] {
      com::Ptr<IUserEntry> user;
      if (const auto users = g_spUserDirectory ? g_spUserDirectory.As<IUserLookups>() : nullptr)
        users->FindUser(kUserByAddress, address.c_str(), user.Out());
      // Either sign is enough. Without a directory user stays null, and the mailbox folder alone
      // decides.
      is_users = user || sys::FolderExists(smtp::MailboxFolder(text::Address(address).utf8()));
    };
    ui::Loop::Await(look);
    return !is_users || ui::Ask(kUsersAddress, address);
  }

  // Looks for a user only when the address differs from the stored one: from news@localhost to
  // jobs@localhost it does, with nothing changed it does not. The row is read anew, so the
  // comparison is with what the database holds now.
  bool BeforeSave() override {
    text::Address before;
    const std::optional<Failure> failure = FailureOf([&] {
      const com::Ptr<_Recordset> stored = OpenListRow(list_id_);
      before = text::Address(stored->Field(u"listname").Text() + u"@" + stored->Field(u"domain").Text());
    });
    const bool is_own = text::Address(Name() + u"@" + Combo(kDomain).text()) == before;
    return failure || is_own || MayTakeAddress(Name(), Combo(kDomain).text());  // the save meets the failure, too
  }

  int OnWizardNext() override {
    if (!ready() || !MayTakeAddress(Name(), Combo(kDomain).text())) return kStay;
    new_list_->name = Name();
    new_list_->domain = Combo(kDomain).text();
    return kNeighbour;
  }

  const ListKind& kind_;
  const std::u16string list_id_;
  NewList* const new_list_ = nullptr;  // in the wizard
};

const PagePlace kPlace(SheetId::kMailingList, 1, MakeListPage<CLSGeneralDlg>());

}  // namespace

std::unique_ptr<ui::Page> NewGeneralStep(NewList& list) {
  return std::make_unique<CLSGeneralDlg>(list);
}

}  // namespace console
