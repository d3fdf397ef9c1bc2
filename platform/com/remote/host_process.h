// A process with objects that this one holds. It lets go of them when this object ends, and whenever this process does.
#pragma once

#include <string>

#include "platform/com/remote/connection.h"

namespace com {

class HostProcess {
 public:
  // Null when nobody listens there, or nobody who still takes clients.
  static std::shared_ptr<HostProcess> Connect(const std::string& path);
  HostProcess(std::string path, Connection connection, const GUID& client)
      : path_(std::move(path)), standing_(std::move(connection)), client_(client) {}

  bool is_lost() const { return has_failed_ || standing_.is_lost(); }

  // Any number of calls may run at once, each on a connection of its own.
  HRESULT Call(const Parcel& request, OutgoingCall* call);
  void Release(ULONGLONG object);

 private:
  struct IdleConnection {
    Connection connection;
    DWORD since;
  };

  std::optional<Connection> TakeConnection();
  void KeepConnection(Connection connection);

  const std::string path_;
  const Connection standing_;
  const GUID client_;
  std::atomic<bool> has_failed_ = false;  // a process that dies closes one connection after the other
  std::mutex lock_;                       // guards what follows
  std::vector<IdleConnection> idle_;      // for calls
};

}  // namespace com
