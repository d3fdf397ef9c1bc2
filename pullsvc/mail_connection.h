// One visit to one mailbox: each mail is downloaded, given its recipients and submitted, and only then deleted on the
// server. What is still there at the next visit is fetched again.
#pragma once

#include <string>

#include "pullsvc/pop_client.h"
#include "pullsvc/service_context.h"

namespace pullsvc {

// As a round has found them in config.mdb.
struct LocalAddresses {
  LocalDomains domains;
  std::string administrator;  // may be empty
};

// What a visit leaves to the next one.
struct VisitMemory {
  bool is_known_as_plain = false;  // the monitor is told only once that a login is not encrypted
  int lost_at = 0;                 // the number of the mail at which the connection has ended
};

class CMailConnection {
 public:
  CMailConnection(ServiceContext& service, const Mailbox& mailbox, const LocalAddresses& local, VisitMemory& memory);

  // The result code of the step that has ended it.
  int Run();

 private:
  struct Route;

  int Login();
  int FetchAll();
  int Fetch(int number);
  int DeleteUnread(int number);
  int Download(int number, ULONGLONG size, const Route& route);
  bool Submit(const Route& route, COrvelMessage* message);

  void SendMail(COrvelMessage* message);
  void AddHeaderRecipients(COrvelMessage* message);
  void SendToAlternate(COrvelMessage* message);
  void SendToQLAdministrator(COrvelMessage* message);
  void AddLocalRecipients(const COrvelAddressesList& entries, COrvelMessage* message) const;

  void MakeLog(int code) const;
  int Fail(int code, const char* what) const;
  void Trace(std::string_view what) const;

  ServiceContext& service_;
  const CPOP3DownLogger& monitor_;
  const Mailbox& mailbox_;
  const LocalAddresses& local_;
  VisitMemory& memory_;
  const std::chrono::seconds timeout_;
  CSessionLog log_;
  COrvelPopClient client_;
};

}  // namespace pullsvc
