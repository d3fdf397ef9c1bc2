/*
 * Builds a slapd directory in the folder of a ServerProcess and runs it there. The constructor
 * writes the schema and the settings, loads the first entries offline with slapadd, and then
 * starts the server; Change adds to it later over the network. With a certificate name, it also
 * makes a self-signed certificate and has this process trust it until the destructor runs.
 */
#include "platform/testing/directory_server.h"

#include <ldap.h>

#include "platform/system/file.h"
#include "platform/text/format.h"

namespace testing_support {
namespace {

constexpr char kSettingsFile[] = "slapd.conf";
constexpr char kAdministrator[] = "cn=admin,dc=example,dc=org", kAdministratorsPassword[] = "admin";

// The lines for TLS, the base, the administrator, his password, and the test's own lines.
constexpr char kSettings[] = R"(include /etc/ldap/schema/core.schema
include /etc/ldap/schema/cosine.schema
include /etc/ldap/schema/inetorgperson.schema
include /etc/ldap/schema/misc.schema
include /etc/ldap/schema/nis.schema
include windows.schema
modulepath /usr/lib/ldap
moduleload back_mdb
%s
database mdb
suffix "%s"
rootdn "%s"
rootpw %s
directory .
maxsize 1073741824
dbnosync
index objectClass,entryUUID,mail,mailLocalAddress,proxyAddresses eq
%s
)";

// The base, the reader, and his password.
constexpr char kFirstEntries[] = R"(dn: %s
objectClass: domain
dc: example

dn: %s
objectClass: organizationalRole
objectClass: simpleSecurityObject
cn: reader
userPassword: %s

)";

// Debian's file names no way to compare values, and so nothing could be searched for as it can on Windows.
std::string WindowsSchema() {
  // Each rule is inserted right behind the attribute's name: NAME 'objectSid' becomes NAME
  // 'objectSid' EQUALITY octetStringMatch.
  constexpr struct {
    const char* attribute;
    const char* rule;
  } kRules[] = {{"proxyAddresses", "caseIgnoreMatch"},
                {"legacyExchangeDN", "caseIgnoreMatch"},
                {"objectGUID", "octetStringMatch"},
                {"objectSid", "octetStringMatch"}};
  // An unreadable file becomes an empty text, so the search for the first attribute fails and
  // throws the message below.
  std::string schema = sys::ReadWholeFile("/etc/ldap/schema/msuser.schema").value_or("");
  for (const auto& [attribute, rule] : kRules) {
    const std::string name = text::Format("NAME '%s'", attribute);
    const size_t at = schema.find(name);
    if (at == schema.npos) throw std::runtime_error("slapd is not installed; see packages.txt");
    schema.insert(at + name.size(), text::Format(" EQUALITY %s", rule));
  }
  return schema;
}

// libldap reads the variable once, at its first call.
void Trust(const char* certificate) {
  // The variable serves programs started later and a libldap that has not been called yet; the
  // option below serves one that has already read its environment. Null takes both back.
  certificate ? setenv("LDAPTLS_CACERT", certificate, true) : unsetenv("LDAPTLS_CACERT");
  ldap_set_option(nullptr, LDAP_OPT_X_TLS_CACERTFILE, certificate);
}

}  // namespace

std::string DirectoryServer::User(const std::string& uid, const std::string& attributes) {
  // The attributes must end with their own line feed. The last one here then makes the empty line
  // that separates LDIF entries, so that results can simply be joined.
  return text::Format(
      "dn: %s\nobjectClass: inetOrgPerson\nobjectClass: extensibleObject\nuid: %s\ncn: %s\nsn: %s\n%s\n", NameOf(uid),
      uid, uid, uid, attributes);
}

std::string DirectoryServer::Group(const std::string& name, const std::vector<std::string>& uids,
                                   const std::string& attributes) {
  std::string members;
  // Each uid becomes the full name that User gives its entry. Whether such an entry exists is not
  // checked here.
  for (const std::string& uid : uids) members += "member: " + NameOf(uid) + "\n";
  return text::Format("dn: cn=%s,%s\nobjectClass: groupOfNames\nobjectClass: extensibleObject\ncn: %s\n%s%s\n", name,
                      kBase, name, members, attributes);
}

DirectoryServer::DirectoryServer(const DirectoryOptions& options) : is_encrypted_(!options.certificate_name.empty()) {
  // This comes before the settings are written, since they name the certificate's files. Without
  // TLS the line stays empty.
  const std::string tls = is_encrypted_ ? MakeCertificate(options.certificate_name) : "";
  process_.Write("windows.schema", WindowsSchema());
  process_.Write(kSettingsFile,
                 text::Format(kSettings, tls, kBase, kAdministrator, kAdministratorsPassword, options.settings));
  const std::string entries =
      process_.Write("entries.ldif", text::Format(kFirstEntries, kBase, kReader, kPassword) + options.entries);
  // Without the check of the schema an entry can look as on Windows, and lack what Windows would add.
  process_.Run({"/usr/sbin/slapadd", "-q", "-s", "-f", kSettingsFile, "-l", entries});
  Start();
}

DirectoryServer::~DirectoryServer() {
  // The certificate's trust holds for the whole process and would otherwise outlast this server.
  if (is_encrypted_) Trust(nullptr);
}

// The result is the lines of the settings that name it.
std::string DirectoryServer::MakeCertificate(const std::string& name) const {
  // The files have relative names, as in the settings, and lie in the process's folder, from which
  // Trust gets the full path.
  process_.Run({"/usr/bin/openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                "-subj", "/CN=directory", "-addext", "subjectAltName=" + name, "-keyout", "key.pem", "-out",
                "certificate.pem"});
  Trust((process_.folder() + "/certificate.pem").c_str());
  return "TLSCertificateFile certificate.pem\nTLSCertificateKeyFile key.pem";
}

std::u16string DirectoryServer::SettingsStatement() const {
  // There is no WHERE, so the statement changes every row of the table.
  return text::Format(
      u"UPDATE ldap_settings SET server = '127.0.0.1', port = %d, basedn = '%S', ssl = %d, bind_method = 0", port(),
      kBase, int(is_encrypted_));
}

void DirectoryServer::Change(const std::string& ldif) const {
  process_.Run({"/usr/bin/ldapadd", "-x", "-H", Url(), "-D", kAdministrator, "-w", kAdministratorsPassword, "-f",
                process_.Write("changes.ldif", ldif)});
}

void DirectoryServer::Start() {
  // With -d, slapd stays in the foreground, so the process started here remains the server itself.
  process_.Start({"/usr/sbin/slapd", "-d", "0", "-f", kSettingsFile, "-h", Url()});
}

}  // namespace testing_support
