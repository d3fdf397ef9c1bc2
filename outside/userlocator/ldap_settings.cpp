/*
 * Turns the settings row of the directory into a connection text and takes such a text apart
 * again. ConnectionTextOf joins the columns as key=value pairs, and ReadConnectionText splits them
 * by the table of known keys. The two depend on one order: the password comes last, because
 * reading it takes everything up to the end. ConfiguredLdapSettings chains both, so the stored row
 * passes through the same parser as any other connection text.
 */
#include "outside/userlocator/ldap_settings.h"

#include "common/passwords/passwords.h"
#include "platform/ado/open_file.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"

namespace userlocator {
namespace {

// The number in the column bind_method is an index into this list, so the order is fixed: 2 gives
// "gss".
constexpr const char16_t* kBindMethods[] = {u"anonymous", u"simple", u"gss", u"gssuser"};

constexpr struct {
  const char16_t* column;
  const char16_t* key;
} kOptionalColumns[] = {{u"port", u"port"}, {u"protoversion", u"version"}, {u"basedn", u"basedn"}, {u"ssl", u"ssl"}};

// A key without a member must still be listed. If "productpath=" were unknown, its semicolon would
// not end the value before it, and the path would become part of the user.
struct Key {
  std::string_view start;
  std::string LdapSettings::*value;  // null for one that means nothing here
};
constexpr Key kKeys[] = {
    {"server=", &LdapSettings::server}, {"port=", &LdapSettings::port},         {"version=", &LdapSettings::version},
    {"basedn=", &LdapSettings::base},   {"ssl=", &LdapSettings::ssl},           {"bind=", &LdapSettings::bind},
    {"user=", &LdapSettings::user},     {"password=", &LdapSettings::password}, {"productpath=", nullptr},
};

const Key* KeyAtStart(std::string_view text) {
  for (const Key& key : kKeys) {
    if (text::StartsNoCaseAscii(text, key.start)) return &key;
  }
  return nullptr;
}

// A semicolon ends the value only at the end of the text or before a known key. In
// "basedn=dc=a;b;ssl=1" the first one is followed by "b", so the value is "dc=a;b". With no such
// semicolon, npos becomes the text's size.
size_t EndOfValue(std::string_view text) {
  size_t end = text.find(';');
  while (end != text.npos && end + 1 < text.size() && !KeyAtStart(text.substr(end + 1))) end = text.find(';', end + 1);
  return std::min(end, text.size());
}

}  // namespace

com::Ptr<_Recordset> QueryLdapSettings(const com::Ptr<_Connection>& configuration) {
  return configuration->Execute(u"select * from ldap_settings where id =1");
}

ConnectionText ConnectionTextOf(_Recordset& row, const ColumnFailure& on_failure) {
  const auto read = [&](std::u16string_view column, auto use) {
    try {
      use(row.Field(column));
    } catch (const _com_error& error) {
      // If the function returns, the remaining columns are still read; if it throws, no text is
      // made.
      on_failure(column, error);
    }
  };
  std::u16string text = u"server=";
  const auto add_optional = [&](std::u16string_view column, const std::u16string& key) {
    read(column, [&](ado::Field& field) {
      if (!field.Text().empty()) text += u";" + key + u"=" + field.Text();
    });
  };
  read(u"server", [&](ado::Field& field) { text += field.Text(); });
  for (const auto& [column, key] : kOptionalColumns) add_optional(column, key);
  text += u";bind=";
  read(u"bind_method", [&](ado::Field& field) {
    // A number past the last method leaves "bind=" without a value, which is read back as an empty
    // text and not as the default.
    if (const DWORD method = DWORD(field.Number()); method < std::size(kBindMethods)) text += kBindMethods[method];
  });
  add_optional(u"user", u"user");
  text += u";productpath=" + text::FromUtf8(sys::InstallationFolder());

  ConnectionText connection = {text, text};
  // Has to stay the last pair, since a password may itself contain something like ";ssl=0".
  read(u"password", [&](ado::Field& field) {
    if (field.Text().empty()) return;
    const std::u16string key = passwords::ScrambleKey(passwords::Kind::kLdap);
    connection.text += u";password=" + passwords::UnscramblePassword(key, field.Text());
    connection.shown += u";password=*****";
  });
  return connection;
}

LdapSettings ReadConnectionText(std::u16string_view text) {
  const std::string pairs = text::ToUtf8(text);
  LdapSettings settings;
  for (std::string_view rest = pairs; !rest.empty();) {
    const Key* const key = KeyAtStart(rest);
    const size_t end = key && key->value == &LdapSettings::password ? rest.size() : EndOfValue(rest);
    // A piece that starts with no known key is passed over, and a repeated key overwrites the
    // earlier value.
    if (key && key->value) settings.*key->value = rest.substr(key->start.size(), end - key->start.size());
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return settings;
}

LdapSettings ConfiguredLdapSettings() {
  // One unreadable column fails the whole call, so nobody connects with half of the settings.
  const auto raise = [](std::u16string_view, const _com_error& error) { throw error; };
  return ReadConnectionText(ConnectionTextOf(*QueryLdapSettings(ado::OpenConfiguration()), raise).text);
}

}  // namespace userlocator
