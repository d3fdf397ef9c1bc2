#include "pullsvc/server_address.h"

#include <charconv>

#include "platform/text/starts.h"

namespace pullsvc {
namespace {

constexpr std::string_view kTlsScheme = "pop3s://";
constexpr WORD kPlainPort = 110;
constexpr WORD kTlsPort = 995;

}  // namespace

std::optional<ServerAddress> ParseServerAddress(std::string_view text) {
  const bool has_scheme = text::StartsNoCaseAscii(text, kTlsScheme);
  if (has_scheme) text.remove_prefix(kTlsScheme.size());

  const bool is_bracketed = text.starts_with('[');
  const size_t host_end = text.find(is_bracketed ? ']' : ':');
  if (is_bracketed && host_end == text.npos) return std::nullopt;
  const std::string_view host = text.substr(0, host_end).substr(is_bracketed);
  if (host.empty() || host.find_first_of("/@ ") != host.npos) return std::nullopt;

  WORD port = has_scheme ? kTlsPort : kPlainPort;
  if (const std::string_view rest = text.substr(host.size() + 2 * is_bracketed); !rest.empty()) {
    const auto [end, error] = std::from_chars(rest.begin() + 1, rest.end(), port);
    if (rest.front() != ':' || error != std::errc() || end != rest.end() || port == 0) return std::nullopt;
  }
  return ServerAddress{std::string(host), port, has_scheme || port == kTlsPort};
}

}  // namespace pullsvc
