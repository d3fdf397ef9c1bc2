// Reads the SMTP service's settings from the registry.
#include "platform/net/url.h"
#include "platform/smtp/service.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

std::vector<std::string> Words(std::string_view text) {
  std::vector<std::string> words;
  while (!(text = text::Trim(text)).empty()) {
    const size_t end = std::min(text.find_first_of(", "), text.size());
    if (end > 0) words.emplace_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return words;
}

}  // namespace

ServiceSettings ReadServiceSettings(const std::u16string& registry_key) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, registry_key);
  ServiceSettings settings;
  if (const auto text = key.Text(u"Listen")) settings.listen = text::ToUtf8(*text);
  if (const auto text = key.Text(u"NextHop")) settings.next_hop = text::ToUtf8(*text);
  if (const auto text = key.Text(u"MailServer")) settings.mail_server = text::ToUtf8(*text);
  if (const auto text = key.Text(u"RelayNetworks")) settings.relay_networks = Words(text::ToUtf8(*text));
  settings.largest_message = key.Number(u"LargestMessage").value_or(settings.largest_message);
  settings.connections = key.Number(u"Connections").value_or(settings.connections);
  settings.connections_per_client = key.Number(u"ConnectionsPerClient").value_or(settings.connections_per_client);
  settings.queue_workers = key.Number(u"QueueWorkers").value_or(settings.queue_workers);
  return settings;
}

std::string WithoutAccount(const std::string& next_hop) {
  const std::string_view host = net::SplitUrl(next_hop).host;
  if (host.empty()) return next_hop;
  return next_hop.substr(0, next_hop.find("://") + 3) + next_hop.substr(host.data() - next_hop.data());
}

}  // namespace smtp
