// Two engines at once, each with header checking and another module, and thousands of mails that nobody would write:
// damaged ones, and some made to keep a filter busy.
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "modules/framework/testing/module_scene.h"
#include "modules/hdrcheck/switches.h"
#include "mta/properties.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;
using testing::AllOf;
using testing::Each;
using testing::Gt;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;

constexpr int kMails = 1'500;

// Makes mails by chance from a seed, so that a run can be repeated. Each draw changes the
// generator and nothing locks it, so every thread needs an object of its own.
class Mails {
 public:
  explicit Mails(unsigned seed) : random_(seed) {}

  // Up to 7 fields, then a single body or a multipart one of up to 3 parts, and then up to 3
  // damages. These come last and hit the finished text, so that header lines and boundaries suffer
  // too.
  Mail Next() {
    std::string text = "Message-ID: <" + std::to_string(random_()) + "@example.com>\r\n";
    for (size_t fields = random_() % 8; fields > 0; --fields) text += Pick(kFields) + "\r\n";
    if (random_() % 2 == 0) {
      text += "\r\n" + Body();
    } else {
      text += "Content-Type: multipart/mixed; boundary=b\r\n\r\n";
      for (size_t parts = random_() % 4; parts > 0; --parts) text += "--b\r\n" + Pick(kTypes) + "\r\n\r\n" + Body();
      text += "--b--\r\n";
    }
    for (size_t damages = random_() % 4; damages > 0; --damages) Damage(&text);
    std::vector<std::string> recipients(random_() % 5, "bob@localhost");
    return {.text = text, .recipients = recipients};
  }

 private:
  using Pieces = std::vector<std::string>;

  const std::string& Pick(const Pieces& pieces) { return pieces[random_() % pieces.size()]; }

  std::string Body() {
    std::string body;
    for (size_t pieces = random_() % 6; pieces > 0; --pieces) {
      const std::string& piece = Pick(kPieces);
      // Two times in three a piece comes once. Otherwise it comes up to 199 times or, in one such
      // case of 20, up to 4,999 times: long runs of "<img " or "href" are what a careless search
      // is slow on.
      for (size_t count = random_() % 3 == 0 ? random_() % (random_() % 20 == 0 ? 5'000 : 200) : 1; count > 0; --count)
        body += piece;
    }
    return body + "\r\n";
  }

  void Damage(std::string* text) {
    // The text may not be empty here, as the place is a remainder of its size. Erasing beyond the
    // end is cut short by erase itself.
    const size_t at = random_() % text->size(), size = random_() % 50;
    if (random_() % 2 == 0) {
      text->erase(at, size);
    } else {
      text->insert(at, size, char(random_()));
    }
    // Keeps the text fit for the next damage, which needs at least one character.
    if (text->empty()) *text = "x";
  }

  // Among them are a bracket that is never closed, =00 for a zero byte, and base64 that decodes to
  // three bytes FF, which are not valid UTF-8.
  const Pieces kFields = {"From: Ann <ann@example.com>",
                          "From: \"Ann, <\" <ann.@example.com",
                          "From: =?x?q?=00?=",
                          "To: bob@localhost, \"B, C\" <c@localhost>",
                          "Cc: ,,,<@>,",
                          "Subject: cheap watches for Bob",
                          "Subject: =?utf-8?b?////?=",
                          "X-ORVEL-FETCHWELL: x",
                          "Content-Type: text/html; charset=koi8-r",
                          "Content-Type: text/plain; charset=\"\"",
                          "Content-Transfer-Encoding: base64"};
  const Pieces kTypes = {"Content-Type: text/html",
                         "Content-Type: image/gif; name=a.gif\r\nContent-ID: <1>",
                         "Content-Type: application/pdf; name=\"a.pdf\"",
                         "Content-Disposition: attachment; filename=a.zip",
                         "Content-Type: multipart/alternative; boundary=c",
                         "Content-Type: text/plain; charset=nonsense"};
  // Bits of what the searches look for. Chance joins them into links and tags that are whole,
  // broken off or begun again and again.
  const Pieces kPieces = {"Hello, ",
                          "www.",
                          "www.example.com ",
                          "http",
                          "https://3232235777/ ",
                          "href\n\n\n",
                          "href =\"",
                          "<a href=http://ann@example.com>",
                          "<img ",
                          "<body ",
                          "src=",
                          ".png",
                          "background=",
                          "</body>",
                          "<script>",
                          "<!--",
                          "%00%41%",
                          "\"",
                          "\r\n",
                          "/Count 1 /MediaBox [0 0 1 1]"};
  std::mt19937 random_;
};

TEST(ParallelTest, TwoChainsJudgeWhateverComes) {
  framework_testing::ModuleScene scene;
  testing_support::DnsServer names;
  scene.Execute("config.mdb",
                u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  // Goes by the module's own table, so that a check added there is switched on here as well.
  for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
    scene.Execute("config.mdb", text::Format(u"UPDATE %s SET %s = 1", one.table, one.column));
  // Has to follow the loop, which may set the same columns to 1.
  scene.Execute("config.mdb",
                u"UPDATE antispam2 SET checkemptyfrom = 0, checkemailformat = 0, checkvalidto = 0, "
                u"remoteimage_bytecount = 1000");
  scene.Execute("config.mdb", u"INSERT INTO antispam2_charsets VALUES (5)");
  names.Set("example.com", net::DnsType::kA, {{{"example.com", net::DnsType::kA, 60, {"192.0.2.1"}}}});

  const std::vector<std::string> modules = {"hdrcheck", "other_module"};
  // Atomic, as both threads add to them.
  std::atomic<int> answered = 0, spam = 0;
  {
    // Declared ahead of the threads, which refer to them, and gone at the end of the block, before
    // the logs are read.
    const TestEngine engines[] = {TestEngine({}, kSourceSubmission, modules), TestEngine({}, kSourceOutbound, modules)};
    std::vector<std::thread> threads;
    for (const TestEngine& engine : engines) {
      // The seed is worked out before the new thread is added, so the two threads get 1 and 2 and
      // different mails.
      threads.emplace_back([&, seed = unsigned(threads.size() + 1)] {
        Mails mails(seed);
        for (int i = 0; i < kMails; ++i) {
          TestMessage message(engine, mails.Next());
          answered += message.Process() == S_OK;
          spam += message.Get(ORVEL_ASEMSGPROPS_SPAM).iVal == VARIANT_TRUE;
        }
      });
    }
    // Destroying a thread that has not been joined would end the program.
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(answered, 2 * kMails);
  // More than 150 and fewer than 2,700 of the 3,000 mails: with nearly the same verdict for all,
  // the test would say little about the checks.
  EXPECT_GT(spam, kMails / 10);
  EXPECT_LT(spam, 2 * kMails * 9 / 10);
  // Though two engines write at once, neither log may have a line marked as another module's. The
  // least size makes sure that there is something to look at.
  for (const char* log : {"ase_header_check", "other_module"}) {
    EXPECT_THAT(scene.NewLines(log), AllOf(SizeIs(Gt(1'000)), Each(Not(StartsWith("of another module: ")))));
  }
}

}  // namespace
