#include "platform/testing/web_server.h"

#include <arpa/inet.h>

#include <filesystem>
#include <system_error>

#include "platform/system/path.h"
#include "platform/text/format.h"

namespace testing_support {
namespace {

constexpr char kPublished[] = "published";
// Without a cache, a file that a test has replaced is served at once.
constexpr char kSettings[] = R"(server.bind = "127.0.0.1"
server.port = %d
server.document-root = "%s"
server.stat-cache-engine = "disable"
%s
)";

WORD Listen(const LineSocket& listener) {
  sockaddr_in address = {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  auto* const name = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  const int socket = listener.descriptor();
  if (bind(socket, name, size) != 0 || listen(socket, SOMAXCONN) != 0 || getsockname(socket, name, &size) != 0) {
    throw std::system_error(errno, std::generic_category(), "No free port");
  }
  return ntohs(address.sin_port);
}

}  // namespace

WebServer::WebServer(std::string_view settings) {
  std::filesystem::create_directory(folder());
  const std::string file =
      process_.Write("lighttpd.conf", text::Format(kSettings, process_.port(), folder(), settings));
  process_.Start({"/usr/sbin/lighttpd", "-D", "-f", file});
}

std::string WebServer::folder() const {
  return sys::JoinPath(process_.folder(), kPublished);
}

void WebServer::Publish(const std::string& name, std::string_view content) const {
  process_.Write(sys::JoinPath(kPublished, name), content);
}

ScriptedWebServer::ScriptedWebServer(Script script)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      port_(Listen(listener_)),
      thread_([this, script = std::move(script)] { Serve(script); }) {}

void ScriptedWebServer::Serve(const Script& script) {
  while (sys::WaitForAny({&ends_, &listener_}) != 0) {
    LineSocket client(accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
    std::string request;
    std::optional<std::string> line;
    while ((line = client.ReadLine(&ends_)) && !line->empty()) request += *line + "\r\n";
    if (line) script(request, client);
  }
}

}  // namespace testing_support
