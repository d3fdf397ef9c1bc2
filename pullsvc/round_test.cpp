// Rounds against servers that behave, and against those that don't.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/stat.h>

#include <filesystem>
#include <set>
#include <sstream>

#include "platform/system/machine.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/occurrences.h"
#include "platform/text/escape.h"
#include "pullsvc/service_test.h"

namespace pullsvc {
namespace {

using namespace std::string_literals;
using testing::Contains;
using testing::EndsWith;
using testing::StartsWith;
using testing_support::Dovecot;
using Next = ScriptedPopServer::Next;

// Compares the whole command, so "RETR 2" leaves "RETR 1" and "RETR 20" to the server's usual
// answers. An empty command is the moment of the greeting, before the client has sent a line. An
// empty reply with kAnswered leaves the client waiting. The script keeps copies of the strings, as
// it is called after this function has returned.
ScriptedPopServer::Script Answers(std::string command, std::string reply, Next next = ScriptedPopServer::kAnswered) {
  return [=](const std::string& asked, LineSocket& client) {
    if (asked != command) return ScriptedPopServer::kAnswerAsUsual;
    client.Write(reply);
    return next;
  };
}

// Gives the envelope's receivers as one string in their order: the lines "x-receiver:a@localhost"
// and "x-receiver:b@localhost" become "a@localhost b@localhost". It stops at the first line that
// begins with a lower-case "x-orvel", so an x-receiver field that the mail itself brings further
// down is not counted.
std::string ReceiversOf(const std::string& submitted) {
  std::string receivers;
  std::istringstream lines(submitted);
  // Lines are cut at the CR, and ignore() then drops the LF behind it. Without that, every line
  // but the first would begin with an LF and no prefix would match.
  for (std::string line; std::getline(lines, line, '\r') && !line.starts_with("x-orvel"); lines.ignore()) {
    if (line.starts_with("x-receiver:")) receivers += (receivers.empty() ? "" : " ") + line.substr(11);
  }
  // Empty if the envelope names no receiver.
  return receivers;
}

using testing_support::Occurrences;

// The list of commands is compared in full after the first round, so one command more, one less or
// another order fails. DELE comes after RETR, and QUIT last, as the deletion counts only with it.
TEST_F(RoundTest, AVisitAsksInOrderAndTellsOfAPlainLoginOnce) {
  ScriptedPopServer server;
  server.Put("ann", kMail);
  Add(server.address());
  manager_.Run();
  EXPECT_THAT(server.Commands(), ElementsAre("CAPA", "USER ann", "PASS s3cret", "STAT", "UIDL", "LIST 1", "LIST 1",
                                             "RETR 1", "DELE 1", "QUIT"));
  // Neither the pickup folder nor the temporary one may keep a working file once the mail is
  // handed over.
  EXPECT_THAT(testing_support::FilesIn(smtp::PickupFolder(), "ORVELQL*"), IsEmpty());
  EXPECT_THAT(TakeSubmitted(), ElementsAre(StartsWith("x-sender:cy@example.com\r\nx-receiver:bob@localhost\r\n")));
  EXPECT_THAT(testing_support::FilesIn(Path("temp/fetchwell")), IsEmpty());
  // A second visit by the same manager. It logs in without TLS again, and yet the warning stands
  // in the monitor just once over both rounds. The mailbox is empty now, which is told as a plain
  // line and not as an error.
  manager_.Run();
  EXPECT_EQ(Occurrences(Monitor(), "is not encrypted"), 1u);
  EXPECT_THAT(Monitor(), HasSubstr("There is no mail for ann at " + server.address()));
  EXPECT_THAT(Monitor(), Not(HasSubstr("<<ERROR")));
}

// What is submitted must be the envelope, the header as it came, the tag, and the rest byte for
// byte. None of the headers has a sender or a recipient, so the envelope has the substitute sender
// and the alternate address in each case.
TEST_F(RoundTest, TheTagEndsTheHeaderAndNothingElseChanges) {
  std::string many_fields;
  for (int i = 0; i < 250; ++i) many_fields += "X-Field:\tfolded\r\n  again\r\n";
  // Each pair is cut where the tag belongs: behind the last header line and before the empty line,
  // if there is one. The cases include a mail without a byte, a header that ends without an empty
  // line, lone LFs, and 250 folded fields, which make 500 lines. The lines of dots must come
  // through the doubling of leading dots in POP3 unchanged. The suffix s keeps the NUL in the odd
  // header, where a plain C string would end.
  const std::pair<std::string, std::string> kHeadersAndRests[] = {
      {"", ""},
      {"", "\r\nno header\r\n"},
      {"Subject: alone\r\n", ""},
      {".odd line\r\nA :\0b\rc\r\n"s, "\r\n.\r\n..\r\n.a\n.\n\xFF\r\n\r\n"},
      {"Subject: lone line ends\n", "\nbody\r\n\r\n"},
      {many_fields, "\r\n"},
  };
  ScriptedPopServer server;
  Add(server.address());
  for (const auto& [header, rest] : kHeadersAndRests) {
    server.Put("ann", header + rest);
    manager_.Run();
    // The tag ends in CRLF even where the mail's own lines end in a lone LF.
    const std::string tag = "X-ORVEL-FETCHWELL: " + text::ToUtf8(sys::ComputerName()) + "\r\n";
    EXPECT_THAT(TakeSubmitted(),
                ElementsAre(smtp::EnvelopeText({"substitute@localhost", {"bob@localhost"}}) + header + tag + rest));
  }
}

// The reply comes in 21 writes of one byte, so every CRLF, the doubled dot and the closing ".\r\n"
// are torn apart. A client that looks for the end within a single read would miss it.
TEST_F(RoundTest, AReplyMayComeInAnyPieces) {
  ScriptedPopServer server([](const std::string& command, LineSocket& client) {
    if (command != "RETR 1") return ScriptedPopServer::kAnswerAsUsual;
    const int on = 1;
    // Without this, TCP may hold small writes back and join them, and the client would get larger
    // pieces. The pause after each byte serves the same end.
    setsockopt(client.descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    for (const char c : "+OK\r\nA: b\r\n\r\n..c\r\n.\r\n"s) {
      client.Write({&c, 1});
      usleep(2000);
    }
    return ScriptedPopServer::kAnswered;
  });
  server.Put("ann", kMail);
  Add(server.address());
  manager_.Run();
  // The doubled dot of "..c" has become one, and the line with the single dot, which ends the
  // reply, is not part of the mail.
  EXPECT_THAT(TakeSubmitted(), ElementsAre(EndsWith("\r\n\r\n.c\r\n")));
  EXPECT_THAT(server.Mails("ann"), IsEmpty());
}

// Each case is a header and the receivers expected for it. bob@localhost is the alternate address,
// which gets the mail when the header yields no usable local recipient. Addresses of other domains
// must not get into the envelope as long as local domains are known, or the mail would be sent out
// again.
TEST_F(RoundTest, RecipientsAreLocalWhateverTheHeaderSays) {
  // Makes 1001 addresses, a0 to a1000. So many are not served one by one: the mail goes to the
  // alternate address.
  std::string crowd;
  for (int i = 0; i <= 1000; ++i) crowd += "a" + std::to_string(i) + "@localhost,";
  const std::pair<std::string, const char*> kCases[] = {
      {"To: " + crowd, "bob@localhost"},
      {"x-receiver: x@example.com", "bob@localhost"},
      {"To: Z <z@LOCALHOST>; \"Roe, A\" <a@localhost>,, x@example.com\r\ncc: c@localhost,\r\n\td@localhost (Doe, D)\r\n"
       "Bcc: e@localhost\r\nReceived: by x for <f@localhost>; now",
       "a@localhost c@localhost d@localhost z@LOCALHOST"},
      {"To: \"Team: 1\": a@localhost, b@localhost;", "a@localhost b@localhost"},
      {"no field\r\nX: " + std::string(100'000, 'x') + "\r\nTo: a@localhost", "a@localhost"},
      {"To: x@example.com\r\nReceived: by before\r\n\tFOR <a@localhost>; now\r\nReceived: by y for x@example.com; "
       "now\r\n"
       "Received: by z for b@localhost now",
       "a@localhost b@localhost"},
      {"Received: for <a@localhost>; now\r\nReceived: by y for <b@localhost>; now", "bob@localhost"},
      {"To: a@sub.localhost, postmaster, undisclosed-recipients:;\r\nTo : b@localhost", "bob@localhost"},
      {"To: <x@example.com> (a@localhost )", "bob@localhost"},
      {"To: x@example.com (a@localhost>)", "bob@localhost"},
      {"To: \"<x@example.com>\"@localhost", "\"<x@example.com>\"@localhost"},
      {"To: x@example.com a@localhost", "bob@localhost"},
      {"Received: by y for <x@example.com,a@localhost>; now", "bob@localhost"},
      {"Return-Path: <>\r\nX-Original-To: secret@localhost\r\nDelivered-To: all@localhost\r\nTo: A@localhost",
       "A@localhost secret@localhost"},
      {"X-Original-To: box17@provider.example\r\nX-Original-To: c@localhost\r\nX-Original-To: earlier@localhost\r\n"
       "To: x@example.com",
       "c@localhost"},
      {"Received: by y for <b@localhost>; now\r\nTo: a@localhost\r\nEnvelope-to: <A@LOCALHOST>,\r\n d@localhost",
       "a@localhost d@localhost"},
      {"X-Original-To: office@localhost\r\nDelivered-To: office@localhost\r\nTo: a@localhost, b@localhost",
       "a@localhost b@localhost"},
      {"Delivered-To: secret@localhost\r\nTo: a@localhost", "a@localhost secret@localhost"},
      {"Delivered-To: all@localhost\r\nReceived: by z for <office@localhost>; now\r\n"
       "Received: by y for <a@localhost>; now",
       "a@localhost"},
      {"Delivered-To: c@localhost\r\nTo: x@example.com", "c@localhost"},
      {"Delivered-To: localhost-office@localhost\r\nTo: a@localhost", "a@localhost"},
      {"Delivered-To: localhost-Office@localhost\r\nReceived: by y for <OFFICE@localhost>; now", "bob@localhost"},
      {"Delivered-To: localhost-of-fice@localhost\r\nTo: a@localhost", "a@localhost of-fice@localhost"},
      {"Delivered-To: web12-c@localhost\r\nTo: x@example.com", "bob@localhost"},
      {"Delivered-To: mailing list friends@localhost\r\nDelivered-To: c@localhost\r\nTo: x@example.com", "c@localhost"},
  };
  ScriptedPopServer server;
  // The login matters for the cases with office@localhost. IsNameOfMailbox finds "office" at
  // position 6 of "web12_office", behind an underscore and at the end, so the address is a name of
  // the mailbox and no recipient. With send_to_alternate off, the header is asked for recipients
  // first.
  Add(server.address(), "web12_office").send_to_alternate = false;
  // The body has a To line of its own behind the empty line. If body@localhost turned up among the
  // receivers, the search would have run past the header. at(0) throws if nothing was submitted,
  // so a lost mail can't pass for one without receivers.
  const auto receivers = [&](const std::string& header) {
    server.Put("web12_office", header + "\r\n\r\nTo: body@localhost\r\n");
    manager_.Run();
    return ReceiversOf(TakeSubmitted().at(0));
  };
  // The text shown on a failure is cut to 200 characters, as some of these headers are far longer.
  for (const auto& [header, expected] : kCases) EXPECT_EQ(receivers(header), expected) << header.substr(0, 200);
  Configure(u"DELETE FROM domain_list");
  EXPECT_EQ(receivers("To: x@example.com, nobody"), "x@example.com");
  EXPECT_EQ(receivers("Delivered-To: box17@provider.example\r\nTo: x@example.com"), "x@example.com");
}

// A provider may store one copy of a mail for each of its recipients. The To field names a and b
// in every copy, so sending each copy to everybody in it would give them the mail several times.
// The expected result is one submission for a and b together, and one for ann, whom just the
// provider's field names.
TEST_F(RoundTest, EachRecipientGetsOneOfTheCopiesThatAProviderHasStored) {
  const std::string both = "a@localhost b@localhost", all = both + " ann@localhost";
  const std::pair<const char*, std::vector<std::string>> kFieldsAndReceivers[] = {
      {"X-Original-To", {both, "ann@localhost"}}, {"Delivered-To", {both, "ann@localhost"}}};
  for (const auto& [field, expected] : kFieldsAndReceivers) {
    ScriptedPopServer server;
    configuration_.mailboxes = {MailboxAt(server.address())};
    configuration_.mailboxes[0].send_to_alternate = false;
    CDownloadManager manager(service_);
    const std::string text = "To: a@localhost, b@localhost\r\nMessage-ID: <1@x>\r\n\r\nHello\r\n";
    // Puts one copy on the server for each name, makes one visit and returns the receivers of each
    // submission. The copies that are not submitted must be deleted as well, so the server has to
    // be empty afterwards.
    const auto receivers = [&](const std::vector<std::string>& names) {
      for (const std::string& name : names) server.Put("ann", field + ": "s + name + "@localhost\r\n" + text);
      manager.Run();
      EXPECT_THAT(server.Mails("ann"), IsEmpty());
      std::vector<std::string> found;
      for (const std::string& mail : TakeSubmitted()) found.push_back(ReceiversOf(mail));
      return found;
    };
    // Three copies make two submissions here, in no fixed order. In the next call, three copies
    // with the same name are three mails, since a provider's copies would differ in it.
    EXPECT_THAT(receivers({"a", "ann", "b"}), testing::UnorderedElementsAreArray(expected)) << field;
    EXPECT_THAT(receivers({"a", "a", "a"}), ElementsAre(both, both, both)) << "that nothing tells from other mails";
    // The same manager has submitted this mail to a and b in an earlier call, so the late copy
    // goes to ann alone.
    EXPECT_THAT(receivers({"ann"}), ElementsAre("ann@localhost")) << "that comes with the next visit";
    // The names bring a line break and a From field with them: the first mail gets "From:
    // c@localhost" and the second "From: d@localhost". The equal Message-ID does not make them one
    // mail, so both go to a and b.
    EXPECT_THAT(receivers({"a@localhost\r\nFrom: c", "b@localhost\r\nFrom: d"}), ElementsAre(both, both));
  }
}

// The copy for b is downloaded twice, as its first submission fails. The second time it must still
// count as b's copy of the mail that a has had. Taken for a different mail, it would go to a
// again.
TEST_F(RoundTest, ACopyThatComesAgainSinceItCouldNotBeSubmittedIsNoOtherMail) {
  ScriptedPopServer server;
  Add(server.address()).send_to_alternate = false;
  const auto fetch = [&](const std::string& recipient) {
    server.Put("ann", "X-Original-To: " + recipient + "\r\nTo: a@localhost\r\nMessage-ID: <1@x>\r\n\r\nHello\r\n");
    manager_.Run();
  };
  fetch("a@localhost");
  EXPECT_THAT(TakeSubmitted(), SizeIs(1));
  // remove() deletes a folder only if it is empty, which it is because the first mail has been
  // taken out. The file that is put in its place makes submissions fail.
  std::filesystem::remove(smtp::PickupFolder());
  sys::ReplaceFile(smtp::PickupFolder(), "no folder");
  fetch("b@localhost");
  EXPECT_THAT(server.Mails("ann"), SizeIs(1));
  // Takes away just the file. The test itself does not make the folder again.
  sys::DeleteFile(smtp::PickupFolder());
  manager_.Run();
  EXPECT_EQ(ReceiversOf(TakeSubmitted().at(0)), "b@localhost");
}

TEST_F(RoundTest, UnreadableDomainsMakeNoAddressLocal) {
  ScriptedPopServer server;
  Add(server.address()).send_to_alternate = false;
  // This round comes before the table is dropped, so that manager_ gets to know the domains. The
  // new manager below has not seen them and leaves the mail, whereas manager_ can still deliver it
  // at the end.
  manager_.Run();
  Configure(u"DROP TABLE domain_list");
  server.Put("ann", "To: x@example.com, a@localhost\r\n");
  CDownloadManager(service_).Run();
  EXPECT_THAT(server.Mails("ann"), SizeIs(1));
  EXPECT_THAT(Log(), HasSubstr("the local domains are not known"));
  manager_.Run();
  EXPECT_EQ(ReceiversOf(TakeSubmitted().at(0)), "a@localhost");
}

// The limit is counted in units of 1024 bytes, and a mail of just that size still passes: with
// max_size 1, 1024 bytes go to dee and 1025 do not.
TEST_F(RoundTest, AnOversizedMailFollowsTheSetting) {
  ScriptedPopServer server;
  Add(server.address()).send_to_alternate = false;
  const auto receivers = [&](size_t size) {
    // Makes the mail `size` bytes long. sizeof counts the NUL at the end of kMail: if it were 101,
    // then 100 bytes of text, 1024 - 101 - 1 = 922 of filling and the CRLF would make 1024.
    server.Put("ann", kMail + std::string(size - sizeof kMail - 1, 'x') + "\r\n");
    manager_.Run();
    EXPECT_THAT(server.Mails("ann"), IsEmpty());
    const std::vector<std::string> mails = TakeSubmitted();
    return mails.empty() ? "nobody" : ReceiversOf(mails[0]);
  };
  configuration_.max_size = 1;
  EXPECT_EQ(receivers(1024), "dee@localhost");
  // The oversized mail goes to bob until the administrator's row holds a mail address, and to that
  // address afterwards. With inform_if_larger off it reaches nobody, and yet it is deleted from
  // the server, as the lambda checks.
  EXPECT_EQ(receivers(1025), "bob@localhost");
  Configure(u"UPDATE administrator SET object_id = 'admin@localhost'");
  EXPECT_EQ(receivers(1025), "admin@localhost");
  configuration_.inform_if_larger = false;
  EXPECT_EQ(receivers(1025), "nobody");
  // 4 * 1024 * 1024 units of 1024 bytes are 2^32 bytes, which would wrap to 0 in 32 bits. Nobody
  // is informed at this point, so a mail wrongly taken for oversized would show as "nobody".
  configuration_.max_size = 4 * 1024 * 1024;
  EXPECT_EQ(receivers(1025), "dee@localhost");
}

// Three mails, of which the first two can't be submitted in the second round: one is too large for
// the disk, the other has no recipient. The ordinary one stands last, so it is reached only if the
// visit goes on after both failures.
TEST_F(RoundTest, WhatCannotBeSubmittedStaysAndHoldsUpNoOther) {
  const std::string large = kMail + std::string(2'000'000, 'x') + "\r\n", unaddressed = "Subject: none\r\n";
  ScriptedPopServer server;
  for (const std::string& mail : {large, unaddressed, std::string(kMail)}) server.Put("ann", mail);
  Mailbox& mailbox = Add(server.address());
  // With a file where the pickup folder should be, nothing can be submitted, and so nothing may be
  // deleted at the provider.
  sys::ReplaceFile(smtp::PickupFolder(), "no folder");
  manager_.Run();
  EXPECT_THAT(server.Mails("ann"), SizeIs(3));

  sys::DeleteFile(smtp::PickupFolder());
  mailbox.send_to_alternate = false;
  mailbox.alternate_address.clear();
  // Leaves room for 1,000,000 bytes, half of what the large mail needs. The half-written file must
  // not stay in the temporary folder, which is checked at the end.
  const testing_support::FullDisk disk(1'000'000);
  manager_.Run();
  EXPECT_TRUE(server.Mails("ann") == (std::vector{large, unaddressed}));
  EXPECT_THAT(TakeSubmitted(), SizeIs(1));
  EXPECT_THAT(Monitor(), HasSubstr("has no recipient"));
  EXPECT_THAT(testing_support::FilesIn(Path("temp/fetchwell")), IsEmpty());
}

// Deletions count only if QUIT succeeds. So a visit that is cut off leaves all three mails on the
// server, even those already submitted, and the next visits must delete these without submitting
// them again.
TEST_F(RoundTest, AMailThatFailsHoldsUpNoOtherAndNoneComesTwice) {
  // `submitted` and `left` hold after the first round, `submitted_later` for the seven rounds
  // after it. When "LIST 2" is refused, mails 1 and 3 are submitted and deleted. The one left is
  // number 1 in the next visit, so the trap no longer catches it and it is the one submitted
  // later. The torn mail breaks off one byte before its end. Mail 1 was submitted by then, but its
  // deletion is lost, which makes 1, 3 and 2.
  const struct {
    const char *command, *reply;
    Next next;
    size_t submitted, left, submitted_later;
  } kCases[] = {
      {"", "-ERR busy\r\n", ScriptedPopServer::kAnswered, 0, 3, 0},
      {"STAT", "-ERR\r\n", ScriptedPopServer::kAnswered, 0, 3, 0},
      {"LIST 2", "-ERR\r\n", ScriptedPopServer::kAnswered, 2, 1, 1},
      {"LIST 2", "+OK 2\r\n", ScriptedPopServer::kAnswered, 2, 1, 1},
      {"LIST 2", "+OK 2 many\r\n", ScriptedPopServer::kAnswered, 2, 1, 1},
      {"RETR 2", "-ERR gone\r\n", ScriptedPopServer::kAnswered, 2, 1, 1},
      {"RETR 2", "+OK\r\nSubject: torn\r\n\r\n.\r", ScriptedPopServer::kHangUp, 1, 3, 2},
      {"DELE 2", "-ERR\r\n", ScriptedPopServer::kAnswered, 3, 1, 0},
      {"DELE 2", "", ScriptedPopServer::kHangUp, 2, 3, 1},
      {"QUIT", "-ERR some stay\r\n", ScriptedPopServer::kAnswered, 3, 3, 0},
      {"QUIT", "", ScriptedPopServer::kHangUp, 3, 3, 0},
  };
  // Runs the table again with a server that refuses UIDL. The numbers must be the same when mails
  // can't be told apart by an id.
  for (const bool has_ids : {true, false}) {
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.command + " "s + test.reply + (has_ids ? "" : " without ids"));
      const auto misbehave = Answers(test.command, test.reply, test.next);
      const auto knows_no_ids = Answers("UIDL", "-ERR\r\n");
      ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
        return (has_ids || command != "UIDL" ? misbehave : knows_no_ids)(command, client);
      });
      for (int i = 0; i < 3; ++i) server.Put("ann", kMail);  // alike, and yet three
      configuration_.mailboxes = {MailboxAt(server.address())};
      CDownloadManager manager(service_);
      manager.Run();
      EXPECT_THAT(TakeSubmitted(), SizeIs(test.submitted));
      EXPECT_THAT(server.Mails("ann"), SizeIs(test.left));
      for (int i = 0; i < 7; ++i) manager.Run();
      EXPECT_THAT(TakeSubmitted(), SizeIs(test.submitted_later));
      // These are the rows whose trap catches every visit, at the greeting, STAT or QUIT: the
      // mails can't be deleted however often they are tried. In the other rows the mailbox must be
      // empty in the end.
      const bool is_lasting = test.left == 3 && test.submitted_later == 0;
      EXPECT_THAT(server.Mails("ann"), SizeIs(is_lasting ? 3 : 0));
    }
  }
  EXPECT_THAT(Log(), HasSubstr("DeleteMessage: POP3 server error in reply"));
}

// The server hangs up at the sixth RETR of a visit, so no visit gets more than five of the 12
// mails. A cut visit deletes nothing, so progress depends on remembering what was fetched.
// Starting afresh each time would submit the first mails again and not reach the last.
TEST_F(RoundTest, EachMailComesOnceThoughEveryLongVisitIsCutOff) {
  std::atomic<int> downloads = 0;
  ScriptedPopServer server([&](const std::string& command, LineSocket&) {
    // The empty command marks a new connection, so the count starts again with each visit.
    if (command.empty()) downloads = 0;
    const bool is_cut = command.starts_with("RETR") && ++downloads == 6;
    return is_cut ? ScriptedPopServer::kHangUp : ScriptedPopServer::kAnswerAsUsual;
  });
  std::set<std::string> subjects;
  for (int i = 0; i < 12; ++i) {
    // Numbers from 100 to 111 have equal length, so the set sorts them in the order in which they
    // are made, and rbegin() is the one just added. It also means that no subject is contained in
    // another, on which the check with HasSubstr relies.
    subjects.insert("Subject: " + std::to_string(100 + i));
    server.Put("ann", *subjects.rbegin() + "\r\n\r\n");
  }
  Add(server.address());
  for (int round = 0; round < 6; ++round) manager_.Run();
  EXPECT_THAT(server.Mails("ann"), IsEmpty());
  const std::vector<std::string> mails = TakeSubmitted();
  // As many mails as subjects, and each subject among them: together this shows that none came
  // twice.
  EXPECT_EQ(mails.size(), subjects.size());
  for (const std::string& subject : subjects) EXPECT_THAT(mails, Contains(HasSubstr(subject)));
}

// The first visit is cut off behind it, and the second does not get to see it.
TEST_F(RoundTest, AMailThatIsRefusedForAWhileIsRememberedAsFetched) {
  std::atomic<int> retrievals = 0, farewells = 0;
  ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
    // The counters move only for their own command, because && and || stop at the first test that
    // decides. So the first QUIT is cut off, and the second "RETR 1" is refused, in whichever
    // visit it comes.
    if (command == "QUIT" && ++farewells == 1) return ScriptedPopServer::kHangUp;
    if (command != "RETR 1" || ++retrievals != 2) return ScriptedPopServer::kAnswerAsUsual;
    client.Write("-ERR not now\r\n");
    return ScriptedPopServer::kAnswered;
  });
  server.Put("ann", kMail);
  Add(server.address());
  for (int round = 0; round < 3; ++round) manager_.Run();
  EXPECT_THAT(TakeSubmitted(), SizeIs(1));
  EXPECT_THAT(server.Mails("ann"), IsEmpty());
}

// Each round has a new manager, as after a restart, so what it knows of earlier visits must come
// from the disk. The first visit loses its deletions. The second has them done but gets no reply.
TEST_F(RoundTest, AMailIsKnownByItsIdAlsoAfterARestart) {
  std::atomic<int> visits = 0;
  ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
    if (command.empty()) ++visits;
    // From the third visit on, the server behaves, so that visit can end well and the notes can
    // go.
    if (command != "QUIT" || visits > 2) return ScriptedPopServer::kAnswerAsUsual;
    if (visits == 1) return ScriptedPopServer::kHangUp;
    shutdown(client.descriptor(), SHUT_RDWR);  // the deletions count, and nobody hears of it
    return ScriptedPopServer::kAnswerAsUsual;
  });
  for (int i = 0; i < 3; ++i) server.Put("ann", kMail);
  Add(server.address());
  CDownloadManager(service_).Run();
  EXPECT_THAT(TakeSubmitted(), SizeIs(3));
  EXPECT_THAT(server.Mails("ann"), SizeIs(3));
  CDownloadManager(service_).Run();
  // The client's round may be over before the server has carried out the deletions, so the test
  // waits for them.
  EXPECT_TRUE(Within([&] { return server.Mails("ann").empty(); }));
  // Mail 1 was retrieved in the first visit alone. The second deleted it without a new download,
  // as it was known by its id.
  EXPECT_EQ(std::ranges::count(server.Commands(), "RETR 1"), 1);

  server.Put("ann", kMail);  // a new one, though it looks like the others
  CDownloadManager(service_).Run();
  EXPECT_THAT(TakeSubmitted(), SizeIs(1));
  // Once a visit has ended with a confirmed QUIT, there is nothing left to remember, and no file
  // of fetched mails may stay behind.
  EXPECT_THAT(testing_support::FilesIn(Path("Data"), "fetched*"), IsEmpty());
}

// The server confirms DELE and keeps the mail all the same. So a successful QUIT is no reason to
// forget a mail that still shows up in the next visit.
TEST_F(RoundTest, AMailThatTheServerKeepsComesOnce) {
  ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
    if (!command.starts_with("DELE")) return ScriptedPopServer::kAnswerAsUsual;
    return client.Write("+OK\r\n"), ScriptedPopServer::kAnswered;
  });
  Add(server.address());
  server.Put("ann", kMail);
  for (int i = 0; i < 3; ++i) manager_.Run();
  EXPECT_THAT(TakeSubmitted(), SizeIs(1));
}

// The file of fetched mails is written by hand here, with one id on each line. It names the first
// two of the server's three mails: id8 and id9 are in it, id10 is not. So one mail is submitted,
// but all three are deleted. The second form has bare numbers as ids.
TEST_F(RoundTest, AnUpdateKnowsTheMailsOfACutVisit) {
  const std::string path = Path("Data/fetched_ann@");
  for (const char* form : {"id%d", "%d"}) {
    ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
      if (command != "UIDL") return ScriptedPopServer::kAnswerAsUsual;
      std::string list = "+OK\r\n";
      for (int i = 1; i <= 3; ++i) list += text::Format("%d ", i) + text::Format(form, i + 7) + "\r\n";
      return client.Write(list + ".\r\n"), ScriptedPopServer::kAnswered;
    });
    for (int i = 0; i < 3; ++i) server.Put("ann", kMail);
    configuration_.mailboxes = {MailboxAt(server.address())};
    // The name must be exactly the one that the manager looks for, made of the user and the
    // server's encoded address. Otherwise the file goes unread and three mails are submitted.
    sys::ReplaceFile(path + text::PercentEncoded(server.address(), "@.-_") + ".txt",
                     text::Format(form, 8) + "\n" + text::Format(form, 9) + "\n");
    CDownloadManager(service_).Run();
    EXPECT_THAT(TakeSubmitted(), SizeIs(1)) << form;
    EXPECT_THAT(server.Mails("ann"), IsEmpty());
  }
}

// The deletions of the first visit have counted, and nobody heard of it. Then another mail lies in the same place.
TEST_F(RoundTest, ANewMailWithTheIdOfAnEarlierOneIsFetched) {
  // The server gives the same id to whatever mail is number 1, so the id alone must not decide
  // that a mail has been fetched. Skipping the second one would delete a mail that nobody has
  // received.
  for (const char* id : {"1", "place-1"}) {
    std::atomic<int> farewells = 0;
    ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
      if (command == "UIDL") return client.Write("+OK\r\n1 "s + id + "\r\n.\r\n"), ScriptedPopServer::kAnswered;
      if (command == "QUIT" && ++farewells == 1) shutdown(client.descriptor(), SHUT_RDWR);
      return ScriptedPopServer::kAnswerAsUsual;
    });
    configuration_.mailboxes = {MailboxAt(server.address())};
    for (const char* mail : {"Subject: one\r\n\r\n", "Subject: another\r\n\r\n"}) {
      server.Put("ann", mail);
      CDownloadManager(service_).Run();
      EXPECT_TRUE(Within([&] { return server.Mails("ann").empty(); }));
      // The first 12 characters tell the two apart: "Subject: one" and "Subject: ano".
      EXPECT_THAT(TakeSubmitted(), ElementsAre(HasSubstr(std::string(mail).substr(0, 12)))) << id;
    }
  }
}

// The first 250 of 252 mails are refused in every visit. The test for RETR comes before stoi,
// which would throw on a command without a number.
TEST_F(RoundTest, RefusedMailsAtTheFrontBlockNothingBehindThem) {
  ScriptedPopServer server([](const std::string& command, LineSocket& client) {
    if (!command.starts_with("RETR") || std::stoi(command.substr(5)) > 250) return ScriptedPopServer::kAnswerAsUsual;
    client.Write("-ERR\r\n");
    return ScriptedPopServer::kAnswered;
  });
  for (int i = 0; i < 252; ++i) server.Put("ann", kMail);
  Add(server.address());
  // The first two rounds end before they get to mails 251 and 252, and the third reaches them. A
  // visit that began with the same refused mails each time would not get there. The fourth submits
  // nothing twice.
  for (const size_t submitted : {0, 0, 2, 0}) {
    manager_.Run();
    EXPECT_THAT(TakeSubmitted(), SizeIs(submitted));
  }
  EXPECT_THAT(server.Mails("ann"), SizeIs(250));
}

// One mailbox hangs in a download while another gets a new mail in each of three rounds. The
// rounds must begin and serve the quick one without waiting for the slow one.
TEST_F(RoundTest, OnlyTheMailboxOfASlowMailWaitsForIt) {
  sys::Event arrives(true);
  ScriptedPopServer slow([&](const std::string& command, LineSocket&) {
    if (command == "RETR 1") sys::WaitFor(arrives);
    return ScriptedPopServer::kAnswerAsUsual;
  });
  ScriptedPopServer quick;
  slow.Put("ann", kMail);
  for (const ScriptedPopServer* server : {&slow, &quick}) Add(server->address());
  for (int round = 0; round < 3; ++round) {
    quick.Put("ann", kMail);
    manager_.BeginRound();
    // AttendVisits stands first in the condition, so it is called at every check, whatever the
    // state of the quick mailbox.
    EXPECT_TRUE(Within([&] { return !manager_.AttendVisits(10) && quick.Mails("ann").empty(); }));
  }
  // A mailbox whose visit is still going on is not visited a second time beside it.
  EXPECT_EQ(std::ranges::count(slow.Commands(), "STAT"), 1);
  arrives.Set();
  // After the slow mail has arrived, its mailbox is visited once more although no further round is
  // begun. In the end there are three mails from the quick server and one from the slow one.
  EXPECT_TRUE(Within([&] { return !manager_.AttendVisits(10) && std::ranges::count(slow.Commands(), "QUIT") == 2; }));
  EXPECT_THAT(TakeSubmitted(), SizeIs(4));
}

// One that a server refuses would cost the mail, whose copy at the provider is gone by then.
TEST_F(RoundTest, TheSenderIsAnAddressThatAnyServerTakes) {
  // Each label has 60 letters, which is allowed, and the domain made of four of them and "com" has
  // 247 characters. Only with the 13 of "a-list-owner@" does the address become too long, at 260.
  const std::string label = std::string(60, 'b') + ".";
  // A doubtful From is not repaired but replaced by the substitute: a name without brackets, two
  // addresses, an empty label, a label that ends in a hyphen. A domain with an umlaut has an ASCII
  // form and is converted, while a name before the @ has none. The literal is split before "cher"
  // because its c would be read as part of the hexadecimal escape.
  const std::pair<std::string, const char*> kCases[] = {
      {"Cy <cy@example.com>", "cy@example.com"},
      {"cy@example.com (Cy)", "cy@example.com"},
      {"cy <cy@b\xC3\xBC"
       "cher.example>",
       "cy@xn--bcher-kva.example"},
      {"Big Bug bb@bug.com", "substitute@localhost"},
      {"<c\xC3\xBD@example.com>", "substitute@localhost"},
      {"cy@example..com", "substitute@localhost"},
      {"cy@example.com, ann@example.com", "substitute@localhost"},
      {"\"<x@example.com>\"@example.org", "\"<x@example.com>\"@example.org"},
      {"a@foo-.example", "substitute@localhost"},
      {"a-list-owner@" + label + label + label + label + "com", "substitute@localhost"},
      {std::string(300'000, ',') + "cy@example.com", "substitute@localhost"},
  };
  ScriptedPopServer server;
  Add(server.address());
  for (const auto& [from, sender] : kCases) {
    server.Put("ann", "From: " + from + "\r\n\r\n");
    manager_.Run();
    EXPECT_THAT(TakeSubmitted(), ElementsAre(StartsWith("x-sender:"s + sender + "\r\n"))) << from.substr(0, 100);
  }
}

// The Return-Path goes before From as the sender. All Return-Path fields are taken out of the
// header, also one in lower case, folded over two lines or standing below others, and the other
// fields keep their order. The sender <> stays empty, so that no bounce answers a bounce. A
// Return-Path without a domain, as <MAILER-DAEMON>, becomes <> too and does not fall back to From.
TEST_F(RoundTest, TheSenderIsWhoStandsInTheReturnPathAndThatIsWrittenAnew) {
  const struct {
    const char *header, *sender, *kept;
  } kCases[] = {
      {"Return-Path: <bounce@list.example>\r\nReceived: by y\r\nFrom: cy@example.com\r\nreturn-path:\r\n <x@y>\r\nA: "
       "b\r\n",
       "bounce@list.example", "Received: by y\r\nFrom: cy@example.com\r\nA: b\r\n"},
      {"Received: by y\r\nReturn-Path: bounce@list.example\r\n", "bounce@list.example", "Received: by y\r\n"},
      {"Return-Path: <>\r\nFrom: MAILER-DAEMON@example.com\r\n", "<>", "From: MAILER-DAEMON@example.com\r\n"},
      {"Return-Path: <MAILER-DAEMON>\r\nFrom: cy@example.com\r\n", "<>", "From: cy@example.com\r\n"},
  };
  ScriptedPopServer server;
  Add(server.address());
  for (const auto& [header, sender, kept] : kCases) {
    server.Put("ann", header + "\r\n"s);
    manager_.Run();
    EXPECT_THAT(TakeSubmitted(),
                ElementsAre(StartsWith(smtp::EnvelopeText({sender, {"bob@localhost"}}) + kept + "X-ORVEL-FETCHWELL")));
  }
}

// One server tells a size of 300,000,000 bytes, so the mail can be left alone before any download.
// The other tells an ordinary size and then sends 70 << 20, that is 73,400,320 bytes, which only a
// limit during the download can stop. In both cases the other mail is still submitted and deleted.
TEST_F(RoundTest, AMailThatWouldFillTheMemoryStaysOnTheServer) {
  ScriptedPopServer honest(Answers("LIST 1", "+OK 1 300000000\r\n"));
  ScriptedPopServer liar(Answers("RETR 2", "+OK\r\n\r\n" + std::string(70 << 20, 'x') + "\r\n.\r\n"));
  for (ScriptedPopServer* server : {&honest, &liar}) {
    for (int i = 0; i < 2; ++i) server->Put("ann", kMail);
    configuration_.mailboxes = {MailboxAt(server->address())};
    manager_.Run();
    EXPECT_EQ(TakeSubmitted().size(), 1u);
    EXPECT_THAT(server->Mails("ann"), SizeIs(1));
  }
  EXPECT_THAT(Monitor(), HasSubstr("too large even for the administrator"));
}

// A time-out that starts again with each byte would not end these visits, as something arrives
// every 20 ms. The last server answers promptly but claims 2,000,000,000 mails: at 20 ms for each
// LIST, asking for all of them would take over 460 days. The number still fits into an int.
TEST_F(RoundTest, AServerThatIsNeverSilentAndNeverDoneIsLeft) {
  const auto drips = [](std::string command, std::string start) {
    return [=](const std::string& asked, LineSocket& client) {
      if (asked != command) return ScriptedPopServer::kAnswerAsUsual;
      // Goes on until a write fails, which is when the client has closed the connection.
      for (client.Write(start); client.Write("x");) usleep(20'000);
      return ScriptedPopServer::kHangUp;
    };
  };
  ScriptedPopServer in_a_line(drips("", "+OK ")), in_a_mail(drips("RETR 1", "+OK\r\n"));
  ScriptedPopServer bottomless([](const std::string& command, LineSocket& client) {
    if (command != "STAT" && !command.starts_with("LIST")) return ScriptedPopServer::kAnswerAsUsual;
    usleep(20'000);
    client.Write("+OK 2000000000 2000000000\r\n");
    return ScriptedPopServer::kAnswered;
  });
  in_a_mail.Put("ann", kMail);
  for (const ScriptedPopServer* server : {&in_a_line, &in_a_mail, &bottomless}) Add(server->address());
  scheme_.ServiceKey().SetNumber(u"Timeout", 1);
  // The round has a thread of its own so that the wait for it has a limit. If it hangs, the
  // expectation fails and Stop can still end it.
  sys::Thread round([&] { manager_.Run(); });
  EXPECT_TRUE(sys::WaitFor(round, 120'000));
  manager_.Stop();
  EXPECT_THAT(Monitor(), HasSubstr(in_a_line.address() + " has ended: the server did not answer in time"));
  EXPECT_THAT(in_a_mail.Mails("ann"), SizeIs(1));
}

// The counterpart to the test above: this mail takes 60 times 100 ms, so 6 seconds with a time-out
// of 5, but it brings about a megabyte in each of them. The limit on the whole time must leave
// room for a large mail that keeps coming.
TEST_F(RoundTest, ASlowMailMayOutlastTheTimeOut) {
  ScriptedPopServer server([](const std::string& command, LineSocket& client) {
    if (command != "RETR 1") return ScriptedPopServer::kAnswerAsUsual;
    client.Write("+OK\r\n\r\n");
    for (int i = 0; i < 60; ++i) {
      client.Write(std::string(100'000, 'x') + "\r\n");
      usleep(100'000);
    }
    client.Write(".\r\n");
    return ScriptedPopServer::kAnswered;
  });
  server.Put("ann", kMail);
  Add(server.address());
  scheme_.ServiceKey().SetNumber(u"Timeout", 5);
  manager_.Run();
  EXPECT_EQ(TakeSubmitted().size(), 1u);
}

// The second reply brings a further line in plain text behind the +OK to STLS. It came before any
// encryption, so it must not be taken for an answer within the encrypted session. In both cases
// the visit ends without USER or PASS, even though the server lists USER among its abilities.
TEST_F(RoundTest, NoLoginFollowsAFailedStartOfTls) {
  for (const char* reply : {"-ERR not now\r\n", "+OK\r\n+OK as if encrypted\r\n"}) {
    ScriptedPopServer server([&](const std::string& command, LineSocket& client) {
      // Answers everything itself and leaves nothing to the usual replies. The capability is in
      // lower case, and the client must recognise it all the same.
      client.Write(command.empty() ? "+OK\r\n" : command == "CAPA" ? "+OK\r\nUSER\r\nstls\r\n.\r\n" : reply);
      return command == "STLS" ? ScriptedPopServer::kHangUp : ScriptedPopServer::kAnswered;
    });
    configuration_.mailboxes = {MailboxAt(server.address())};
    manager_.Run();
    EXPECT_THAT(server.Commands(), ElementsAre("CAPA", "STLS"));
    EXPECT_THAT(Monitor(), HasSubstr("No login was sent to the POP3 server " + server.address()));
  }
}

// Until the certificate is trusted, the three mailboxes fail alike. Afterwards the one reached as
// "localhost" still fails, as the certificate does not have that name. So two logins succeed, and
// neither failure may lead to a login in plain text.
TEST_F(RoundTest, DovecotIsVisitedWithTlsOrNotAtAll) {
  Dovecot server({.users = {"ann", "cy", "dee"}});
  for (const char* user : {"ann", "cy", "dee"}) server.Put(user, kMail);
  Add(server.address(), "ann").password = Dovecot::kPassword;
  Add(server.tls_address(), "cy").password = Dovecot::kPassword;
  Add("localhost:" + std::to_string(server.port()), "dee").password = Dovecot::kPassword;
  manager_.Run();
  EXPECT_EQ(Occurrences(Monitor(), "TLS has failed: the certificate is refused: self"), 3u) << Monitor();
  EXPECT_THAT(TakeSubmitted(), IsEmpty());

  server.Trust();
  // This entry keeps the default password, which Dovecot does not accept. It shows that a refused
  // login is told apart from a failure of TLS.
  Add(server.address(), "dee");
  manager_.Run();
  EXPECT_THAT(TakeSubmitted(), SizeIs(2));
  EXPECT_THAT(Monitor(), HasSubstr("the certificate is refused: hostname mismatch"));
  EXPECT_THAT(Monitor(), HasSubstr(server.address() + " has refused the login of dee"));
  EXPECT_THAT(Monitor(), Not(HasSubstr("not encrypted")));
  // The server writes its log in its own time, so the test waits for the lines before it looks at
  // them.
  EXPECT_TRUE(Within([&] { return Occurrences(server.Log(), "Login: ") == 2; })) << server.Log();
  EXPECT_THAT(server.Log(), testing::ContainsRegex("Login: user=<ann>[^\n]* TLS"));
  EXPECT_THAT(server.Log(), testing::ContainsRegex("Login: user=<cy>[^\n]* TLS"));
}

TEST_F(RoundTest, AServerMayHaveAnIpv6Address) {
  // The certificate's name is "IP:" followed by the address ::1. In the mailbox the address stands
  // in brackets, since its colons could not be told from the one before the port.
  Dovecot server({.certificate_name = "IP:::1", .listens_at = "127.0.0.1, ::1"});
  server.Trust();
  server.Put("ann", kMail);
  Add("[::1]:" + std::to_string(server.port())).password = Dovecot::kPassword;
  manager_.Run();
  EXPECT_THAT(TakeSubmitted(), SizeIs(1)) << Monitor();
  EXPECT_TRUE(Within([&] { return Occurrences(server.Log(), "Login: ") == 1; }));
  EXPECT_THAT(server.Log(), testing::ContainsRegex("Login: [^\n]*rip=::1[^\n]* TLS"));
}

// The failing mailboxes come first and only one is visited at a time, so the good one is reached
// only if each failure gives its place free.
TEST_F(RoundTest, EachFailureHasItsTextAndTheOthersAreServed) {
  // Holds the port without listening on it, so that a connection to it is refused and no other
  // program can take it meanwhile.
  const testing_support::ReservedPort closed;
  const std::string refusing = "127.0.0.1:" + std::to_string(closed.number());
  const ScriptedPopServer silent(Answers("", ""));
  ScriptedPopServer good;
  good.Put("ann", kMail);
  for (const std::string& server : {"no..name"s, refusing, silent.address(), good.address()}) Add(server);
  // Sent as it stands, this user name would be two commands, "USER eve" and "DELE 1". The visit
  // must end before the name goes out.
  Add(good.address(), "eve\r\nDELE 1");
  scheme_.ServiceKey().SetNumber(u"Timeout", 3);
  scheme_.ServiceKey().SetNumber(u"SimDownloads", 1);
  CDownloadManager(service_).Run();
  EXPECT_THAT(Monitor(), HasSubstr("no..name cannot be found"));
  EXPECT_THAT(Monitor(), HasSubstr(refusing + " takes no connection"));
  EXPECT_THAT(Monitor(), HasSubstr(silent.address() + " has ended: the server did not answer in time"));
  EXPECT_THAT(TakeSubmitted(), SizeIs(1));
  EXPECT_THAT(good.Commands(), Not(Contains("USER eve")));
}

// The server does not answer STAT, so every visit that begins stays in its place. Of eight
// mailboxes five get there. The stop has to end their waiting, or Join would not return, and the
// three others must not be started then or by the later Run. The count of CAPA shows both.
TEST_F(RoundTest, OnlySoManyMailboxesAreVisitedAtATimeAndNoneAfterTheStop) {
  const ScriptedPopServer server(Answers("STAT", ""));
  for (int i = 0; i < 8; ++i) Add(server.address());
  sys::Thread round([&] { manager_.Run(); });
  EXPECT_TRUE(Within([&] { return std::ranges::count(server.Commands(), "STAT") >= 5; }));
  manager_.Stop();
  round.Join();
  manager_.Run();
  EXPECT_EQ(std::ranges::count(server.Commands(), "CAPA"), 5);
}

// The stop comes while mail 1 is being deleted, or while mail 2 is being fetched. In both cases
// the visit must still say QUIT, as mail 1 has been submitted and its deletion would be lost
// otherwise. Mail 2 is not submitted and stays.
TEST_F(RoundTest, AStopLetsTheDeletionsCount) {
  for (const char* moment : {"DELE 1", "RETR 2"}) {
    // The stop is shared through service_: manager_ sets it, and the new manager below heeds it.
    // Without the reset, the second pass would start already stopped.
    service_.stop.Reset();
    ScriptedPopServer server([&](const std::string& command, LineSocket&) {
      if (command == moment) manager_.Stop();
      return ScriptedPopServer::kAnswerAsUsual;
    });
    for (int i = 0; i < 3; ++i) server.Put("ann", kMail);
    configuration_.mailboxes = {MailboxAt(server.address())};
    CDownloadManager(service_).Run();
    EXPECT_THAT(TakeSubmitted(), SizeIs(1));
    EXPECT_TRUE(Within([&] { return server.Mails("ann").size() == 2; })) << moment;
  }
}

// The first server repeats the password in its refusal, so hiding it in the line of the PASS
// command is not enough: replies have to be cleared of it as well.
TEST_F(RoundTest, NoLogHasThePasswordAndTheSessionLogIsTheOwners) {
  SwitchDebugOn();
  const ScriptedPopServer parrot(Answers("PASS s3cret", "-ERR what is \"PASS s3cret\"?\r\n"));
  ScriptedPopServer server;
  server.Put("../a/b", "Subject: Lunch\r\nMessage-ID: <1@x>\r\n\r\nAt noon?\r\n");
  Add(parrot.address());
  Add(server.address(), "../a/b");
  manager_.Run();
  // The slashes in the user's name have become underscores, so the name can't lead out of the log
  // folder.
  const std::string name = "log/fetchwell_.._a_b@" + server.address() + ".log";
  for (const char* line : {"client> PASS *****\r\n", "At noon?", "with Subject: 'Lunch' and Message-Id: <1@x>"}) {
    EXPECT_THAT(Content(name), HasSubstr(line));
  }
  // Starts as zeros, so if stat() fails, the mode is 0 and the comparison with 0600 fails too.
  struct stat file = {};
  stat(Path(name).c_str(), &file);
  EXPECT_EQ(file.st_mode & 0777, 0600u);
  EXPECT_THAT(Log(), HasSubstr("server replied: -ERR what is"));
  EXPECT_THAT(testing_support::FilesIn(sys::LogFolder()), testing::Each(Not(HasSubstr("s3cret"))));
}

// The server's name can't be resolved, so any attempt at a visit would leave a line. With
// downloading off, even the debug log must stay empty.
TEST_F(RoundTest, WithoutDownloadingNothingIsSaid) {
  SwitchDebugOn();
  configuration_.pop_enabled = false;
  Add("no..name");
  manager_.Run();
  EXPECT_EQ(Monitor() + Log(), "");
}

}  // namespace
}  // namespace pullsvc
