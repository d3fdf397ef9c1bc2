// The one engine of the process: its sessions and the files that are attached to it.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "platform/ese/connection.h"
#include "platform/ese/cursor.h"
#include "platform/ese/ese.h"

namespace ese {

// What one session has open. Its handles, counted up from its own, tell whose they are by their upper half.
struct Session {
  explicit Session(JET_SESID id) : id(id), last_handle(id) {}

  void Begin();
  void Commit();
  void Rollback();
  void End();

  const JET_SESID id;
  std::mutex use_lock;  // one call at a time, whichever thread it comes from
  bool has_ended = false;
  bool in_transaction = false;
  ULONGLONG last_handle;
  std::map<JET_DBID, std::shared_ptr<Connection>> databases;
  std::map<JET_TABLEID, Cursor> tables;
};

class Engine {
 public:
  void Start();
  void Stop();

  JET_SESID BeginSession();
  void EndSession(JET_SESID id);
  std::shared_ptr<Session> OwnerOf(ULONGLONG handle);

  JET_ERR Attach(const std::string& path);
  void Detach(const std::string& path);
  std::shared_ptr<DatabaseFile> FileAt(const std::string& path);

 private:
  std::mutex lock_;  // never held while a file is read or written
  bool is_running_ = false;
  JET_SESID last_session_ = 0;
  std::map<JET_SESID, std::shared_ptr<Session>> sessions_;
  std::map<std::string, std::weak_ptr<DatabaseFile>> attached_;  // a file exists while a session has it open
};

}  // namespace ese
