/*
 * Finds the address under which the quarantine is published and shows it in the node's pane, or a
 * message if there is none. The only row of the table Quarantine holds the site and the folder's
 * name; the address is worked out from them and kept in the node. Storing a new place therefore
 * writes the row, has the living node read it again, and then writes the resulting address back.
 * The settings node below makes sure that the row exists before its pages open.
 */
#include "console/framework/quarantine_node.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/framework/web_nodes.h"
#include "outside/virtualdir/virtualdir.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/ui/resources.h"

namespace console {
namespace {

// clang-format off
constexpr NodeValues
    kQuarantine = {sys::Guid("{4321CB4B-113E-4C5F-803B-688E8ED8B26F}"), 1273, 704, 703, 528, 529, SheetId::kNone, 1210},
    kSettings   = {sys::Guid("{EA76D496-B582-4232-B344-A33C6256271B}"), 1267, 706, 20230, 20231, 20232, SheetId::kQuarantine};
// clang-format on
constexpr int kNodeFailed = 20003, kPublished = 20233;
// Stands in SiteId while the quarantine is not published, as in the row that CreatePropertyPages
// inserts.
constexpr LONG kNoSite = -1;
constexpr char16_t kRow[] = u"SELECT * FROM Quarantine";

// Empty when the site is not known.
std::u16string PublishedAddress(LONG site, const std::u16string& name) {
  HRESULT created;
  const com::Ptr<IVirtualDirectory> sites = com::Create<IVirtualDirectory>(CLSID_VirtualDirectory, &created);
  com::Check(created);
  g_consoleSettings.Log(kInfo, u"CQuarantineNode::getQuarantineVirtualDirectory IVirtualDirectory Ptr created");
  com::Bstr base, encoded;
  VARIANT_BOOL ok = VARIANT_FALSE;
  // A call can succeed and still report through ok that it found nothing, so both are tested.
  if (FAILED(sites->GetSiteUrl(site, base.Out(), &ok)) || !ok) return {};
  if (FAILED(sites->EncodeURI(name.c_str(), encoded.Out(), &ok)) || !ok) {
    g_consoleSettings.Log(kError, u"getQuarantineVirtualDirectory - EncodeURI failed");
    // Without an encoded name the site's own address is the best there is.
    return base.str() + u"/";
  }
  const std::u16string address = base.str() + u"/" + encoded.str() + u"/";
  g_consoleSettings.Log(kInfo, u"getQuarantineVirtualDirectory - Setting URL to %s", address);
  return address;
}

// Does not pass failures on: they are logged, and the address stays empty, which the node treats
// as not published.
std::u16string getQuarantineVirtualDirectory() {
  g_consoleSettings.Log(kInfo, u"getQuarantineVirtualDirectory() >>");
  std::u16string address;
  const std::optional<Failure> failure = FailureOf([&] {
    const com::Ptr<_Recordset> row = OpenConfig(kRow);
    const LONG site = row->Field(u"SiteId").Number();
    // Not a web address but the path of a local page, so RefreshUrl keeps it without marking it
    // valid.
    address = site == kNoSite
                  ? text::Format(u"%s/%S/NoQuarantine.html", g_consoleSettings.m_moduleFolder, kQuarantineWebFolder)
                  : PublishedAddress(site, row->Field(u"VirtualDirName").Text());
  });
  if (failure) {
    g_consoleSettings.Log(kError, u"Error loading quarantine advanced settings (0x%X) %s", failure->code,
                          failure->reason);
  }
  g_consoleSettings.Log(kInfo, u"getQuarantineVirtualDirectory() <<");
  return address;
}

// Its pages change the only row. An installation has it, unless somebody has deleted it.
class CQuarantineSettingsNode final : public CSnapinNode {
 public:
  using CSnapinNode::CSnapinNode;

 private:
  // The pages expect a row to change, so a deleted one is replaced by defaults first. If that
  // fails no sheet opens.
  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) override {
    const bool has_row = Attempt(u"Error creating the quarantine's record (0x%X)", kNodeFailed, [] {
      if (!OpenConfig(kRow)->Eof()) return;
      ChangeConfig([] {
        ExecuteConfig(
            u"INSERT INTO Quarantine (id, enabled, MaintenanceDays, SiteId, VirtualDirName, QuarURL) "
            u"VALUES (1, 0, 30, -1, 'SpamQuarantine', '')");
      });
    });
    return has_row ? CSnapinNode::CreatePropertyPages(sheet, handle) : E_FAIL;
  }
};

}  // namespace

// Reads the stored place only; whether the site has an address is not asked here.
std::optional<VirtualDirectory> StoredVirtualDirectory() {
  const com::Ptr<_Recordset> row = OpenConfig(kRow);
  const LONG site = row->Field(u"SiteId").Number(kNoSite);
  return site == kNoSite ? std::nullopt : std::optional(VirtualDirectory{site, row->Field(u"VirtualDirName").Text()});
}

std::u16string StoreVirtualDirectory(const VirtualDirectory& directory) {
  const com::Ptr<_Recordset> row = OpenConfig(kRow, ado::Lock::kOptimistic);
  // Only a missing row gets an id and is switched off; an existing one keeps its enabled value.
  if (row->Eof()) {
    row->AddNew();
    row->Field(u"id").SetValue(com::Variant(LONG(1)));
    row->Field(u"enabled").SetValue(com::Variant(LONG(0)));
  }
  row->Field(u"SiteId").SetValue(com::Variant(directory.site));
  row->Field(u"VirtualDirName").SetValue(com::Variant(directory.name));
  // Must come before RefreshUrl, which reads site and name from the table and not from the
  // argument.
  row->Update();

  // Null while no quarantine node lives. The address is then stored empty, although site and name
  // are kept.
  auto* const node = dynamic_cast<CQuarantineNode*>(g_consoleSettings.m_quarantineWebNode);
  if (node) node->RefreshUrl();
  const std::u16string address = node ? node->m_url : u"";
  ExecuteConfig(u"UPDATE Quarantine SET QuarURL = ?", {com::Variant(address)});
  return address;
}

CQuarantineNode::CQuarantineNode() : CMessageFolder(kQuarantine) {
  g_consoleSettings.m_quarantineWebNode = this;
}

CQuarantineNode::~CQuarantineNode() {
  // Another node may have registered itself since; its entry must not be wiped out.
  if (g_consoleSettings.m_quarantineWebNode == this) g_consoleSettings.m_quarantineWebNode = nullptr;
}

void CQuarantineNode::RefreshUrl() {
  m_url = getQuarantineVirtualDirectory();
  // Separates an address to show from a local path or an empty text, both of which leave the pane
  // with its message.
  m_urlValid = IsWebAddress(m_url);
}

std::u16string CQuarantineNode::GetResultViewType() {
  return m_urlValid ? m_url : CMessageFolder::GetResultViewType();
}

HRESULT CQuarantineNode::OnShow(const ResultView& view) {
  const HRESULT result = CMessageFolder::OnShow(view);
  // After the base class, whose general text this replaces.
  if (m_urlValid) view.message.SetBodyText(ui::Text(kPublished));
  return result;
}

void CQuarantineNode::CreateChildren() {
  AddChild<CQuarantineSettingsNode>(kSettings);
}

}  // namespace console
