// Downloads as tests and benchmarks order them.
#pragma once

#include <optional>
#include <ostream>
#include <vector>

#include "outside/updconfig/updconfig.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"
#include "update/updfetch/updfetch.h"

namespace updfetch {

struct TestServer {
  WORD port;
  std::string name = "127.0.0.1";
  std::string user = {};
  std::string password = {};
};

struct TestOrder {
  std::vector<TestServer> servers;
  std::string file = "spam.zip";
  std::optional<TestServer> proxy = {};
  LONG source = UPTL_SOURCE_HTTP;
  LONG ftp_mode = 0;
  LONG preferred = 0;

  // It does not exist yet, and has a dot in its name.
  static std::string folder() { return sys::JoinPath(sys::InstallationFolder(), "updates/v1.0"); }

  updconfig::Config NewConfig() const {
    using com::Variant;
    const auto text = [](const std::string& value) { return Variant(text::FromUtf8(value)); };
    [[maybe_unused]] static const HRESULT once = UPDL_Init();
    UpdateConfig* config = nullptr;
    UPDL_CreateConfig(&config);
    const std::pair<LONG, Variant> properties[] = {
        {UPTL_VALUEID_FILENAME, text(file)},       {UPTL_VALUEID_REMOTEPATH, text("/quillon")},
        {UPTL_VALUEID_LOCALPATH, text(folder())},  {UPTL_VALUEID_DLSOURCE, Variant(source)},
        {UPTL_VALUEID_FTPMODE, Variant(ftp_mode)}, {UPTL_VALUEID_PREFERREDSERVER, Variant(preferred)}};
    for (const auto& [number, value] : properties) UPDL_SetProp(config, number, value);
    const TestServer via = proxy.value_or(TestServer{0});
    for (const TestServer& server : servers) {
      const std::pair<LONG, Variant> entries[] = {{UPTL_LISTID_SERVER, text(server.name)},
                                                  {UPTL_LISTID_PORT, Variant(LONG(server.port))},
                                                  {UPTL_LISTID_USER, text(server.user)},
                                                  {UPTL_LISTID_PASSWORD, text(server.password)},
                                                  {UPTL_LISTID_PROXYENABLED, Variant(proxy.has_value())},
                                                  {UPTL_LISTID_PROXYADDRESS, text(via.name)},
                                                  {UPTL_LISTID_PROXYPORT, Variant(LONG(via.port))},
                                                  {UPTL_LISTID_PROXYCREDENTIALS, Variant(!via.user.empty())},
                                                  {UPTL_LISTID_PROXYUSER, text(via.user)},
                                                  {UPTL_LISTID_PROXYPASSWORD, text(via.password)},
                                                  {UPTL_LISTID_PROXYTYPE, Variant(LONG(0))}};
      for (const auto& [list, value] : entries) UPDL_SetListProp(config, list, UPDL_AddList(config, list), value);
    }
    return updconfig::Config(config);
  }
};

inline Context NewContext() {
  DownloadStateContext* context = nullptr;
  UPDL_CreateStateContext(&context);
  return Context(context);
}

struct Outcome {
  LONG status = Downloaded;
  HRESULT result = S_OK;
  bool operator==(const Outcome&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
    return out << "status " << outcome.status << ", result " << outcome.result;
  }
};

inline Outcome Fetch(const TestOrder& order, decltype(&UPDL_Download) call = UPDL_Download,
                     const Context& context = NewContext()) {
  Outcome outcome;
  outcome.result = call(order.NewConfig().get(), context.get(), nullptr, 0, 0, 0, 0, &outcome.status);
  return outcome;
}

}  // namespace updfetch
