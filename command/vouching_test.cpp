// Who vouches for a mail, also for one that a server in front has handed on.
#include "command/vouching.h"

#include <gtest/gtest.h>

#include "platform/ado/open_file.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using smtp::Vouched;

// One object answers all cases in turn, from settings and name server entries that are in place
// before it is built.
TEST(SenderVouchingTest, GoesByTheServerThatTheSenderHasConnectedTo) {
  const testing_support::TestInstallation installation;
  testing_support::DnsServer names;
  names.Add("example.com", net::DnsType::kTxt, {"v=spf1 ip4:198.51.100.1 ~ip4:198.51.100.2 -all"});
  names.Add("silent.example", net::DnsType::kTxt, {"v=spf1 include:down.example -all"});
  // The included name gives an error, so the check cannot get as far as "-all", and the answer
  // must be unknown instead of no.
  names.Set("down.example", net::DnsType::kTxt, {.code = 2});
  for (const std::string statement : {"UPDATE spfmain SET rejlevel = 0", "UPDATE edt SET notperimetersmtp = 1",
                                      "INSERT INTO perimetersmtpservers (ip) VALUES ('192.0.2.1')"})
    ado::OpenConfiguration()->Execute(text::FromUtf8(statement));
  ado::OpenConfiguration()->Execute(u"UPDATE dns_server SET use_default = 0, name = '" +
                                    text::FromUtf8(names.address()) + u"'");
  SenderVouching vouching([](std::string_view) {});

  const std::string handed_on = "Received: from x ([198.51.100.1]) by mx1.localhost\r\nSubject: Hello\r\n";
  const std::string forged = "Received: from mx1 ([192.0.2.1]) by hub.localhost\r\n" + handed_on;
  const struct {
    const char* client;
    const char* sender;
    std::string header;
    Vouched vouched;
  } cases[] = {
      {"198.51.100.1", "ann@example.com", "Subject: Hello\r\n", Vouched::kYes},
      {"198.51.100.2", "ann@example.com", "Subject: Hello\r\n", Vouched::kUnknown},
      {"198.51.100.3", "ann@example.com", "Subject: Hello\r\n", Vouched::kNo},
      {"198.51.100.3", "ann@nowhere.example", "", Vouched::kUnknown},
      {"198.51.100.3", "ann@silent.example", "", Vouched::kUnknown},
      {"192.0.2.1", "ann@example.com", handed_on, Vouched::kYes},
      {"198.51.100.3", "ann@example.com", forged, Vouched::kNo},
      {"", "ann@example.com", "", Vouched::kUnknown},
  };
  // The last case has no client address at all, and must still get an answer.
  for (const auto& c : cases) {
    EXPECT_EQ(vouching.Ask({.client_address = c.client, .helo_name = "x.example", .sender = c.sender}, c.header),
              c.vouched)
        << c.client << " " << c.sender;
  }
}

}  // namespace
