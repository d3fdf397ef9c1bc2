// Runs the installation's automatic services while the mail server runs. Those that run already, because a server was
// killed, are taken over. One that died is started again after a growing pause; one that was asked to stop stays so,
// unless that was for a sys::ServiceBreak.
#pragma once

#include <optional>

#include "platform/smtp/events.h"
#include "platform/system/threads.h"

class ServiceKeeper {
 public:
  // It starts nothing any more when `stop` is set, and sets it at its own end.
  ServiceKeeper(sys::Event* stop, smtp::Journal journal);
  ~ServiceKeeper();  // ends the services
  ServiceKeeper(const ServiceKeeper&) = delete;
  ServiceKeeper& operator=(const ServiceKeeper&) = delete;

 private:
  // Times are in milliseconds.
  struct Kept {
    DWORD pause = 0;                // before its last start, or its next one
    DWORD since = 0;                // its last start, or its failure
    bool is_due = true;             // to be started after the pause
    bool is_due_for_death = false;  // which whoever starts it meanwhile makes good
  };

  void Run();
  void Look(const std::u16string& name, Kept* service);
  void Start(const std::u16string& name, Kept* service);
  void PlanRestart(const std::u16string& name, Kept* service, const std::string& fault);

  sys::Event& stop_;
  const smtp::Journal journal_;
  std::optional<sys::Thread> thread_;
};

// Asks all automatic services to stop, whoever has started them, and kills those that still run after that time.
void EndServices(DWORD milliseconds, const smtp::Journal& journal);
