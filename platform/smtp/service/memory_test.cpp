// What the service does while memory is short.
#include <sys/socket.h>

#include <cstdlib>
#include <thread>

#include "platform/com/error.h"
#include "platform/smtp/service/schedule.h"
#include "platform/smtp/service/service_test.h"

namespace {

std::atomic<int> failing_allocation = 0;  // of those behind each client's coming; 0: none fails
thread_local int until_failure = 0;

}  // namespace

// In place of the C and C++ libraries'.
extern "C" __attribute__((visibility("default"))) int accept(int listener, sockaddr* address, socklen_t* size) {
  // accept4 without flags does the same work and doesn't lead back here. The counter is set on the
  // accepting thread and, being thread_local, counts only what that thread allocates.
  const int client = accept4(listener, address, size, 0);
  if (client >= 0) until_failure = failing_allocation;
  return client;
}

void* operator new(size_t size) {
  // With 3, two allocations succeed, the third fails, and the counter then rests at 0: one failure
  // for each setting.
  void* const memory = until_failure > 0 && --until_failure == 0 ? nullptr : std::malloc(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}

// Stays out of the count: it neither uses it up nor fails by it.
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return std::malloc(size);
}

void operator delete(void* memory) noexcept {
  std::free(memory);
}

void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

namespace {

using testing_support::SmtpClient;
using namespace smtp_testing;

TEST_F(ServiceTest, WhatFailsForOneClientKeepsNoOtherOut) {
  constexpr int kMost = 200;  // one brings a mail with fewer
  Start();
  for (int i = 1; i <= kMost; ++i) {
    // Round i fails the i-th allocation after the accept. Whether that mail gets through isn't
    // checked; its client must come to an end, and the next one, let in with the failure off, must
    // be greeted.
    failing_allocation = i;
    std::atomic<bool> is_over = false;
    const std::jthread client([&] {
      SmtpClient(service_->address()).SendMail("ann@there", {"bob@here"}, "text\r\n");
      is_over = true;
    });
    ASSERT_TRUE(Happens([&] { return is_over.load(); }, kMinute)) << i;
    failing_allocation = 0;
    EXPECT_THAT(SmtpClient(service_->address()).greeting(), testing::StartsWith("220")) << i;
  }
}

TEST_F(ServiceTest, NoWaitingWorkIsLost) {
  constexpr int kMost = 50;  // all of it begins with fewer
  for (int i = 1; i <= kMost; ++i) {
    std::atomic<int> done = 0;
    smtp::Schedule schedule;
    schedule.Start(2, 0);
    const auto work = [&](bool) { return ++done > 0; };
    for (const char* party : {"ann", "bob", "eve"}) schedule.Add({party}, work, 3600);
    until_failure = i;
    com::Guard([&] { return schedule.TryEarlier(3), S_OK; });
    // If the call made fewer than i allocations, the counter is still above 0 and could hit the
    // next call, which has to finish what this one left.
    until_failure = 0;
    schedule.TryEarlier(3);
    ASSERT_TRUE(Happens([&] { return done == 3; }, 1000)) << i;
  }
}

}  // namespace
