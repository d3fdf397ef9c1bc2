/*
 * Spoils the answers of a scripted mail server at random until the event of the reform is set;
 * from then on the server answers as usual. A slow mail waits for that same event, so setting it
 * also ends the wait.
 */
#include "tests/bench/fickle_provider.h"

namespace suite_testing {
namespace {

constexpr DWORD kSlowMail = 20'000;  // milliseconds

}  // namespace

size_t FickleProvider::Waiting() const {
  size_t mails = 0;
  for (const char* user : kUsers) mails += server_.Mails(user).size();
  return mails;
}

FickleProvider::Server::Next FickleProvider::Answer(const std::string& command, testing_support::LineSocket& client) {
  if (sys::WaitFor(is_reformed_, 0)) return Server::kAnswerAsUsual;
  // Of 100 RETR commands about 3 are hung up on, 7 break off within the mail, 5 are refused and 2
  // are slow.
  const int chance = Percent();
  if (chance < 3) return Server::kHangUp;
  if (!command.starts_with("RETR")) return Server::kAnswerAsUsual;
  if (chance < 10) {
    client.Write("+OK\r\nFrom: ann@example.com\r\nSubject: This ma");
    return Server::kHangUp;
  }
  if (chance < 15) {
    client.Write("-ERR not now\r\n");
    return Server::kAnswered;
  }
  if (chance < 17) sys::WaitFor(is_reformed_, kSlowMail);
  return Server::kAnswerAsUsual;
}

int FickleProvider::Percent() {
  const std::lock_guard guard(lock_);
  return int(random_() % 100);
}

}  // namespace suite_testing
