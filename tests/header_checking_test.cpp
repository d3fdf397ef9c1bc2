// Each check of header checking at work in a real chain: a mail that only this one catches, and one that just passes.
// The other checks are on meanwhile, so the mails of all cases have to pass a new one.
#include <gmock/gmock.h>

#include "modules/framework/testing/module_scene.h"
#include "modules/hdrcheck/switches.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;
using testing::Contains;
using testing::HasSubstr;

// Runs a table of cases through a chain of modules with header checking in it. The fixture points
// the DNS settings at its own server, switches all checks on and only then creates the engine.
// Send turns a Sample into a whole mail, processes it and returns the reason for the verdict. For
// each Case the test expects the ordinary mail to pass and the spam to be caught with the right
// reason and log line. It then turns the check off, refreshes the modules and expects the same
// spam to pass.
struct Sample {
  std::string header = {};             // the fields that differ from an ordinary mail's
  std::string body = "\r\nHello\r\n";  // with the fields of its type
  std::vector<std::string> recipients = {"bob@localhost"};
};

struct Case {
  // Goes as it is into an UPDATE after SET, so it is a list of assignments to columns of one
  // table. The case of the empty sender names two, as such a mail has no valid address either.
  const char16_t* switches;  // of this check, and of others that always see the same
  const char* line;          // of the test that caught the mail
  const char* reason;
  Sample spam;
  Sample ordinary;
};

// Starts with a field rather than a blank line, because Send puts the body straight after the
// header fields.
std::string Html(const std::string& page) {
  return "Content-Type: text/html\r\n\r\n" + page;
}

// The type is inserted unchanged, so it can bring parameters or whole fields along, as image/gif
// does with its Content-ID. The text part has no fields, hence the blank line right after its
// boundary.
std::string Attachment(const std::string& type, const std::string& text, const std::string& data = "") {
  return "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\n" + text + "\r\n--b\r\nContent-Type: " + type +
         "\r\n\r\n" + data + "\r\n--b--\r\n";
}

// Only the crop box varies. With "612 792" it has the size of the one picture, which then fills
// the page; with "612 790" it is two units lower and the file passes.
std::string PictureInPdf(const std::string& crop_box) {
  return "%PDF-1.3 /Count 1 /MediaBox [0 0 612 792] /CropBox [0 0 " + crop_box + "] /Width 612 /Height 792";
}

// Enough text for the checks that object to mail with little of it. It has to be defined above
// kCases, which copies it during initialization.
const std::string kLongText(101, 'x');

const Case kCases[] = {
    {u"checkemptyfrom = 0, checkemailformat = 0",
     "[ID:01] << Empty FROM [Spam]",
     "The mail does not say who sent it",
     {"From: Ann\r\n"},
     {"From: Jörg <jörg@example.com>\r\n"}},
    {u"checkrecipcount = 0",
     "[ID:02] << Rcpt Count [Spam]",
     "The mail has too many recipients",
     {"To: a@x, bob@localhost\r\n", "\r\nHello", {"bob@localhost", "a@x", "b@x", "c@x"}},
     {"To: a@x, bob@localhost\r\n", "\r\nHello", {"bob@localhost", "a@x", "b@x"}}},
    {u"checkvalidto = 0",
     "[ID:03] << Matching TO [Spam]",
     "The recipients named in the mail are not those that it was sent to",
     {"To: BOB@localhost, eve@LocalHost\r\n"},
     {"To: BOB@localhost, eve@example.org\r\n"}},
    {u"checkemailformat = 0",
     "[ID:04] << Malformed Email [Spam]",
     "The sender's address is not a valid e-mail address",
     {"From: ann..b@example.com\r\n"},
     {"From: Jörg.B@example.com\r\n"}},
    {u"enable_numaddr = 0",
     "[ID:05] << Digits in Email [Spam]",
     "The sender's address has too many digits",
     {"From: ann123456@example.com\r\n"},
     {"From: ann12345@example.com\r\n"}},
    {u"enable_charsets = 0",
     "[ID:06] << Charset [Spam]",
     "The mail is written in a language that is not accepted here",
     {"", "Content-Type: text/plain; charset=iso-2022-jp\r\n\r\nHello"},
     {"", "Content-Type: text/plain; charset=koi8-r\r\n\r\nHello"}},
    {u"enable_encodedip = 0",
     "[ID:07] << Encoded IP [Spam]",
     "A link in the mail hides where it leads",
     {"", Html("<a href='http://3232235777/'>your bank</a>")},
     {"", Html("<a href='http://192.168.1.1/?mail=ann@example.com'>your bank</a>")}},
    {u"enable_remoteimage = 0",
     "[ID:08] << Remote Images [Spam]",
     "The mail has little text and loads pictures from the Internet",
     {"", Html("<img src='http://example.com/a.png'>")},
     {"", Html("<img src='http://example.com/a.png'>" + kLongText)}},
    {u"enable_recipientinsubject = 0",
     "[ID:09] << Rcpt in Subject [Spam]",
     "The subject contains the recipient's name",
     {"Subject: Hi Bob!\r\n"},
     {"To: <@example.org>, bob@localhost\r\nSubject: Hi Bo b\r\n"}},
    {u"checkdnslookup = 0",
     "[ID:10] << Valid Domain [Spam]",
     "The sender's domain does not exist",
     {"From: ann@nowhere.example\r\n"},
     {"From: ann@mail-only.example\r\n"}},
    {u"embeddedgifblocker_enabled = 0",
     "[ID:11] << Embedded Image [Spam]",
     "The mail has a GIF picture embedded in its text",
     {"", Attachment("image/gif\r\nContent-ID: <1@x>", "Hello")},
     {"", Attachment("image/gif", "Hello")}},
    {u"checkpdfspam_enabled = 0",
     "[ID:12] << File Spam [Spam]",
     "The mail is little more than one attachment, or a PDF file that is only a picture",
     {"", Attachment("application/zip; name=a.ZIP", "Hello")},
     {"", Attachment("application/zip; name=a.ZIP", kLongText)}},
    {u"checkpdfspam_enabled = 0",
     "[ID:13] << PDF Spam [Spam]",
     "The mail is little more than one attachment, or a PDF file that is only a picture",
     {"", Attachment("application/octet-stream; name=a.pdf", kLongText, PictureInPdf("612 792"))},
     {"", Attachment("application/octet-stream; name=a.pdf", kLongText, PictureInPdf("612 790"))}},
    {u"checkstructure = 0",
     "[ID:14] << Repeated Field [Spam]",
     "The mail says twice from whom, about what or in which form it is, and not the same",
     {"Subject: a\r\nSubject: b\r\n"},
     {"Subject: a\r\nSubject: a \r\n"}},
    {u"checkstructure = 0",
     "[ID:15] << Line among Fields [Spam]",
     "Between the fields of the mail's header stands a line that is none",
     {"", "Buy this\r\nContent-Type: text/plain\r\n\r\nHello"},
     {"", "The night's report\r\nSubject: backup\r\n\r\nIt ended well."}},
    {u"checkstructure = 0",
     "[ID:16] << Odd Encoding [Spam]",
     "The mail names an encoding that not every program understands",
     {"", "Content-Transfer-Encoding: base64;\r\n\r\nQnV5IHRoaXM="},
     {"", "Content-Transfer-Encoding: 8bit;\r\n\r\nHello"}},
    {u"checkstructure = 0",
     "[ID:17] << Odd Boundary [Spam]",
     "Not every program finds the same parts in the mail",
     {"", "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHello\r\n--bc\r\n\r\nBuy this\r\n--b--\r\n"},
     {"", "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b \r\n\r\nHello\r\n--b\r\n\r\nBye\r\n"}},
};

class HeaderCheckingTest : public testing::Test {
 protected:
  HeaderCheckingTest() {
    using net::DnsType;
    // An address or a mail server is enough for a domain to exist, so mail-only.example gets just
    // an MX record. Nothing is set for nowhere.example, whose mail has to be caught.
    names_.Set("example.com", DnsType::kA, {{{"example.com", DnsType::kA, 60, {"192.0.2.1"}}}});
    names_.Set("mail-only.example", DnsType::kMx, {{{"mail-only.example", DnsType::kMx, 60, {"1", "mx.example.com"}}}});
    scene_.Execute("config.mdb", u"UPDATE antispam2 SET maxrecipcount = 3");
    scene_.Execute("config.mdb", u"INSERT INTO antispam2_charsets VALUES (7)");
    // The entry has to match in spite of its blanks and capitals: only if localhost counts as a
    // local domain is eve@LocalHost missed among the recipients.
    scene_.Execute("config.mdb", u"UPDATE domain_list SET entry = ' LocalHost '");
    scene_.Execute("config.mdb",
                   u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names_.address()) + u"'");
    SwitchAllOn();
    engine_.emplace(std::vector{TestModule{.name = "first"}}, kSourceSubmission, std::vector<std::string>{"hdrcheck"});
  }

  void SwitchAllOn() const {
    // Also undoes SwitchOff, provided that the columns named there are in kSwitches.
    for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
      scene_.Execute("config.mdb", text::Format(u"UPDATE %s SET %s = 1", one.table, one.column));
  }
  void SwitchOff(std::u16string_view switches) const {
    // Looks at the start of the text only, so one call cannot mix columns of both tables. A switch
    // in a third table needs a condition of its own here.
    const bool is_in_edt = switches.find(u"embedded") == 0 || switches.find(u"checkpdf") == 0;
    scene_.Execute("config.mdb",
                   (is_in_edt ? u"UPDATE edt SET " : u"UPDATE antispam2 SET ") + std::u16string(switches));
  }
  // Why the mail was taken for spam; "" when it was not.
  std::string Send(const Sample& sample) {
    Mail mail = {.text = "Message-ID: <1@example.com>\r\n", .recipients = sample.recipients};
    for (const char* field : {"From: Ann <ann@example.com>\r\n", "To: bob@localhost\r\n", "Subject: Hello\r\n"}) {
      // The name includes its colon, as in "Subject:". Only the sample's header is searched: two
      // Subject fields there replace the ordinary one, while a Subject in the body, as in the
      // night's report, comes on top of it.
      const std::string name(field, std::strchr(field, ':') + 1);
      if (sample.header.find(name) == std::string::npos) mail.text += field;
    }
    mail.text += sample.header + sample.body;
    TestMessage message(*engine_, mail);
    EXPECT_EQ(message.Process(), S_OK);
    const bool is_spam = message.Get(ORVEL_ASEMSGPROPS_SPAM).iVal == VARIANT_TRUE;
    // Makes sure that the verdict comes from header checking and from no other module.
    EXPECT_EQ(message.Get(ORVEL_ASEMSGPROPS_MODULE_NAME).Text(), is_spam ? u"Header Checking" : u"");
    return is_spam ? text::ToUtf8(message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text()) : "";
  }

  framework_testing::ModuleScene scene_;
  testing_support::DnsServer names_;
  std::optional<TestEngine> engine_;
};

TEST_F(HeaderCheckingTest, CatchesWithEachCheckWhatNoOtherOneDoes) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.line);
    // Discards the lines of earlier cases, so that the count below covers just the two mails of
    // this one.
    scene_.NewLines("ase_header_check");
    EXPECT_EQ(Send(c.ordinary), "");
    EXPECT_EQ(Send(c.spam), c.reason);
    EXPECT_THAT(scene_.NewLines("ase_header_check"), Contains(c.line).Times(1));

    // If the spam were still caught now, another check would object to it too, and the case would
    // prove nothing about its own.
    SwitchOff(c.switches);
    scene_.RefreshModules(*engine_);
    EXPECT_EQ(Send(c.spam), "");
    // The next case relies on all checks being on again, in the database and in the running
    // modules.
    SwitchAllOn();
    scene_.RefreshModules(*engine_);
  }
}

}  // namespace
