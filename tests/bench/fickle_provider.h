// A provider with several mailboxes whose connections end anywhere, now and then in the middle of a mail. Some mails it
// refuses at first, and some keep a visit waiting.
#pragma once

#include <random>

#include "platform/testing/scripted_pop_server.h"

namespace suite_testing {

class FickleProvider {
 public:
  static constexpr const char* kUsers[] = {"ann", "dee", "eve"};

  ~FickleProvider() { Reform(); }

  std::string address() const { return server_.address(); }
  void Put(int number, std::string mail) { server_.Put(kUsers[number % std::size(kUsers)], std::move(mail)); }
  size_t Waiting() const;
  void Reform() { is_reformed_.Set(); }  // from now on all goes well

 private:
  using Server = testing_support::ScriptedPopServer;

  Server::Next Answer(const std::string& command, testing_support::LineSocket& client);
  int Percent();

  sys::Event is_reformed_{true};
  std::mutex lock_;  // guards the next
  std::mt19937 random_{std::random_device{}()};
  Server server_{[this](const std::string& command, auto& client) { return Answer(command, client); }};
};

}  // namespace suite_testing
