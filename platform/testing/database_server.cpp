/*
 * Sets up a PostgreSQL cluster in the folder of a ServerProcess, starts it, and creates a role and
 * a database through the administrator's login. The constructor must start the server before it
 * can create them, and Start returns only after a login has succeeded. Freeze and Thaw send their
 * signals to the server and to its child processes.
 */
#include "platform/testing/database_server.h"

#include <fstream>
#include <thread>

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace testing_support {
namespace {

const std::string kPrograms = "/usr/lib/postgresql/15/bin/";
constexpr int kMostLogins = 6000;
constexpr std::chrono::milliseconds kPause(10);

}  // namespace

DatabaseServer::DatabaseServer() : process_("postgres", SIGQUIT) {
  const std::string password = process_.Write("password", kPassword);
  process_.Run({kPrograms + "initdb", "--pgdata", process_.folder() + "/data", "--username=postgres", "--pwfile",
                password, "--auth=scram-sha-256", "--encoding=UTF8", "--locale=C.UTF-8", "--no-sync"});
  Start();
  const com::Ptr<_Connection> administrator = ado::NewConnection({.command_timeout = std::chrono::minutes(1)});
  administrator->Open(AdministratorsConnectionString());
  // The password stands between single quotes unescaped, so kPassword must contain none.
  administrator->ExecuteNative(text::Format("CREATE ROLE %s LOGIN PASSWORD '%s'", kUser, kPassword));
  administrator->ExecuteNative(text::Format("CREATE DATABASE %s OWNER %s", kDatabase, kUser));
}

std::u16string DatabaseServer::ConnectionString() const {
  // ConnectionValue is needed because the password holds a semicolon and quotes, which have a
  // meaning in a connection string.
  return text::Format(u"Provider=SQLOLEDB;Data Source=%S;Initial Catalog=%S;User ID=%S;Password=%s;", address(),
                      kDatabase, kUser, ado::ConnectionValue(text::FromUtf8(kPassword)));
}

std::u16string DatabaseServer::AdministratorsConnectionString() const {
  return text::Format(u"Provider=SQLOLEDB;Data Source=%S;User ID=postgres;Password=%s;", address(),
                      ado::ConnectionValue(text::FromUtf8(kPassword)));
}

// The port opens while the server still refuses logins.
void DatabaseServer::Start() {
  process_.Start({kPrograms + "postgres", "-D", process_.folder() + "/data", "-h", "127.0.0.1", "-p",
                  std::to_string(port()), "-k", process_.folder(), "-c", "shared_buffers=16MB"});
  const auto log_in = [this] { return ado::NewConnection()->Open(AdministratorsConnectionString()), S_OK; };
  for (int logins = 1; FAILED(com::Guard(log_in)); ++logins) {
    // With 10 ms after each failure, the 6000th comes after at least 5999 pauses, about a minute.
    if (logins == kMostLogins) throw std::runtime_error("The database server takes no login:\n" + process_.Output());
    std::this_thread::sleep_for(kPause);
  }
}

void DatabaseServer::Freeze() {
  Signal(SIGSTOP);
}

void DatabaseServer::Thaw() {
  Signal(SIGCONT);
}

// Each process of the server leads a group of its own.
void DatabaseServer::Signal(int signal) const {
  pid_t server = 0;
  // The first line of postmaster.pid is the server's process id. Without the file nothing is
  // signalled, and an id of 0 or 1 must not reach kill.
  if (!(std::ifstream(process_.folder() + "/data/postmaster.pid") >> server) || server <= 1) return;
  // The parent comes first: once stopped, it can start no further child while the list is read.
  kill(server, signal);
  for (const sys::FoundFile& process : sys::FindFiles("/proc", "*").value_or(std::vector<sys::FoundFile>())) {
    std::ifstream status("/proc/" + process.name + "/status");
    for (std::string line; std::getline(status, line);) {
      if (line == "PPid:\t" + std::to_string(server)) kill(std::stoi(process.name), signal);
    }
  }
}

}  // namespace testing_support
