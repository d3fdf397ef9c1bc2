// From which server a message came, for headers as mail servers write them and as senders forge them.
#include "contentservers/infofetch/retriever_testing.h"
#include "platform/system/registry.h"

namespace {

using infofetch_testing::RetrieverTest;

constexpr char kNone[] = "";
// Ends each line of the header, so the rows themselves need no line break at their end.
constexpr char kDate[] = "; Sat, 26 Dec 2026 08:00:00 +0000\r\n";

class ConnectingIPTest : public RetrieverTest {
 protected:
  // Each row is what follows "Received: " in a line, the newest first.
  std::string Find(const std::vector<std::string>& lines) {
    std::string message;
    for (const std::string& line : lines) message += "Received: " + line + kDate;
    EXPECT_EQ(Load(message + "Subject: x\r\n\r\nReceived: from [203.0.113.99] by body\r\n"), S_OK);
    return Ask(infofetch::kGetConnectingIp);
  }
};

TEST_F(ConnectingIPTest, IsThatOfTheTopmostLineOnAPerimeterMachine) {
  SetPerimeter({});
  // Without perimeter servers Init answers S_FALSE, which is still a success; with some it answers
  // S_OK, as in the tests below.
  ASSERT_EQ(retriever_->Init(Configuration().get()), S_FALSE);
  const struct {
    const char* line;
    // IPv6 addresses are expected in eight groups of four digits, and an IPv4 address wrapped in
    // IPv6 as plain IPv4.
    const char* address;
  } cases[] = {
      // As this machine writes it, whatever the peer calls itself.
      {"from mail.example.org ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from mail.example.org ([2001:db8::7]) by mx.example.com with ESMTP", "2001:0db8:0000:0000:0000:0000:0000:0007"},
      {"from [10.0.0.5] ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from 10.0.0.5 ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from (10.0.0.5) ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from [IPv6:2001:db8::5] ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from [10.0.0.5 ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from x] ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from by ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from helo ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      {"from helo=[10.0.0.5] ([198.51.100.7]) by mx.example.com with ESMTP", "198.51.100.7"},
      // As others write it.
      {"from mail.example.org (mail.example.org [198.51.100.7])\r\n\tby mx.example.com (Postfix) with ESMTPS id 1\r\n"
       "\tfor <ann@example.com>",
       "198.51.100.7"},
      {"from [10.0.0.5] (host.example.org [198.51.100.7] (may be forged))\r\n\tby mx.example.com (8.15/8.15)",
       "198.51.100.7"},
      {"from [198.51.100.7] (helo=[10.0.0.5])\r\n\tby mx.example.com with esmtp (Exim 4.96)", "198.51.100.7"},
      {"from host.example.org ([198.51.100.7] helo=x[10.0.0.5])\r\n\tby mx.example.com with esmtp", "198.51.100.7"},
      {"from unknown (HELO 10.0.0.5) (198.51.100.7)\r\n  by 0 with SMTP", "198.51.100.7"},
      {"from unknown (198.51.100.7) (EHLO 10.0.0.5) by 0 with SMTP", "198.51.100.7"},
      {"from A.example.org (198.51.100.7) by B.example.com (10.0.0.1) with Microsoft SMTP", "198.51.100.7"},
      {"from mail.example.org (2001:DB8::7) by B.example.com (2001:db8::1)", "2001:0db8:0000:0000:0000:0000:0000:0007"},
      {"from mail.example.org [198.51.100.7] by mx.example.com", "198.51.100.7"},
      {"from helo [198.51.100.7] by mx.example.com", "198.51.100.7"},
      {"from 198.51.100.7 by mx.example.com", "198.51.100.7"},
      {"from [198.51.100.7]", "198.51.100.7"},
      {"from x (x [IPv6:2001:db8::7]) by mx.example.com", "2001:0db8:0000:0000:0000:0000:0000:0007"},
      {"from x (x [::ffff:198.51.100.7]) by mx.example.com", "198.51.100.7"},
      {"from x (x [IPv6:::ffff:198.51.100.7]) by mx.example.com", "198.51.100.7"},
      // No answer: an address that is refused, and a message from this machine.
      {"from mail.example.org (mail.example.org [198.51.100]) by mx.example.com", kNone},
      {"from localhost (localhost [127.0.0.1]) by mx.example.com", kNone},
      {"from localhost (::1) by mx.example.com", kNone},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Find({c.line, "from older.example.org ([203.0.113.1]) by relay.example.org"}), c.address) << c.line;
  }

  // A line without an address tells of nobody.
  for (const char* line :
       {"by mx.example.com (Postfix, from userid 0) id 1", "from relay1 by mx.example.com",
        "by 10.31.6.195 with SMTP id g186", "from relay1 by mx.example.com ([10.0.0.1])",
        "from unknown (HELO 10.0.0.5) by mx.example.com", "from mx1.example.com by mx.example.com"}) {
    // Such lines are passed over, unlike those with a refused address. An address behind "by" is
    // the receiver's, and one behind HELO only the peer's claim, so neither counts and the second
    // line gives the answer.
    EXPECT_EQ(Find({line, "from mail.example.org ([198.51.100.7]) by mx.example.com"}), "198.51.100.7") << line;
  }
}

TEST_F(ConnectingIPTest, IsThatOfThePerimetersPeerBehindIt) {
  SetPerimeter({u"192.0.2.0/28", u"2001:DB8::25", u"no address"});
  ASSERT_EQ(retriever_->Init(Configuration().get()), S_OK);
  // The lines below are the building blocks of the cases. This one has a private address and
  // stands above the perimeter, where a message is handed on inside.
  const std::string internal = "from hub.example.com (hub.example.com [10.0.0.9]) by store.example.com";
  const std::string perimeter = "from mx1.example.com (mx1.example.com [192.0.2.1]) by hub.example.com";
  const std::string second = "from mx2.example.com (mx2.example.com [192.0.2.2]) by mx1.example.com";
  const std::string ipv6 = "from mx3.example.com ([2001:db8::25]) by hub.example.com";
  // A program on the perimeter machine that hands the message back to it. Its loopback address is
  // passed over and does not count as the peer.
  const std::string filter = "from localhost (localhost [127.0.0.1]) by mx1.example.com";
  // Three numbers are no address. Above the perimeter such a line is skipped; right behind it, the
  // search ends without an answer, since an older line would name the wrong server.
  const std::string refused = "from x (x [198.51.100]) by mx1.example.com";
  const std::string peer = "from mail.example.org (mail.example.org [198.51.100.7]) by mx1.example.com";
  const std::string older = "from pc (pc [203.0.113.1]) by mail.example.org";
  // The search goes down to the first perimeter line, then past further perimeter and loopback
  // lines; the next address is the answer. Without a perimeter line, or with nothing behind it,
  // there is none. Perimeter addresses below the peer change nothing, as anyone before the peer
  // could have written them.
  const struct {
    std::vector<std::string> lines;
    const char* address;
  } cases[] = {
      {{perimeter, peer, older}, "198.51.100.7"},
      {{internal, perimeter, peer, older}, "198.51.100.7"},
      {{internal, perimeter, second, peer, older}, "198.51.100.7"},
      {{internal, ipv6, peer, older}, "198.51.100.7"},
      {{perimeter, filter, peer, older}, "198.51.100.7"},
      {{refused, perimeter, peer}, "198.51.100.7"},
      {{perimeter, refused, older}, kNone},
      {{internal, perimeter}, kNone},
      {{perimeter, filter}, kNone},
      {{internal, peer, older}, kNone},
      // Back over a mailing list, and with lines that the sender invented.
      {{perimeter, peer, "from mx1.example.com ([192.0.2.1]) by mail.example.org", older}, "198.51.100.7"},
      {{perimeter, peer, perimeter, "from [8.8.8.8] by mx1.example.com"}, "198.51.100.7"},
  };
  // The rows have several lines each, so a failure is named by its index.
  for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(Find(cases[i].lines), cases[i].address) << "case " << i;
}

TEST_F(ConnectingIPTest, IsThatOfAStrangerWhoConnectsPastThePerimeter) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Smtp");
  // Addresses of this network are treated like those inside: such a client is not taken for a
  // stranger.
  key.SetText(u"RelayNetworks", u"203.0.113.0/24");
  SetPerimeter({u"192.0.2.1"});
  ASSERT_EQ(retriever_->Init(Configuration().get()), S_OK);
  // A client that is neither perimeter, private, loopback nor in the relay network is the answer
  // itself. For the others, and when no client is known, the headers decide and give the peer
  // behind mx1.
  const struct {
    const char16_t* client;
    const char* address;
  } cases[] = {
      {u"198.51.100.66", "198.51.100.66"},
      {u"2001:db8::66", "2001:db8::66"},
      {u"192.0.2.1", "198.51.100.7"},
      {u"10.0.0.9", "198.51.100.7"},
      {u"127.0.0.1", "198.51.100.7"},
      {u"203.0.113.5", "198.51.100.7"},
      {u"", "198.51.100.7"},
  };
  for (const auto& c : cases) {
    // Has to be set before Find, which loads the message and asks for the address in one go.
    client_ = c.client;
    // The topmost line names the client as well, as a server would write it. For the empty client
    // its brackets are empty, and the line tells of nobody.
    EXPECT_EQ(Find({"from x ([" + text::ToUtf8(c.client) + "]) by store.example.com",
                    "from mx1.example.com ([192.0.2.1]) by hub.example.com",
                    "from allowed.example.org ([198.51.100.7]) by mx1.example.com"}),
              c.address)
        << text::ToUtf8(c.client);
  }
}

}  // namespace
