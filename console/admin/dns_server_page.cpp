// The page on which the administrator chooses the name server that the filters ask.
#include "console/common/ip_address.h"
#include "console/common/validation.h"
#include "console/framework/config_page.h"
#include "platform/net/dns.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CPageDNSServer::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CPageDNSServer::SaveSettings Error saving settings (0x%X)",
                                .loading = u"CPageDNSServer::LoadSettings >>",
                                .loaded = u"CPageDNSServer::LoadSettings <<",
                                .saving = u"CPageDNSServer::SaveSettings"};

bool IsPort(std::u16string_view digits) {
  // The limit of five digits keeps std::stoi from overflowing, as 99999 is the most it can get.
  // The range is checked below, so "65536" gets that far and fails there.
  if (digits.empty() || digits.size() > 5 || !std::ranges::all_of(digits, text::IsDigit<char16_t>)) return false;
  const int port = std::stoi(text::ToUtf8(digits));
  return port > 0 && port <= 65535;
}

// A name or an address, with or without ":port". An IPv6 address needs brackets before a port.
bool IsServer(std::u16string_view server) {
  const auto is_address = [](std::u16string_view host) {
    return host.find('/') == host.npos && IsValidIPAddress(host);
  };
  // The whole text is tried before it is split. Otherwise "2001:db8::1" would be cut at its last
  // colon into a host and port 1.
  if (is_address(server) || IsValidDomainW(server)) return true;
  // From here on a port is required. "[2001:db8::1]:53" splits at the last colon into
  // "[2001:db8::1]" and "53", and what is inside the brackets must be an address, so "[dns]:53"
  // fails.
  const size_t colon = server.rfind(':');
  if (colon == server.npos || !IsPort(server.substr(colon + 1))) return false;
  const std::u16string_view host = server.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) return is_address(host.substr(1, host.size() - 2));
  // The comparison refuses blanks around the host, as in "dns :53".
  return host == TrimBlanks(host) && IsValidDomainW(host);
}

class CPageDNSServer final : public ConfigPage {
 public:
  CPageDNSServer() : ConfigPage(1134, kLogTexts) {
    Bind(u"SELECT * FROM dns_server",
         {column::Radios({{kOwn, 0}, {kSystem, 1}}, u"use_default"), column::Trimmed(kName, u"name")});
    OnClick(kOwn, [this] {
      // The field is enabled here and not left to UpdateControls, because a disabled field cannot
      // take the focus.
      Edit(kName).Enable();
      Edit(kName).Focus();
    });
    OnClick(kTest, [this] { OnTest(); });
  }

 private:
  enum { kSystem = 1279, kOwn = 1280, kName = 1281, kTest = 1090 };
  enum { kBadServer = 472, kCannotAsk = 578, kNoAnswer = 579, kAnswered = 580, kSystemServers = 21000 };

  // Empty for the system's.
  std::u16string_view server() const { return Button(kOwn).checked() ? text::Trim(Edit(kName).text()) : u""; }

  void UpdateControls() override { Edit(kName).Enable(Button(kOwn).checked()); }
  // The name is not checked while the system's servers are chosen, so a bad one left in the
  // disabled field does not block saving.
  bool Validate() override { return Button(kSystem).checked() || IsServer(server()) || Refuse(kBadServer, kName); }

  void OnTest() {
    // The test applies the same rule as saving: a bad name brings the same message, and no query
    // is sent.
    if (!Validate()) return;
    // The name to look up can be set in the registry; example.com is the fallback.
    const std::u16string host = g_consoleSettings.ReadRegString(u"Config", u"DnsTestHost").value_or(u"example.com");
    // The cache is bypassed because an earlier answer would make a dead server seem to work. An
    // empty server means the system's, which the message then names by a text of its own.
    const net::DnsOptions options = {.server = text::ToUtf8(server()), .bypass_cache = true};
    net::DnsAnswer answer;
    ui::Loop::Await([&] { answer = net::AskDns(text::ToUtf8(host), net::DnsType::kA, options); });

    const std::u16string asked = options.server.empty() ? ui::Text(kSystemServers) : std::u16string(server());
    if (answer.answered)
      ui::Inform(kAnswered, asked, host);
    else
      ui::Warn(answer.error == net::kDnsNoServer ? kCannotAsk : kNoAnswer, asked, text::FromUtf8(answer.error_text));
  }
};

const PagePlace kPlace(SheetId::kAntiSpamSettings, 1, MakePage<CPageDNSServer>);

}  // namespace
}  // namespace console
