/*
 * Offers two web servers: lighttpd with a folder of published files, and one that hands each
 * request to a test's function. WebServer writes its settings, users and certificate before it
 * starts the program. ScriptedWebServer handles one connection after the other on its own thread,
 * so a script that takes long holds up the next client.
 */
#include "platform/testing/web_server.h"

#include <arpa/inet.h>

#include <filesystem>
#include <system_error>

#include "platform/system/path.h"
#include "platform/testing/loopback.h"
#include "platform/text/format.h"

namespace testing_support {
namespace {

// Only this subfolder is the document root, which keeps the key, the users and the settings beside
// it from being served.
constexpr char kPublished[] = "published";
// Without a cache, a file that a test has replaced is served at once.
constexpr char kSettings[] = R"(server.bind = "127.0.0.1"
server.port = %d
server.document-root = "%s"
server.stat-cache-engine = "disable"
index-file.names = ("index.html")
%s
%s
)";
// The file names are relative, which works because ServerProcess starts programs in its own
// folder.
constexpr char kTls[] = R"(server.modules += ("mod_openssl")
ssl.engine = "enable"
ssl.pemfile = "certificate.pem"
ssl.privkey = "key.pem")";
constexpr char kAuthentication[] = R"(server.modules += ("mod_auth", "mod_authn_file")
auth.backend = "plain"
auth.backend.plain.userfile = "users"
auth.require = ("/" => ("method" => "%s", "realm" => "test", "require" => "valid-user"))
)";
constexpr size_t kLongestBody = 4096;

size_t BodySizeOf(const std::string& head) {
  // The line break in front ties the match to the start of a header line. The spelling has to be
  // exact; without a match the size is 0, and the body stays unread.
  constexpr std::string_view kField = "\nContent-Length:";
  const size_t at = head.find(kField);
  return at == head.npos ? 0 : strtoul(head.c_str() + at + kField.size(), nullptr, 10);
}

}  // namespace

WebServer::WebServer(std::string_view settings, bool has_tls) : scheme_(has_tls ? "https://" : "http://") {
  std::filesystem::create_directory(folder());
  process_.Write("users", text::Format("%s:%s\n", kUser, kPassword));
  if (has_tls) process_.MakeCertificate("IP:127.0.0.1");
  const std::string file = process_.Write(
      "lighttpd.conf", text::Format(kSettings, process_.port(), folder(), settings, has_tls ? kTls : ""));
  process_.Start({"/usr/sbin/lighttpd", "-D", "-f", file});
}

std::string WebServer::WithPassword(std::string_view scheme) {
  return text::Format(kAuthentication, scheme);
}

void WebServer::Trust() const {
  // Changes the environment of the whole process, and replaces a value that is already there.
  setenv("SSL_CERT_FILE", sys::JoinPath(process_.folder(), "certificate.pem").c_str(), true);
}

std::string WebServer::folder() const {
  return sys::JoinPath(process_.folder(), kPublished);
}

void WebServer::Publish(const std::string& name, std::string_view content) const {
  process_.Write(sys::JoinPath(kPublished, name), content);
}

ScriptedWebServer::ScriptedWebServer(Script script)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      port_(ListenOnLoopback(listener_.descriptor())),
      thread_([this, script = std::move(script)] { Serve(script); }) {}

void ScriptedWebServer::Serve(const Script& script) {
  while (sys::WaitForAny({&ends_, &listener_}) != 0) {
    LineSocket client(accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
    std::string request;
    std::optional<std::string> line;
    while ((line = client.ReadLine(&ends_)) && !line->empty()) request += *line + "\r\n";
    // The connection closed or the server is ending, so the script never sees half a head.
    if (!line) continue;
    // A client that sends Expect may wait for a go-ahead before it sends the body, so reading here
    // could leave both sides waiting. The script gets the head alone and decides.
    const bool is_held_back = request.find("\nExpect:") != request.npos;
    const size_t size = is_held_back ? 0 : BodySizeOf(request);
    // Only a body that was read is preceded by an empty line. One above the limit is left in the
    // connection, where the script can read it.
    if (size > 0 && size <= kLongestBody) request += "\r\n" + client.Read(size);
    script(request, client);
  }
}

}  // namespace testing_support
