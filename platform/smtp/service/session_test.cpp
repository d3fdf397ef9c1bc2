// Conversations: what a client says, and what it hears.
#include <gmock/gmock.h>

#include <filesystem>

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/smtp/service/session.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace {

using smtp::Session;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::StartsWith;

// The tests talk to a Session directly, without a connection: Say feeds it input and runs Work
// whenever it is asked for, accepted mails end up in mails_, and journal lines in journal_. The
// rules are shared by all sessions of a test, so what one case adds to parties_ still counts in
// the next.
class SessionTest : public testing::Test {
 protected:
  // Hands the input over in pieces of that size; the last word is "(closed)" when the session has ended.
  static std::string Say(Session* session, std::string_view input, size_t piece) {
    std::string output;
    // The last piece may be shorter than the others, and remove_prefix must not go beyond the end,
    // hence the min.
    for (; !input.empty(); input.remove_prefix(std::min(piece, input.size()))) {
      std::string_view part = input.substr(0, piece);
      // Take may stop in the middle of a piece. It has then shortened part to what is left, so
      // after Work the same part is offered again until Take wants new input or closes. What Work
      // returns is ignored: this client never waits for an answer before it sends more.
      Session::Next next;
      while ((next = session->Take(&part, &output)) == Session::Next::kWork) session->Work(&output);
      // Input behind this point is dropped, as it would be on a closed connection.
      if (next == Session::Next::kClose) return output + "(closed)";
    }
    return output;
  }
  // The text of a mail as it is kept, without the field that the service has put on top.
  std::string TextOf(const std::string& data, size_t piece) {
    // The client may relay, so the limits for strangers do not interfere with tests that are only
    // about the text.
    Session session(rules_, {.address = "192.0.2.7", .may_relay = true});
    Say(&session, "HELO x\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\n", 1000);
    const std::string answer = Say(&session, data, piece);
    // A refusal is returned in place of the text, so a test can compare either with the same call.
    if (!answer.starts_with("250")) return answer;
    std::string text;
    com::Check(com::ReadAll(mails_.back()->OpenContent().get(), &text));
    // The service's field is folded: its first line ends with a semicolon, and one more line
    // follows. The inner find gets to that semicolon, the 3 skips it with its line end, the outer
    // find gets to the end of the second line, and the 2 skips that.
    return text.substr(text.find("\r\n", text.find(";\r\n") + 3) + 2);
  }

  // Declared first and so destroyed last: the folder has to outlive the mails whose files are in
  // it.
  const testing_support::TestInstallation installation_;
  // This captures only the fixture, so journal_ may be declared further down, provided that
  // nothing is written before the fixture is complete.
  const smtp::Journal write_ = [this](std::string_view line) { journal_.append(line).append("\n"); };
  smtp::Parties parties_;
  smtp::RemoteServer no_server_{"mail server", "", write_};
  // Every name counts as a user, so b@here needs no mailbox to be set up.
  smtp::KnownRecipients known_recipients_{
      no_server_, {.is_local = {}, .journal = {}, .has_user = [](std::string_view) { return true; }}};
  // A Session keeps a reference to these rules, not a copy. Tests therefore change them before
  // they create a session, and they must outlive it. Whatever ends in @here is local, and robot@
  // at any place belongs to a handler.
  smtp::SessionRules rules_ = {
      .folder = installation_.folder() + "/temp",
      .handlers = {},
      .callbacks = {.is_local = [](std::string_view address) { return address.ends_with("@here"); },
                    .journal = write_,
                    .is_for_handler = [](std::string_view address) { return address.starts_with("robot@"); }},
      .parties = parties_,
      .known_recipients = known_recipients_,
      .tell_refusal = write_,
      .has_next_hop = true,
      .largest_message = 100'000,
      .accept = [this](com::Ptr<smtp::Mail> mail) {
        mail->Save();
        mails_.push_back(mail);
      }};
  // Holds a reference to each accepted mail, so it can be examined after its session has ended.
  std::vector<com::Ptr<smtp::Mail>> mails_;
  std::string journal_;
};

TEST_F(SessionTest, AStrangerWithAThousandWaitingMailsComesAgainLater) {
  rules_.callbacks.hands_on = [](std::string_view client) { return client == "192.0.2.7"; };
  // The first key is the network that the address 2001:db8:1:7::1 falls into: an IPv6 client is
  // counted by its /48, an IPv4 client by its single address.
  for (const char* party : {"2001:db8:1::/48", "192.0.2.7"}) {
    parties_.waiting_mails.Add(party, 1000);
    parties_.unknown_names.Add(party, 1000);
  }
  // The first client shares the full /48 and has to wait, while the second is in another one. The
  // third is in the full one but may relay, and the last hands on the mail of others, so neither
  // is held up by the count.
  const struct {
    const char* address;
    bool may_relay;
    const char* answer;
  } cases[] = {{"2001:db8:1:7::1", false, "452"},
               {"2001:db8:2::1", false, "250"},
               {"2001:db8:1:7::1", true, "250"},
               {"192.0.2.7", false, "250"}};
  for (const auto& c : cases) {
    Session session(rules_, {.address = c.address, .may_relay = c.may_relay});
    Say(&session, "HELO x\r\n", 100);
    EXPECT_THAT(Say(&session, "MAIL FROM:<a@x>\r\n", 100), StartsWith(c.answer)) << &c - cases;
    // A refused MAIL leaves the session without a sender, so the recipient that follows is out of
    // order.
    const char* const next = *c.answer == '2' ? "250" : "503";
    EXPECT_THAT(Say(&session, "RCPT TO:<b@here>\r\n", 100), StartsWith(next)) << &c - cases;
  }
}

// Otherwise a thousand clients could take all memory by names alone.
TEST_F(SessionTest, TheNamesOfAMailTakeLittleRoom) {
  constexpr int kNames = 1000;
  // With 60 letters a name has at most 69 characters, and a thousand of them make about 68,000,
  // which fits. With 200 letters they make over 200,000. For @there the last answer is 452 and not
  // 550: names that are refused use up the same room.
  const struct {
    size_t length;
    const char* domain;
    const char* last_answer;
  } cases[] = {{60, "@here", "250"}, {200, "@here", "452"}, {200, "@there", "452"}, {1900, "@here", "452"}};
  for (const auto& c : cases) {
    Session session(rules_, {.address = "192.0.2.7"});
    Say(&session, "HELO x\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\n", 100);
    std::string answer;
    // Starts at 2 because b@here is already the first recipient.
    for (int i = 2; i <= kNames; ++i) {
      const std::string name = std::string(c.length, 'x') + std::to_string(i) + c.domain;
      answer = Say(&session, "RCPT TO:<" + name + ">\r\n", 2048);
    }
    EXPECT_THAT(answer, StartsWith(c.last_answer)) << &c - cases;
    // The mail still arrives, as b@here was taken before the room ran out.
    Say(&session, "DATA\r\ntext\r\n.\r\n", 100);
    const smtp::MailRecord& record = mails_.back()->record();
    // Refused names are kept with the mail as well, so both lists count towards the bound.
    size_t size = record.properties.Text(smtp::kRefusedRecipients).size();
    for (const smtp::Recipient& recipient : record.recipients) size += recipient.Address().size();
    EXPECT_LE(size, 102'000u) << &c - cases;
  }
}

// It would report a refusal to a sender who is often forged.
TEST_F(SessionTest, AServerThatHandsOnMailHearsOfNoFault) {
  // Has to be set before the session exists, because its constructor asks this once and keeps the
  // result.
  rules_.callbacks.hands_on = [](std::string_view client) { return client == "192.0.2.7"; };
  Session session(rules_, {.address = "192.0.2.7"});
  const std::string endless(3000, 'x');
  Say(&session, "HELO x\r\n", 100);
  const std::string commands[] = {"MAIL FROM:<a,b@x>", "RCPT TO:<b@here>", "RCPT TO:<c@there>", "RCPT TO:<d\x01@here>",
                                  "RCPT TO:<" + endless + "@here>"};
  // Each of these commands has something wrong with it except the one for b@here, and yet all hear
  // 250. The faults are kept with the recipients instead.
  for (const std::string& command : commands)
    EXPECT_THAT(Say(&session, command + "\r\n", 5000), StartsWith("250")) << command;
  // The answer to DATA comes first in the same output, so the final 250 has to begin a later line.
  EXPECT_THAT(Say(&session, "DATA\r\ntext\r\n.\r\n", 1000), testing::HasSubstr("\r\n250"));
  ASSERT_EQ(mails_.size(), 1u);
  // The address a,b@x could not be used, so the mail goes on with the empty sender, to which no
  // report can be sent.
  EXPECT_EQ(mails_[0]->Sender(), "<>");
  std::vector<std::string> failures;
  // Seven characters of the address and nine of the failure are enough to tell them apart. b@here
  // has only six and no failure, which leaves "b@here " with the space between. The control
  // character in the third name has become a question mark.
  for (const smtp::Recipient& recipient : mails_[0]->record().recipients)
    failures.push_back(recipient.Address().substr(0, 7) + " " + recipient.failure.substr(0, 9));
  EXPECT_THAT(failures, ElementsAre("b@here ", "c@there 550 5.7.1", "d?@here 553 5.1.3", "xxxxxxx 553 The a"));
}

// A request may hold commands that a web page or its visitor has chosen.
TEST_F(SessionTest, HangsUpOnWhoSpeaksHttpOrTls) {
  const std::string mail = "HELO x\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\nspam\r\n.\r\n";
  // The second one begins like a valid HELO, so the verb alone does not decide: the HTTP version
  // at the end of the line gives it away.
  for (const std::string begin : {"POST / HTTP/1.1\r\nHost: here\r\n", "HELO /x HTTP/1.0\r\nContent-Length:9\r\n",
                                  "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n\x01\r\n", "\x16\x03\x01\r\n"}) {
    // Even a client on the same machine that may relay is cut off, since a browser there could be
    // made to send such a request.
    Session session(rules_, {.address = "127.0.0.1", .may_relay = true});
    // Earlier lines may have had answers of their own, so only the end is compared. It has to be
    // the hang-up, which means that the mail behind the request was not read.
    EXPECT_THAT(Say(&session, begin + "\r\n" + mail, 10'000), EndsWith("421 This is a mail server\r\n(closed)"))
        << begin;
  }
  EXPECT_THAT(mails_, testing::IsEmpty());
  // The check is for commands only: within a text the same line is ordinary content.
  EXPECT_THAT(TextOf("GET / HTTP/1.1\r\nHost: here\r\n.\r\n", 1000), StartsWith("GET"));
}

// As a large provider's server, whose customers also write to people who have left. Somebody who guesses names can send
// a good mail now and then, too.
TEST_F(SessionTest, WhoBringsMailMayErrMoreOften) {
  const std::string mail = "MAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\ntext\r\n.\r\n";
  // The line runs between 10 and 11 times kMailsForName. The third client starts at 10, brings 25
  // mails and then errs twice more; without the mails that would be 12 and over the line.
  const struct {
    const char* address;
    LONGLONG unknown_names;
    int mails;
    bool may_be_guessing;
  } cases[] = {{"192.0.2.7", 11, 0, true}, {"192.0.2.8", 10, 0, false}, {"192.0.2.9", 10, 25, false}};
  for (const auto& c : cases) {
    parties_.unknown_names.Add(c.address, c.unknown_names * smtp::Parties::kMailsForName);
    Session session(rules_, {.address = c.address});
    Say(&session, "HELO x\r\n", 100);
    for (int i = 0; i < c.mails; ++i) EXPECT_THAT(Say(&session, mail, 100), testing::HasSubstr("queued"));
    // Added after the mails, so that it is their credit that has to cover the new errors.
    parties_.unknown_names.Add(c.address, c.mails > 0 ? 2 * smtp::Parties::kMailsForName : 0);
    EXPECT_EQ(parties_.MayBeGuessing(c.address), c.may_be_guessing) << c.address;
  }
}

// Unfinished, waiting or in mailboxes, in whatever number of mails.
TEST_F(SessionTest, NobodyFillsTheDiskForOthers) {
  // Only the counters are raised below, in proportion to the space that is really free; no file of
  // that size is written. A fifth of it is too much for a stranger, a tenth is not.
  const LONGLONG disk = LONGLONG(std::filesystem::space(installation_.folder()).available);
  parties_.room.Add("192.0.2.7", disk / 5);
  parties_.room.Add("192.0.2.8", disk / 10);
  const struct {
    const char* address;
    bool may_relay;
    const char* answer;
  } cases[] = {{"192.0.2.7", false, "452 4.3.1"}, {"192.0.2.7", true, "250"}, {"192.0.2.8", false, "250"}};
  for (const auto& c : cases) {
    Session session(rules_, {.address = c.address, .may_relay = c.may_relay});
    Say(&session, "HELO x\r\n", 100);
    EXPECT_THAT(Say(&session, "MAIL FROM:<a@x>\r\n", 100), StartsWith(c.answer)) << c.address;
  }
  // His text has begun before that.
  rules_.largest_message = 1'000'000;
  Session session(rules_, {.address = "192.0.2.9"});
  Say(&session, "HELO x\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\n", 100);
  // Two such pieces make 140,000 characters, more than the fixture's usual limit of 100,000.
  // Without the higher limit the answer would be about the size of the mail and not about the
  // disk.
  Say(&session, std::string(70'000, 'x'), 70'000);
  // Not all 70,000 need to be counted yet, as the session may still hold the latest piece in
  // memory.
  EXPECT_GE(parties_.room.Of("192.0.2.9"), 60'000);
  parties_.room.Add("192.0.2.9", disk / 5);
  // The room runs out in the middle of the text, but SMTP has no place for an answer there, so the
  // client hears of it after the final dot.
  EXPECT_THAT(Say(&session, std::string(70'000, 'x') + "\r\n.\r\n", 70'000),
              EndsWith("452 4.3.1 The disk is nearly full\r\n"));
  // The session still exists here, so the room was given back with the refusal and not just by the
  // destructor.
  EXPECT_EQ(parties_.room.Of("192.0.2.9"), disk / 5) << "nothing of it stays";
}

TEST_F(SessionTest, AnswersEachCommand) {
  const std::string host = sys::FullyQualifiedName();
  const std::string begin = "EHLO x\r\n",
                    hello = "250-" + host + "\r\n250-SIZE 100000\r\n250-8BITMIME\r\n250-SMTPUTF8\r\n250 PIPELINING\r\n";
  // With the eleven characters from the @ on, these addresses have 257 characters, which is too
  // long for sender and recipient alike.
  const std::string local(246, 'a');
  struct Line {
    std::string command;
    std::string answer;  // its beginning
  };
  // The lines of a conversation build on each other, so their order matters. A refused MAIL leaves
  // the session ready for another, a second MAIL after a good one is out of order, and RSET
  // forgets the sender, so that RCPT gets 503 again. SIZE=100001 is one above the limit, and
  // 100000 is just allowed.
  const std::vector<Line> conversations[] = {
      {{"NOOP", "250"}, {"MAIL FROM:<a@x>", "503"}, {"HELO", "501"}, {"helo x", "250 " + host}, {"VRFY bob", "252"}},
      {{"EHLO x", hello}, {"RCPT TO:<b@here>", "503"}, {"DATA", "503"}, {"STARTTLS", "500"}, {"QUIT", "221"}},
      {{"EHLO x", hello},
       {"MAIL a@x", "501"},
       {"MAIL FROM:a@x", "501"},
       {"MAIL FROM:<a@x", "501"},
       {"MAIL FROM:<a@x>SIZE=1", "501"},
       {"MAIL FROM:<a@x> SIZE=100001", "552"},
       {"MAIL FROM:<a@x> SIZE=x", "501"},
       {"MAIL FROM:<a@x> RET=HDRS", "555"},
       {"MAIL FROM:<" + local + "@1234567890>", "553"},
       {"Mail From: <a@x> body=8bitmime size=100000 smtputf8", "250"},
       {"MAIL FROM:<a@x>", "503"},
       {"DATA", "503"},
       {"RCPT TO:<>", "553"},
       {"RCPT TO:<" + local + "@123456here>", "553"},
       {"RCPT TO:<eve@there, b@here>", "553 5.1.3"},
       {"RCPT TO:<a\"x, eve@there, y\"@here>", "553 5.1.3"},
       {"RCPT TO:<\"a\"x;b@here>", "553 5.1.3"},
       {"RCPT TO:<\"a\\\", b;\"@here>", "250"},
       {"RCPT TO:<b@here> NOTIFY=NEVER", "555"},
       {"RCPT TO:<b\t@here>", "553 5.1.3"},
       {"RCPT TO:<b@there>", "550 5.7.1"},
       {"RCPT TO:<b@here>", "250"},
       {"RSET", "250"},
       {"RCPT TO:<b@here>", "503"},
       {"MAIL FROM:<>", "250"}},
      {{std::string(2049, 'x'), "500"}},
  };
  for (const auto& conversation : conversations) {
    // In pieces of one character a command arrives over many calls and has to be put together; in
    // the large piece it comes at once.
    for (const size_t piece : {1, 10'000}) {
      Session session(rules_, {.address = "192.0.2.7"});
      for (const Line& line : conversation) {
        EXPECT_THAT(Say(&session, line.command + "\r\n", piece), StartsWith(line.answer)) << line.command;
      }
    }
  }

  // All commands arrive in one input and are answered in order. The refused recipient does not
  // stop the next one, and NOOP gets no answer because QUIT has ended the session.
  Session pipelined(rules_, {.address = "192.0.2.7"});
  EXPECT_EQ(
      Say(&pipelined, begin + "MAIL FROM:<a@x>\r\nRCPT TO:<b@there>\r\nRCPT TO:<b@here>\r\nQUIT\r\nNOOP\r\n", 1000),
      hello +
          "250 OK\r\n550 5.7.1 You cannot send mail to other places from here\r\n250 OK\r\n221 Goodbye\r\n(closed)");
  // There is no line end in all of this, so the session must not wait for one while it gathers
  // input.
  Session endless(rules_, {.address = "192.0.2.7"});
  EXPECT_EQ(Say(&endless, std::string(100'000, 'x'), 10'000), "500 The line is too long\r\n(closed)");
}

TEST_F(SessionTest, KnowsWhoMayWriteToWhom) {
  // Relaying takes both the right and a next hop, except for robot@there, which a handler takes. A
  // route such as @relay: and a dot at the end are removed before the address is compared, or
  // b@here. would not count as local. In the last case the > and the first @ are within quotes, so
  // the domain is here.
  const struct {
    const char* address;
    bool may_relay;
    bool has_next_hop;
    const char* answer;
  } cases[] = {
      {"b@here", false, false, "250"},     {"b@there", false, true, "550 5.7.1"},
      {"b@there", true, true, "250"},      {"b@there", true, false, "550 5.1.2"},
      {"robot@there", true, false, "250"}, {"robot@there", false, true, "550 5.7.1"},
      {"bob", true, true, "550 5.1.2"},    {"@relay:b@here", false, false, "250"},
      {"b@here.", false, false, "250"},    {"\"b@there>\"@here", false, false, "250"},
  };
  for (const auto& c : cases) {
    rules_.has_next_hop = c.has_next_hop;
    Session session(rules_, {.address = "192.0.2.7", .may_relay = c.may_relay});
    Say(&session, "HELO x\r\nMAIL FROM:<a@x>\r\n", 1000);
    EXPECT_THAT(Say(&session, "RCPT TO:<" + std::string(c.address) + ">\r\n", 1000), StartsWith(c.answer)) << c.address;
  }
}

TEST_F(SessionTest, KeepsTheTextAsItCame) {
  // The length is given because the string starts with a zero character, at which it would
  // otherwise end.
  const std::string odd("\0\xFF\r \t\x1A", 6);
  // A dot at the start of a line is removed, so ".." becomes "." and "a.." stays. Only CRLF, dot,
  // CRLF ends the text. A lone line feed is stored as CRLF, and a dot right after one is kept, as
  // that is no true start of a line.
  const struct {
    std::string data;
    std::string text;
  } cases[] = {
      {".\r\n", ""},
      {"Subject: x\r\n\r\none\r\n.\r\n", "Subject: x\r\n\r\none\r\n"},
      {"..\r\n.one\r\n...\r\na..\r\n.\r\n", ".\r\none\r\n..\r\na..\r\n"},
      // What others may take for the end is none, and reaches nobody as one.
      {"a\n.\nb\n.\r\nc\r\n.\nd\r.\r\n\r\n.\re\r\r\n.\r\n", "a\r\n.\r\nb\r\n.\r\nc\r\n\r\nd\r.\r\n\r\n\re\r\r\n"},
      {odd + "\r\n.\r\n", odd + "\r\n"},
      {std::string(70'000, 'x') + "\r\n." + std::string(10'000, '\n') + "\r\n.\r\n", std::string(70'000, 'x') + "\r\n" +
                                                                                         [] {
                                                                                           // The dot before the line feeds is removed and each
                                                                                           // of the 10,000 grows to two characters, so the
                                                                                           // stored text is longer than what came in. The CRLF
                                                                                           // before the final dot adds one more empty line.
                                                                                           std::string lines;
                                                                                           for (int i = 0; i < 10'000;
                                                                                                ++i)
                                                                                             lines += "\r\n";
                                                                                           return lines;
                                                                                         }() +
                                                                                         "\r\n"},
  };
  for (const auto& c : cases) {
    // The small pieces split line ends and the final dot between calls, so the reader has to
    // remember where it was. The largest takes each text in one go.
    for (const size_t piece : {1, 7, 65'536, 1'000'000}) {
      // Compared with == inside EXPECT_TRUE, so that a failure prints 100 characters and not a
      // text of 70,000.
      EXPECT_TRUE(TextOf(c.data, piece) == c.text) << c.text.substr(0, 100) << piece;
    }
  }
}

TEST_F(SessionTest, PutsTheClientsOwnAddressOnTop) {
  const std::string host = sys::FullyQualifiedName();
  const struct {
    std::string hello;
    std::optional<std::string> address;
    std::string field;  // up to the id
  } cases[] = {
      {"EHLO mail.example.org", "192.0.2.7", "from mail.example.org ([192.0.2.7]) by " + host + " with ESMTP id "},
      {"HELO [10.0.0.1]", "192.0.2.7", "from 10.0.0.1 ([192.0.2.7]) by " + host + " with SMTP id "},
      {"HELO x([10.0.0.1])by", "2001:db8::7", "from x10.0.0.1by ([2001:db8::7]) by " + host + " with SMTP id "},
      {"HELO ()", "192.0.2.7", "from unknown ([192.0.2.7]) by " + host + " with SMTP id "},
      {"EHLO x", std::nullopt, "by " + host + " with ESMTP id "},
  };
  for (const auto& c : cases) {
    Session session(rules_, {.address = c.address});
    Say(&session, c.hello + "\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\n\r\n.\r\n", 1000);
    ASSERT_FALSE(mails_.empty());
    EXPECT_THAT(sys::ReadWholeFile(mails_.back()->ContentPath()),
                testing::Optional(StartsWith("Received: " + c.field)));
    EXPECT_EQ(mails_.back()->record().properties.Text(smtp::kConnectionAddress), c.address.value_or(""));
    // Without an address the name from the greeting is not recorded either.
    EXPECT_EQ(mails_.back()->record().properties.values().contains(smtp::kHeloDomain), c.address.has_value());
  }
}

// A handler that changes the content without a commit.
class Judge final : public com::Object<ISmtpDataSink> {
 public:
  Judge(HRESULT result, SmtpDataAnswer answer) : result_(result), answer_(answer) {}
  HRESULT OnMessageData(IMailMsgProperties* message, SmtpDataAnswer* answer) override {
    // Would leave the mail empty if it lasted; the test below checks that it does not.
    message->SetContentSize(0, nullptr);
    message->PutStringA(0x20000000, "seen");
    message->PutStringA(smtp::kAnswerReason, "for a reason");
    *answer = answer_;
    // This result serves as a sign to throw, so the same class also covers a handler that fails
    // with an exception. The answer is already set by then and must not count.
    if (result_ == E_UNEXPECTED) throw std::runtime_error("x");
    return result_;
  }

 private:
  const HRESULT result_;
  const SmtpDataAnswer answer_;
};

TEST_F(SessionTest, AnswersAsTheHandlerSays) {
  // The handler's answer counts only when the call succeeds: with E_FAIL or an exception the mail
  // is accepted in spite of kReject. In the last case the client has no network address, and the
  // handler is not asked.
  const struct {
    HRESULT result;
    SmtpDataAnswer answer;
    std::optional<std::string> address;
    const char* begin;
  } cases[] = {
      {S_OK, SmtpDataAnswer::kAccept, "192.0.2.7", "250"},
      {S_OK, SmtpDataAnswer::kDelay, "192.0.2.7", "451 4.7.1"},
      {S_OK, SmtpDataAnswer::kReject, "192.0.2.7", "550 5.7.1"},
      {S_OK, SmtpDataAnswer::kUnknownRecipient, "192.0.2.7", "550 5.1.1"},
      {E_FAIL, SmtpDataAnswer::kReject, "192.0.2.7", "250"},
      {E_UNEXPECTED, SmtpDataAnswer::kReject, "192.0.2.7", "250"},
      {S_OK, SmtpDataAnswer::kReject, std::nullopt, "250"},
  };
  for (const auto& c : cases) {
    mails_.clear();
    rules_.handlers.data = com::Make<Judge>(c.result, c.answer);
    Session session(rules_, {.address = c.address});
    Say(&session, "HELO x\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\n", 1000);
    EXPECT_THAT(Say(&session, "text\r\n.\r\n", 1000), StartsWith(c.begin));
    EXPECT_EQ(mails_.size(), std::string(c.begin) == "250" ? 1u : 0u);
    // The exchange empties the journal for the next case. A line with the handler's reason must be
    // there exactly when no mail was accepted.
    EXPECT_EQ(std::exchange(journal_, "").ends_with(": from a@x (192.0.2.7) to b@here, turned away: for a reason\n"),
              mails_.empty());
    if (mails_.empty()) continue;
    // The text alone has six characters with its line end, so the handler's change of the size to
    // 0 has not lasted.
    EXPECT_GT(mails_[0]->ContentSize(), 5u);
    // Properties that the handler set do stay, even when it failed afterwards. Their absence in
    // the last case shows that it was not called.
    EXPECT_EQ(mails_[0]->record().properties.Text(0x20000000), c.address ? "seen" : "");
  }
  mails_.clear();
}

TEST_F(SessionTest, LeavesNothingOfMailThatItDoesNotTake) {
  std::string circle;
  // Written in lower case, since the names of header fields are the same in either case.
  for (int i = 0; i < 100; ++i) circle += "received: x\r\n";
  // Each line has 101 characters with its end, so a thousand make 101,000, just above the limit of
  // 100,000.
  const std::string large = std::string(99, 'x') + "\r\n";
  std::string too_large;
  for (int i = 0; i < 1000; ++i) too_large += large;
  EXPECT_EQ(TextOf(circle + "\r\n.\r\n", 1000), "554 5.4.6 The mail goes in a circle\r\n");
  EXPECT_EQ(TextOf(too_large + ".\r\n", 1000), "552 The mail is too large\r\n");
  EXPECT_THAT(journal_, EndsWith("A mail from a@x (192.0.2.7) to b@here is turned away: 552 The mail is too large\n"));
  {
    const testing_support::FullDisk full(70'000);
    // These are 790 lines or 79,790 characters: below the size limit but more than the 70,000
    // given to FullDisk, so it is the storing that fails.
    EXPECT_EQ(TextOf(too_large.substr(0, 90 * 101) + too_large.substr(0, 700 * 101) + ".\r\n", 1000),
              "452 The mail cannot be stored now\r\n");
    EXPECT_THAT(journal_,
                testing::HasSubstr("A mail from a@x (192.0.2.7) to b@here is turned away: it cannot be stored"));
  }
  {
    Session session(rules_, {.address = "192.0.2.7"});
    Say(&session, "HELO x\r\nMAIL FROM:<a@x>\r\nRCPT TO:<b@here>\r\nDATA\r\n" + too_large.substr(0, 70'000), 1000);
    // The text is unfinished and its file exists. That it is the only one shows that the refused
    // mails before it have left none.
    EXPECT_EQ(testing_support::FilesIn(rules_.folder).size(), 1u);
  }
  // The session was destroyed in the middle of its text and has taken its file with it.
  EXPECT_THAT(testing_support::FilesIn(rules_.folder), IsEmpty());
  // Earlier failures do not keep the next mail from being taken.
  EXPECT_EQ(TextOf("next\r\n.\r\n", 1000), "next\r\n");
}

}  // namespace
