// Tests of the registry's keys and values.
#include "platform/system/registry.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using sys::RegKey;
using sys::RegRoot;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr auto kMachine = RegRoot::kLocalMachine;

class RegistryTest : public testing::Test {
 protected:
  // A failed Create is only recorded, as ASSERT_EQ cannot be used in a function that returns a
  // value. The test then goes on with whatever key it got.
  RegKey Made(std::u16string_view path) {
    RegKey key;
    EXPECT_EQ(key.Create(kMachine, path), ERROR_SUCCESS);
    return key;
  }
  std::string File() const { return sys::JoinPath(installation_.folder(), sys::kRegistryFile); }

  // GoogleTest builds a fixture object for each test, so this member is constructed anew every
  // time.
  testing_support::TestInstallation installation_;
};

// An expectation that fails in another process does not count in this one. A callback that uses
// EXPECT_* therefore has to return its own verdict, as with !HasFailure().
bool RunInChild(const std::function<bool()>& run) {
  return testing_support::Child(run).Succeeds();
}

// Any error ends the list, not just the one after the last key, so a key that cannot be read looks
// like one without subkeys.
std::vector<std::u16string> Subkeys(const RegKey& key) {
  std::vector<std::u16string> names;
  std::u16string name;
  for (DWORD i = 0; key.EnumKey(i, &name) == ERROR_SUCCESS; ++i) names.push_back(name);
  return names;
}

std::vector<std::u16string> Values(const RegKey& key) {
  std::vector<std::u16string> names;
  std::u16string name;
  DWORD type = 0;
  for (DWORD i = 0; key.EnumValue(i, &name, &type) == ERROR_SUCCESS; ++i) names.push_back(name);
  return names;
}

TEST_F(RegistryTest, FindsNamesWithoutCaseAndShowsThemAsFirstWritten) {
  Made(u"SOFTWARE\\Names\\Übung").SetNumber(u"Größe", 7);
  RegKey key;
  // Besides the other case, the path has a leading, a doubled and a trailing separator, which must
  // not count as empty names.
  ASSERT_EQ(key.Open(kMachine, u"\\software\\NAMES\\\\ÜBUNG\\"), ERROR_SUCCESS);
  EXPECT_EQ(key.Number(u"GRÖßE"), 7u);
  // The capital ẞ has to match ß as well. The write must find the existing value: a second one
  // would show up in the list below.
  EXPECT_EQ(key.SetNumber(u"gröẞe", 8), ERROR_SUCCESS);
  EXPECT_THAT(Values(key), ElementsAre(u"Größe"));
  EXPECT_EQ(key.Number(u"Größe"), 8u);
  EXPECT_THAT(Subkeys(Made(u"software\\names")), ElementsAre(u"Übung"));
}

TEST_F(RegistryTest, ListsInOrderOfCreationAlsoAfterARestart) {
  const RegKey engines = Made(u"Engines");
  for (const auto* name : {u"spf", u"Bayes", u"antispam", u"dnsbl"}) {
    Made(u"Engines\\" + std::u16string(name));
    engines.SetText(name, u"1");
  }
  // Writing under another spelling changes neither the place nor the shown name of a value. A key
  // that is deleted and made again moves to the end with its new spelling, while the value "Bayes"
  // keeps its place, since values and subkeys are separate lists.
  engines.SetText(u"SPF", u"changed");
  EXPECT_EQ(sys::DeleteRegKey(kMachine, u"Engines\\bayes"), ERROR_SUCCESS);
  Made(u"Engines\\bayes");
  const auto check = [&] {
    EXPECT_THAT(Values(engines), ElementsAre(u"spf", u"Bayes", u"antispam", u"dnsbl"));
    EXPECT_THAT(Subkeys(engines), ElementsAre(u"spf", u"antispam", u"dnsbl", u"bayes"));
    return !testing::Test::HasFailure();
  };
  check();
  EXPECT_TRUE(RunInChild(check));
}

TEST_F(RegistryTest, GivesTheRawBytesOfEveryType) {
  struct Case {
    DWORD type;
    std::string written;
    std::string read;
  };
  // Built by count, because a string made from the literal "\0" would end before its first
  // character.
  const std::string zero(1, '\0');
  // Text is filled up to whole two-byte units and then terminated if it is not yet: the single
  // byte "a" gets one zero to complete the unit and two to end it, 4 bytes in all. Text that
  // already ends in a zero unit stays as it is, but REG_MULTI_SZ gets another one, so 4 bytes
  // become 6. The other types come back byte for byte.
  const Case cases[] = {
      {REG_SZ, "a" + zero + "b" + zero, "a" + zero + "b" + zero + zero + zero},
      {REG_SZ, "a" + zero + zero + zero, "a" + zero + zero + zero},
      {REG_SZ, "", zero + zero},
      {REG_EXPAND_SZ, "a", "a" + zero + zero + zero},
      {REG_MULTI_SZ, "a" + zero + zero + zero, "a" + zero + zero + zero + zero + zero},
      {REG_BINARY, "a" + zero + "b", "a" + zero + "b"},
      {REG_BINARY, "", ""},
      {REG_DWORD, "\1\2\3\4", "\1\2\3\4"},
      {REG_DWORD_BIG_ENDIAN, "\1\2\3\4", "\1\2\3\4"},
  };
  const RegKey key = Made(u"Types");
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.type << " " << testing::PrintToString(c.written));
    // Every case overwrites the same unnamed value, so the type has to be replaced together with
    // the bytes.
    ASSERT_EQ(key.Set(u"", c.type, c.written.data(), DWORD(c.written.size())), ERROR_SUCCESS);
    DWORD type = 0;
    DWORD size = 0;
    ASSERT_EQ(key.Query(u"", &type, nullptr, &size), ERROR_SUCCESS);
    EXPECT_EQ(type, c.type);
    // Must hold before the buffer is made from the size. The filler '?' then shows any byte that
    // the second query left out.
    ASSERT_EQ(size, c.read.size());
    std::string data(size, '?');
    EXPECT_EQ(key.Query(u"", nullptr, data.data(), &size), ERROR_SUCCESS);
    EXPECT_EQ(data, c.read);
  }
  EXPECT_EQ(key.Number(u""), 0x01020304u);  // the last one, whose highest byte comes first
  // The value exists but is a number by now, and a typed read does not convert.
  EXPECT_EQ(key.Text(u""), std::nullopt);
}

TEST_F(RegistryTest, LeavesABufferThatIsTooSmallUntouched) {
  const RegKey key = Made(u"Buffers");
  key.SetText(u"name", u"value");
  char buffer[12] = "untouched";
  // "value" takes 5 units and a terminator, 12 bytes, so this is one byte short. The failed query
  // puts 12 into the variable, which is why the same call succeeds the second time.
  DWORD size = 11;
  EXPECT_EQ(key.Query(u"name", nullptr, buffer, &size), ERROR_MORE_DATA);
  EXPECT_EQ(size, 12u);
  EXPECT_STREQ(buffer, "untouched");
  EXPECT_EQ(key.Query(u"name", nullptr, buffer, &size), ERROR_SUCCESS);
}

TEST_F(RegistryTest, TellsWhatIsMissing) {
  RegKey key;
  std::u16string name;
  DWORD size = 0;
  EXPECT_EQ(key.Open(kMachine, u"None"), ERROR_FILE_NOT_FOUND);
  // The failed Open left the key closed, which is a different error from a missing value in an
  // open key.
  EXPECT_EQ(key.Query(u"name", nullptr, nullptr, &size), ERROR_INVALID_HANDLE);
  key = Made(u"Some\\Key");
  EXPECT_EQ(key.Query(u"name", nullptr, nullptr, &size), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(key.DeleteValue(u"name"), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(key.EnumKey(0, &name), ERROR_NO_MORE_ITEMS);
  EXPECT_EQ(key.EnumValue(0, &name, nullptr), ERROR_NO_MORE_ITEMS);

  // "Some" was made on the way to "Some\Key" and still has that subkey. It can go only after the
  // subkey has.
  EXPECT_EQ(sys::DeleteRegKey(kMachine, u"Some"), ERROR_ACCESS_DENIED);
  EXPECT_EQ(sys::DeleteRegKey(kMachine, u"some\\key"), ERROR_SUCCESS);
  EXPECT_EQ(sys::DeleteRegKey(kMachine, u"some\\key"), ERROR_FILE_NOT_FOUND);
  // The object still counts as open, but its key was deleted. A write must fail then and not bring
  // the key back.
  EXPECT_EQ(key.SetNumber(u"name", 1), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(sys::DeleteRegKey(kMachine, u"Some"), ERROR_SUCCESS);
}

TEST_F(RegistryTest, OpensRootsAndTheLocalMachineByItsName) {
  RegKey key;
  EXPECT_EQ(key.Open(RegRoot::kCurrentUser, u""), ERROR_SUCCESS);
  EXPECT_EQ(key.SetNumber(u"mine", 1), ERROR_SUCCESS);
  // The current user's root is the branch of kUsers that is named after the effective user ID, so
  // the value written through one is read through the other.
  EXPECT_EQ(key.Open(RegRoot::kUsers, text::FromUtf8(std::to_string(geteuid()))), ERROR_SUCCESS);
  EXPECT_EQ(key.Number(u"mine"), 1u);
  EXPECT_EQ(key.Open(kMachine, u"", u"\\\\" + sys::ComputerName()), ERROR_SUCCESS);
  EXPECT_EQ(key.Number(u"mine"), std::nullopt);
  // Names under .invalid are reserved and never belong to a real machine.
  EXPECT_EQ(key.Open(kMachine, u"", u"\\\\elsewhere.invalid"), ERROR_BAD_NETPATH);
}

TEST_F(RegistryTest, ShowsAnotherProcessesChangeToAKeyOpenedLongAgo) {
  const RegKey key = Made(u"Engines\\ENGCFG");
  key.SetNumber(u"refresh", 1);
  // The child writes only if it has read the 1, so success proves that changes are seen in both
  // directions.
  EXPECT_TRUE(RunInChild([&] { return key.Number(u"Refresh") == 1u && key.SetNumber(u"Refresh", 2) == 0; }));
  EXPECT_EQ(key.Number(u"refresh"), 2u);
}

// As after a disk was taken away and mounted again.
TEST_F(RegistryTest, FollowsAFileThatWasReplaced) {
  testing_support::TestClock clock;
  const RegKey key = Made(u"Key");
  key.SetNumber(u"Value", 1);
  const std::string copy = File() + ".copy";
  std::filesystem::copy_file(File(), copy);
  key.SetNumber(u"Value", 2);
  // The rename puts a different file under the same name. Whoever kept the old one open would go
  // on reading 2 from it.
  std::filesystem::rename(copy, File());
  // Only a read after this pause has to notice the new file; the test does not ask for it at once.
  clock.Sleep(1000);
  EXPECT_EQ(key.Number(u"Value"), 1u);
}

TEST_F(RegistryTest, KeepsAllOfALargeChangeOrNothing) {
  const RegKey key = Made(u"Large");
  key.SetNumber(u"value", 1);
  const auto change = [&] {
    key.SetNumber(u"value", 2);
    Made(u"Large\\Subkey").SetNumber(u"value", 2);
  };
  // The exception must reach the caller, and both the changed value and the new subkey must be
  // gone afterwards.
  EXPECT_THROW(sys::ChangeRegistryAtOnce([&] {
                 change();
                 throw std::runtime_error("half-way");
               }),
               std::runtime_error);
  EXPECT_EQ(key.Number(u"value"), 1u);
  EXPECT_THAT(Subkeys(key), IsEmpty());
  EXPECT_EQ(sys::ChangeRegistryAtOnce(change), ERROR_SUCCESS);
  // Asked in another process, so that the change is known to be in the file and not just in this
  // process's view.
  EXPECT_TRUE(RunInChild([&] { return key.Number(u"value") == 2u && Subkeys(key).size() == 1; }));
}

TEST_F(RegistryTest, KeepsTheOldOrTheNewValueWhenAWriterIsKilled) {
  // Longer than a page of the file, so that a change is several writes.
  const std::u16string values[] = {std::u16string(20000, u'a'), std::u16string(30000, u'b')};
  const RegKey key = Made(u"Killed");
  // Gives the first round a valid value even if the writer is killed before its first write. The
  // two texts differ in letter and length, so a mixture equals neither.
  key.SetText(u"value", values[0]);
  for (int round = 0; round < 25; ++round) {
    testing_support::Child writer([&]() -> bool {
      for (int i = 0;; ++i) key.SetText(u"value", values[i % 2]);
    });
    // The delay grows from 2000 to 11528 microseconds over the 25 rounds, so that the kill hits
    // different moments of a write. The writer's loop has no end of its own.
    usleep(2000 + round * 397);
    writer.Kill();
    const auto value = key.Text(u"value");
    ASSERT_TRUE(value == values[0] || value == values[1]) << "round " << round;
  }
}

TEST_F(RegistryTest, FailsAndStaysReadableOnAFullDisk) {
  const RegKey key = Made(u"Full");
  key.SetText(u"value", u"old");
  const std::u16string large(200000, u'x');
  {
    // The limit is the file's present size, so the 400000 bytes of the large text cannot fit.
    const testing_support::FullDisk full(*sys::FileSize(File()));
    EXPECT_EQ(key.SetText(u"value", large), ERROR_DISK_FULL);
    EXPECT_EQ(key.Text(u"value"), u"old");
  }
  EXPECT_EQ(key.Text(u"value"), u"old");
  // The same write succeeds once the block above has ended, so the failed one left nothing behind
  // that stands in its way.
  EXPECT_EQ(key.SetText(u"value", large), ERROR_SUCCESS);
}

TEST_F(RegistryTest, OpensForAnAccountThatMayOnlyRead) {
  Made(u"Shared").SetNumber(u"value", 1);
  chmod(File().c_str(), 0444);
  // Without write permission on the folder, no file can be made beside the registry either.
  chmod(installation_.folder().c_str(), 0555);
  EXPECT_TRUE(RunInChild([&] {
    // Root is not bound by permission bits, so the child gives up that account first. It does so
    // in a child because setuid cannot be taken back.
    if (geteuid() == 0 && setuid(65534) != 0) return false;
    RegKey key;
    // Create has nothing to write for a key that exists, so it works here, unlike for the new key
    // below.
    EXPECT_EQ(key.Create(kMachine, u"shared"), ERROR_SUCCESS);
    EXPECT_EQ(key.Number(u"value"), 1u);
    EXPECT_EQ(key.SetNumber(u"value", 2), ERROR_ACCESS_DENIED);
    EXPECT_EQ(key.Create(kMachine, u"new"), ERROR_ACCESS_DENIED);
    return !HasFailure();
  }));
  // Files can be removed from a folder only with write permission on it, unless root does it.
  chmod(installation_.folder().c_str(), 0700);
}

}  // namespace
