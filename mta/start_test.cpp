// How an engine comes up: its list of modules, and what becomes of a start that something is missing for.
#include <gmock/gmock.h>

#include <filesystem>

#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "platform/ado/testing/streams.h"
#include "platform/com/handles.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"

namespace {

using namespace mta_testing;
using testing::HasSubstr;
using testing::MatchesRegex;

constexpr char16_t kConfig[] = u"SOFTWARE\\Orvel\\QL15\\Config";
constexpr char16_t kEngines[] = u"SOFTWARE\\Orvel\\QL15\\Engines";
constexpr char16_t kInbound[] = u"SOFTWARE\\Orvel\\QL15\\Engines\\Inbound";
constexpr char kLog[] = "log/mta.orvel_log.txt";

sys::RegKey Key(const char16_t* path) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, path);
  return key;
}

// The order of the members matters: context is set to 0 before MTA_Init writes the new handle to
// it. The other way round, its initializer would wipe the handle out again. Only a start that
// succeeded is ended, so what a failed one leaves behind stays to be counted.
struct StartedEngine {
  StartedEngine() : result(MTA_INTERFACE::MTA_Init(&context, kSourceSubmission)) {}
  ~StartedEngine() {
    if (SUCCEEDED(result)) MTA_INTERFACE::MTA_Uninit(context);
  }

  DWORD context = 0;
  const LONG result;
};

// What a start that failed could leave behind.
struct Resources {
  // Linux lists an entry for each thread here and, in the next folder, one for each open
  // descriptor. The descriptor that reads the folder counts too, but alike in both snapshots.
  size_t threads = Count("/proc/self/task");
  size_t files = Count("/proc/self/fd");

  static size_t Count(const char* folder) {
    const std::filesystem::directory_iterator entries(folder);
    return size_t(std::distance(begin(entries), end(entries)));
  }
};

class StartTest : public testing::Test {
 protected:
  std::string FileOf(const char* name) const { return sys::JoinPath(installation_.folder(), name); }
  std::string ReadFile(const char* name) const { return sys::ReadWholeFile(FileOf(name)).value_or(""); }

  const EngineInstallation installation_;
};

// By index, and in the order of their entry when it is the same. What is no module is left out.
TEST_F(StartTest, OrdersTheModulesByTheirIndexes) {
  { TestEngine clears_the_list({}); }
  // B (10) comes first, then A and C (both 20) in the order of entry; the upper case of C's
  // library makes no difference. The rest is left out: a missing or unreadable index, -1, 0, a
  // library that is missing or is no module, and an empty name.
  const std::pair<const char16_t*, const char16_t*> kList[] = {
      {u"A", u"20;test_module.dll"},        {u"B", u"10;test_module.dll"},     {u"no index", u"test_module.dll"},
      {u"no number", u"x;test_module.dll"}, {u"below", u"-1;test_module.dll"}, {u"zero", u"0;test_module.dll"},
      {u"no library", u"5;missing.dll"},    {u"no module", u"5;valuebag.dll"}, {u"", u"5;test_module.dll"},
      {u"C", u"20;TEST_MODULE.DLL"},
  };
  for (const auto& [name, definition] : kList) Key(kInbound).SetText(name, definition);
  Key(kConfig).SetNumber(u"logstats", 1);
  // This has to stand before the start, in which each new context takes the next element: B gets
  // "1", A "2" and C "3". The cleared engine left an empty script, and a remainder by its size
  // would divide by zero. As "2" stops the chain, C isn't run and its time below is 0.
  ScriptOf(kSourceSubmission) = {.modules = {{.name = "1"}, {.name = "2", .result = kModuleStop}, {.name = "3"}}};
  const StartedEngine engine;
  ASSERT_EQ(engine.result, S_OK) << installation_.Log();

  MTA_INTERFACE::CMessage message(engine.context);
  // The quote has to be doubled, the tab has to become a blank, and the cut at 480 characters
  // leaves 475 of the 600 x. The pattern below accepts any number of them.
  message.SetIStream(com::NewMemoryStream("Message-ID: a\"b\tc" + std::string(600, 'x') + "\r\n\r\n").get());
  DWORD flags = 0;
  EXPECT_EQ(message.ProcessMessage(&flags), S_OK);
  std::string statistics = ReadFile("log/software_orvel_ql15_engines_inbound.sta");
  std::erase(statistics, '\0');
  EXPECT_THAT(statistics, MatchesRegex("Message-ID,TotalTime,B,A,C\r\n\"a\"\"b cx+\"(,\"[0-9]+\"){3},\"0\"\r\n"));
}

// They get the mail as a message object, which the caller has to bring. Of several interfaces the newest counts.
TEST_F(StartTest, RunsModulesOfTheOlderInterfaces) {
  struct Case {
    const char16_t* module;
    LONG started;
    DWORD flags;
  };
  const Case cases[] = {{u"1;old_module1.dll", S_OK, kEngineDelete},
                        {u"1;old_module2.dll", S_OK, kEngineReject},
                        {u"1;torn_module.dll", E_FAIL, 0}};
  { TestEngine clears_the_list({}); }
  const com::Ptr<IStream> mail = com::NewMemoryStream("Message-ID: 1\r\n\r\n");
  for (const Case& c : cases) {
    Key(kInbound).SetText(u"old", c.module);
    const StartedEngine engine;
    EXPECT_EQ(engine.result, c.started);
    if (FAILED(engine.result)) continue;
    // The old modules answer E_FAIL when they get no mail object, so the first round has to fail
    // and leave the flags at 0.
    for (const bool is_complete : {false, true}) {
      MTA_INTERFACE::CMessage message(engine.context);
      message.SetIStream(mail.get());
      com::Variant object(ado::NewMessage(mail).get());
      if (is_complete) message.setProp(ORVEL_MTA_IMessage, &object);
      DWORD flags = 0;
      EXPECT_EQ(message.ProcessMessage(&flags), is_complete ? S_OK : E_FAIL);
      EXPECT_EQ(flags, is_complete ? c.flags : 0);
    }
  }
}

// Something is missing: the start fails and says what, nothing stays behind, and it works as soon as the thing is back.
TEST_F(StartTest, SaysWhatIsMissing) {
  struct Case {
    std::function<void()> remove;
    std::function<void()> restore;
    const char* log;
  };
  const auto file = [&](const char* name) {
    const std::string path = FileOf(name), hidden = path + ".hidden";
    return Case{[=] { std::filesystem::rename(path, hidden); }, [=] { std::filesystem::rename(hidden, path); }, ""};
  };
  const auto value = [](const char16_t* key, const char16_t* name) {
    // Both forms are read now, while the value is still there, and restore writes back the kind it
    // had: a number when one was found, else text.
    const std::u16string text = Key(key).Text(name).value_or(u"");
    const auto number = Key(key).Number(name);
    return Case{[=] { Key(key).DeleteValue(name); },
                [=] { number ? Key(key).SetNumber(name, *number) : Key(key).SetText(name, text); }, ""};
  };
  const auto expect = [](Case c, const char* log) { return c.log = log, c; };
  { TestEngine makes_the_list({{.name = "any"}}); }
  // The whole table is made before the first removal, so each value is read from a complete setup.
  // "any" is the entry that the engine above left in the registry; without it the chain is empty.
  const Case cases[] = {
      expect(value(kConfig, u"usermode"), "querying registry value [usermode], winerr[2]"),
      expect(value(kEngines, u"1"), "Failed to get Engine ID Value [1]"),
      expect(value(kInbound, u"any"), "No plug-ins in this chain"),
      expect(value(u"SOFTWARE\\Orvel\\QL15\\Engines\\ENGCFG", u"refresh"), "initPolling FAILED"),
      expect(file("registrykey.ini"), "initPolling FAILED"),
      expect(file("m_mta.strings"), "ContextStrings.init FAILED"),
      expect(file("config.mdb"), "config.mdb"),
  };
  for (const Case& c : cases) {
    c.remove();
    // Two cases wait for the same text, so a log kept from the case before could hide that this
    // one logs nothing.
    std::filesystem::remove(FileOf(kLog));
    { StartedEngine first; }
    // One failed start has gone before, so what a process sets up only once is already counted.
    // Ten more then show even a single descriptor lost per start.
    const Resources before;
    for (int again = 0; again < 10; ++again) {
      const StartedEngine engine;
      EXPECT_EQ(engine.result, E_FAIL) << c.log;
      EXPECT_EQ(com::GetHandle(engine.context), nullptr);
      MTA_INTERFACE::CMessage message(engine.context);
      DWORD flags = 0;
      EXPECT_EQ(message.ProcessMessage(&flags), E_FAIL);
      EXPECT_FALSE(message.AddRecipient("ann@localhost", 1));
    }
    EXPECT_THAT(ReadFile(kLog), HasSubstr(c.log));
    const Resources after;
    EXPECT_LE(after.threads, before.threads) << c.log;  // an idle one of the pool may have ended meanwhile
    EXPECT_EQ(after.files, before.files) << c.log;
    c.restore();
    EXPECT_EQ(StartedEngine().result, S_OK) << c.log;
  }
}

}  // namespace
