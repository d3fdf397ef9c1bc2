/*
 * Masks the passwords in a connection text, searching it once for each spelling of the key.
 */
#include "mta/hidden_password.h"

#include "platform/text/compare.h"

std::u16string HidePassword(std::u16string connection) {
  for (const std::u16string_view key : {u"password=", u"pwd="}) {
    for (size_t at = 0; (at = text::FindNoCase(connection, key, at)) != connection.npos;) {
      at += key.size();
      // A value in quotes may hold semicolons.
      const bool is_quoted = at < connection.size() && (connection[at] == u'"' || connection[at] == u'\'');
      // Without a closing quote this is npos; then no semicolon is found either, and the text is
      // hidden to its end.
      const size_t quote = is_quoted ? connection.find(connection[at], at + 1) : at;
      connection.replace(at, std::min(connection.find(u';', quote), connection.size()) - at, u"*****");
    }
  }
  return connection;
}
