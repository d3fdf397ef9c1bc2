// Tests of who still waits for a locked file after a reader has waited for it in vain.
#include <gtest/gtest.h>

#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/testing/installation.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr char16_t kRead[] = u"SELECT * FROM edt", kWrite[] = u"UPDATE edt SET greylist = 1";

class VainWaits : public testing::Test {
 protected:
  com::Ptr<_Connection> Open(std::chrono::milliseconds patience) const {
    return ado::OpenFile(sys::JoinPath(installation_.folder(), sys::kConfigDatabase), {.command_timeout = patience});
  }
  Clock::duration TimeToFail(const com::Ptr<_Connection>& connection, const char16_t* statement) const {
    const com::Ptr<_Connection> holder = Open(60s);
    holder->Execute(u"BEGIN EXCLUSIVE");
    const auto start = Clock::now();
    EXPECT_THROW(connection->Execute(statement), ado::LockedError);
    return Clock::now() - start;
  }

  const testing_support::TestInstallation installation_;
  const com::Ptr<_Connection> hasty_ = Open(200ms), patient_ = Open(300ms);
};

TEST_F(VainWaits, SpareNeitherAWriterNorAMorePatientReader) {
  TimeToFail(hasty_, kRead);
  EXPECT_GE(TimeToFail(hasty_, kWrite), 200ms);
  TimeToFail(hasty_, kRead);
  EXPECT_GE(TimeToFail(patient_, kRead), 300ms);
}

TEST_F(VainWaits, AreForgottenOnceTheFileHasBeenRead) {
  TimeToFail(hasty_, kRead);
  patient_->Execute(kRead);
  EXPECT_GE(TimeToFail(hasty_, kRead), 200ms);
}

}  // namespace
