// Who is remembered to exist, and for how long.
#include "platform/smtp/seen_recipients.h"

#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/testing/installation.h"

namespace {

// Notes and refusals go in through one object, and others that share only the installation's file
// must give the same answers. The installation and the clock are declared first, since the objects
// take their path from the one and their days from the other.
constexpr DWORD kDay = 24 * 60 * 60 * 1000;

class SeenRecipientsTest : public testing::Test {
 protected:
  const testing_support::TestInstallation installation_;
  testing_support::TestClock clock_{sys::FileTimeOf(1'800'000'000, 0)};
  smtp::SeenRecipients service_;
  const smtp::SeenRecipients other_process_;
};

TEST_F(SeenRecipientsTest, WhoGetsMailIsKnownForWeeksAndEverywhere) {
  // Asking makes no file, so this object has to open it later, once Note has made it.
  EXPECT_FALSE(other_process_.Has("ann@here"));
  service_.Note("ann@here", true);
  service_.Note("insiders@here", false);
  for (const smtp::SeenRecipients* const seen :
       std::initializer_list<const smtp::SeenRecipients*>{&service_, &other_process_}) {
    EXPECT_TRUE(seen->Has("Ann@HERE") && seen->IsOpenToAll("ann@here"));
    EXPECT_TRUE(seen->Has("insiders@here") && !seen->IsOpenToAll("insiders@here"));
    EXPECT_FALSE(seen->Has("eve@here") || seen->Has("") || seen->IsOpenToAll("eve@here"));
  }
  // 40 + 17 = 57 days, one more than are remembered: only Ann's second mail, 17 days old, still
  // counts, and it came from no stranger.
  clock_.Sleep(40 * kDay);
  service_.Note("ann@here", false);
  clock_.Sleep(17 * kDay);
  const smtp::SeenRecipients next_start;
  EXPECT_TRUE(next_start.Has("ann@here") && !next_start.IsOpenToAll("ann@here"));
  EXPECT_FALSE(next_start.Has("insiders@here"));
}

TEST_F(SeenRecipientsTest, ARefusalEndsWhatWasKnown) {
  for (const char* address : {"choosy@here", "gone@here"}) service_.Note(address, true);
  service_.NoteRefusal("choosy@here", false);
  service_.NoteRefusal("gone@here", true);
  service_.NoteRefusal("eve@here", false);
  EXPECT_TRUE(other_process_.Has("choosy@here") && !other_process_.IsOpenToAll("choosy@here"));
  EXPECT_FALSE(other_process_.Has("gone@here") || other_process_.Has("eve@here"));
  // Written although mail was noted today, because the refusal has cleared the strangers' day.
  service_.Note("choosy@here", true);
  EXPECT_TRUE(other_process_.IsOpenToAll("choosy@here"));
}

}  // namespace
