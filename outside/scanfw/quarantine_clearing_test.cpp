// Old mail leaves the quarantine while new mail comes.
#include <gmock/gmock.h>

#include <thread>

#include "outside/scanfw/quarantine_file.h"
#include "outside/scanfw/quarantine_testing.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/testing/installation.h"
#include "platform/text/format.h"

namespace {

// An even i gets the time 45000 and an odd one 45001, so clearing before 45001 takes half of them,
// 1500 of 3000.
constexpr int kOldMails = 3000;

TEST(QuarantineClearingTest, OldMailAndItsRoomGoWhileNewMailComes) {
  const testing_support::TestInstallation installation;
  const std::string file = scanfw::QuarantineFolder() + "/quarantine.edb";
  // Makes the store and its table first, since Database does not create a file. This mail is the 1
  // in the count below.
  scanfw_testing::Quarantine("first", "mail");
  sqlite::Execute(scanfw::store::Database(file),
                  text::Format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                               "INSERT INTO mails (subject, processtime, content) "
                               "SELECT 'old', 45000 + i %% 2, randomblob(10000) FROM n",
                               kOldMails));
  const ULONGLONG size = sys::FileSize(file).value();
  std::atomic<bool> is_over = false;
  size_t added = 0;
  std::thread traffic([&] {
    for (; !is_over; ++added, sys::Sleep(5)) scanfw_testing::Quarantine("new", "mail");  // fails after five seconds
  });
  EXPECT_EQ(scanfw::ClearQuarantine(45001), kOldMails / 2);
  is_over = true;
  // added is not atomic, so it is read only after the join.
  traffic.join();
  EXPECT_EQ(scanfw::ListQuarantine().size(), 1 + kOldMails / 2 + added);
  // Half of about 30 MB of content goes; the file shrinks this far only if the freed pages leave
  // it.
  EXPECT_LT(sys::FileSize(file).value(), size * 2 / 3);
  EXPECT_EQ(scanfw::ClearQuarantine(45001), 0);
}

}  // namespace
