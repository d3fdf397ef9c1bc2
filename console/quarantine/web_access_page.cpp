// The page that publishes the quarantine's web folder on a site of the administrator's own web server.
#include "console/common/hyper_link.h"
#include "console/framework/config_page.h"
#include "console/framework/quarantine_node.h"
#include "console/quarantine/administrators_dialog.h"
#include "outside/virtualdir/virtualdir.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading quarantine advanced settings (0x%X) %s",
                                .save_failed = u"Error saving quarantine SaveVirDirURL settings (0x%X) %s",
                                .loading = u"CPageQuarantineAdvanced::LoadSettings() >>",
                                .loaded = u"CPageQuarantineAdvanced::LoadSettings() <<",
                                .saving = u"CPageQuarantineAdvanced::SaveVirDirURL() >>",
                                .saved = u"CPageQuarantineAdvanced::SaveVirDirURL() <<"};

bool IsAcceptedAddress(std::u16string_view address) {
  const auto goes_on_after = [&](std::u16string_view scheme) {
    return address.starts_with(scheme) && address != scheme;
  };
  return goes_on_after(u"http://") || goes_on_after(u"https://");
}

// False when it is there already. Fails by an exception.
bool Create(IVirtualDirectory& sites, const VirtualDirectory& directory) {
  // Used twice: first for whether the directory exists, then for whether the creation worked.
  VARIANT_BOOL is_there = VARIANT_FALSE;
  com::Check(sites.VirtualDirectoryExists(directory.site, directory.name.c_str(), &is_there));
  if (is_there) return false;
  const std::u16string path = text::Format(u"%s/%S", g_consoleSettings.m_moduleFolder, kQuarantineWebFolder);
  g_consoleSettings.Log(kInfo, u"CPageQuarantineAdvanced::OnCreate VirtualDirectory:%s Path:%s", directory.name, path);
  com::Bstr error;
  com::Check(
      sites.CreateVirtualDirectory(directory.site, directory.name.c_str(), path.c_str(), error.Out(), &is_there));
  // The call can succeed as such and still report that nothing was created. Its error text then
  // becomes the exception, so callers meet both kinds of failure in the same way.
  if (!is_there) throw _com_error(E_FAIL, error.str());
  g_consoleSettings.Log(kInfo, u"CPageQuarantineAdvanced::OnCreate - Virtual Directory Succesfully Created");
  return true;
}

void Delete(IVirtualDirectory& sites, const VirtualDirectory& directory) {
  com::Bstr error;
  VARIANT_BOOL deleted = VARIANT_FALSE;
  // Deleting is a best effort: neither a failed call nor a reported refusal is passed on to the
  // caller. Publish relies on this, since it deletes while handling another exception and after
  // the new directory has been stored.
  if (FAILED(sites.DeleteVirtualDirectory(directory.site, directory.name.c_str(), error.Out(), &deleted))) return;
  g_consoleSettings.Log(deleted ? kInfo : kError,
                        deleted
                            ? u"CPageQuarantineAdvanced::Deleted Virtual Directory %s on SiteID:%d"
                            : u"CPageQuarantineAdvanced::Failed deleting virutal directory %s  SiteID:%d Exception:%s",
                        directory.name, directory.site, error.view());
}

class CPageQuarantineAdvanced final : public ConfigPage {
 public:
  CPageQuarantineAdvanced() : ConfigPage(1250, kLogTexts) {
    Bind(kRow, {column::Text(kAddress, u"QuarURL")});
    // Taking ready() as the value keeps a change that comes before the page is ready from counting
    // as the user's.
    On(ui::Event::kSelectionChanged, {kSite}, [this] { directory_changed_ = ready(); });
    On(ui::Event::kChanged, {kName}, [this] { directory_changed_ = ready(); });
    OnClick(kCreate, [this] {
      // Publishing has already stored the directory and put its address in the field, so there is
      // nothing left to apply.
      if (OnCreate()) SetModified(false);
    });
    OnClick(kAdministrators, [] { CQuarantineAccessControl().DoModal(); });
    help_link_.SetURL(u"help:24100");
  }

 private:
  enum { kName = 1498, kSite = 1499, kCreate = 1500, kAdministrators = 1501, kAddress = 1502 };
  enum { kNoSiteNote = 1503, kNoSiteLink = 1504 };
  enum { kNotPublished = 712, kPublished = 713, kWasPublished = 714, kPublishQuestion = 722, kBadAddress = 724 };
  static constexpr char16_t kRow[] = u"SELECT * FROM Quarantine";

  void Load() override {
    PopulateIISVirDir();
    directory_changed_ = false;
  }

  void LookAround() override {
    // While a change of name or site is waiting, the stored values must not overwrite what the
    // user has entered.
    if (directory_changed_) return;
    const VirtualDirectory directory = StoredVirtualDirectory().value_or(VirtualDirectory());
    Edit(kName).SetText(directory.name);
    Combo(kSite).SelectValue(directory.site);
    // Without a stored directory, or when its site is no longer in the list, the first site is
    // chosen.
    if (!Combo(kSite).value()) Combo(kSite).Select(0);
  }

  void PopulateIISVirDir() {
    std::vector<ui::ComboControl::Item> items;
    LONG count = 0, site = 0;
    sites_ = com::Create<IVirtualDirectory>(CLSID_VirtualDirectory);
    // If the object cannot be created, count stays 0 and the list empty. The note and link then
    // appear and the create button is disabled, which matters because Publish uses sites_ without
    // testing it.
    if (sites_) sites_->GetSiteCount(&count);
    for (LONG i = 0; i < count; ++i)
      if (com::Bstr name; SUCCEEDED(sites_->GetSite(i, &site, name.Out()))) items.push_back({name.str(), site});
    Item(kNoSiteNote).Show(items.empty());
    Item(kNoSiteLink).Show(items.empty());
    Enable({kSite, kName, kCreate}, !items.empty());  // an address can be typed all the same
    Combo(kSite).SetItems(std::move(items));
  }

  bool OnCreate() {
    bool is_new = false;
    if (!Attempt(u"CPageQuarantineAdvanced::OnCreate - Create Virtual Directory failed with: (0x%X) %s", kNotPublished,
                 [&] {
                   is_new = Publish({Combo(kSite).value().value(), Edit(kName).text()});
                 }))
      return false;
    // Cleared only after success: when publishing fails the change stays pending, and the next
    // apply asks about it again.
    directory_changed_ = false;
    ui::Inform(is_new ? kPublished : kWasPublished, Edit(kName).text());
    return true;
  }

  // The old one goes last, so that what is stored always leads somewhere. Whether the new one had to be made.
  bool Publish(const VirtualDirectory& directory) {
    // Has to be read before ChangeConfig stores the new directory in its place; it is needed
    // further down to delete the old one.
    const std::optional<VirtualDirectory> old = StoredVirtualDirectory();
    const bool is_new = Create(*sites_, directory);
    std::u16string address;
    try {
      ChangeConfig([&] { address = StoreVirtualDirectory(directory); });
    } catch (...) {
      // Undoes only what this call has made. A directory that was there before stays, even though
      // storing it failed.
      if (is_new) Delete(*sites_, directory);
      throw;
    }
    Edit(kAddress).SetText(address);
    if (old && *old != directory) {
      Delete(*sites_, *old);
      // If sites 1 and 2 share their documents, deleting the directory on site 1 can take the one
      // just made on site 2 with it. Create makes it again if it has gone and otherwise does
      // nothing. is_new keeps its first answer.
      Create(*sites_, directory);  // two sites may share their documents, and then the link
    }
    return is_new;
  }

  bool BeforeSave() override {
    // Declining the question or failing to publish returns false and so holds back the save. The
    // address needs no check on this path, as Publish fills it in.
    if (directory_changed_) return ui::Ask(kPublishQuestion, Edit(kName).text()) && OnCreate();
    const std::u16string& address = Edit(kAddress).text();
    // An address equal to the stored one passes whatever its form, so an old or empty value does
    // not block other changes. Only a new one must satisfy IsAcceptedAddress.
    return address == Open(kRow)->Field(u"QuarURL").Text() || IsAcceptedAddress(address) ||
           Refuse(kBadAddress, kAddress);
  }

  com::Ptr<IVirtualDirectory> sites_;
  CHyperLink help_link_{*this, kNoSiteLink};
  bool directory_changed_ = false;
};

const PagePlace kPlace(SheetId::kQuarantine, 4, MakePage<CPageQuarantineAdvanced>);

}  // namespace
}  // namespace console
