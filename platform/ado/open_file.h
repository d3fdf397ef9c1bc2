// Opens a database file, whatever characters its path has. Failures are those of _Connection::Open.
#pragma once

#include "platform/ado/ado.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace ado {

// The connection string, for a connection that exists already or a log that shows it.
inline std::u16string FileSource(std::u16string_view path) {
  return u"Provider=Microsoft.Jet.OLEDB.4.0;Data Source=" + ConnectionValue(path) + u";";
}

inline com::Ptr<_Connection> OpenFile(const std::string& path, Options options = {}) {
  com::Ptr<_Connection> connection = NewConnection(std::move(options));
  connection->Open(FileSource(text::FromUtf8(path)));
  return connection;
}

inline com::Ptr<_Connection> OpenConfiguration() {
  return OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase));
}

}  // namespace ado
