// One visit to one mailbox: each mail is downloaded, given its recipients and submitted, and only then deleted on the
// server. Nothing of a visit is remembered: what is still there at the next one is fetched again.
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

class CMailConnection {
 public:
  // `is_known_as_plain` outlives the visits: the monitor is told only once that a login is not encrypted.
  CMailConnection(ServiceContext& service, const Mailbox& mailbox, const LocalAddresses& local,
                  bool& is_known_as_plain);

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
  bool& is_known_as_plain_;
  const std::chrono::seconds timeout_;
  CSessionLog log_;
  COrvelPopClient client_;
};

}  // namespace pullsvc
