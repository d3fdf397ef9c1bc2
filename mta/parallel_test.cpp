// Several engines at once, and mail that nobody would send in good faith.
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "contentservers/infofetch/infofetch.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "mta/worksheet.h"
#include "platform/system/wait.h"

namespace {

using namespace mta_testing;

constexpr char kMail[] = "Subject: hello\r\n\r\nbody\r\n";

class ParallelTest : public testing::Test {
 protected:
  const EngineInstallation installation_;
};

// The module of one engine blocks inside its work while ten mails pass the other. Were the two
// engines to share a lock, the loop would never end, because may_go_on is set only behind it.
TEST_F(ParallelTest, GoesOnWhileAnotherEngineIsBlocked) {
  sys::Event is_blocked(true), may_go_on(true);
  const auto block = [&](IPropertyBag*, VARIANT*) {
    is_blocked.Set();
    sys::WaitFor(may_go_on);
  };
  TestEngine blocked({{.name = "slow", .result = kModuleDelete, .work = block}}, kSourceSubmission);
  TestEngine other({{.name = "quick", .result = kModuleReject}}, kSourceOutbound);
  TestMessage waiting(blocked, {.text = kMail});
  std::thread thread([&] { EXPECT_EQ(waiting.Process(), S_OK); });
  // Without this wait the ten mails could be through before the first engine has reached its
  // module, and the test would prove nothing.
  sys::WaitFor(is_blocked);
  for (int i = 0; i < 10; ++i) {
    TestMessage message(other, {.text = kMail});
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(message.flags(), kEngineReject | kEngineModified);
  }
  may_go_on.Set();
  thread.join();
  EXPECT_EQ(waiting.flags(), kEngineDelete | kEngineModified);
}

// One engine takes its messages one by one, whoever brings them.
TEST_F(ParallelTest, TakesMessagesFromManyThreads) {
  // Plain integers without a lock, since the engine itself has to keep the threads apart. Two
  // messages in the module at once could raise the maximum to 2; the yield between the two steps
  // gives another thread the chance.
  int at_work = 0, most_at_work = 0;
  const auto count = [&](IPropertyBag*, VARIANT*) {
    most_at_work = std::max(most_at_work, ++at_work);
    std::this_thread::yield();
    --at_work;
  };
  TestEngine first({{.name = "any", .work = count}}, kSourceSubmission);
  TestEngine second({{.name = "any", .result = kModuleModified}}, kSourceOutbound);
  std::vector<std::thread> threads;
  // Two threads for each engine with 25 messages each, so 50 mails compete for the counting module
  // of the first engine while the second is busy too.
  for (const TestEngine* engine : {&first, &second, &first, &second}) {
    threads.emplace_back([engine] {
      for (int i = 0; i < 25; ++i) {
        TestMessage message(*engine, {.text = kMail});
        EXPECT_EQ(message.Process(), S_OK);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(most_at_work, 1);
}

// Lets a test give the body of Ask as a function.
struct Questions final : Worksheet::Questions {
  explicit Questions(std::function<void()> its_ask) : ask(std::move(its_ask)) {}
  void Ask() override { ask(); }
  const std::function<void()> ask;
};

// The mail that waits has its own place in the chain and its own facts again when it goes on, whoever came in between.
TEST_F(ParallelTest, LetsOthersPassWhileAModuleWaitsForAnswers) {
  sys::Event is_asked(true), may_answer(true);
  bool has_asked = false;
  const auto wait = [&](IPropertyBag* bag, VARIANT*) {
    // The Message-ID is compared first, so the quick mail does not use up has_asked. The slow mail
    // asks on its first run; on its second the flag is set, and the module returns without new
    // questions, which lets the chain go on.
    if (ReadText(bag, ORVEL_MTAMSGPROPS_MESSAGE_ID) != u"<slow>" || std::exchange(has_asked, true)) return;
    const auto ask = [&] {
      // Tells the test that the slow mail has left the chain, and holds it there until the quick
      // one is through. The exception afterwards must not spoil the slow mail, whose Process is
      // still expected to return S_OK.
      is_asked.Set();
      sys::WaitFor(may_answer);
      throw std::runtime_error("a question that fails is the module's affair");
    };
    Worksheet::In(bag)->questions = com::Make<Questions>(ask);
  };
  std::vector<std::u16string> servers;
  const auto read = [&](IPropertyBag* bag, VARIANT*) {
    com::Variant address;
    const auto retriever = ReadProperty(bag, ORVEL_MTA_InfoRetriever)->Object<IInfoRetriever>();
    EXPECT_EQ(retriever->GetProp(infofetch::kGetAllIps, &address), S_OK);
    servers.push_back(address.Text());
  };
  TestEngine engine({{.name = "before"}, {.name = "waits", .work = wait}, {.name = "behind", .work = read}});
  // Drops what was recorded up to here, so that the counts below concern the two mails alone.
  engine.script().calls.clear();
  // The two mails differ in the address of their Received line, by which the last module shows
  // whose facts it was given.
  TestMessage slow(engine, {.text = "Message-ID: <slow>\r\nReceived: from a ([192.0.2.1]) by b\r\n\r\n"});
  std::thread thread([&] { EXPECT_EQ(slow.Process(), S_OK); });
  sys::WaitFor(is_asked);
  TestMessage quick(engine, {.text = "Message-ID: <quick>\r\nReceived: from a ([192.0.2.2]) by b\r\n\r\n"});
  EXPECT_EQ(quick.Process(), S_OK);
  may_answer.Set();
  thread.join();
  EXPECT_THAT(servers, testing::ElementsAre(u"192.0.2.2;", u"192.0.2.1;"));
  const auto runs = [&](const char* call) { return std::ranges::count(engine.script().calls, call); };
  // The quick mail runs each module once. The slow one runs "before" once, "waits" twice and
  // "behind" once, which makes 2, 3 and 2. A chain that started over after the answers would give
  // 3 for "before".
  EXPECT_EQ(runs("before ProcessMessage"), 2);
  EXPECT_EQ(runs("waits ProcessMessage"), 3);
  EXPECT_EQ(runs("behind ProcessMessage"), 2);
}

TEST_F(ParallelTest, SurvivesHostileMail) {
  // A fixed seed gives the same bytes in every run, so a failure can be repeated.
  std::mt19937 random(1);
  const auto bytes = [&](size_t count) {
    std::string text(count, '\0');
    for (char& c : text) c = char(random());
    return text;
  };
  std::string endless_header,
      deep_parts = "Content-Type: multipart/report; report-type=delivery-status; boundary=b\r\n";
  // About 1.2 million bytes of header in 20,000 different fields. The parts below open 2,000
  // multiparts that all use the boundary "b" and are never closed.
  for (int i = 0; i < 20'000; ++i) endless_header += "X-" + std::to_string(i) + ": " + std::string(50, 'x') + "\r\n";
  for (int i = 0; i < 2'000; ++i) deep_parts += "\r\n--b\r\nContent-Type: multipart/mixed; boundary=b\r\n";
  std::vector<std::string> many;
  for (int i = 0; i < 5'000; ++i) many.push_back(bytes(20));
  const Mail mails[] = {
      {.text = ""},
      {.text = bytes(100'000), .sender = bytes(1'000), .recipients = {bytes(1'000), "", "@", "%s%n%100000d"}},
      {.text = endless_header + "\r\n"},
      {.text = "Subject: " + std::string(1'000'000, 'a') + "\r\n\r\n"},
      {.text = "Message-ID: " + std::string(100'000, '%') + "\r\n\r\n"},
      {.text = deep_parts},
      {.text = kMail, .recipients = many},
  };
  TestEngine engine({{.name = "tagger", .result = kModuleModified}});
  // The outcome of the hostile mail itself is left open. What counts is that the same engine then
  // handles an ordinary mail as usual.
  for (const Mail& mail : mails) {
    TestMessage hostile(engine, mail);
    hostile.Process();
    TestMessage next(engine, {.text = kMail});
    EXPECT_EQ(next.Process(), S_OK);
    EXPECT_EQ(next.flags(), kEngineModified);
  }
}

}  // namespace
