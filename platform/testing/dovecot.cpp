#include "platform/testing/dovecot.h"

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/loopback.h"
#include "platform/text/format.h"

namespace fs = std::filesystem;

namespace testing_support {
namespace {

// Without the penalty, a wrong password slows down no later login.
constexpr char kSettings[] = R"(protocols = {protocol}
listen = {addresses}
base_dir = {folder}/run
state_dir = {folder}/state
log_path = {folder}/log
mail_location = maildir:{folder}/mail/%n
default_login_user = {user}
default_internal_user = {user}
default_internal_group = {group}
first_valid_uid = 1
auth_failure_delay = 0
passdb {
  driver = passwd-file
  args = {folder}/users
}
userdb {
  driver = static
  args = uid={user} gid={group} home={folder}/mail/%n
}
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service {protocol}-login {
  chroot =
  inet_listener {protocol} {
    port = {port}
  }
  inet_listener {protocol}s {
    port = {tls_port}
  }
}
{tls}
{namespaces}
)";

constexpr char kNamespaces[] = R"(namespace inbox {
  inbox = yes
  separator = /
}
namespace {
  type = public
  separator = /
  prefix = Public/
  location = maildir:%s
  subscriptions = no
  list = children
})";

std::string Filled(std::string text, const std::map<std::string, std::string>& values) {
  for (const auto& [name, value] : values) {
    for (size_t at; (at = text.find(name)) != text.npos;) text.replace(at, name.size(), value);
  }
  return text;
}

struct stat StatusOf(const std::string& path) {
  struct stat status = {};
  stat(path.c_str(), &status);
  return status;
}

}  // namespace

Dovecot::Dovecot(const DovecotOptions& options) : process_("nobody", SIGTERM) {
  const bool has_tls = !options.certificate_name.empty();
  std::string users;
  ServerProcess::Command make_folders = {"/bin/mkdir", "-p"};
  for (const std::string& user : options.users) {
    users += user + ":{PLAIN}" + (options.password.empty() ? kPassword : options.password) + "\n";
    for (const char* part : {"cur", "new", "tmp"}) make_folders.push_back(sys::JoinPath(Maildir(user), part));
  }
  process_.Write("users", users);
  process_.Run(make_folders);
  const struct stat owner = StatusOf(process_.folder());
  const std::string settings =
      Filled(kSettings, {{"{folder}", process_.folder()},
                         {"{user}", getpwuid(owner.st_uid)->pw_name},
                         {"{group}", getgrgid(owner.st_gid)->gr_name},
                         {"{addresses}", options.listens_at},
                         {"{protocol}", options.protocol == DovecotOptions::kImap ? "imap" : "pop3"},
                         {"{namespaces}", MakeNamespaces(options)},
                         {"{port}", std::to_string(port())},
                         {"{tls_port}", std::to_string(has_tls ? tls_port() : 0)},
                         {"{tls}", has_tls ? MakeCertificate(options.certificate_name) : "ssl = no"}});
  process_.Start({"/usr/sbin/dovecot", "-F", "-c", process_.Write("dovecot.conf", settings)});
  // It opens its ports one after the other, and on a busy machine a client can come in between.
  for (int looks = 0; has_tls && !TakesConnections(tls_port()); ++looks) {
    if (looks == 30'000) throw std::runtime_error("Dovecot does not listen for TLS\n" + Log());
    usleep(2000);
  }
}

std::string Dovecot::MakeCertificate(const std::string& name) const {
  process_.MakeCertificate(name);
  return text::Format("ssl = yes\nssl_cert = <%s\nssl_key = <%s/key.pem", certificate_file(), process_.folder());
}

std::string Dovecot::MakeNamespaces(const DovecotOptions& options) {
  if (options.protocol != DovecotOptions::kImap || !options.has_shared_namespace) return {};
  shared_maildir_ = options.shared_maildir.empty() ? process_.folder() + "/public" : options.shared_maildir;
  fs::create_directory(shared_maildir_);
  if (chown(shared_maildir_.c_str(), -1, StatusOf(process_.folder()).st_gid) != 0) {
    throw std::runtime_error(shared_maildir_ + " cannot be shared");
  }
  fs::permissions(shared_maildir_, fs::perms(02770));
  fs::permissions(sys::FolderOf(shared_maildir_), fs::perms::others_exec, fs::perm_options::add);
  return text::Format(kNamespaces, shared_maildir_);
}

std::string Dovecot::certificate_file() const {
  return sys::JoinPath(process_.folder(), "certificate.pem");
}

void Dovecot::Trust() const {
  setenv("SSL_CERT_FILE", certificate_file().c_str(), true);
}

std::string Dovecot::Maildir(const std::string& user) const {
  return sys::JoinPath(process_.folder(), "mail/" + user);
}

// A name begins with the time of arrival, by which the mails are numbered.
void Dovecot::Put(const std::string& user, std::string_view mail) {
  const std::string name = std::to_string(1'000'000'000 + ++mails_) + ".test";
  const std::string written = Maildir(user) + "/tmp/" + name;
  const struct stat owner = StatusOf(process_.folder());
  if (!(std::ofstream(written) << mail).flush() || chown(written.c_str(), owner.st_uid, owner.st_gid) != 0) {
    throw std::runtime_error(written + " cannot be written");
  }
  fs::rename(written, Maildir(user) + "/new/" + name);
}

// In the order in which a mail passes them.
bool Dovecot::IsEmpty(const std::string& user) const {
  return fs::is_empty(Maildir(user) + "/new") && fs::is_empty(Maildir(user) + "/cur");
}

std::string Dovecot::Log() const {
  return sys::ReadWholeFile(sys::JoinPath(process_.folder(), "log")).value_or("");
}

}  // namespace testing_support
