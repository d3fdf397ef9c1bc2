// Which addresses are learnt, when they are saved, and which go from a full table.
#include <filesystem>

#include "modules/lists/testing/list_scene.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace {

using namespace lists_testing;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

// Contains "thunderbird" from the list of mail programs. Without such a name a plain letter would
// pass for a program's.
constexpr char kMailProgram[] = "User-Agent: Mozilla Thunderbird\r\n";

class AutoAllowTest : public ListTest {
 protected:
  AutoAllowTest() : ListTest("autoallow", "autoallow") {}

  // Changes only the row. A module that is already loaded sees it after Refresh().
  void Set(const std::string& settings) const { Configure("UPDATE autoallowplugin SET " + settings); }
  void WriteTo(std::vector<std::string> recipients) { Send(LetterTo(std::move(recipients))); }
  // The defaults pass every test for a person's mail: bob's domain is local, the program is known,
  // and the text has 18 bytes where 10 are needed. A test then spoils one thing at a time.
  static Sample LetterTo(std::vector<std::string> recipients, const std::string& fields = kMailProgram) {
    return {
        .from = "bob@localhost", .recipients = std::move(recipients), .fields = fields, .text = "See you on Monday."};
  }
  // Each with its count.
  std::vector<std::string> Learnt() const {
    std::vector<std::string> rows;
    // Sorted by entry, so that ElementsAre can name the rows in a fixed order.
    const auto records = scene_.Connect("autoallow.mdb")
                             ->Execute(u"SELECT entry || ' ' || ccounter AS line FROM autoallow ORDER BY entry");
    for (; !records->Eof(); records->MoveNext()) rows.push_back(text::ToUtf8(records->Field(u"line").Text()));
    return rows;
  }
};

TEST_F(AutoAllowTest, CountsTheOutsideRecipientsOfWhatPeopleWrite) {
  // A flush is due when more addresses wait than this. With 0, each message that counts somebody
  // is saved at once, and Learnt() shows it.
  Set("max_cachesize = 0");
  WriteTo({"Robot@quillon.invalid"});
  // Bob is local and "nobody" has no domain. Ann counts twice in spite of the capitals, and the
  // next letter makes it three. The apostrophe in o'neil must get through the SQL unharmed.
  WriteTo({"Ann@Example.ORG", "bob@LOCALHOST", "cy@sub.localhost", "nobody", "o'neil@example.org", "ann@example.org"});
  Send(LetterTo({"ann@example.org"}, "X-Mailer: Apple Mail (2.3826)\r\nAuto-Submitted: no (really)\r\n"));
  EXPECT_THAT(Learnt(), ElementsAre("ann@example.org 3", "cy@sub.localhost 1", "o'neil@example.org 1"));
  // The module gives no verdict, so both properties stay unset.
  EXPECT_EQ(Get(ORVEL_ASEMSGPROPS_SPAM).vt, VT_EMPTY);
  EXPECT_EQ(Get(ORVEL_ASEMSGPROPS_WHITELISTED).vt, VT_EMPTY);

  // The blanks and the capital must not matter. The refresh then removes ann and o'neil, whose
  // domain is now local, and the robot's row, while cy stays and reaches 2.
  Configure("INSERT INTO DOMAIN_LIST (entry) VALUES (' Example.org ')");
  scene_.Execute("autoallow.mdb", u"INSERT INTO autoallow (entry, ccounter) VALUES ('Robot@quillon.invalid', 1)");
  Refresh();
  WriteTo({"dan@example.org", "cy@sub.localhost"});
  Set("enable_autoallow = 0");
  Refresh();
  WriteTo({"eve@example.net"});
  EXPECT_THAT(Learnt(), ElementsAre("cy@sub.localhost 2")) << "the others have become own users";
}

// What a stranger can set going, with an address of his choice.
TEST_F(AutoAllowTest, LearnsNobodyFromWhatProgramsSend) {
  Set("max_cachesize = 0");
  const std::vector<std::string> stranger = {"spammer@example.net"};
  std::vector<Sample> letters;
  // None of these names is in the list. The last letter has a Thread-Index, which speaks for a
  // person only where no program is named.
  for (const std::string program :
       {"", "X-Mailer: PHPMailer 6.9.1\r\n", "User-Agent: CodeIgniter\r\n", "X-Mailer: osTicket Mailer\r\n",
        "X-Mailer: Microsoft CDO for Windows 2000\r\nThread-Index: AcX2\r\n"})
    letters.push_back(LetterTo(stranger, program));
  for (const char* const field :
       {"Auto-Submitted: auto-replied", "Auto-Submitted: Auto-Generated; x=y",
        "X-Auto-Response-Suppress: OOF, AutoReply", "Precedence: Auto_Reply", "Precedence: list", "Precedence: bulk",
        "List-Id: News <news.localhost>", "List-Unsubscribe: <mailto:x@localhost>", "X-ORVEL-FETCHWELL: HOST",
        "Content-Type: text/calendar; method=REPLY",
        "Content-Type: Multipart/Report; report-type=disposition-notification; boundary=b"}) {
    letters.push_back(LetterTo(stranger, kMailProgram + std::string(field) + "\r\n"));
    // Forms the parts that boundary=b in the last of these fields announces.
    letters.back().text = "--b\r\n\r\nSee you on Monday.\r\n--b--";
  }
  // Here the address gives it away: its local part contains "unsub".
  letters.push_back(LetterTo({"list-unsubscribe-17@example.net"}));
  // Takes a pointer to a member, so that one property of an otherwise good letter can be replaced.
  const auto change = [&](std::string Sample::*part, const char* value) {
    letters.push_back(LetterTo(stranger));
    letters.back().*part = value;
  };
  change(&Sample::text, "");
  // Nothing of his own is left: the line ending in "wrote:" and the quote are passed over, and
  // "--" ends the reading before the signature.
  change(&Sample::text, "Ann <ann@example.net> wrote:\r\n> Please confirm this message.\r\n\r\n-- \r\nBob, Gardener");
  change(&Sample::text, "\r\n________\r\nFrom: Ann <ann@example.net>\r\nPlease confirm this message.");
  change(&Sample::text, "Bitte von der Liste abmelden, danke.");
  change(&Sample::subject, "Automatische Antwort: Angebot");
  change(&Sample::text, "Apple Mail sent this email to unsubscribe from the message \"Offers\".");
  change(&Sample::subject, "Unsubscribe");
  change(&Sample::sender, "");
  change(&Sample::from, "visitor@example.org");
  for (const Sample& letter : letters) {
    Send(letter);
    // Asked after each letter, so that a failure shows which one was learnt.
    ASSERT_THAT(Learnt(), IsEmpty()) << letter.AsMail().text;
  }
  // The least length is in bytes: the six Chinese characters take 18 in UTF-8. In the last text
  // "Yes, at ten." remains after the quote, which is enough.
  const char* const texts[] = {"See you on Monday.", "明天见，谢谢", "Ann <a@x> wrote:\r\n> Monday?\r\nYes, at ten."};
  for (const char* const text : texts) {
    Sample letter = LetterTo(stranger);
    letter.text = text;
    Send(letter);
  }
  EXPECT_THAT(Learnt(), ElementsAre("spammer@example.net 3"));
}

TEST_F(AutoAllowTest, LearnsNobodyWhoIsBlocked) {
  // Eve is blocked whatever the capitals. Ann has only an entry of type 0 and the pattern, and
  // neither keeps her out.
  Configure(
      "INSERT INTO antispam2_blacklist (entry, type) VALUES ('Eve@example.net', 1), ('*@example.net', 5), "
      "('ann@example.net', 0)");
  WriteTo({"eve@example.net", "ann@example.net", "dan@example.net"});
  // Dan is blocked after he was counted but before Unload() saves, and the check is made on
  // saving.
  Configure("INSERT INTO antispam2_blacklist (entry, type) VALUES ('dan@example.net', 5)");
  Unload();
  EXPECT_THAT(Learnt(), ElementsAre("ann@example.net 1"));
}

TEST_F(AutoAllowTest, TellsTextsWithTheSameHashApart) {
  Configure("INSERT INTO DOMAIN_LIST (entry) VALUES ('d4322.example')");
  // The two users must become two rows, and d4460.example must not be taken for the local
  // d4322.example.
  WriteTo({"u228@example.org", "u340@example.org", "a@d4322.example", "a@d4460.example"});
  Unload();
  EXPECT_THAT(Learnt(), ElementsAre("a@d4460.example 1", "u228@example.org 1", "u340@example.org 1"));
}

TEST_F(AutoAllowTest, WarnsWhenThereAreNoLocalDomains) {
  Configure("DELETE FROM DOMAIN_LIST");
  Refresh();
  EXPECT_THAT(scene_.NewLines("autoallow"), Contains("warning: [LoadLocalDomains] No local domains found"));
}

TEST_F(AutoAllowTest, SavesWhenEnoughAddressesOrSecondsHaveGathered) {
  // Exactly the usual max_cachesize. Twenty is not above the limit, so nothing is saved until the
  // twenty-first.
  std::vector<std::string> twenty;
  for (int i = 0; i < 20; ++i) twenty.push_back(std::to_string(i) + "@example.org");
  WriteTo(twenty);
  EXPECT_THAT(lines(), Contains(EndsWith("added to cache ...")).Times(10));
  EXPECT_THAT(lines(), Contains("more emails present ...").Times(1));
  EXPECT_THAT(Learnt(), IsEmpty());
  WriteTo({"a@example.org"});
  EXPECT_THAT(Learnt(), SizeIs(21));

  // Elapsed time is cut to whole seconds: 30'900 counts as 30'000, which is not above the limit.
  // Another 100 make 31'000, and b and c are saved together.
  scene_.clock().Sleep(30'900);
  WriteTo({"b@example.org"});
  EXPECT_THAT(Learnt(), SizeIs(21));
  scene_.clock().Sleep(100);
  WriteTo({"c@example.org"});
  EXPECT_THAT(Learnt(), SizeIs(23));
}

TEST_F(AutoAllowTest, AFullTableLosesThoseWhoWereNotWrittenToForLongest) {
  // Dates before 1900 count their hours backwards. The clock has to outlive the engine, whose timers read it.
  static testing_support::TestClock clock(sys::FileTimeOf(1'800'000'000, 0));
  // When d comes there are four rows for three places. b and c share the oldest time, since a was
  // written to again, and c goes because its count is 1 against b's 2.
  Set("max_cachesize = 0, max_records = 3");
  for (const auto& recipients :
       std::vector<std::vector<std::string>>{{"a@x"}, {"b@x", "b@x", "c@x"}, {"a@x"}, {"d@x"}}) {
    WriteTo(recipients);
    clock.Sleep(2000);
  }
  EXPECT_THAT(Learnt(), ElementsAre("a@x 2", "b@x 2", "d@x 1"));
  EXPECT_THAT(lines(), Contains("Cleanup query returned [4] records"));
  EXPECT_THAT(lines(), Contains("Cleanup Query trashed [1] records"));
}

TEST_F(AutoAllowTest, AFlushThatFailsChangesNothingAndIsRepeatedInTime) {
  Set("max_cachesize = 0, max_records = 4");
  WriteTo({"a@x"});
  // Refuses an insert once two rows exist. In the next message a is updated and b inserted, then c
  // fails, and all of it has to be undone.
  scene_.Execute("autoallow.mdb",
                 u"CREATE TRIGGER refusal BEFORE INSERT ON autoallow WHEN (SELECT count(*) FROM autoallow) > 1 "
                 u"BEGIN SELECT RAISE(FAIL, 'no room'); END");
  WriteTo({"a@x", "b@x", "c@x"});
  EXPECT_THAT(lines(), Contains("error: no room"));
  scene_.Execute("autoallow.mdb", u"DROP TRIGGER refusal");
  // After the failure a, b and c wait in the cache. d is the fourth and last to fit, e is turned
  // away, and b, already there, rises to 2. Nothing is saved, as only time counts now.
  WriteTo({"d@x", "e@x", "b@x"});
  EXPECT_THAT(Learnt(), ElementsAre("a@x 1"));

  scene_.clock().Sleep(31'000);
  WriteTo({"c@x"});
  EXPECT_THAT(Learnt(), ElementsAre("a@x 2", "b@x 2", "c@x 2", "d@x 1"));
  EXPECT_THAT(lines(), Contains("[Flush] 4 items to save to db"));
}

TEST_F(AutoAllowTest, KeepsCountsForAFileThatWasLockedAtTheStart) {
  {
    // Held while the module starts and counts. It is gone before Unload() saves.
    const Lock lock(scene_, "autoallow.mdb");
    WriteTo({"a@x"});
  }
  Unload();
  EXPECT_THAT(Learnt(), ElementsAre("a@x 1"));
}

TEST_F(AutoAllowTest, DropsItsCountsWithoutADatabase) {
  std::filesystem::remove(sys::JoinPath(scene_.folder(), "autoallow.mdb"));
  Set("max_cachesize = 0");
  WriteTo({"a@x"});
  EXPECT_THAT(lines(), Contains("[Flush] Failed to update record for [a@x] ..."));
  // The second flush must name only b: the count for a was dropped, not kept.
  WriteTo({"b@x"});
  EXPECT_THAT(lines(), Not(Contains("[Flush] Failed to update record for [a@x] ...")));
}

}  // namespace
