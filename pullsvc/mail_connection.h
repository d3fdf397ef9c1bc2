// One visit to one mailbox: each mail is downloaded, given its recipients and submitted, and only then deleted on the
// server. What is still there at the next visit is only deleted.
#pragma once

#include <map>
#include <set>
#include <string>

#include "pullsvc/fetched_mails.h"
#include "pullsvc/pop_client.h"
#include "pullsvc/service_context.h"

namespace pullsvc {

// As a round has found them in config.mdb.
struct LocalAddresses {
  LocalDomains domains;
  std::string administrator;  // may be empty
};

// Of one mail: whom the provider names above them, and who has got it.
struct CopiesOfMail {
  std::set<text::Address> named, reached;
};

// What a visit leaves to the next one.
struct VisitMemory {
  VisitMemory(const CDownConf& configuration, const Mailbox& mailbox);

  FetchedMails fetched;
  bool is_known_as_plain = false;  // the monitor is told only once that a login is not encrypted
  // Where the next visit begins, by the numbers that the mails will have then: behind those that have held up this one.
  int first = 1;
  // After a connection that has ended too early, the next visit leaves out the mail at which that happened, and takes
  // no more than were fetched until then: so it comes to its end, and its deletions count.
  int lost_at = 0;
  LONGLONG most = kAllMails;
  std::map<std::string, CopiesOfMail> copies;  // by COrvelMessage::IdOfCopies
  std::set<std::string> texts_with_ids;        // of fetched mails: some servers keep what they say they have deleted

  static constexpr LONGLONG kAllMails = LONGLONG(1) << 32;
};

// A visit that has lasted so long ends, unless a single slow mail keeps it.
std::chrono::seconds LongestVisit(const CScheme& scheme);

class CMailConnection {
 public:
  CMailConnection(ServiceContext& service, const Mailbox& mailbox, const LocalAddresses& local, VisitMemory& memory);

  // The result code of the step that has ended it.
  int Run();

 private:
  struct Route;

  int Login();
  int FetchAll();
  void EndBefore(int number);
  void RememberFetched(bool deletions_count);
  std::string IdOf(int number, ULONGLONG size) const;
  int Fetch(int number);
  int DeleteUnread(int number);
  int DeleteFetched(int number, const std::string& id);
  int Download(int number, ULONGLONG size, const Route& route);
  bool Submit(const Route& route, COrvelMessage* message);
  std::string CompareWithCopies(COrvelMessage* message, CopiesOfMail* copies) const;

  void SendMail(COrvelMessage* message);
  void AddHeaderRecipients(COrvelMessage* message);
  void AddOthersThanMailbox(const std::vector<text::Address>& named, COrvelMessage* message) const;
  void SendToAlternate(COrvelMessage* message);
  void SendToQLAdministrator(COrvelMessage* message);
  void AddLocalRecipients(std::string_view list, COrvelMessage* message) const;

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
  UniqueIds ids_;
  std::vector<std::string> deleted_, undeletable_;  // the ids of this visit's mails
  int deletions_ = 0;
  bool has_seen_all_ = false;
};

}  // namespace pullsvc
