// Opening logs: option lists, places, levels, settings, callbacks, and the process default.
#include <unistd.h>

#include "common/log/log_test.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"

namespace logging {
namespace {

using testing::ElementsAre;

// One call of LogInitVA. There may be fewer values than names, which some cases rely on.
struct OptionCase {
  const char* options;
  std::vector<text::Arg> values;
  const char* file;  // below the installation; null when the open fails
};

class OptionLists : public LogTest {};

// The cases that open show that letter case and blanks in names do not matter, that an unknown or
// empty name still uses up its value, and that %stop ends the list, so the %locking after it needs
// no value. The others fail for places that exclude each other, a registry key without its root,
// numbers out of range, a value of the wrong kind, or a missing source, file or value.
TEST_F(OptionLists, GiveEachNameTheValueAtItsPlace) {
  const OptionCase kCases[] = {
      {"%Source; %CSV Log Name; %Output Type; %Locking", {"A1", "one", 2, 1}, "one.orvel_log.txt"},
      {"%locking;%csvlimit;%csvlogname;%source", {2, 0, u"two.csv", u"A1"}, "two.csv"},
      {"%source;%colour;%csvlogname", {"A1", "red", "three.log"}, "three.log"},
      {"%source;;%csvlogname;", {"A1", 0, "four.log"}, "four.log"},
      {"%source;%csvlogname;%stop;%locking", {"A1", "five.log", 3}, "five.log"},
      {"%source;%csvlogname;%productregistry", {"A1", "six.log", "HKLM\\SOFTWARE\\Orvel\\QL15"}, "log/six.log"},
      {"%source;%csvlogname;%productregistry", {"A1", "x.log", "SOFTWARE\\Orvel\\QL15"}, nullptr},
      {"%source;%csvlogname;%productregistry;%productdirectory", {"A1", "x.log", "HKLM\\X", "/tmp"}, nullptr},
      {"%source;%csvlogname;%csvlogpath", {"A1", "x.log", "/tmp/x.log"}, nullptr},
      {"%source;%csvlogname;%locking", {"A1", "x.log", 3}, nullptr},
      {"%source;%csvlogname;%outputtype", {"A1", "x.log", 1}, nullptr},
      {"%source;%csvlogname", {static_cast<const char*>(nullptr), "x.log"}, nullptr},
      {"%source;%csvlogname", {"A1", 5}, nullptr},
      {"%source;%csvlogname", {"A1"}, nullptr},
      {"%csvlogname", {"x.log"}, nullptr},
      {"%source", {"A1"}, nullptr},
      {"", {}, nullptr},
      {nullptr, {}, nullptr},
  };
  sys::RegKey config;
  config.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\config");
  config.SetText(u"logdir", text::Format(u"%S", Path("log")));
  // Without this file, a log that names no registry key does not find the folder set above and
  // lies in the installation folder. Only "six.log", which names the key, goes to "log".
  sys::DeleteFile(Path(sys::kRegistryKeyFile));
  for (const OptionCase& c : kCases) {
    SCOPED_TRACE(c.options ? c.options : "null");
    LogContext* log = nullptr;
    ASSERT_EQ(LogInitVA(&log, c.options, c.values) != 0, c.file != nullptr);
    // A failed open must leave the caller's pointer null.
    ASSERT_EQ(log != nullptr, c.file != nullptr);
    if (!c.file) continue;
    EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "here"));
    LogClose(log);
    EXPECT_THAT(Entries(Path(c.file)), ElementsAre("here"));
  }
}

class ExplicitOpens : public LogTest {};

// Goes through the three places in turn: a full path, the log folder from the registry, and the
// installation folder once the registry key is no longer found. None of the names has a dot, so
// each gets the extension.
TEST_F(ExplicitOpens, TakeAFullPathOrANameInTheLogFolder) {
  const auto write = [](const std::string& path) {
    LogContext* log = nullptr;
    EXPECT_TRUE(LogInitExA("A1", path.c_str(), kLogToFile, 3, 0x500000, nullptr, 1, &log));
    EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "here"));
    LogClose(log);
  };
  write("path://" + Path("temp/A1"));
  EXPECT_THAT(Entries(Path("temp/A1.orvel_log.txt")), ElementsAre("here"));

  sys::RegKey config;
  config.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\config");
  // The slash at the end must make no difference to the path.
  config.SetText(u"logdir", text::Format(u"%S", Path("log/")));
  write("mta");
  EXPECT_THAT(Entries(Path("log/mta.orvel_log.txt")), ElementsAre("here"));

  // The same name now leads to another file, so the folder has to be looked up at each open and
  // not kept from the one before.
  sys::DeleteFile(Path(sys::kRegistryKeyFile));
  write("mta");
  EXPECT_THAT(Entries(Path("mta.orvel_log.txt")), ElementsAre("here"));
}

// One reason for each failure: outputs 1 has neither the file bit 2 nor the callback bit 4, level
// 4 is the buffered mode, locking 3 is not accepted, and 513 characters are one more than a source
// may have.
TEST_F(ExplicitOpens, FailWithoutAnOutputAndInTheBufferedMode) {
  LogContext* log = nullptr;
  EXPECT_FALSE(LogInitExA("A1", "x", 1, 1, 0, nullptr, 1, &log));
  EXPECT_FALSE(LogInitExA("A1", "x", kLogToFile, kLogErrorContext, 0, nullptr, 1, &log));
  EXPECT_FALSE(LogInitExA("A1", "x", kLogToFile, 1, 0, nullptr, 3, &log));
  EXPECT_FALSE(LogInitExA("A1", std::string(513, 'x').c_str(), kLogToFile, 1, 0, nullptr, 1, &log));
  EXPECT_FALSE(log);
}

class Levels : public LogTest {
 protected:
  // The highest level that is written; 0 when nothing is.
  static DWORD Highest(LogContext* log, const std::string& path) {
    // Removes what earlier calls wrote. The context stays open meanwhile, so the log has to create
    // its file again for the next entry.
    sys::DeleteFile(path);
    // A dropped entry counts as a success, so all four writes must return true. Each text is its
    // own level, which makes the last entry in the file the highest one written.
    for (const DWORD level : {1, 2, 3, 4}) EXPECT_TRUE(LogWriteA(log, kLogInfo, level, nullptr, 0, "%d", level));
    const std::vector<std::string> entries = Entries(path);
    return entries.empty() ? 0 : std::stoul(entries.back());
  }
};

TEST_F(Levels, FollowTheDebugSettingUntilTheyAreSet) {
  // Pairs a "debug" value with the highest level it lets through. "x1y" counts as on, while "10"
  // and an empty value count as off.
  for (const auto& [debug, highest] : {std::pair("0", 1), {"1", 3}, {"x1y", 3}, {"10", 1}, {"", 1}}) {
    SCOPED_TRACE(debug);
    sys::WriteIniValue(Path("orvel_log.ini"), "A1", "debug", debug);
    LogContext* log = nullptr;
    // The %loglevel of 2 must have no effect: the level found is 1 or 3, as the setting says.
    ASSERT_TRUE(LogInitA(&log, "%source;%loglevel;%csvlogname", "A1", 2, "level.txt"));
    EXPECT_EQ(Highest(log, Path("level.txt")), DWORD(highest));
    for (const DWORD level : {0, 2, 3, 7}) {
      LogSetLevel(log, level);
      // 0, 2 and 3 apply as they are, with 0 writing nothing; 7 is out of range and gives level 1.
      EXPECT_EQ(Highest(log, Path("level.txt")), level > 3 ? 1 : level);
    }
    // Goes back from a level set by hand to the one of the setting.
    LogSetLevel(log, kLogDebugSetting);
    EXPECT_EQ(Highest(log, Path("level.txt")), DWORD(highest));
    LogClose(log);
  }
}

// Each place is asked before the ones set earlier here, so the answer changes with every step.
TEST_F(Levels, FindTheDebugSettingInTheFirstPlaceThatHasIt) {
  const std::string ini = Path("orvel_log.ini");
  const auto set_in_registry = [](sys::RegRoot root, std::u16string_view key, DWORD debug) {
    sys::RegKey config;
    config.Create(root, std::u16string(key) + u"\\config");
    config.SetNumber(u"debug", debug);
  };
  // Ordered from the place asked last to the one asked first. Settings pile up, as no step removes
  // an earlier one.
  const std::pair<const char*, std::function<void(DWORD)>> kPlaces[] = {
      {"registrykey.ini",
       [&](DWORD debug) {
         sys::WriteIniValue(Path(sys::kRegistryKeyFile), "registrykey", "usekey", "SOFTWARE\\a");
         set_in_registry(sys::RegRoot::kLocalMachine, u"SOFTWARE\\a", debug);
       }},
      {"default section", [&](DWORD debug) { sys::WriteIniValue(ini, "default", "debug", std::to_string(debug)); }},
      {"default section's registry key",
       [&](DWORD debug) {
         // The blanks around the value and, further down, the root in small letters must be
         // accepted as well.
         sys::WriteIniValue(ini, "default", "regroot", " HKCU\\SOFTWARE\\b ");
         set_in_registry(sys::RegRoot::kCurrentUser, u"SOFTWARE\\b", debug);
       }},
      {"own section", [&](DWORD debug) { sys::WriteIniValue(ini, "A1", "debug", std::to_string(debug)); }},
      {"own section's registry key",
       [&](DWORD debug) {
         sys::WriteIniValue(ini, "A1", "regroot", "hklm\\SOFTWARE\\c");
         set_in_registry(sys::RegRoot::kLocalMachine, u"SOFTWARE\\c", debug);
       }},
  };
  // Flipped before each step, so the five places get 1, 0, 1, 0, 1 and the highest levels are 3,
  // 1, 3, 1, 3. A place that was not asked before the earlier ones would leave the previous answer
  // standing.
  DWORD debug = 0;
  for (const auto& [place, set] : kPlaces) {
    SCOPED_TRACE(place);
    set(debug = !debug);
    LogContext* log = nullptr;
    ASSERT_TRUE(LogInitA(&log, "%source;%csvlogpath", "A1", Path("level.txt")));
    EXPECT_EQ(Highest(log, Path("level.txt")), debug ? 3u : 1u);
    LogClose(log);
  }
  // The last step left debug on, so a highest level of 1 proves that a key given as an option
  // comes before all five places. This key names no log folder, which keeps level.txt in the
  // installation folder.
  set_in_registry(sys::RegRoot::kLocalMachine, u"SOFTWARE\\d", 0);
  LogContext* log = nullptr;
  ASSERT_TRUE(LogInitA(&log, "%source;%csvlogname;%productregistry", "A1", "level.txt", "HKLM\\SOFTWARE\\d"));
  EXPECT_EQ(Highest(log, Path("level.txt")), 1u);
  LogClose(log);
}

// What the callbacks of one context were called with.
std::vector<std::string> calls;
// What the open and write callbacks return; a test sets it to 0 to make them fail. The close
// callback returns 0 regardless.
int callback_result = 1;

// Each way of opening has a callback in one width only, so a narrow open by options has to reach
// the wide one and a wide explicit open the narrow one. Writes have both, and the recorded words
// tell which was called.
const LogCallbacks kCallbacks = {
    .open_a =
        [](const char* source, const char* path, DWORD value, void*) {
          calls.push_back(text::Format("open %s %s %d", source, path, value));
          return callback_result;
        },
    .open_w = nullptr,
    .close =
        [](void*) {
          calls.push_back("close");
          return 0;
        },
    .write_a =
        [](void*, DWORD type, DWORD level, const void*, DWORD length, const char* text) {
          calls.push_back(text::Format("write %d %d %d %s", type, level, length, text));
          return callback_result;
        },
    .write_w =
        [](void*, DWORD type, DWORD level, const void*, DWORD length, const char16_t* text) {
          calls.push_back(text::Format("wide write %d %d %d %S", type, level, length, text));
          return callback_result;
        },
    .reserved = nullptr,
    .open_options_a = nullptr,
    .open_options_w =
        [](void*, const char16_t*, text::Args values) {
          calls.push_back(text::Format("open with %d values", values.size()));
          return callback_result;
        },
};

class Callbacks : public LogTest {
 protected:
  // The record and the result are globals that outlive a test, so each test starts by resetting
  // them.
  Callbacks() {
    calls.clear();
    callback_result = 1;
  }
};

TEST_F(Callbacks, GetWhatIsWritten) {
  LogContext* log = nullptr;
  ASSERT_TRUE(LogInitExA("A1", "name", kLogToCallbacks, 1, 5, &kCallbacks, 1, &log));
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, "abc", 3, "%s", "narrow"));
  EXPECT_TRUE(LogWriteW(log, kLogWarning, 1, nullptr, 0, u"%s", u"wide"));
  // Without a debug setting the level is 1, so this entry is dropped: the call succeeds, but no
  // callback hears of it.
  EXPECT_TRUE(LogWriteA(log, kLogInfo, 3, nullptr, 0, "dropped"));
  callback_result = 0;
  EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 0, "refused"));
  LogClose(log);
  // The refused entry is on record because the callback ran; its 0 only became the result of the
  // write. The 5 passed as the size limit reaches the open callback unchanged.
  EXPECT_THAT(calls, ElementsAre("open A1 name 5", "write 0 1 3 narrow", "wide write 1 1 0 wide", "write 0 1 0 refused",
                                 "close"));
}

TEST_F(Callbacks, CanRefuseAnOpen) {
  callback_result = 0;
  LogContext* log = nullptr;
  EXPECT_FALSE(LogInitExA("A1", "name", kLogToCallbacks, 1, 5, &kCallbacks, 1, &log));
  EXPECT_FALSE(LogInitW(&log, u"%source;%outputtype;%userfunctions", "A1", 4, &kCallbacks));
  // No "close" follows, so a context whose open was refused must not call the close callback.
  EXPECT_THAT(calls, ElementsAre("open A1 name 5", "open with 3 values"));
}

class ProcessDefault : public LogTest {};

// Follows the default through its life: writes fail before it is opened and after it is closed,
// and a second open is refused in between. The warning at level 2 succeeds both times but reaches
// the file only after the level is raised from 1 to 2.
TEST_F(ProcessDefault, TakesEntriesWithoutAContext) {
  EXPECT_FALSE(LogDefaultError1A(nullptr, 0, "nobody listens"));
  ASSERT_TRUE(LogInitA(nullptr, "%source;%csvlogname", "A1", "default.txt"));
  EXPECT_FALSE(LogInitA(nullptr, "%source;%csvlogname", "A1", "second.txt"));
  EXPECT_TRUE(LogDefaultError1A(nullptr, 0, "%d", 1));
  EXPECT_TRUE(LogDefaultWarning2A(nullptr, 0, "above the level"));
  LogSetLevel(nullptr, 2);
  EXPECT_TRUE(LogDefaultWarning2W(nullptr, 0, u"%d", 2));
  LogClose(nullptr);
  EXPECT_FALSE(LogDefaultError1A(nullptr, 0, "nobody listens"));
  EXPECT_THAT(Entries(Path("default.txt")), ElementsAre("1", "2"));
}

TEST_F(ProcessDefault, StaysUnusableAfterAFailedOpenUntilItIsClosed) {
  // Fails for want of a file, yet leaves its context in place as the default. The next open is
  // complete and still fails for that reason alone.
  EXPECT_FALSE(LogInitA(nullptr, "%source", "A1"));
  EXPECT_FALSE(LogInitA(nullptr, "%source;%csvlogname", "A1", "default.txt"));
  EXPECT_FALSE(LogDefaultError1A(nullptr, 0, "lost"));
  LogClose(nullptr);
  EXPECT_TRUE(LogInitA(nullptr, "%source;%csvlogname", "A1", "default.txt"));
  LogClose(nullptr);
}

// The static library and the shared one live in this process side by side.
TEST_F(ProcessDefault, BelongsToOneCopyOfTheLibrary) {
  ASSERT_TRUE(LogInitA(nullptr, "%source;%csvlogname", "A1", "default.txt"));
  std::string error;
  const sys::Module shared = sys::Module::Load("orvel_log.dll", &error);
  ASSERT_TRUE(shared.is_loaded()) << error;
  // Both exports are called through the signature of LogWriteVA. They must fail because the
  // default opened above belongs to the static copy, and the shared one has none.
  for (const WORD ordinal : {13, 34}) {
    const auto write = shared.Find<decltype(LogWriteVA)>(ordinal);
    ASSERT_TRUE(write);
    EXPECT_FALSE(write(nullptr, kLogError, 1, nullptr, 0, "for no one", {}));
  }
  EXPECT_TRUE(LogDefaultError1A(nullptr, 0, "for the static one"));
  LogClose(nullptr);
  // A single entry shows that nothing from the shared copy got into the static copy's file.
  EXPECT_THAT(Entries(Path("default.txt")), ElementsAre("for the static one"));
}

}  // namespace
}  // namespace logging
