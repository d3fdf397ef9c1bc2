// Opens a database file, whatever characters its path has. Failures are those of _Connection::Open.
#pragma once

#include "platform/ado/ado.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace ado {

inline com::Ptr<_Connection> OpenFile(const std::string& path, Options options = {}) {
  com::Ptr<_Connection> connection = NewConnection(std::move(options));
  connection->Open(u"Provider=Microsoft.Jet.OLEDB.4.0;Data Source=" + ConnectionValue(text::FromUtf8(path)));
  return connection;
}

inline com::Ptr<_Connection> OpenConfiguration() {
  return OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase));
}

}  // namespace ado
