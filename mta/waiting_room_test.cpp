// Who has to go when too many messages wait for answers, and how he does.
#include "mta/waiting_room.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/system/wait.h"
#include "platform/testing/dns_server.h"

namespace {

// Asks a name server that keeps silent, and then waits for others until it is to hurry.
struct SlowQuestions final : Worksheet::Questions {
  explicit SlowQuestions(const std::string& its_server) : server(its_server) {}
  void Ask() override {
    // The server gives no answer and the time limit is long, so the expected error shows that the
    // lost place has cancelled the question.
    error = net::AskDns("example.com", net::DnsType::kA, {.server = server, .time_out = 100'000}).error;
    sys::WaitFor(is_in_hurry);
  }
  void Hurry() override { is_in_hurry.Set(); }

  const std::string server;
  DWORD error = 0;
  sys::Event is_in_hurry{true};
};

TEST(WaitingRoomTest, LetsWhoeverHasWaitedLongestGo) {
  testing_support::DnsServer server;
  server.SetBelow("", {{.is_silent = true}});
  WaitingRoom room(2);
  std::vector<com::Ptr<SlowQuestions>> messages;
  std::list<std::jthread> threads;
  const auto come = [&](bool is_large = false) {
    const auto& message = messages.emplace_back(com::Make<SlowQuestions>(server.address()));
    threads.emplace_back([&room, message, is_large] {
      const WaitingRoom::Place place(&room, message.get(), is_large);
      message->Ask();
    });
    // Waits until the server has this message's question: by then the message has its place, and
    // the order of places is that of the calls.
    for (const int questions = int(messages.size()); server.questions() < questions;) std::this_thread::yield();
  };
  come();
  come();
  // With two places, message 2 sends on message 0, and message 3 sends on message 1. Whoever is
  // next in line must still be waiting.
  for (size_t first = 0; first < 2; ++first) {
    come();
    threads.front().join();
    threads.pop_front();
    EXPECT_EQ(messages[first]->error, net::kDnsCancelled);
    EXPECT_FALSE(sys::WaitFor(messages[first + 1]->is_in_hurry, 0));
  }
  // Message 4 takes the place of message 2. Being large, it is then sent on before message 3,
  // which has waited longer.
  come(true);
  room.MakeRoomInMemory();
  threads.back().join();
  threads.pop_back();
  EXPECT_FALSE(sys::WaitFor(messages[3]->is_in_hurry, 0));
  room.MakeRoomInMemory();
  const auto last = com::Make<SlowQuestions>("");
  // The second of these finds the room full and sends on message 3, whose thread could otherwise
  // not be joined at the end.
  const WaitingRoom::Place place(&room, last.get()), other_place(&room, last.get());
}

}  // namespace
