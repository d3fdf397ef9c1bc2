#include "outside/patchprobe/stored_proxy.h"

#include "outside/cryptolib/cryptolib.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace patchprobe {

net::Proxy ReadProxy() {
  const com::Ptr<_Connection> database = ado::OpenConfiguration();
  const com::Ptr<_Recordset> row = database->Execute(u"SELECT * FROM proxy_settings");
  net::Proxy proxy;
  if (row->Field(u"proxy_enabled").Number(0) == 0) return proxy;
  proxy.address =
      text::Format("%s:%ld", text::ToUtf8(row->Field(u"proxy_address").Text()), row->Field(u"proxy_port").Number());
  if (row->Field(u"use_credentials").Number(0) == 0) return proxy;

  std::u16string password;
  if (const int result = cryptolib::DecryptProxyPassword(row->Field(u"proxy_password").Text(), &password)) {
    throw _com_error(E_FAIL, text::Format(u"Failed to decrypt proxy password (%d)", result));
  }
  proxy.credentials = text::ToUtf8(row->Field(u"proxy_username").Text() + u':' + password);
  const LONG type = row->Field(u"proxytype").Number(0);
  if (type == 0) proxy.scheme = net::Proxy::Scheme::kBasic;
  if (type == 1) proxy.scheme = net::Proxy::Scheme::kDigest;
  return proxy;
}

}  // namespace patchprobe
