/*
 * Offers to publish the quarantine's web folder as a virtual directory in IIS and records the
 * directory in the configuration. OfferToPublishQuarantine creates the COM object and hands it to
 * Offer, which gives up at the first condition that does not hold and calls Publish only after the
 * user agrees. Publish creates the directory first and stores it second, and takes it away again
 * if storing fails. Nothing is reported back to the caller: results end in the log and in message
 * boxes.
 */
#include "console/antispam/quarantine_site.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/framework/quarantine_node.h"
#include "outside/virtualdir/virtualdir.h"
#include "platform/com/activation.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Message { kPublishQuestion = 711, kNotPublished = 712, kPublished = 713 };

void Note(const char16_t* what) {
  g_consoleSettings.Log(kInfo, u"CPageAntispamActions OnQuarantine %s", what);
}

// Gives a default directory both when none is stored and when reading fails, so the offer can go
// on in either case; a failure is only logged.
VirtualDirectory ConfiguredDirectory() {
  VirtualDirectory directory;
  const std::optional<Failure> failure = FailureOf([&] { directory = StoredVirtualDirectory().value_or(directory); });
  if (failure) {
    g_consoleSettings.Log(kError, u"CPageAntispamActions::isQuarantineConfigured Error loading settings (0x%X)",
                          failure->code);
  }
  return directory;
}

// On failure the user has already been told when this returns false, so the caller shows nothing
// more.
bool SaveVirDir(const VirtualDirectory& directory) {
  g_consoleSettings.Log(kInfo, u"CPageAntispamActions::SaveVirDir() >>");
  const std::optional<Failure> failure = FailureOf([&] { ChangeConfig([&] { StoreVirtualDirectory(directory); }); });
  if (failure) {
    g_consoleSettings.Log(kError, u"Error saving quarantine SaveVirDir settings (0x%X) %s", failure->code,
                          failure->reason);
    ui::ShowError(kNotPublished, failure->reason);
  }
  g_consoleSettings.Log(kInfo, u"CPageAntispamActions::SaveVirDir() <<");
  return !failure;
}

void Publish(IVirtualDirectory& sites, const VirtualDirectory& directory) {
  Note(u"- Creating virtual directory");
  const char16_t* const name = directory.name.c_str();
  const std::u16string path = text::Format(u"%s/%S", g_consoleSettings.m_moduleFolder, kQuarantineWebFolder);
  com::Bstr error;
  VARIANT_BOOL done = VARIANT_FALSE;
  // The call must succeed and `done` must be set as well; a successful code alone does not count
  // as a created directory.
  if (FAILED(sites.CreateVirtualDirectory(directory.site, name, path.c_str(), error.Out(), &done)) || !done) {
    g_consoleSettings.Log(kError, u"CPageAntispamActions::OnCreate - Create Virtual Directory failed with: %s",
                          error.view());
    return ui::ShowError(kNotPublished, error.view());
  }
  if (!SaveVirDir(directory)) {
    // Else the next try would find it there, and store nothing.
    sites.DeleteVirtualDirectory(directory.site, name, error.Out(), &done);
    return;
  }
  g_consoleSettings.Log(kInfo, u"CPageAntispamActions::OnQuarantine - Virtual Directory \"%s\" Succesfully Created",
                        name);
  ui::Inform(kPublished, name);
}

void Offer(IVirtualDirectory* sites) {
  VARIANT_BOOL has_sites = VARIANT_FALSE, exists = VARIANT_FALSE;
  // The pointer is null when the object could not be created, so it is tested before the first
  // call.
  if (!sites || FAILED(sites->IsIISInstalled(&has_sites))) return Note(u"IIS installed check failed");
  if (!has_sites) return Note(u"- IIS not installed");
  const VirtualDirectory directory = ConfiguredDirectory();
  if (FAILED(sites->VirtualDirectoryExists(directory.site, directory.name.c_str(), &exists))) return;
  if (exists) return Note(u"- Virtual Directory already exists");
  Note(u"- Virtual Directory does not exist");
  if (ui::Ask(kPublishQuestion, directory.name)) Publish(*sites, directory);
}

}  // namespace

void OfferToPublishQuarantine() {
  Note(u">>");
  // The temporary that owns the object lives until the end of this statement, so the raw pointer
  // stays valid throughout Offer.
  Offer(com::Create<IVirtualDirectory>(CLSID_VirtualDirectory).get());
  Note(u"<<");
}

}  // namespace console
