// DNS block lists: a content module that takes mail for spam when a list names the server that it came from.
#include <sstream>

#include "contentservers/infofetch/infofetch.h"
#include "modules/dnsblock/block_list_checker.h"
#include "mta/bag.h"
#include "mta/properties.h"
#include "platform/text/convert.h"

namespace dnsblock {
namespace {

constexpr DWORD kReasonOpenRelay = 50001;
constexpr DWORD kReasonDynamicIp = 50002;

// A mail can come to ProcessMessage twice. The first time FindListing uses the cache or leaves
// questions in the bag; once these are answered, the findings are there and TakeListing decides.
// The checker and its cache live as long as the context, and so serve one mail after another.
class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  // Loads the texts that VerdictOf puts into its reports.
  void CustomInit(VARIANT*) override {
    LogInfo(*this, u"Initializing DNS Checker...");
    module().LoadReportString(&open_relay_report_, u"m_dnsbl", u"ids_checkopenrelay");
    module().LoadReportString(&dynamic_ip_report_, u"m_dnsbl", u"ids_checkfordynip");
    module().LoadReportString(&cache_list_name_, u"m_dnsbl", u"ids_dnsblocklistcache");
  }
  bool RefreshConfig() override { return checker_.LoadConfig(); }

  // True means spam, with the verdict filled in; with false the verdict is left as it was.
  bool ProcessMessage(IPropertyBag* bag, VARIANT* channels, framework::ModuleVerdict* verdict) override {
    const Lists& lists = checker_.settings().lists;
    // Checked before the findings are read, so answers that arrive after both checks were switched
    // off have no effect.
    if (!lists.checks_open_relays && !lists.checks_dynamic_ips) {
      LogInfo(*this, u"Open Relay and Dynamic IP check both disabled.  Returning");
      return false;
    }
    const auto* const lookups = framework::FindingsIn<LookupPass>(bag);
    const std::optional<Listing> listing = lookups ? checker_.TakeListing(*lookups) : FindListing(bag, channels);
    if (listing) *verdict = VerdictOf(*listing);
    return listing.has_value();
  }

 private:
  // Only a known one: what has to be looked up is left for the engine.
  std::optional<Listing> FindListing(IPropertyBag* bag, const VARIANT* channels) {
    // The addresses from the headers have priority; that of the connection is used only when they
    // give none.
    std::vector<std::string> addresses = ReceivedAddresses(bag);
    if (addresses.empty()) addresses = ConnectionAddress(bag);
    if (addresses.empty()) {
      LogInfo(*this, u"No IP Address could be extracted.  Skipping message");
      return std::nullopt;
    }
    std::optional<Listing> listing = checker_.FindKnown(addresses);
    if (listing) return listing;
    // Nothing is returned along with the questions, so for now the mail does not count as spam.
    if (const auto lookups = checker_.PrepareLookups(addresses, bag, channels)) framework::LeaveQuestions(bag, lookups);
    return std::nullopt;
  }

  // Each failure gives an empty list, which makes FindListing fall back on the address of the
  // connection.
  std::vector<std::string> ReceivedAddresses(IPropertyBag* bag) const {
    const std::optional<com::Variant> retriever = ReadProperty(bag, ORVEL_MTA_InfoRetriever);
    if (!retriever) {
      LogError(*this, u"Failed to Email InfoRetriever from Propertybag");
      return {};
    }
    LogInfo(*this, u"Successfully retrieved Email InfoRetriever from Propertybag");
    const bool all = checker_.settings().checks_all_addresses;
    LogInfo(*this, u"Getting %s from InfoRetiever", all ? u"all header IPs" : u"connecting IP");
    // The plus signs turn both names into plain pointers, so the two branches have one type even
    // if they are arrays of different lengths.
    const char16_t* const operation = all ? +infofetch::kGetAllIps : +infofetch::kGetConnectingIp;
    com::Variant answer;
    // Anything but S_OK counts as failure here, including success codes such as S_FALSE.
    if (retriever->Object<IInfoRetriever>()->GetProp(operation, &answer) != S_OK) {
      LogInfo(*this, u"Failed while getting %s from InfoRetiever", all ? u"header IPs" : u"connecting IP");
      return {};
    }
    std::vector<std::string> addresses;
    std::istringstream list(text::ToAnsi(answer.Text()));
    for (std::string address; std::getline(list, address, ';');) {
      if (!address.empty()) addresses.push_back(address);
    }
    return addresses;
  }

  std::vector<std::string> ConnectionAddress(IPropertyBag* bag) const {
    LogInfo(*this, u"No last IP could be extracted.  Using connection IP address.");
    com::Variant address;
    const HRESULT result = bag->Read(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &address, nullptr);
    // The type is checked before the text is read, as a property that was read without error may
    // still hold something other than a string.
    if (FAILED(result) || address.vt != VT_BSTR || address.Text().empty()) {
      LogInfo(*this, u"ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS is not available (0x%X)", result);
      return {};
    }
    LogInfo(*this, u"ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS is %s", address.Text());
    return {text::ToAnsi(address.Text())};
  }

  framework::ModuleVerdict VerdictOf(const Listing& listing) const {
    const bool is_relay = listing.type == ListType::kOpenRelay;
    // A listing from the cache has no zone, so the report names the cache instead: an open relay
    // is told as the report text, a space and either the zone or that name. The report on a
    // dynamic IP names neither.
    const std::u16string list = listing.zone ? text::FromAnsi(*listing.zone) : cache_list_name_;
    return {.block_report = is_relay ? open_relay_report_ + u" " + list : dynamic_ip_report_,
            .reason_id = is_relay ? kReasonOpenRelay : kReasonDynamicIp,
            .neutral_list_type = 2,
            .neutral_list = {u" "}};
  }

  CBlockListChecker checker_{*this};
  std::u16string open_relay_report_;
  std::u16string dynamic_ip_report_;
  std::u16string cache_list_name_;  // in place of the zone
};

}  // namespace
}  // namespace dnsblock

// The record declares no reason details, and VerdictOf sets none; the neutral list type is
// declared as an integer, which fits the 2 given there.
const framework::ModuleForm framework::kModule = {
    .log_name = "ase_dnsbl",
    .display_name = u"DNSBL",
    .module_id = u"dnsbl",
    .plugin_id = 5,
    .takes_trials = true,
    .needs_mail = false,
    .record = {.reason_details = VT_EMPTY, .neutral_list_type = VT_I4},
    .refreshed = u"Refresh Context required",
    .not_refreshed = u"",
};

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<dnsblock::Context>(module);
}
