/*
 * Reads from the service's registry key who may relay and where the mailboxes are, and strips the
 * account from a server's URL.
 */
#include "platform/smtp/neighbours.h"

#include "platform/net/url.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace smtp {

std::vector<std::string> ReadRelayNetworks(const std::u16string& registry_key) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, registry_key);
  const std::optional<std::u16string> value = key.Text(u"RelayNetworks");
  // Only a missing value means this machine. One that is there but empty gives an empty list.
  if (!value) return {"127.0.0.0/8", "::1"};
  const std::string text = text::ToUtf8(*value);
  std::vector<std::string> networks;
  for (std::string_view rest = text::Trim(std::string_view(text)); !rest.empty(); rest = text::Trim(rest)) {
    const size_t end = std::min(rest.find_first_of(", "), rest.size());
    if (end > 0) networks.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return networks;
}

std::string ReadMailServer(const std::u16string& registry_key) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, registry_key);
  return text::ToUtf8(key.Text(u"MailServer").value_or(u""));
}

std::string WithoutAccount(const std::string& server) {
  const std::string_view host = net::SplitUrl(server).host;
  if (host.empty()) return server;
  return server.substr(0, server.find("://") + 3) + server.substr(host.data() - server.data());
}

}  // namespace smtp
