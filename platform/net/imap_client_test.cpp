// Tests of the IMAP client, the names of mailboxes and the namespaces.
#include "platform/net/imap_client.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/net/imap_namespaces.h"
#include "platform/net/mailbox_name.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/scripted_imap_server.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace testing_support;
using testing::HasSubstr;

ImapError ErrorOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const ImapError& error) {
    return error;
  }
  return {ImapError::Code(0), "nothing has failed"};
}

TEST(MailboxName, IsModifiedUtf7) {
  EXPECT_EQ(EncodeMailboxName(u"~peter/mail/台北/日本語"), "~peter/mail/&U,BTFw-/&ZeVnLIqe-");
  EXPECT_EQ(EncodeMailboxName(u"R&D ü\r\n"), "R&-D &APwADQAK-");
  for (const char* name : {"", "Spam", "&-", "R&-D &APwADQAK-", "&U,BTFw-"}) EXPECT_TRUE(IsMailboxName(name)) << name;
  for (const char* name : {"Müll", "R&D", "R&D-", "&U,BTFw"}) EXPECT_FALSE(IsMailboxName(name)) << name;
}

TEST(ImapNamespaces, AreReadFromTheirThreeLists) {
  // Only the third list, the shared one, is compared. Extra parameters and text behind the lists
  // are passed over, but a missing delimiter, a blank between two entries, an open string or a
  // missing third list makes Parse fail.
  const std::pair<const char*, const char*> kCases[] = {
      {R"((("" "/")) NIL (("#shared/" "/")))", "#shared/ /;"},
      {R"(nil (("~" "/")) (("a." ".")("b/" "/")) more)", "a. .;b/ /;"},
      {R"((("" "/" "X-PARAM" ("a" "b"))) NIL NIL)", ""},
      {R"(NIL NIL (("a" NIL)))", "failed"},
      {R"(NIL NIL (("a" "/") ("b" "/")))", "failed"},
      {R"(NIL NIL (("a" "/)", "failed"},
      {"NIL NIL", "failed"},
  };
  for (const auto& [answer, expected] : kCases) {
    CNamespaceInfo info;
    const bool is_read = info.Parse(answer);
    std::string shared;
    for (const ImapNamespace& entry : info.shared) shared += entry.prefix + " " + entry.delimiter + ";";
    EXPECT_EQ(is_read ? shared : "failed", expected) << answer;
  }
}

TEST(ImapClient, FollowsWhatAnotherSessionRemoves) {
  Dovecot server({.protocol = DovecotOptions::kImap});
  server.Trust();
  for (const char* name : {"1", "2", "3", "4"}) server.Put("ann", "X: y\nSubject: "s + name + "\n\ntext {3}\n");
  std::string trail;
  ImapClient client({}, {.trail = [&](bool, const std::string&line) { trail += line; }}), other({}, {});
  for (ImapClient* session : {&client, &other}) {
    session->Connect({"127.0.0.1", server.tls_port(), true, "ann", Dovecot::kPassword});
    ASSERT_EQ(session->Select("INBOX"), 4u);
  }
  const std::string mailbox = "a \"b\\";
  client.CreateMailbox(mailbox);
  EXPECT_EQ(ErrorOf([&] { client.CreateMailbox(mailbox); }).code(), ImapError::kMailboxExists);
  // The line break makes this name go as a literal, so LOGOUT stays part of the name. The server
  // refuses it, and the session goes on.
  EXPECT_EQ(ErrorOf([&] { client.CreateMailbox("a\r\nx LOGOUT"); }).code(), ImapError::kRefused);

  other.MarkAsDeleted(1);
  other.MarkAsDeleted(3);
  other.CloseMailbox();
  // This session has yet to hear of the removals, so 2 is still right on the wire. Their EXPUNGE
  // answers have to arrive by the end of this command for the checks that follow.
  client.Copy(2, mailbox);
  EXPECT_FALSE(client.PresentNumber(1) || client.PresentNumber(3));
  // With 1 and 3 gone, this goes out as message 1, and message 4 below as 2.
  client.MarkAsDeleted(2);
  EXPECT_TRUE(client.FetchInfo(2).is_deleted);
  EXPECT_FALSE(client.FetchInfo(4).is_deleted);
  EXPECT_EQ(client.FetchInfo(4).fields, "Subject: 4\r\n\r\n");
  // The {3} ends a line of the text like the announcement of a literal, and has to be taken as
  // plain content. Line ends come back as CR LF.
  EXPECT_EQ(client.FetchHeader(4) + client.FetchText(4), "X: y\r\nSubject: 4\r\n\r\ntext {3}\r\n");
  EXPECT_THAT(trail, testing::Not(HasSubstr("s3cret")));
}

TEST(ImapClient, TakesOnlyWhatItHasAskedFor) {
  // The first two lines must not pass for message 1 or for a literal of five bytes. Then come a
  // quoted parenthesis in an unknown item and a literal of four bytes, NUL, CR, LF and ), whose
  // last must not end the list. The closing FLAGS answer must not wipe out the body.
  const ScriptedImapServer server({{"FETCH 1",
                                    "* 2 FETCH (BODY[TEXT] \"other\")\r\n* OK fine {5}\r\n"
                                    "* 1 FETCH (X (\")\" (1)) BODY[TEXT] {4}\r\n\0\r\n) UID 7)\r\n"
                                    "* 1 FETCH (FLAGS (\\Seen))\r\nTAG OK\r\n"s},
                                   {"FETCH 2", "* 2 FETCH (BODY[TEXT] NIL)\r\nTAG OK\r\n"},
                                   {"SELECT \"locked\"", "TAG OK [READ-ONLY] done\r\n"}});
  ImapClient client({}, {});
  client.Connect({"127.0.0.1", server.port(), false, "ann", "secret"});
  client.Select("INBOX");
  EXPECT_EQ(client.FetchText(1), "\0\r\n)"s);
  EXPECT_EQ(ErrorOf([&] { client.FetchText(2); }).code(), ImapError::kNoData);
  EXPECT_EQ(ErrorOf([&] { client.Select("locked"); }).code(), ImapError::kRefused);
  EXPECT_TRUE(client.is_connected());
}

TEST(ImapClient, GivesUpAServerThatMisbehaves) {
  // Each answer comes with a part of the expected reason. 268435457 is one byte over 256 MB, the
  // longer number overflows 64 bits, and the row of stars is a line of 2 MB.
  const std::pair<std::string, const char*> kCases[] = {
      {"", "in time"},
      {"* BYE going down\r\n", "going down"},
      {"* 1 FETCH (BODY[TEXT] {100}\r\nshortHANG UP", "closed"},
      {"* 1 FETCH (BODY[TEXT] {268435457}\r\n", "256 MB"},
      {"* 1 FETCH (BODY[TEXT] {99999999999999999999999}\r\n", "256 MB"},
      {std::string(2 << 20, '*'), "no end"},
      {"+ go on\r\n", "wants more"},
  };
  for (const auto& [answer, reason] : kCases) {
    const ScriptedImapServer server({{"FETCH", answer}});
    ImapClient client({.timeout = answer.empty() ? 2s : 30s}, {});
    client.Connect({"127.0.0.1", server.port(), false, "ann", "secret"});
    client.Select("INBOX");
    EXPECT_THAT(ErrorOf([&] { client.FetchText(1); }).what(), HasSubstr(reason));
    EXPECT_FALSE(client.is_connected());
  }
}

// Each piece of it comes in time.
TEST(ImapClient, GivesUpAnAnswerWithoutAnEnd) {
  const ScriptedPopServer server([](const std::string& command, LineSocket& client) {
    // A complete answer about every 10 ms leaves no silence of 100 ms, so a limit on the whole
    // command has to end this.
    const std::string answer = "* 1 FETCH (BODY[TEXT] {100000}\r\n" + std::string(100'000, 'x') + ")\r\n";
    while (command.find("FETCH") != command.npos && client.Write(answer)) std::this_thread::sleep_for(10ms);
    // An empty command stands for the greeting. Other commands get one message and an OK under
    // their own tag, which is the text up to the first blank.
    client.Write(command.empty() ? "* OK\r\n" : "* 1 EXISTS\r\n" + command.substr(0, command.find(' ')) + " OK\r\n");
    return ScriptedPopServer::kAnswered;
  });
  ImapClient client({.timeout = 100ms}, {});
  const auto fetch = [&] {
    client.Connect({"127.0.0.1", server.port(), false, "ann", "secret"});
    client.Select("INBOX");
    client.FetchText(1);
  };
  EXPECT_THAT(ErrorOf(fetch).what(), HasSubstr("in time"));  // the last wait may fall between two pieces
}

TEST(ImapClient, HidesAPasswordThatTheServerRepeats) {
  // The server repeats the password in its quoted form, with a backslash before the quote, so a
  // search for the plain password would miss it.
  const ScriptedImapServer server({{"LOGIN", "TAG BAD what is LOGIN \"ann\" \"se\\\"cret\"?\r\n"}});
  ImapClient client({}, {});
  EXPECT_STREQ(ErrorOf([&] {
                 client.Connect({"127.0.0.1", server.port(), false, "ann", "se\"cret"});
               }).what(),
               "BAD what is LOGIN \"ann\" \"***\"?");
}

}  // namespace
}  // namespace net
