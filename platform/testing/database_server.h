// A real PostgreSQL server for a test, with one empty database and a login that owns it and is no superuser.
#pragma once

#include <string>

#include "platform/testing/server_process.h"

namespace testing_support {

class DatabaseServer {
 public:
  static constexpr char kDatabase[] = "records", kUser[] = "quillon", kPassword[] = "a;secret \"word\"";

  DatabaseServer();  // running
  ~DatabaseServer() { Thaw(); }

  std::string address() const { return process_.address(); }
  WORD port() const { return process_.port(); }
  std::u16string ConnectionString() const;
  std::u16string AdministratorsConnectionString() const;  // to the database "postgres"

  void Start();  // returns when it takes logins
  void Stop() { process_.Stop(); }
  // Its processes stand still: connections are taken, and nothing is answered.
  void Freeze();
  void Thaw();

 private:
  void Signal(int signal) const;

  ServerProcess process_;
};

}  // namespace testing_support
