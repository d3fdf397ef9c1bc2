// Reads the SMTP service's settings from the registry, and tells which it cannot work with.
#include <curl/curl.h>

#include "platform/smtp/service.h"
#include "platform/smtp/service/networks.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace smtp {

ServiceSettings ReadServiceSettings(const std::u16string& registry_key) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, registry_key);
  ServiceSettings settings;
  if (const auto text = key.Text(u"Listen")) settings.listen = text::ToUtf8(*text);
  if (const auto text = key.Text(u"NextHop")) settings.next_hop = text::ToUtf8(*text);
  settings.mail_server = ReadMailServer(registry_key);
  settings.relay_networks = ReadRelayNetworks(registry_key);
  settings.largest_message = key.Number(u"LargestMessage").value_or(settings.largest_message);
  settings.connections = key.Number(u"Connections").value_or(settings.connections);
  settings.connections_per_client = key.Number(u"ConnectionsPerClient").value_or(settings.connections_per_client);
  settings.queue_workers = key.Number(u"QueueWorkers").value_or(settings.queue_workers);
  return settings;
}

void RequireServer(const std::string& name, const std::string& url) {
  const std::string start = text::ToLowerAscii(url.substr(0, url.find("://")));
  const std::unique_ptr<CURLU, void (*)(CURLU*)> address(curl_url(), curl_url_cleanup);
  if ((start == "smtp" || start == "smtps") &&
      curl_url_set(address.get(), CURLUPART_URL, WithoutAccount(url).c_str(), 0) == CURLUE_OK) {
    return;
  }
  throw std::runtime_error(
      "The " + name +
      " has to be given as smtp://host:port or smtps://name:password@host:port, with %2F for a / in the password.");
}

void RequireUsable(const ServiceSettings& settings) {
  ParseEndpoint(settings.listen);
  Networks{settings.relay_networks};
  if (!settings.mail_server.empty()) RequireServer("mail server", settings.mail_server);
  if (!settings.next_hop.empty()) RequireServer("next hop", settings.next_hop);
  // With a zero, which elsewhere means "no limit", no mail would come or leave.
  const std::pair<const char*, DWORD> limits[] = {{"LargestMessage", settings.largest_message},
                                                  {"Connections", settings.connections},
                                                  {"ConnectionsPerClient", settings.connections_per_client},
                                                  {"QueueWorkers", settings.queue_workers}};
  for (const auto& [name, value] : limits) {
    if (value == 0) throw std::runtime_error(std::string(name) + " cannot be 0.");
  }
}

}  // namespace smtp
