// Tests of the address ranges of hosted perimeters, and how they follow the published record.
#include "common/perimeters/hosted_perimeters.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/net/dns.h"
#include "platform/system/registry.h"
#include "platform/testing/clock.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/installation.h"

namespace {

using net::DnsType;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(SpfRecord, NamesRangesOfAddresses) {
  std::string ranges;
  for (const AddressRange& range :
       ReadIp4Ranges("v=spf1  ip4:192.0.2.0/24 -ip4:198.51.100.7 ?ip4:10.0.0.0/0 ip6:2001:db8::/32 mx IP4:1.1.1.1 "
                     "ip4:1.1.1.1/33 ip4:1.1.1.1/ ip4:1.1.1.1/x ip4:::1 ip4:203.0.113.0/24:x ip4: ip4 "
                     "ip4:a.example.com include:b.c ~all")) {
    ranges += range.address + "/" + std::to_string(range.prefix) + " ";
  }
  EXPECT_EQ(ranges, "192.0.2.0/24 198.51.100.7/32 10.0.0.0/0 203.0.113.0/24 ");
  EXPECT_THAT(ReadIp4Ranges("v=spf1"), IsEmpty());
}

// Runs the real refresh thread against a test name server and records what it logs. perimeters_ is
// declared last and so destroyed first: its destructor stops the thread while the lock and the
// lines that the callback uses still exist.
class HostedPerimetersTest : public testing::Test {
 protected:
  HostedPerimetersTest() {
    SetDomain(u"hosted.example.com");
    net::SetSystemDnsServer(server_.address());
  }
  ~HostedPerimetersTest() override { net::SetSystemDnsServer(""); }

  void SetDomain(std::u16string_view domain) {
    sys::RegKey key;
    // Must be the key that HostedDomain puts together from the product key and "\\Config".
    key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    key.SetText(u"PerimeterHost", domain);
  }
  // Replaces the whole reply with one TXT record for each text. Their order matters, since the
  // last SPF record is the one that counts.
  void Publish(const std::vector<std::string>& texts) {
    testing_support::DnsReply reply;
    for (const std::string& text : texts) reply.records.push_back({"hosted.example.com", DnsType::kTxt, 30, {text}});
    server_.Set("hosted.example.com", DnsType::kTxt, reply);
  }
  void FallSilent() { server_.Set("hosted.example.com", DnsType::kTxt, {.is_silent = true}); }

  // Lets the next refresh begin.
  void PassTime() { clock_.Sleep(32000); }
  // There is no time limit: a condition that never comes true hangs the test instead of failing
  // it.
  static void WaitUntil(const std::function<bool()>& condition) {
    while (!condition()) std::this_thread::yield();
  }
  size_t Count(const std::string& line) {
    // The refresh thread may be adding a line at the same moment.
    const std::lock_guard hold(lock_);
    return std::count(lines_.begin(), lines_.end(), line);
  }

  const testing_support::TestInstallation installation_;
  testing_support::TestClock clock_;
  testing_support::DnsServer server_;
  std::mutex lock_;
  std::vector<std::string> lines_;  // failures begin with "!"
  // With "." as the line end, a recorded line ends in a single dot unless its text ends in "...",
  // which stays as it is.
  COrvelSkywardPerimeters perimeters_{{[this](bool is_failure, const std::string& line) {
                                         const std::lock_guard hold(lock_);
                                         lines_.push_back((is_failure ? "!" : "") + line);
                                       },
                                       "."}};
};

TEST_F(HostedPerimetersTest, FollowThePublishedRecord) {
  // Start takes tick 0 as the last refresh, so the clock has to be past 30000 before the first one
  // is due.
  PassTime();
  Publish({"v=spf1 ip4:203.0.113.1 -all", "v=spf1 ip4:192.0.2.0/24 ip4:198.51.100.7 -all", "another text"});
  perimeters_.Start();
  // Does nothing, as the count of "started" lines at the end shows.
  perimeters_.Start();
  WaitUntil([&] { return perimeters_.Contains("198.51.100.7"); });
  EXPECT_TRUE(perimeters_.Contains("192.0.2.200"));
  // This address stands only in the first of the two SPF records, and the second one counts.
  EXPECT_FALSE(perimeters_.Contains("203.0.113.1"));

  // What cannot be fetched leaves the list as it is, and the next refresh tries again.
  const std::string failure = "!Failed to get SPF from hosted.example.com";
  // Still an SPF record, but one without addresses, so the failure differs from the one for no SPF
  // record at all.
  Publish({"v=spf1 -all"});
  PassTime();
  WaitUntil([&] { return Count(failure + " (No IP4 entries found).") == 1; });
  Publish({"another text"});
  PassTime();
  WaitUntil([&] { return Count(failure + ".") == 1; });
  EXPECT_TRUE(perimeters_.Contains("198.51.100.7"));

  Publish({"v=spf1 ip4:203.0.113.9"});
  PassTime();
  WaitUntil([&] { return perimeters_.Contains("203.0.113.9"); });
  // The new list replaces the old one in a single swap, so the old address is gone as soon as the
  // new one is seen.
  EXPECT_FALSE(perimeters_.Contains("198.51.100.7"));

  perimeters_.Stop();
  perimeters_.Stop();
  EXPECT_TRUE(perimeters_.Contains("203.0.113.9"));
  EXPECT_EQ(Count("OrvelSkyward perimeters refresh thread stopped."), 1u);
  EXPECT_EQ(Count("OrvelSkyward perimeters refresh thread started .... [0x1]."), 1u);
}

TEST_F(HostedPerimetersTest, TellWhatTheyDo) {
  PassTime();
  Publish({"v=spf1 ip4:192.0.2.0/24 ip4:198.51.100.7 -all"});
  perimeters_.Start();
  const std::string step = "[COrvelSkywardPerimeters::Refresh] ";
  // This is the last line that Store writes, so the refresh is complete.
  WaitUntil([&] { return Count(step + "Cache unlocked.") == 1; });
  // Once the thread has ended, lines_ can be read and changed without the lock.
  perimeters_.Stop();
  std::erase_if(lines_, [&](const std::string& line) { return !line.starts_with(step); });
  EXPECT_THAT(lines_, ElementsAre(step + "Refreshing Orvel Skyward Perimeters ...", step + "Locking cache ...",
                                  step + "Updating cache ...",
                                  step + "Adding OrvelSkyward perimeter [192.0.2.0/24][192.0.2.0/24].",
                                  step + "Adding OrvelSkyward perimeter [198.51.100.7/32][198.51.100.7].",
                                  step + "Updating cache ... ok.", step + "Cache unlocked."));
}

TEST_F(HostedPerimetersTest, StopWithoutWaitingForASilentServer) {
  PassTime();
  FallSilent();
  perimeters_.Start();
  // Makes sure that a query is under way, so that Stop has something to cancel.
  WaitUntil([&] { return server_.questions() > 0; });
  perimeters_.Stop();
  // A cancelled query makes Refresh return without a word, whereas one that ran out of time would
  // have logged this failure.
  EXPECT_EQ(Count("!Failed to get SPF from hosted.example.com."), 0u) << "it has waited to the end";
}

TEST_F(HostedPerimetersTest, NeedADomain) {
  SetDomain(u"");
  PassTime();
  perimeters_.Start();
  perimeters_.Stop();
  // The failure names an empty domain. Neither the Stop inside Start nor the one above adds a
  // line, because no thread was running.
  EXPECT_THAT(lines_, ElementsAre("!Failed to get SPF from ."));
  EXPECT_EQ(server_.questions(), 0);
}

}  // namespace
