// The mail of day_bench. Each carries a number, by which it is looked for at the end.
#pragma once

#include <map>
#include <mutex>
#include <set>

#include "tests/whole_suite.h"

namespace suite_testing {

class DayMail {
 public:
  DayMail(WholeSuite* suite, std::string server) : suite_(*suite), server_(std::move(server)) {}

  // From any thread. A service that is away is no failure: the mail is then just not accepted.
  void SendInbound(const std::string& text);
  void SendOutbound(const std::string& text);
  void SendNextOfTheDay(const std::vector<std::string>& real_mails);  // all kinds in turn

  // For a provider's mailbox, from which it has to arrive.
  std::string NextForProvider(size_t size = 0);

  // As long as no process was killed in the middle of a mail.
  bool IsNoneRepeated() const;
  // Once all has been delivered and released. It prints the counts; false when an accepted mail is nowhere.
  bool Account() const;
  bool WasAllAccepted() const { return accepted_.size() == size_t(last_); }

 private:
  void Send(const Letter& envelope, const std::string& text);
  void Send(const Letter& letter) { Send(letter, letter.Text()); }
  void Accept(int number);
  std::map<int, int> Copies() const;  // that have arrived of each number

  WholeSuite& suite_;
  const std::string server_;
  std::atomic<int> turn_ = 0;
  std::atomic<int> last_ = 0;
  std::mutex lock_;
  std::set<int> accepted_;
  std::set<int> fetched_;  // or to be fetched, from a provider. A service that was killed does so again
};

}  // namespace suite_testing
