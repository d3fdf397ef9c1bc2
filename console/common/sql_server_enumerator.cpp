/*
 * Collects server names for a page to offer. The socket files in the folder give the servers on
 * this machine, and two tables of the settings give those that are stored. Both kinds go through
 * Add, which keeps out empty names and duplicates. The local ones are sorted and stand first; the
 * stored ones follow as the queries return them.
 */
#include "console/common/sql_server_enumerator.h"

#include <algorithm>

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr std::string_view kSocket = ".s.PGSQL.";  // the port follows
constexpr std::string_view kUsualPort = "5432";
constexpr const char16_t* kStoredServers[] = {u"SELECT dbserver FROM datalogdb", u"SELECT dbserver FROM ls_settings"};

void Add(std::u16string_view name, std::vector<std::u16string>* servers) {
  name = text::Trim(name);
  const auto is_it = [name](const std::u16string& other) { return text::EqualNoCase(other, name); };
  // The spelling that came first stays: after localhost, LOCALHOST is left out.
  if (!name.empty() && std::ranges::none_of(*servers, is_it)) servers->emplace_back(name);
}

}  // namespace

CSQLServerEnumerator::CSQLServerEnumerator(std::string socket_folder) : socket_folder_(std::move(socket_folder)) {
  g_consoleSettings.Log(kInfo, u"CSQLServerEnumerator::CSQLServerEnumerator() - Created");
}

CSQLServerEnumerator::~CSQLServerEnumerator() {
  g_consoleSettings.Log(kInfo, u"CSQLServerEnumerator::CSQLServerEnumerator() - Destroyed");
}

HRESULT CSQLServerEnumerator::Enumerate(std::vector<std::u16string>* servers) const {
  g_consoleSettings.Log(kInfo, u"CSQLServerEnumerator::Enumerate() >>");
  servers->clear();
  const auto sockets = sys::FindFiles(socket_folder_, std::string(kSocket) + "*");
  for (const sys::FoundFile& socket : sockets.value_or(std::vector<sys::FoundFile>())) {
    const std::string port = socket.name.substr(kSocket.size());
    // .s.PGSQL.5433 gives localhost:5433 and .s.PGSQL.5432 plain localhost, while
    // .s.PGSQL.5432.lock has more than digits and is skipped.
    if (port.empty() || !std::ranges::all_of(port, text::IsDigit<char>)) continue;
    Add(text::FromUtf8(port == kUsualPort ? "localhost" : "localhost:" + port), servers);
  }
  std::ranges::sort(*servers);
  // They are only suggestions: a table that cannot be read has none.
  for (const char16_t* query : kStoredServers) {
    // Each query has its own FailureOf, so one unreadable table does not cost the names from the
    // other.
    FailureOf([&] {
      for (const com::Ptr<_Recordset> rows = OpenConfig(query); !rows->Eof(); rows->MoveNext())
        Add(rows->Field(u"dbserver").Text(), servers);
    });
  }
  g_consoleSettings.Log(kInfo, u"CSQLServerEnumerator::CSQLServerEnumerator() - Enumerate <<");
  return S_OK;
}

}  // namespace console
