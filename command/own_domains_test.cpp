// Tests of the domains whose mail is delivered here, as their table changes.
#include "command/own_domains.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/ado/open_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/testing/clock.h"
#include "platform/testing/installation.h"

namespace {

TEST(OwnDomainsTest, FollowTheTable) {
  const testing_support::TestInstallation installation;
  testing_support::TestClock clock;
  const std::string file = sys::JoinPath(installation.folder(), sys::kConfigDatabase);
  const auto execute = [&](std::u16string_view statement) {
    const com::Ptr<_Connection> connection = ado::OpenFile(file);
    connection->Execute(statement);
  };
  std::vector<std::string> journal;
  const OwnDomains domains([&](std::string_view line) { journal.emplace_back(line); });
  // The long s, U+017F, folds to an ordinary s. In the last address the first @ is inside quotes,
  // so the domain is still localhost.
  for (const char* address : {"bob@localhost", "bob@LocalHost", "bob@localho\u017Ft", "\"a@b\"@localhost"}) {
    EXPECT_TRUE(domains.Has(address)) << address;
  }
  // Neither a name without a domain nor a bare domain counts, and a subdomain isn't covered by its
  // parent. The domain of the last one is x.
  for (const char* address : {"bob", "localhost", "bob@sub.localhost", "bob@example.com", "\"bob@localhost\"@x"}) {
    EXPECT_FALSE(domains.Has(address)) << address;
  }

  // Each turn moves the test's clock by a second and leaves a real millisecond for the table to be
  // read again.
  const auto becomes = [&](const char* address, bool expected) {
    for (int i = 0; i < 1000 && domains.Has(address) != expected; ++i) {
      clock.Sleep(1000);
      usleep(1000);
    }
    return domains.Has(address) == expected;
  };
  // Blanks around an entry and its capitals must not matter, and the entry with an umlaut must
  // match its ASCII form.
  execute(u"INSERT INTO DOMAIN_LIST (entry) VALUES (' Example.com '), ('München.example')");
  EXPECT_TRUE(becomes("bob@example.COM", true));
  // Needs no waiting: one statement has added both rows, so they are read together.
  EXPECT_TRUE(domains.Has("bob@xn--mnchen-3ya.example"));
  execute(u"DELETE FROM DOMAIN_LIST WHERE entry = 'localhost'");
  EXPECT_TRUE(becomes("bob@localhost", false));
  EXPECT_THAT(journal, testing::IsEmpty());
}

TEST(OwnDomainsTest, AChangeThatALockHasHiddenIsReadWhenTheLockEnds) {
  const testing_support::TestInstallation installation;
  testing_support::TestClock clock;
  // Waits for at most 6000 turns of ten real milliseconds, about a minute.
  const auto comes_true = [&](const auto& condition) {
    for (int i = 0; i < 6000 && !condition(); ++i) {
      clock.Sleep(1000);
      usleep(10'000);
    }
    return condition();
  };
  // So that the change shows in the file's time, however soon it comes.
  std::filesystem::last_write_time(sys::JoinPath(installation.folder(), sys::kConfigDatabase),
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  std::atomic<int> complaints = 0;
  const OwnDomains domains([&](std::string_view) { ++complaints; });
  const com::Ptr<_Connection> holder = ado::OpenConfiguration();
  holder->Execute(u"INSERT INTO DOMAIN_LIST (entry) VALUES ('example.com')");
  // The insert is already committed here. The exclusive transaction only keeps others from reading
  // it.
  holder->Execute(u"BEGIN EXCLUSIVE");
  // Without this wait the lock could end before anybody had tried to read, and the test would show
  // nothing.
  ASSERT_TRUE(comes_true([&] { return complaints > 0; }));
  // Closing ends the transaction and changes no data, so the read that failed has to be made up
  // for without a further change.
  holder->Close();
  EXPECT_TRUE(comes_true([&] { return domains.Has("bob@example.com"); }));
  // One complaint is right, however many attempts the lock has foiled.
  EXPECT_EQ(complaints, 1);
}

}  // namespace
