// The IP whitelist: a content module that welcomes all mail from servers in the networks of the table ipallow.
#include "modules/framework/connecting_ip.h"
#include "modules/framework/text.h"
#include "modules/framework/turns_away.h"
#include "modules/lists/allow_form.h"
#include "modules/lists/allow_lists.h"
#include "platform/text/convert.h"

namespace ipallow {
namespace {

// Of its bits the engine reads kModuleStop, and kModuleDelay except for a welcome sender who still waits.
constexpr DWORD kWelcome = 0xF0020102;

class CIPAllowContext final : public framework::CModuleContext, public framework::TurnsAway {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT*) override { LogInfo(*this, u"Initializing IP whitelist module ..."); }
  bool RefreshConfig() override;
  bool SkipsMessage() override;
  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override;
  bool MayTurnAway() const override { return false; }

 private:
  void ReadRanges();
  std::u16string ConnectingAddress(IPropertyBag* bag) const;

  bool is_enabled_ = false;
  bool takes_connection_ = false;  // its address, and not the one in the Received lines
  IPList ranges_;
};

bool CIPAllowContext::RefreshConfig() {
  is_enabled_ = db_config().IsModuleEnabled(u"ipallow", u"edt");
  LogInfo(*this, u"IP Whitelist Status: %s", framework::Enabled(is_enabled_));
  if (const auto choice = reg_config().ReadNumber(u"IPFromHeaders")) takes_connection_ = LONG(*choice) >= 1;
  const HRESULT result = framework::Guard(module().logger(), u"CIPAllow::RefreshConfig", [&] { ReadRanges(); });
  return !framework::IsDatabaseFailure(result);
}

void CIPAllowContext::ReadRanges() {
  constexpr char16_t kQuery[] = u"SELECT ip, mask FROM ipallow";
  LogInfo(*this, u"Refreshing whitelisted IPs from db ...");
  LogInfo(*this, kQuery);
  const com::Ptr<_Recordset> records = db_config().Query(kQuery);
  IPList ranges;
  for (; !records->Eof(); records->MoveNext()) {
    const std::string entry = lists::IPAllowRow(*records).entry();
    AddIPEntry(entry, &ranges);
    LogInfo(*this, u"Added IP = %S", entry);
  }
  ranges_ = std::move(ranges);
  LogInfo(*this, u"Loaded %d entries from db ... ", records->RecordCount());
}

bool CIPAllowContext::SkipsMessage() {
  if (!is_enabled_) LogWarning(*this, u"Skipping message processing (not enabled)...");
  return !is_enabled_;
}

bool CIPAllowContext::ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) {
  std::u16string with_zone;
  try {
    with_zone = ConnectingAddress(bag);
  } catch (const framework::HResultException& error) {  // no error: mail from the pickup folder has none
    LogWarning(*this, u"[%s:%d] '%s' [HR: 0x%08lX]", error.function(), error.line(), error.text(), error.code());
    return false;
  }
  const std::u16string address = with_zone.substr(0, with_zone.find(u'%'));
  LogInfo(*this, u"Connecting IP: %s", address);
  if (!lists::IsAllowedIP(*this, ranges_, text::ToAnsi(address))) {
    LogInfo(*this, u"Message is not whitelisted ... ");
    Write(bag, ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(false));  // here, for a check that fails leaves no mark
    return false;
  }
  verdict->block_report =
      ReportString(u"m_whitelist", u"ids_ip_whitelist", u"Message whitelisted because of IP address [%s]", address);
  return true;
}

std::u16string CIPAllowContext::ConnectingAddress(IPropertyBag* bag) const {
  if (!takes_connection_) return framework::ExtractConnectingIPW(bag);
  com::Variant address;
  const HRESULT result = bag->Read(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &address, nullptr);
  if (SUCCEEDED(result)) return address.Text();
  throw framework::HResultException(u"Failed to get connecting ip address from property bag", result,
                                    u"MTAM_ProcessMessage3");
}

}  // namespace
}  // namespace ipallow

const framework::ModuleForm framework::kModule = lists::AllowListForm({
    .log_name = "ase_ipallow",
    .display_name = u"IPAllow",
    .needs_mail = false,
    .result = ipallow::kWelcome,
    .mark = {.type = VT_BOOL, .for_hits_only = true},
    .start = {u"IPAllow Version 12", u"~~~~~~~~~~~~~~~~~~~~~~"},
    .started = {u"Initialization complete ..."},
    .end = {u"Unloading %s module ..."},
    .ended = {kDashes},
    .database = u"Initializing configuration ...",
    .registry = u"",
    .hit = u"Message is whitelisted ... ",
    .informing = u"",
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<ipallow::CIPAllowContext>(module);
}
