// Tests of the events that processes share by name.
#include "platform/system/named_event.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/system/run_file.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

using sys::NamedEvent;

constexpr DWORD kLong = 60'000;

class NamedEventTest : public testing::Test {
  const testing_support::TestInstallation installation_;
};

TEST_F(NamedEventTest, TheFirstCreatorDecidesKindAndState) {
  EXPECT_FALSE(NamedEvent::Open(u"ready"));
  EXPECT_EQ(sys::LastError(), ERROR_FILE_NOT_FOUND);

  const auto first = NamedEvent::Create(u"Global\\ready", true, true);
  const auto second = NamedEvent::Create(u"ready", false, false);
  ASSERT_TRUE(first && second);
  EXPECT_FALSE(first->existed());
  EXPECT_TRUE(second->existed());
  EXPECT_TRUE(sys::WaitFor(*second, 0));
  EXPECT_TRUE(sys::WaitFor(*second, 0));
  second->Reset();
  EXPECT_FALSE(sys::WaitFor(*first, 0));
}

// Root uses the folder of these files too, and must not be led to write elsewhere.
TEST_F(NamedEventTest, NeitherEventNorLockFollowsALink) {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), "target"), none = file + ".none";
  ASSERT_TRUE(sys::ReplaceFile(file, "text"));
  ASSERT_EQ(symlink(file.c_str(), sys::RunFilePath("signal", u"event").c_str()), 0);
  EXPECT_FALSE(NamedEvent::Create(u"event", false, true));
  EXPECT_EQ(sys::ReadWholeFile(file), "text");

  ASSERT_EQ(symlink(none.c_str(), sys::RunFilePath("lock", u"lock").c_str()), 0);
  EXPECT_FALSE(sys::NamedMutex(u"lock").Lock(0));
  const std::string instance = sys::RunFilePath("instance", u"service");
  ASSERT_EQ(symlink(none.c_str(), instance.c_str()), 0);
  EXPECT_FALSE(sys::File().Open(instance, {.disposition = sys::Disposition::kOpenAlways, .write = true}));
  EXPECT_FALSE(sys::FileExists(none));
}

TEST_F(NamedEventTest, OneWaitTakesAnAutomaticSignalHoweverOftenItWasSet) {
  const auto event = NamedEvent::Create(u"work", false);
  const auto opened = NamedEvent::Open(u"work");
  ASSERT_TRUE(event && opened);
  for (int i = 0; i < 100'000; ++i) event->Set();
  EXPECT_TRUE(opened->IsSet());
  sys::Event stop(true);
  EXPECT_EQ(sys::WaitForAny({&stop, opened.get()}, 0), 1);
  EXPECT_FALSE(sys::WaitFor(*event, 0));
}

TEST_F(NamedEventTest, WakesAnotherProcessAndEndsWithItsKilledHolder) {
  const auto started = NamedEvent::Create(u"started", false);
  testing_support::Child holder([] {
    const auto event = NamedEvent::Create(u"held", true, true);
    NamedEvent::Open(u"started")->Set();
    return pause() == 0;
  });
  ASSERT_TRUE(sys::WaitFor(*started, kLong));
  EXPECT_TRUE(NamedEvent::Open(u"held")->IsSet());

  holder.Kill();
  EXPECT_FALSE(NamedEvent::Open(u"held"));
  const auto anew = NamedEvent::Create(u"held", true);
  EXPECT_FALSE(anew->existed());
  EXPECT_FALSE(anew->IsSet());
}

}  // namespace
