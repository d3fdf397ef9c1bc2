// The page with the servers through which mail comes from outside, where this one does not meet the senders itself.
#include "console/common/host_dialogs.h"
#include "console/common/hyper_link.h"
#include "console/framework/list_page.h"
#include "platform/net/dns.h"
#include "platform/net/own_addresses.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadSettings (0x%X)",
                                .save_failed = u"CPagePerimeterSMTP: Error saving settings (0x%X)",
                                .loading = u"CPagePerimeterSMTP::LoadSettings() >>",
                                .loaded = u"CPagePerimeterSMTP::LoadSettings() <<",
                                .saving = u"CPagePerimeterSMTP::SaveSettings() >>",
                                .saved = u"CPagePerimeterSMTP::SaveSettings() <<"};

struct Server {
  static std::optional<Server> Read(_Recordset& record) {
    return Server{record.Field(u"ip").Text(), record.Field(u"description").Text(), record.Field(u"id").Number(0)};
  }
  // The order has to match the column names given to BindList(): ip, description, id.
  Values Write() const { return {com::Variant(address), com::Variant(description), com::Variant(id)}; }
  std::u16string Cell(int column) const { return column == 0 ? address : description; }
  // Compares the id as well, so two rows with the same address and description but different ids
  // are not equal.
  bool operator==(const Server&) const = default;

  std::u16string address, description;
  LONG id;
};

// The first address of each mail exchanger of some domains, as the system's DNS servers tell them. For a worker.
struct ExchangerLookup {
  // Asks for the domain's mail exchangers and then for the address of each. An MX record's fields
  // are preference and host, so "10 mail.example" gives mail.example from fields.at(1). An
  // exchanger without an address is passed over, and an address may be collected twice.
  void ProcessDomainForSMTPIPs(const std::u16string& domain) {
    g_consoleSettings.Log(kInfo, u"CPagePerimeterSMTP::ProcessDomainForSMTPIPs( %s ) >>", domain);
    for (const net::DnsRecord& exchanger : SendDNSQuery(text::ToUtf8(domain), net::DnsType::kMx)) {
      const std::vector<net::DnsRecord> records = SendDNSQuery(exchanger.fields.at(1), net::DnsType::kA);
      if (!records.empty()) addresses.push_back(text::FromUtf8(records.front().fields.at(0)));
    }
    g_consoleSettings.Log(kInfo, u"CPagePerimeterSMTP::ProcessDomainForSMTPIPs() <<");
  }

  // A name that cannot be asked about gives an empty result and does not count as unanswered. That
  // covers ".", the exchanger of a domain that declares it takes no mail.
  std::vector<net::DnsRecord> SendDNSQuery(const std::string& name, net::DnsType type) {
    if (name.empty() || name == "." || !net::CanBeDnsName(name)) return {};
    net::DnsAnswer answer = net::AskDns(name, type, {.bypass_cache = true});
    // The comma keeps both assignments under the if. A later failure overwrites an earlier one,
    // and an answer without records is no failure.
    if (!answer.answered) unanswered = text::FromUtf8(name), reason = text::FromUtf8(answer.error_text);
    // An answer about addresses may also carry the CNAME records that led to them. Left in, one of
    // these could be taken by front() and its host name listed as an address.
    std::erase_if(answer.records, [type](const net::DnsRecord& record) { return record.type != type; });
    return answer.records;
  }

  std::vector<std::u16string> addresses;
  std::u16string unanswered, reason;  // the last name that got no answer
};

class CPagePerimeterSMTP final : public ListPage {
 public:
  CPagePerimeterSMTP() : ListPage(1118, kLogTexts) {
    // The column says "not", so the values are reversed against the order on the page: kThisServer
    // is stored as 0, kListed as 1.
    Bind(u"SELECT * FROM edt", {column::Radios({{kListed, 1}, {kThisServer, 0}}, u"notperimetersmtp"),
                                column::TickAtOne(kHosted, u"UseSkywardPerimeters")});
    BindList(servers_, {.rows = {u"perimetersmtpservers", {u"ip", u"description", u"id"}},
                        .read = Server::Read,
                        .write = &Server::Write});
    BindRemove(kList, kRemove);
    OnClick(kListed, [this] { AdviseOnGreylisting(); });
    OnClick(kAdd, [this] { OnAdd(); });
    BindEdit(kList, kEdit, [this](size_t position) { OnEdit(position); });
    OnClick(kLookUp, [this] { OnBtAutoLookup(); });
    help_.SetURL(u"help:1310");
  }

 private:
  enum { kThisServer = 1513, kListed = 1053, kHosted = 1515, kHostedNeeds = 1517, kHelp = 1516 };
  enum { kServers = 1194, kList = 1527, kAdd = 1195, kEdit = 1200, kRemove = 1196, kLookUp = 1090 };
  enum { kNoServer = 532, kDomainsUnread = 546, kNoDomains = 547, kAdded = 548, kNoAnswer = 549, kOwnAddress = 570 };

  void LookAround() override {
    greylists_ = Open(u"SELECT * FROM edt")->Field(u"greylist").Number(0) == 1;
    // A missing setting and an empty one are treated alike: both show the note.
    Item(kHostedNeeds).Show(g_consoleSettings.ReadRegString(u"Config", u"PerimeterHost").value_or(u"").empty());
  }

  void UpdateControls() override { Item(kServers).Enable(Button(kListed).checked()); }

  // One of three things is enough: kListed is not chosen, the list has a row, or kHosted is
  // ticked. Refuse() stands last so that its message appears just when none of them holds.
  bool Validate() override {
    return !Button(kListed).checked() || servers_.size() > 0 || Button(kHosted).checked() || Refuse(kNoServer, kAdd);
  }

  void AdviseOnGreylisting() {
    if (greylists_) CLinkInfoDlg().DoModal();
  }

  // One above the highest id in the list, so ids 5 and 3 give 6 and gaps are not filled. An empty
  // list gives 2, because the search starts at 1. Ask again after each added row, or two rows
  // would share an id.
  LONG NextId() const {
    LONG highest = 1;
    servers_.ForEach([&](const Server& server) { highest = std::max(highest, server.id); });
    return highest + 1;
  }

  // Compares the text exactly, so the same address in another spelling is not found.
  bool FindServer(std::u16string_view address) const {
    bool found = false;
    servers_.ForEach([&](const Server& server) { found |= server.address == address; });
    return found;
  }

  void OnAdd() {
    CIPEntryDlg dialog;
    dialog.shows_description = true;
    if (dialog.DoModal() != ui::kOk) return;
    AddRowUnlessShown(servers_, dialog.address, {dialog.address, dialog.description, NextId()});
  }

  void OnEdit(size_t position) {
    // A copy, so the values hold while the dialog is open. The id is carried over to the new row,
    // which thereby still stands for the same server.
    const Server server = servers_.row(position);
    CIPEntryDlg dialog;
    dialog.shows_description = true;
    dialog.address = server.address;
    dialog.description = server.description;
    if (dialog.DoModal() == ui::kOk) ReplaceRow(servers_, position, {dialog.address, dialog.description, server.id});
  }

  void OnBtAutoLookup() {
    g_consoleSettings.Log(kInfo, u"CPagePerimeterSMTP::OnBtAutoLookup() >>");
    std::vector<std::u16string> domains;
    const auto read = [&] { domains = ReadLocalDomains(); };
    // The domains are looked up just when reading them worked; an empty list after that really
    // means that none are configured.
    if (Attempt(u"CPagePerimeterSMTP::OnBtAutoLookup() - dnsmxerror (0x%X)", kDomainsUnread, read))
      ProcessConfiguredDomains(domains);
    g_consoleSettings.Log(kInfo, u"CPagePerimeterSMTP::OnBtAutoLookup() <<");
  }

  void ProcessConfiguredDomains(const std::vector<std::u16string>& domains) {
    if (domains.empty()) {
      g_consoleSettings.Log(kError, u"CPagePerimeterSMTP::OnBtAutoLookup() - dnsmxnodomains");
      return ui::Warn(kNoDomains);
    }
    ExchangerLookup lookup;
    // The queries can take long and run in a worker. The work uses lookup and domains by
    // reference, so they must outlive it. Rows and messages wait until it is done.
    ui::Loop::Await([&] {
      for (const std::u16string& domain : domains) lookup.ProcessDomainForSMTPIPs(domain);
    });
    DWORD added = 0;
    // The list is searched again before each row, so an exchanger shared by two domains is added
    // and counted once. Rows the user entered earlier are kept and not counted.
    for (const std::u16string& address : lookup.addresses)
      if (!FindServer(address)) added += AddRow(servers_, {address, u"", NextId()});

    if (lookup.unanswered.empty()) {
      g_consoleSettings.Log(kInfo, u"CPagePerimeterSMTP::OnBtAutoLookup() - success");
      // Finding nothing new is no error but is still told as a warning, with the same text and the
      // number 0.
      added > 0 ? ui::Inform(kAdded, added) : ui::Warn(kAdded, added);
    } else {
      g_consoleSettings.Log(kError, u"CPagePerimeterSMTP::OnBtAutoLookup() - no answer about %s: %s", lookup.unanswered,
                            lookup.reason);
      // Addresses found for the other domains stay in the list; added tells how many there are. Of
      // several names without an answer the last is shown.
      ui::Warn(kNoAnswer, lookup.unanswered, lookup.reason, added);
    }
    // Runs after the new rows are in, and looks at the older ones too. If this machine is itself
    // listed and the user answers No, the page switches to kThisServer, while the rows remain.
    if (const auto own = IsLocalMachineOnPerimeter(); own && !ui::Ask(kOwnAddress, *own)) {
      Button(kThisServer).Choose();
      Changed();
    }
  }

  // An address of this machine that is listed.
  std::optional<std::u16string> IsLocalMachineOnPerimeter() const {
    // Stops at the first match, which is enough for the question.
    for (const std::string& own : net::OwnAddresses()) {
      const std::u16string address = text::FromUtf8(own);
      if (!FindServer(address)) continue;
      g_consoleSettings.Log(kInfo,
                            u"CPagePerimeterSMTP::IsLocalMachineOnPerimeter - local machine IP [%s] found in list of "
                            u"perimeter smtp servers",
                            address);
      return address;
    }
    return std::nullopt;
  }

  // Clicks on the headers do not sort this list.
  ui::List<Server> servers_{*this, kList, {.text = &Server::Cell, .rules = {.sorting = ui::Sorting::kNoColumn}}};
  CHyperLink help_{*this, kHelp};
  bool greylists_ = false;
};

const PagePlace kPlace(SheetId::kAntiSpamSettings, 6, MakePage<CPagePerimeterSMTP>);

}  // namespace
}  // namespace console
