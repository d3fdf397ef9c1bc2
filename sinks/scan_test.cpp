// What the sinks do with mail, by its kind, by the scan's verdict and by the scan host's failures.
#include <thread>

#include "mta/deeds.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "platform/system/file.h"
#include "platform/testing/clock.h"
#include "platform/text/convert.h"
#include "sinks/sinks_test.h"
#include "sinks/standings.h"

namespace {

using sinks_testing::FakeScanHost;
using sinks_testing::ScanCall;
using sinks_testing::SinksTest;
using testing::ElementsAre;

// The id of a range is looked up by its GUID, so a test and a sink that ask for the same range
// meet at the same property. The result is 0 for a property that is not set, which a stored 0
// cannot be told from.
DWORD NumberAt(smtp::Mail* mail, const GUID& range, DWORD count) {
  DWORD id = 0, value = 0;
  com::Check(mail->AllocPropIDRange(range, count, &id));
  mail->GetDWORD(id, &value);
  return value;
}
DWORD SpamLevel(smtp::Mail* mail) {
  return NumberAt(mail, SclRange, kSclRangeSize);
}
std::string UniqueIdOf(smtp::Mail* mail) {
  DWORD id = 0;
  // Room for the 38 characters of an id and the null that ends them.
  char16_t text[39] = {};
  com::Check(mail->AllocPropIDRange(UniqueEmailIdRange, 1, &id));
  mail->GetStringW(id, std::size(text), text);
  return text::ToUtf8(text);
}

TEST_F(SinksTest, ScansWhatCameFromOutside) {
  FakeScanHost host([](const ScanCall&) { return S_OK; });
  MakeSinks();
  // The last row differs from the first by the legacy address of its sender alone, and that is
  // enough to skip the scan at submission. A mail without recipients is scanned at neither event.
  const struct {
    const char* kind;
    smtp::Origin origin;
    // The id of the property that gets the address, or 0 for none.
    DWORD extra_sender;  // one more address of the sender
    bool is_scanned, is_scanned_when_it_leaves;
  } cases[] = {
      {"network", kFromNetwork, 0, true, true},
      {"network, without recipients", {.client_address = "192.0.2.7", .helo_name = "x"}, 0, false, false},
      {"pickup folder", {.recipients = {"bob@x"}, .pickup_file = "orvel.eml"}, 0, true, true},
      {"the suite's own", {.recipients = {"bob@x"}, .pickup_file = "orvelQL1.eml"}, 0, false, false},
      {"handed on", {.recipients = {"bob@x"}, .pickup_file = "orvelQL-on-1.eml"}, 0, false, true},
      {"own users", {.sender = "ann@x", .recipients = {"bob@x"}}, 0, false, true},
      {"report", {.recipients = {"bob@x"}, .is_report = true}, 0, true, true},
      {"legacy sender", kFromNetwork, smtp::kSenderLegacyExchange, false, true},
  };
  for (const auto& c : cases) {
    const com::Ptr<smtp::Mail> mail = Receive(c.origin);
    if (c.extra_sender) mail->PutStringA(c.extra_sender, "/o=x/cn=ann");
    int before = host.scans();
    FireSubmission(mail.get());
    EXPECT_EQ(host.scans() - before, c.is_scanned) << c.kind;
    before = host.scans();
    FireOutbound(mail.get());
    // The second transfer of the same mail must not scan again, so the two together add 1 at most.
    // The bool on the other side of the comparison counts as 0 or 1.
    FireOutbound(mail.get());
    EXPECT_EQ(host.scans() - before, c.is_scanned_when_it_leaves) << c.kind;
    EXPECT_FALSE(mail->IsRemoved());
  }
}

TEST_F(SinksTest, HoldNoSenderUpWhileNoFilterTurnsMailAway) {
  DWORD flags = kScanTurnsNoneAway;
  FakeScanHost host([&](const ScanCall& call) { return *call.flags = flags, S_OK; });
  MakeSinks();
  testing_support::TestClock clock;
  // Sends three new mails through the data sink and returns how many of them reached the host.
  const auto scans = [&] {
    const int before = host.scans();
    for (int i = 0; i < 3; ++i) FireData(Receive(kFromNetwork).get());
    return host.scans() - before;
  };
  // The first answer carries kScanTurnsNoneAway, so the other two mails pass without a scan, and
  // so do the next three. After the sleep the host is asked again; its answer is now 0, and no
  // mail is spared.
  EXPECT_EQ(scans(), 1);
  EXPECT_EQ(scans(), 0);
  clock.Sleep(200);
  flags = 0;
  EXPECT_EQ(scans(), 3);
}

TEST_F(SinksTest, TellTheScanHostWhatTheyKnow) {
  std::vector<std::string> seen;
  FakeScanHost host([&](const ScanCall& call) {
    // The source stands first in the list: 5 from the data sink, 1 from the submission sink, 2
    // from the outbound sink. The properties follow in the order of the names below, which the
    // expected lists must keep.
    seen.push_back(std::to_string(call.source));
    for (const char16_t* name : {u"/contentsecurity/item/addrto", u"/contentsecurity/item/senderemailaddress",
                                 u"/contentsecurity/item/messageid", u"/quillon/mta/msgprops/helo_domain",
                                 u"/quillon/mta/msgprops/connect_srv_ip", u"/quillon/mta/msgprops/alk",
                                 u"/quillon/mta/msgprops/UniqueEmailID", u"/quillon/mta/msgprops/refusedrecipients"}) {
      seen.push_back(call.Property((PropertyNamespace + std::u16string(name)).c_str()));
    }
    return S_OK;
  });
  MakeSinks();
  const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
  DWORD id = 0;
  com::Check(mail->AllocPropIDRange(AlkRange, 1, &id));
  mail->PutStringA(id, "key");
  mail->PutStringW(smtp::kRefusedRecipients, u"no@localhost");
  const std::string to = "[SMTP:bob@localhost];[SMTP:eve@localhost];", from = "ann@example.org";
  FireData(mail.get());
  // Read after the first event and then expected at all three: a mail keeps one id on its whole
  // way.
  const std::string unique_id = UniqueIdOf(mail.get());
  EXPECT_EQ(unique_id.size(), 38u);
  EXPECT_THAT(seen, ElementsAre("5", to, from, "<1@example.org>", "mail.example.org", "192.0.2.7", "key", unique_id,
                                "no@localhost"));
  seen.clear();
  FireSubmission(mail.get());
  EXPECT_THAT(seen, ElementsAre("1", to, from, "<1@example.org>", "mail.example.org", "192.0.2.7", "key", unique_id,
                                "no@localhost"));
  seen.clear();
  FireOutbound(mail.get());
  // When the mail leaves, the scan is no longer told the name and address of the client that
  // brought it. The other properties are the same as before.
  EXPECT_THAT(seen,
              ElementsAre("2", to, from, "<1@example.org>", "(absent)", "(absent)", "key", unique_id, "no@localhost"));
}

TEST_F(SinksTest, TheSubmissionSinkCarriesOutTheVerdict) {
  std::string large(200000, 'x');
  large += "\r\n";
  // What the scan has written counts only with 0x2. A line end is added where it is missing:
  // "changed" becomes "changed\r\n", while the large text already has one, and the single "c"
  // stays as it is. With 0x20 the higher level wins: 5 against 3 stays 5, and 0xFFFFFFFF stays
  // against 9. A level of 15 is stored as 0xFFFFFFFF.
  const struct {
    DWORD flags;
    // 0 leaves the property unset before the event.
    DWORD old_level;
    LONG level;
    std::string written;  // by the scan
    std::string content;  // of the mail afterwards
    DWORD new_level;
    bool is_removed;
  } cases[] = {
      {0, 0, 0, "", kText, 0, false},
      {0, 0, 0, "changed", kText, 0, false},
      {0x2, 0, 0, "changed", "changed\r\n", 0, false},
      {0x2, 0, 0, "changed\n", "changed\n\r\n", 0, false},
      {0x2, 0, 0, large, large, 0, false},
      {0x2, 0, 0, "c", "c", 0, false},
      {0x20, 0, 5, "", kText, 5, false},
      {0x20, 5, 3, "", kText, 5, false},
      {0x20, 0xFFFFFFFF, 9, "", kText, 0xFFFFFFFF, false},
      {0x21, 3, 15, "", kText, 0xFFFFFFFF, true},
      {0x10, 0, 0, "", kText, 0, true},
      {0x1C0, 0, 0, "", kText, 0, false},
  };
  // One host serves all rows. Its handler reads the row through this pointer, which therefore has
  // to move before the event is fired.
  const auto* current = cases;
  FakeScanHost host([&](const ScanCall& call) {
    if (!current->written.empty()) call.WriteMail(current->written);
    if (current->flags & 0x20) call.SetLevel(current->level);
    *call.flags = current->flags;
    return S_OK;
  });
  MakeSinks();
  for (const auto& c : cases) {
    current = &c;
    const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
    DWORD id = 0, has_mark = 0;
    com::Check(mail->AllocPropIDRange(SclRange, kSclRangeSize, &id));
    if (c.old_level) mail->PutDWORD(id, c.old_level);
    FireSubmission(mail.get());
    EXPECT_EQ(ContentOf(mail.get()), c.content);
    EXPECT_EQ(SpamLevel(mail.get()), c.new_level) << c.flags;
    EXPECT_EQ(mail->IsRemoved(), c.is_removed) << c.flags;
    mail->GetBool(IMMPID_MP_FOUND_EMBEDDED_CRLF_DOT_CRLF, &has_mark);
    // The mark is expected on the mails whose content was replaced, whatever the new text holds,
    // and on no others. It stays 0 where the property is missing.
    EXPECT_EQ(has_mark, c.flags == 0x2);
  }
}

TEST_F(SinksTest, NobodyGetsAReportOnMailToWhichAFilterHasObjected) {
  // Tagging the subject silences the reports, even together with a move to the inbox, and so does
  // a deed with no action at all. A move alone, a whitelisted mail and one that was not judged
  // leave them on.
  const struct {
    DWORD actions;  // of the filter
    bool is_silent;
  } cases[] = {{QLS_ACTION_TAG_SUBJECT, true},
               {QLS_ACTION_TAG_SUBJECT | QLS_ACTION_MOVE_TO_INBOX, true},
               {0, true},
               {QLS_ACTION_MOVE_TO_INBOX, false},
               {QLS_ACTION_WHITELISTED, false},
               {kNotJudged, false}};
  const auto* current = cases;
  FakeScanHost host([&](const ScanCall& call) {
    call.Write(ORVEL_MTAMSGPROPS_DEEDS, com::Variant(DeedLine({.actions = current->actions, .filter = u"Filter"})));
    return S_OK;
  });
  MakeSinks();
  for (const auto& c : cases) {
    current = &c;
    const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
    FireSubmission(mail.get());
    DWORD flags = 0;
    // Index 1 is the second recipient, so a sink that dealt with the first one alone would fail
    // here.
    mail->GetDWORD(1, smtp::kRecipientFlags, &flags);
    EXPECT_EQ(flags, c.is_silent ? smtp::kNotifyNever : 0u) << c.actions;
  }
}

TEST_F(SinksTest, TheDataSinkOnlyAnswers) {
  HRESULT result = S_OK;
  DWORD flags = 0;
  FakeScanHost host([&](const ScanCall& call) {
    call.WriteMail("changed");
    *call.flags = flags;
    return result;
  });
  MakeSinks();
  // 0x80 rejects and 0x100 delays; with both, as in 0x180, rejecting wins. A scan that fails is
  // not believed: E_FAIL with 0x180 still accepts.
  const struct {
    HRESULT result;
    DWORD flags;
    SmtpDataAnswer answer;
  } cases[] = {
      {S_OK, 0, SmtpDataAnswer::kAccept},    {S_OK, 0x80, SmtpDataAnswer::kReject},
      {S_OK, 0x100, SmtpDataAnswer::kDelay}, {S_OK, 0x180, SmtpDataAnswer::kReject},
      {S_OK, 0x63, SmtpDataAnswer::kAccept}, {E_FAIL, 0x180, SmtpDataAnswer::kAccept},
  };
  for (const auto& c : cases) {
    result = c.result;
    flags = c.flags;
    const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
    EXPECT_EQ(FireData(mail.get()), c.answer) << c.flags;
    // The host has written "changed" each time, and one row sets 0x63, whose bits make the
    // submission sink change or remove mail. At this event the mail must stay untouched all the
    // same.
    EXPECT_EQ(ContentOf(mail.get()), kText);
    EXPECT_EQ(SpamLevel(mail.get()), 0u);
    EXPECT_FALSE(mail->IsRemoved());
  }
}

TEST_F(SinksTest, TheOutboundSinkChangesMailOnce) {
  DWORD flags = 0x43;
  HRESULT result = E_FAIL;
  FakeScanHost host([&](const ScanCall& call) {
    // Builds on the text it is given, so a second change would show as a second notice.
    call.WriteMail(call.Mail() + "-- \r\nlegal notice");
    *call.flags = flags;
    return result;
  });
  MakeSinks();
  const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
  mail->PutDWORD(0, smtp::kRecipientFlags, 0x0F000001);
  FireOutbound(mail.get());
  EXPECT_EQ(ContentOf(mail.get()), kText);

  // It failed, so the next transfer tries again, and several may begin together.
  result = S_OK;
  std::vector<std::thread> transfers;
  for (int i = 0; i < 4; ++i) transfers.emplace_back([&] { FireOutbound(mail.get()); });
  for (std::thread& transfer : transfers) transfer.join();
  // One scan is the failed one above, the other serves all four transfers. Those that find the
  // change under way or done must not start their own.
  EXPECT_EQ(host.scans(), 2);
  EXPECT_EQ(ContentOf(mail.get()), std::string(kText) + "-- \r\nlegal notice\r\n");
  // The flags 0x43 contain 0x1, for which the submission sink removes a mail. The outbound sink
  // lets it go on.
  EXPECT_FALSE(mail->IsRemoved());
  for (const DWORD index : {0, 1}) {
    DWORD recipient_flags = 0;
    mail->GetDWORD(index, smtp::kRecipientFlags, &recipient_flags);
    // Of 0x0F000001 the bits 0x07000000 are cleared while 0x08000000 and the low 1 stay. The
    // second recipient had no flags and gets 0x08000000.
    EXPECT_EQ(recipient_flags, index == 0 ? 0x08000001u : 0x08000000u);
  }
}

// Each scan that fails has written half a mail by then. A mail for which its host did not end is no suspect.
TEST_F(SinksTest, AFailedScanLeavesNoTrace) {
  // Marks a scan that throws. The number itself is not returned to the sink, as the handler throws
  // before it gets that far.
  constexpr HRESULT kException = 1;
  const std::string kBeside = "(absent)", kApart = "1";
  // A host that broke down during the call (failed, crashed, overdrawn) leads to one more scan
  // apart, and there is no third after that. Where the call was cancelled or did not reach a host,
  // it is repeated beside the others. E_FAIL and an exception are final at once.
  const struct {
    std::vector<HRESULT> results;  // of the scans
    bool is_changed;
    std::vector<std::string> places;  // where they take place
  } cases[] = {
      {{S_OK}, true, {kBeside}},
      {{E_FAIL}, false, {kBeside}},
      {{kException}, false, {kBeside}},
      {{RPC_S_CALL_FAILED, S_OK}, true, {kBeside, kApart}},
      {{RPC_S_CALL_CRASHED, S_OK}, true, {kBeside, kApart}},
      {{RPC_S_CALL_OVERDRAWN, S_OK}, true, {kBeside, kApart}},
      {{RPC_E_DISCONNECTED, S_OK}, true, {kBeside, kBeside}},
      {{RPC_S_SERVER_UNAVAILABLE, S_OK}, true, {kBeside, kBeside}},
      {{RPC_S_CALL_FAILED_DNE, S_OK}, true, {kBeside, kBeside}},
      {{RPC_S_CALL_CANCELLED, S_OK}, true, {kBeside, kBeside}},
      {{RPC_S_CALL_CANCELLED, RPC_S_CALL_FAILED, S_OK}, true, {kBeside, kBeside, kApart}},
      {{RPC_S_CALL_FAILED, E_FAIL}, false, {kBeside, kApart}},
      {{RPC_S_CALL_FAILED, RPC_S_CALL_FAILED}, false, {kBeside, kApart}},
      {{RPC_S_CALL_FAILED, kException}, false, {kBeside, kApart}},
  };
  const auto* current = cases;
  int first = 0;
  FakeScanHost host([&](const ScanCall& call) {
    // Also checked on the second scan, after the first has written "half": a repeated scan must
    // start from the original text.
    EXPECT_EQ(call.Mail(), kText);
    EXPECT_EQ(call.Property(CSEC_PROP_SENDER_EMAIL), "ann@example.org");
    // Numbers start at 1 and run on through all rows. With 3 scans before this row, the call
    // numbered 4 gets index 0. One scan more than the row lists makes at() throw.
    EXPECT_EQ(call.Property(ORVEL_MTAMSGPROPS_IS_ALONE), current->places.at(call.number - first - 1))
        << current - cases;
    *call.flags = 0x3;
    const HRESULT result = current->results.at(call.number - first - 1);
    call.WriteMail(result == S_OK ? "all of it\r\n" : "half");
    // Cuts the properties short, so that a repeated scan which reused them would miss the sender's
    // address checked above.
    if (result != S_OK) com::Check(call.properties->SetSize(3));
    if (result == kException) throw std::runtime_error("the test's");
    return result;
  });
  MakeSinks();
  // Runs the whole table for one sink; both have to treat failures alike. The count of scans is
  // taken before the event, as the handler reckons its index from it.
  const auto fire = [&](auto event, const char* sink) {
    for (const auto& c : cases) {
      current = &c;
      first = host.scans();
      const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
      event(mail.get());
      EXPECT_EQ(host.scans() - first, int(c.results.size())) << sink << &c - cases;
      EXPECT_EQ(ContentOf(mail.get()), c.is_changed ? "all of it\r\n" : kText) << sink << &c - cases;
    }
  };
  fire([&](smtp::Mail* mail) { FireSubmission(mail); }, "submission ");
  fire([&](smtp::Mail* mail) { FireOutbound(mail); }, "outbound ");
}

// A sender could else get a mail past the filters by making it so that they fail.
TEST_F(SinksTest, OnlyAMailThatIsToBlameCountsAsSpam) {
  constexpr DWORD kSpam = 9;
  // The scan apart decides: a failed call followed by a crash is spam, an overdrawn one followed
  // by a failed call waits. An unreadable mail is spam after its first scan. A cancelled call is
  // repeated beside the others, where this host cancels it again, so its S_OK is not reached.
  const struct {
    HRESULT beside, apart;  // how its scans end
    DWORD level;            // or it waits
  } cases[] = {
      {kUnreadableMail, S_OK, kSpam},
      {RPC_S_CALL_CRASHED, RPC_S_CALL_CRASHED, kSpam},
      {RPC_S_CALL_OVERDRAWN, RPC_S_CALL_OVERDRAWN, kSpam},
      {RPC_S_CALL_FAILED, RPC_S_CALL_CRASHED, kSpam},
      {RPC_S_CALL_OVERDRAWN, RPC_S_CALL_FAILED, 0},
      {RPC_S_CALL_FAILED, RPC_S_CALL_FAILED, 0},
      {RPC_S_CALL_CANCELLED, S_OK, 0},
      {E_FAIL, S_OK, 0},
  };
  const auto* current = cases;
  FakeScanHost host([&](const ScanCall& call) {
    return call.Property(ORVEL_MTAMSGPROPS_IS_ALONE) == "(absent)" ? current->beside : current->apart;
  });
  MakeSinks();
  for (const auto& c : cases) {
    current = &c;
    const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
    // FireSubmission tells whether the mail may go on; false means that it stays in the queue and
    // its event will come again.
    EXPECT_EQ(FireSubmission(mail.get()), c.level != 0) << &c - cases;
    EXPECT_EQ(SpamLevel(mail.get()), c.level) << &c - cases;
    // Spam gets the tagged content, except for a mail that could not be read, which keeps its own.
    EXPECT_EQ(ContentOf(mail.get()), c.level && c.beside != kUnreadableMail ? "tagged\r\n" : kText) << &c - cases;
    const int scans = host.scans();
    // A mail that has its level is not scanned a second time. For the rows that wait the event is
    // not repeated, since that would rightly scan again.
    if (c.level) FireSubmission(mail.get());
    EXPECT_EQ(host.scans(), scans) << "its event has come again";
  }
}

// As on a full disk.
TEST_F(SinksTest, AMailThatCannotBeMarkedWaits) {
  // The scan itself succeeds here. What makes the mail wait is the deed, which says that tagging
  // the subject has failed.
  const std::u16string deed = DeedLine({.failed = QLS_ACTION_TAG_SUBJECT, .filter = u"Blacklist"});
  FakeScanHost host(
      [&](const ScanCall& call) { return call.Write(ORVEL_MTAMSGPROPS_DEEDS, com::Variant(deed)), S_OK; });
  MakeSinks();
  EXPECT_FALSE(FireSubmission(Receive(kFromNetwork).get()));
}

TEST_F(SinksTest, WhileTheFiltersFailMailWaitsForAnHour) {
  constexpr DWORD kMinute = 60'000;
  std::atomic<HRESULT> result = E_FAIL;
  FakeScanHost host([&](const ScanCall&) { return result.load(); });
  host.result_of_harmless = E_FAIL;
  MakeSinks();
  testing_support::TestClock clock;
  // Separates the start of the test from the first failure. At minute 60 an hour has passed since
  // the start but 59 minutes since the failure, and the mail still waits; at minute 62 it goes.
  clock.Sleep(kMinute);
  const com::Ptr<smtp::Mail> first = Receive(kFromNetwork), next = Receive(kFromNetwork);
  EXPECT_FALSE(FireSubmission(first.get()));
  clock.Sleep(59 * kMinute);
  EXPECT_FALSE(FireSubmission(first.get()));
  EXPECT_FALSE(FireOutbound(first.get()));
  clock.Sleep(2 * kMinute);
  EXPECT_TRUE(FireSubmission(first.get())) << "it goes on as it stands";
  // This mail has not been tried before. The hour belongs to the filters and not to the single
  // mail, so it need not wait for an hour of its own.
  EXPECT_TRUE(FireSubmission(next.get())) << "so does all other mail";
  EXPECT_EQ(SpamLevel(first.get()), 0u);

  // As soon as harmless mail can be scanned again, a failure is held against the mail, which goes
  // back to waiting.
  host.result_of_harmless = S_OK;
  EXPECT_FALSE(FireSubmission(Receive(kFromNetwork).get())) << "the filters work again";
}

// It is tried for an hour, too, though other mail is scanned meanwhile.
TEST_F(SinksTest, AMailOnWhichTheFiltersAlwaysFailCountsAsSpam) {
  FakeScanHost host([&](const ScanCall&) { return E_FAIL; });
  host.largest_harmless = 1000;
  testing_support::TestClock clock;
  MakeSinks();
  const com::Ptr<smtp::Mail> first = Receive(kFromNetwork);
  // A hundred failures within a moment must not be enough; time has to pass as well.
  for (int i = 0; i < 100; ++i) EXPECT_FALSE(FireSubmission(first.get())) << "however often the service starts";
  clock.Sleep(60 * 60'000);
  const auto level = [&](std::string_view text) {
    const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork, text);
    int times = 0;
    while (!FireSubmission(mail.get()) && times < 100) ++times;
    // The mail must fail more than ten times before it counts as spam. The limit of 100 also ends
    // the loop for a mail that would wait for ever.
    EXPECT_THAT(times, testing::AllOf(testing::Gt(10), testing::Lt(100)));
    return SpamLevel(mail.get());
  };
  EXPECT_EQ(level(kText), 9u);
  // The mail is larger than what can be scanned, yet counts as spam, because mail of 200,000 bytes
  // gets through. With a limit of 1000 the next test has a mail of this size wait instead.
  host.largest_harmless = 200'000;
  EXPECT_EQ(level(kText + std::string(300'000, 'x')), 9u) << "the disk has room for other mail";
}

// Whoever fills the disk, or ends a host at the right moment, would else get his mail past the filters.
TEST_F(SinksTest, NoMailGoesOnUnscannedWhileAnyIsScanned) {
  constexpr DWORD kMinute = 60'000;
  FakeScanHost host([&](const ScanCall&) { return E_FAIL; });
  testing_support::TestClock clock;
  MakeSinks();
  const com::Ptr<smtp::Mail> large = Receive(kFromNetwork, kText + std::string(300'000, 'x'));
  // Tries once a minute and returns true if the mail was still waiting when the minutes were used
  // up. A mail that goes on ends the loop early, with minutes left over.
  const auto waits = [&](int minutes) {
    for (; minutes > 0 && !FireSubmission(large.get()); --minutes) clock.Sleep(kMinute);
    return minutes == 0;
  };
  host.largest_harmless = 1000;
  EXPECT_TRUE(waits(200)) << "the disk is full, but small mail is scanned";
  // The hour starts here and not with the 200 minutes before, when small mail was still scanned.
  // After 55 minutes the mail waits, and within the next ten it goes.
  host.result_of_harmless = E_FAIL;
  EXPECT_TRUE(waits(55)) << "none is scanned, but not for an hour yet";
  EXPECT_FALSE(waits(10));
  EXPECT_EQ(SpamLevel(large.get()), 0u) << "it goes on as it stands";
}

TEST(StandingsTest, WhoeverHasSentACostlyMailSharesHisHostWithNoStranger) {
  using sinks::Origin, sinks::Standing;
  testing_support::TestClock clock;
  sinks::Standings standings;
  // An origin is a client and a sender. The stranger shares the name "ann" with a known sender but
  // comes from another client, so her good record does not help him.
  const Origin known = {"relay", "ann"}, costly = {"relay", "eve"}, other = {"relay", "bob"}, stranger = {"new", "ann"};
  for (const Origin& origin : {known, costly}) standings.AddHarmless(origin);
  EXPECT_EQ(standings.Of(stranger), Standing::kHarmless);
  standings.AddCulprit(costly);
  EXPECT_EQ(standings.Of(known), Standing::kHarmless);
  EXPECT_EQ(standings.Of(stranger), Standing::kStranger);
  // The whole client is held to account: bob has sent nothing, but he comes through the same relay
  // as eve. Ann does too, and her own harmless mail keeps her clear.
  for (const Origin& origin : {costly, other}) EXPECT_EQ(standings.Of(origin), Standing::kCulprit);
  clock.Sleep(11 * 60'000);
  EXPECT_EQ(standings.Of(costly), Standing::kHarmless);
}

TEST(StandingsTest, AFloodOfNewSendersMakesNoRegularOneAStranger) {
  sinks::Standings standings;
  const sinks::Origin regular = {"192.0.2.1", "ann@example.com"};
  for (int i = 0; i < 10; ++i) standings.AddHarmless(regular);
  for (int i = 0; i < 50'000; ++i) standings.AddHarmless({"192.0.2.2", std::to_string(i)});
  // While there is no culprit, strangers count as harmless too. One is needed for the check below
  // to tell whether the regular sender is still remembered.
  standings.AddCulprit({"192.0.2.2", "0"});
  EXPECT_EQ(standings.Of(regular), sinks::Standing::kHarmless);
}

TEST(StandingsTest, HarmlessMailOfManySendersBuysAClientFewEnds) {
  sinks::Standings standings;
  const auto sender = [](int number) { return sinks::Origin{"eve", std::to_string(number)}; };
  const sinks::Origin regular = {"eve", "of a server in front"};
  for (int i = 0; i < 60; ++i) standings.AddHarmless(sender(i)), standings.AddHarmless(regular);
  int ends = 0;
  for (int i = 0; i < 60; ++i) {
    // Asked before this sender's own costly mail is added, so it shows what the earlier ones have
    // done to him. After two of them, one harmless mail no longer clears a sender of this client;
    // the sixty of the regular one still do.
    ends += standings.Of(sender(i)) == sinks::Standing::kHarmless;
    standings.AddCulprit(sender(i));
  }
  EXPECT_EQ(ends, 2);
  EXPECT_EQ(standings.Of(regular), sinks::Standing::kHarmless);
}

// The others would wait behind everybody who may be ending hosts.
TEST_F(SinksTest, AStrangerIsScannedWhereNoOthersWaitForHim) {
  FakeScanHost host([](const ScanCall& call) {
    return call.Property(CSEC_PROP_SENDER_EMAIL) == "eve@example.org" ? RPC_S_CALL_CRASHED : S_OK;
  });
  MakeSinks();
  const auto receive = [&](const char* sender, const char* client) {
    const com::Ptr<smtp::Mail> mail =
        Receive({.sender = sender, .recipients = {"bob@localhost"}, .client_address = client, .helo_name = "x"});
    mail->PutDWORD(smtp::kMayTakeLong, 0);
    return mail;
  };
  EXPECT_TRUE(FireSubmission(receive("ann@example.org", "192.0.2.1").get()));
  // Crashes in both places and goes on as spam. From now on there is a culprit, and unknown
  // senders are treated as strangers.
  EXPECT_TRUE(FireSubmission(receive("eve@example.org", "192.0.2.2").get()));
  EXPECT_TRUE(FireSubmission(receive("ann@example.org", "192.0.2.1").get())) << "she is known";

  const com::Ptr<smtp::Mail> mail = receive("new@example.org", "192.0.2.3");
  const int scans = host.scans();
  // The mail is put off without a scan, and the sink sets kMayTakeLong to 1. When the event comes
  // again with that property, the scan takes place.
  EXPECT_FALSE(FireSubmission(mail.get()));
  EXPECT_EQ(host.scans(), scans);
  DWORD may_take_long = 0;
  EXPECT_EQ(mail->GetDWORD(smtp::kMayTakeLong, &may_take_long), S_OK);
  EXPECT_EQ(may_take_long, 1u);
  EXPECT_TRUE(FireSubmission(mail.get()));
  EXPECT_EQ(host.scans(), scans + 1);
}

// While too many wait to be scanned apart.
TEST_F(SinksTest, FurtherCostlyMailsWaitInTheQueue) {
  // Has to equal the number of mails that the sinks let wait for a scan apart. Two workers more
  // than that are started, and those two are to be turned away.
  constexpr int kPlaces = 20;
  std::atomic<int> apart = 0;
  std::atomic<bool> may_end = false;
  FakeScanHost host([&](const ScanCall& call) {
    if (call.Property(ORVEL_MTAMSGPROPS_IS_ALONE) == "(absent)") return RPC_S_CALL_OVERDRAWN;
    ++apart;
    while (!may_end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return S_OK;
  });
  MakeSinks();
  std::mutex lock;
  std::vector<com::Ptr<smtp::Mail>> put_off;
  std::vector<std::thread> workers;
  for (int i = 0; i < kPlaces + 2; ++i) {
    workers.emplace_back([&] {
      const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
      if (FireSubmission(mail.get())) return;
      // Being turned away is no failure of the mail. Forty failed scans could make it count as
      // spam; forty turns without a place must not.
      for (int turn = 0; turn < 40; ++turn) EXPECT_FALSE(FireSubmission(mail.get())) << "no scan has failed";
      const std::lock_guard hold(lock);
      put_off.push_back(mail);
      // The scans apart hold their places until this is set. It waits for both mails that were put
      // off, so no place becomes free while they are still trying.
      may_end = put_off.size() == 2;
    });
  }
  for (std::thread& worker : workers) worker.join();
  EXPECT_EQ(apart, kPlaces);
  const int scans = host.scans();
  EXPECT_TRUE(FireSubmission(put_off.at(0).get()));
  // The mail was overdrawn beside the others at its first try, and that is remembered: now it goes
  // straight to the scan apart.
  EXPECT_EQ(host.scans(), scans + 1) << "only apart";
}

TEST_F(SinksTest, MailIsScannedAsSoonAsThereIsAScanHost) {
  MakeSinks();
  const com::Ptr<smtp::Mail> unscanned = Receive(kFromNetwork);
  // Without a host the data sink accepts, as it can only answer, while the other two events make
  // the mail wait.
  EXPECT_EQ(FireData(unscanned.get()), SmtpDataAnswer::kAccept);
  EXPECT_FALSE(FireSubmission(unscanned.get()));
  EXPECT_FALSE(FireOutbound(unscanned.get()));

  // The host appears after the sinks were made, and they have to find it by themselves. Of its
  // flags, 0x80 makes the data sink reject and 0x1 makes the submission sink remove the mail.
  FakeScanHost host([](const ScanCall& call) { return *call.flags = 0x81, S_OK; });
  const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
  EXPECT_EQ(FireData(mail.get()), SmtpDataAnswer::kReject);
  FireSubmission(mail.get());
  EXPECT_TRUE(mail->IsRemoved());
}

TEST_F(SinksTest, MailIsScannedWhileTheScanHostFails) {
  FakeScanHost host([](const ScanCall& call) {
    call.WriteMail("changed\r\n");
    *call.flags = 0x2;
    // The calls of all six threads are counted together, so which mail is hit depends on timing.
    // That is why the test accepts either text, but no mixture and no half of one.
    return call.number % 3 == 0 ? RPC_S_CALL_FAILED : S_OK;
  });
  MakeSinks();
  std::vector<std::thread> senders;
  for (int i = 0; i < 6; ++i) {
    senders.emplace_back([&] {
      for (int k = 0; k < 20; ++k) {
        const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
        FireData(mail.get());
        FireSubmission(mail.get());
        FireOutbound(mail.get());
        const std::string content = ContentOf(mail.get());
        EXPECT_TRUE(content == kText || content == "changed\r\n") << content;
      }
    });
  }
  for (std::thread& sender : senders) sender.join();
}

TEST_F(SinksTest, TheLogLastsAsLongAsThereAreSinks) {
  FakeScanHost host([](const ScanCall&) { return S_OK; });
  MakeSinks();
  // Makes one more sink and releases it at once. The log must stay open for the sinks that remain,
  // and the mail fired next has to appear in it.
  com::Create<IMailTransportSubmission>(CLSID_SubmissionSink).Reset();
  FireSubmission(Receive(kFromNetwork).get());
  const std::string log = sys::ReadWholeFile(installation_.folder() + "/log/InSink.orvel_log.txt").value_or("");
  EXPECT_NE(log.find("New Message: <1@example.org>"), log.npos);
  // The first and the last place agree as long as the log has not been started a second time.
  EXPECT_EQ(log.find("Starting '"), log.rfind("Starting '"));
}

}  // namespace
