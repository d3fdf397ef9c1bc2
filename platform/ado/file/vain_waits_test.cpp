// Tests of who still waits for a locked file after a reader has waited for it in vain.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/testing/installation.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr char16_t kRead[] = u"SELECT * FROM list", kWrite[] = u"DELETE FROM list";

class VainWaits : public testing::Test {
 protected:
  // The table is made over a plain SQLite handle that is closed again, so only the two connections
  // under test remain open.
  VainWaits() {
    sqlite3* database = nullptr;
    sqlite3_open(path_.c_str(), &database);
    sqlite3_exec(database, "CREATE TABLE list (entry TEXT)", nullptr, nullptr, nullptr);
    sqlite3_close(database);
    hasty_ = Open(200ms);
    patient_ = Open(300ms);
  }

  com::Ptr<_Connection> Open(std::chrono::milliseconds patience) const {
    return ado::OpenFile(path_, {.command_timeout = patience});
  }
  // The holder's exclusive transaction lasts until this method returns, so the file is free again
  // between two calls.
  Clock::duration TimeToFail(const com::Ptr<_Connection>& connection, const char16_t* statement) const {
    const com::Ptr<_Connection> holder = Open(60s);
    holder->Execute(u"BEGIN EXCLUSIVE");
    const auto start = Clock::now();
    EXPECT_THROW(connection->Execute(statement), ado::LockedError);
    return Clock::now() - start;
  }

  const testing_support::TestInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "list.mdb");
  com::Ptr<_Connection> hasty_, patient_;
};

TEST_F(VainWaits, SpareNeitherAWriterNorAMorePatientReader) {
  TimeToFail(hasty_, kRead);
  EXPECT_GE(TimeToFail(hasty_, kWrite), 200ms);
  // The writer's wait has outlasted the 200 ms for which the first failure was remembered, so a
  // new one is needed before the patient reader is tried.
  TimeToFail(hasty_, kRead);
  EXPECT_GE(TimeToFail(patient_, kRead), 300ms);
}

TEST_F(VainWaits, AreForgottenOnceTheFileHasBeenRead) {
  TimeToFail(hasty_, kRead);
  // The holder has gone, so this read succeeds and wipes out the memory of the failure. Otherwise
  // the next read could fail in less than its 200 ms.
  patient_->Execute(kRead);
  EXPECT_GE(TimeToFail(hasty_, kRead), 200ms);
}

}  // namespace
