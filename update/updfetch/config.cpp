/*
 * Copies the settings behind an UpdateConfig handle into a plain DownloadConfig and writes most of
 * them to the download log on the way. ReadDownloadConfig drives a Reader, which fetches a value
 * by its number, converts it and logs it in one step. Single values come first, then the server
 * lists, which are joined by index into ServerEntry records. A failed read of a required value or
 * list entry ends the whole reading with an exception.
 */
#include "update/updfetch/config.h"

#include "outside/updconfig/updconfig.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace updfetch {
namespace {

// Keeps a pointer and a reference to what the caller owns, so it must not outlive the call that
// made it.
class Reader {
 public:
  Reader(const UpdateConfig* config, const DownloadStateContext& context) : config_(config), context_(context) {}

  com::Variant Required(LONG number) const {
    com::Variant value;
    com::Check(UPDL_GetProp(config_, number, value.Out()));
    return value;
  }
  com::Variant Optional(LONG number) const {
    com::Variant value;
    // After a failed read a fresh empty variant is returned, so nothing that the call may have
    // left in `value` gets through.
    return SUCCEEDED(UPDL_GetProp(config_, number, value.Out())) ? value : com::Variant();
  }

  // These write the line for the value.
  std::string Text(const char16_t* line, const com::Variant& value) const {
    context_.Info(line, value.Text());
    return text::ToUtf8(value.Text());
  }
  LONG Number(const char16_t* line, const com::Variant& value) const {
    context_.Info(line, value.Number());
    return value.Number();
  }
  ULONG Bits(const char16_t* line, const com::Variant& value) const {
    // An empty variant has no number to read, so it counts as 0. Otherwise the 32 bits are taken
    // as they are, without conversion: a stored LONG of -1 comes out as 4294967295.
    const ULONG bits = value.vt == VT_EMPTY ? 0 : value.ulVal;
    context_.Info(line, bits);
    return bits;
  }

  LONG ServerCount() const;
  ServerEntry Server(LONG index) const;

 private:
  const UpdateConfig* const config_;
  const DownloadStateContext& context_;
};

// A server is spread over parallel lists, and an index means the same server in each. Two servers
// with one port therefore raise E_FAIL here, before an entry is read. The proxy lists are not
// counted; if one is too short, Server fails when it reads the entry.
LONG Reader::ServerCount() const {
  const auto count_of = [&](LONG list) {
    LONG count = 0;
    com::Check(UPDL_GetListItemCnt(config_, list, &count));
    return count;
  };
  const LONG count = count_of(UPTL_LISTID_SERVER);
  for (const LONG list : {UPTL_LISTID_PORT, UPTL_LISTID_USER, UPTL_LISTID_PASSWORD}) {
    if (count_of(list) != count) throw _com_error(E_FAIL, u"The server lists differ in length");
  }
  return count;
}

ServerEntry Reader::Server(LONG index) const {
  const auto value = [&](LONG list) {
    com::Variant entry;
    com::Check(UPDL_GetListProp(config_, list, index, entry.Out()));
    return entry;
  };
  const auto text = [&](LONG list) { return text::ToUtf8(value(list).Text()); };
  const ServerEntry entry = {.server = text(UPTL_LISTID_SERVER),
                             .port = value(UPTL_LISTID_PORT).Number(),
                             .user = text(UPTL_LISTID_USER),
                             .password = text(UPTL_LISTID_PASSWORD),
                             .proxy_enabled = value(UPTL_LISTID_PROXYENABLED).Number() != 0,
                             .proxy_address = text(UPTL_LISTID_PROXYADDRESS),
                             .proxy_port = value(UPTL_LISTID_PROXYPORT).Number(),
                             .proxy_credentials = value(UPTL_LISTID_PROXYCREDENTIALS).Number() != 0,
                             .proxy_user = text(UPTL_LISTID_PROXYUSER),
                             .proxy_password = text(UPTL_LISTID_PROXYPASSWORD),
                             .proxy_type = value(UPTL_LISTID_PROXYTYPE).Number()};
  // Address and port are logged, but neither the login nor the proxy settings.
  context_.Info(u"Server[%d]: %S", index, entry.server);
  context_.Info(u"Port[%d]: %d", index, entry.port);
  return entry;
}

}  // namespace

DownloadConfig ReadDownloadConfig(const UpdateConfig* handle, const DownloadStateContext& context) {
  const Reader read(handle, context);
  DownloadConfig config = {};
  config.file_name = read.Text(u"File: %s", read.Required(UPTL_VALUEID_FILENAME));
  config.remote_path = read.Text(u"Remote path: %s", read.Required(UPTL_VALUEID_REMOTEPATH));
  config.local_path = read.Text(u"Local path: %s", read.Required(UPTL_VALUEID_LOCALPATH));
  config.source = read.Number(u"Source: %d", read.Required(UPTL_VALUEID_DLSOURCE));
  // The mode is required for FTP alone. For another source it keeps the 0 from the initialisation
  // above, and a configuration without it is still accepted.
  if (config.source == UPTL_SOURCE_FTP) {
    config.ftp_mode = read.Number(u"FTP mode: %d", read.Required(UPTL_VALUEID_FTPMODE));
  }
  const LONG preferred = read.Number(u"Preferred server: %d", read.Required(UPTL_VALUEID_PREFERREDSERVER));
  config.admin_email = read.Text(u"Administrator email: %s", read.Optional(UPTL_VALUEID_ADMINEMAIL));
  config.product_code = read.Text(u"Product code: %s", read.Optional(UPTL_VALUEID_PRODUCTCODE));
  config.install_id = read.Text(u"InstallID: %s", read.Optional(UPTL_VALUEID_INSTALLID));
  config.product_version = read.Bits(u"Product version: %lu", read.Optional(UPTL_VALUEID_PRODUCTVERSION));
  config.build = read.Bits(u"Build number: %lu", read.Optional(UPTL_VALUEID_BUILD));

  const LONG count = read.ServerCount();
  for (LONG index = 0; index < count; ++index) config.servers.push_back(read.Server(index));
  // An index outside the list falls back to the first server: with three servers, both 3 and -1
  // become 0. With no servers it is 0 as well, so users must make sure that the list is not empty
  // before they index it.
  config.preferred_server = preferred >= 0 && preferred < count ? preferred : 0;
  return config;
}

}  // namespace updfetch
