/*
 * Checks that only unfinished attempts in a row make an input hopeless, using children that exit
 * in mid-work.
 */
#include "platform/system/risky_work.h"

#include <gtest/gtest.h>

#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

TEST(RiskyWorkTest, WhatHasEndedFiveProcessesIsTouchedByNoOther) {
  const testing_support::TestInstallation installation;
  const auto is_hopeless = [](const char* input) { return sys::RiskyWork("test", input).is_hopeless(); };
  const auto end_for = [](const char* input) {
    testing_support::Child child([input] {
      const sys::RiskyWork work("test", input);
      // Skips the destructor of `work`, so its byte stays in the mark.
      _exit(1);
      return true;
    });
    EXPECT_FALSE(child.Succeeds());
  };
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(is_hopeless("good mail"));
  for (int i = 0; i < 4; ++i) {
    end_for("bad mail");
    end_for("good mail");
  }
  // Asking is itself a finished run: it adds the fifth byte, then deletes the mark, so the next
  // ending counts as the first.
  EXPECT_FALSE(is_hopeless("good mail")) << "it was killed for another reason";
  end_for("good mail");
  EXPECT_FALSE(is_hopeless("good mail"));
  end_for("bad mail");
  EXPECT_TRUE(is_hopeless("bad mail"));
  EXPECT_TRUE(is_hopeless("bad mail"));
}

}  // namespace
