// Which texts are IP addresses and entries of a list, and what lies in an entry.
#include <gtest/gtest.h>

#include <random>

#include "common/ipaddress/ip_address.h"
#include "common/ipaddress/ip_list.h"

namespace {

TEST(IPAddress, HasOneCanonicalText) {
  const struct {
    const char* text;
    const char* canonical;  // "" for no address
  } cases[] = {
      {"192.168.1.10", "192.168.001.010"},
      {"192.168.001.010", "192.168.001.010"},
      {"1.2.3.4.", "001.002.003.004"},
      {"300.1.1.1", "300.001.001.001"},
      {"1.2.3.4/24", "001.002.003.004"},
      {"1.2.3.4/0", "001.002.003.004"},
      {"1.2.3.4/33", ""},
      {"1.2.3.4/-1", ""},
      {"1.2.3.4/99999999999", ""},
      {"1.2.3.4/", ""},
      {"1.2.3", ""},
      {"1.2.3.", ""},
      {"1.2.3.4.5", ""},
      {"1.2.3.4..", ""},
      {"1..2.3", ""},
      {".1.2.3.4", ""},
      {"1234.1.1.1", ""},
      {"1.2.3.4 ", ""},
      {"1.2.3.x", ""},
      {"", ""},
      {"/8", ""},
      {"relay.example.com", ""},
      {"fe80::1", "fe80:0000:0000:0000:0000:0000:0000:0001"},
      {"FE80::1/10", "FE80:0000:0000:0000:0000:0000:0000:0001"},
      {"1:2:3:4:5:6:7:8", "0001:0002:0003:0004:0005:0006:0007:0008"},
      {":2:3:4:5:6:7:8", "0000:0002:0003:0004:0005:0006:0007:0008"},
      {"1:2:3:4:5:6::", "0001:0002:0003:0004:0005:0006:0000:0000"},
      {"::", "0000:0000:0000:0000:0000:0000:0000:0000"},
      {"::1/129", ""},
      {"1::2::3", ""},
      {":::", ""},
      {"1:2:3:4:5:6:7:8:9", ""},
      {"1:2:3", ""},
      {"1:2:3:4:5:6:7:", ""},
      {"12345::", ""},
      {"g::1", ""},
      {"::ffff:192.0.2.7", ""},
  };
  for (const auto& c : cases) {
    CIPAddress address;
    // The object holds a good address first, so that a refused text has to clear it; a new object
    // would be empty anyway.
    address.Parse("127.0.0.1");
    EXPECT_EQ(address.Parse(c.text), *c.canonical != 0) << c.text;
    EXPECT_EQ(address.GetCanonicalText(), c.canonical) << c.text;
    EXPECT_EQ(address.IsIPv4() || address.IsIPv6(), *c.canonical != 0) << c.text;
  }
}

TEST(IPList, ReadsEntriesAndRefusesWhatWouldMatchTooMuch) {
  const struct {
    const char* text;
    const char* entry;  // "" when it is refused
  } cases[] = {
      {"10.1.2.0/24", "010.001.002.000/24"},
      {"10.1.2.3", "010.001.002.003/32"},
      {"2001:db8::/32", "2001:0db8:0000:0000:0000:0000:0000:0000/32"},
      {"10.0.0.0\\255.0.0.0", "010.000.000.000/8"},
      {"10.0.0.0\\255.0.255.0", "010.000.000.000/16"},
      {"2001:db8::\\ffff:ffff::", "2001:0db8:0000:0000:0000:0000:0000:0000/32"},
      {"192.0.2.1/0", "192.000.002.001/0"},
      {"192.0.2.1/", ""},
      {"192.0.2.1/x", ""},
      {"192.0.2.1/40", ""},
      {"192.0.2.1/-8", ""},
      {"2001:db8::/129", ""},
      {"10.0.0.0\\", ""},
      {"10.0.0.0\\ffff::", ""},
      {"10.0.0.0\\511.511.511.511", ""},
      {"\\255.0.0.0", ""},
      {"mail.example.com", ""},
      {"", ""},
  };
  for (const auto& c : cases) {
    IPList list;
    const bool added = AddIPEntry(c.text, &list);
    // at(0) is reached only for an added entry. After a refusal the list must still be empty,
    // which the next check compares as 0 with false.
    EXPECT_EQ(added ? FormatIPEntry(list.at(0)) : "", c.entry) << c.text;
    EXPECT_EQ(list.size(), added) << c.text;
  }
}

TEST(IPList, MatchesHostsAndNetworks) {
  const struct {
    const char* entry;
    const char* address;
    bool match;
  } cases[] = {
      {"192.0.2.5", "192.0.2.5", true},
      {"192.000.002.005", "192.0.2.5", true},
      {"192.0.2.5", "192.0.2.50", false},
      {"192.0.2.5", "192.0.2.5/8", true},
      {"10.1.2.0/24", "10.1.2.200", true},
      {"10.1.2.0/24", "10.1.3.1", false},
      {"44.0.0.0/8", "300.0.0.0", false},
      {"10.1.16.0/20", "10.1.31.255", true},
      {"10.1.16.0/20", "10.1.32.0", false},
      {"192.0.2.64\\255.255.255.192", "192.0.2.100", true},
      {"192.0.2.64\\255.255.255.192", "192.0.2.30", false},
      {"192.0.2.0/31", "192.0.2.1", true},
      {"192.0.2.1/0", "8.8.8.8", true},
      {"192.0.2.1/0", "::1", false},
      {"::/0", "192.0.2.1", false},
      {"::/0", "ffff::", true},
      {"2001:DB8::AB", "2001:db8::ab", true},
      {"2001:DB8::/32", "2001:db8:1::", true},
      {"2001:db8::/32", "2001:db9::", false},
      {"2001:db8::/31", "2001:db9::", true},
      {"2001:db8::2/127", "2001:db8::3", true},
      {"2001:db8::2/127", "2001:db8::4", false},
      {"192.0.2.5", "mail.example.com", false},
      {"192.0.2.5", "", false},
  };
  for (const auto& c : cases) {
    IPList list;
    // This entry holds none of the addresses above and comes first, so a match has to be found
    // further on in the list.
    AddIPEntry("203.0.113.9", &list);
    ASSERT_TRUE(AddIPEntry(c.entry, &list)) << c.entry;
    EXPECT_EQ(MatchIPList(c.address, list), c.match) << c.entry << " and " << c.address;
  }
}

// The results are not checked: the test passes when no text makes the calls crash or throw. The
// fixed seed gives the same texts in each run.
TEST(IPList, TakesAnyText) {
  std::mt19937 random(1);
  IPList list;
  for (int i = 0; i < 200000; ++i) {
    std::string text(random() % 24, ' ');
    // The alphabet has 19 characters, so the index never reaches the terminating zero.
    for (char& c : text) c = "0123456789aF.:/\\ -\xFF"[random() % 19];
    AddIPEntry(text, &list);
    // A short list keeps 200000 rounds quick, and clearing it also has an empty list matched.
    if (list.size() > 50) list.clear();
    MatchIPList(text, list);
  }
}

}  // namespace
