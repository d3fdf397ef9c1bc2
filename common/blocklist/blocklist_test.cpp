// The phishing block list's file, records and lock.
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "common/blocklist/file_lock.h"
#include "common/blocklist/lookup.h"
#include "common/blocklist/record.h"
#include "common/blocklist/testing/records.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

using blocklist::BlocklistLookup;
using blocklist_testing::Record;
using orvelBerkelyDB::libORVELBDBds;
using testing::ElementsAre;

class BlocklistTest : public testing::Test {
 protected:
  // Loading again adds to what the store holds, and the test with many changes relies on it.
  void Load(const std::string& content) {
    sys::ReplaceFile(path_, content);
    ASSERT_TRUE(store_.Load(path_));
  }
  // Get gives an empty value for an unknown key and for a removed one, so both read as "missing"
  // here.
  std::string Value(const std::string& key) const {
    return store_.Get(key).empty() ? "missing" : std::string(store_.Get(key));
  }

  const testing_support::TestInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "blocklist.txt");
  orvelBerkelyDB::orvelBDB store_;
};

TEST_F(BlocklistTest, ReadsItsFileLineByLine) {
  const std::string filling(6140, 'x');
  // The second line of "a" wins and keeps its inner tab, an empty value removes "b", and a line
  // without a tab is passed over. One \r before the newline is dropped, a second belongs to the
  // value. A line is cut after 6142 bytes, here "d", the tab and 6140 times x, so "e" begins a new
  // one.
  Load("a\t1\na\t2\t3\r\nb\t1\nb\t\nno tab\n\tnameless\nc\tcr\r\r\nd\t" + filling + "e\trest\nf\tlast");
  EXPECT_THAT((std::vector{Value("a"), Value("b"), Value(""), Value("c"), Value("d"), Value("e"), Value("f")}),
              ElementsAre("2\t3", "missing", "nameless", "cr\r", filling, "rest", "last"));
  // The keys a, c, d, e, f and the empty one are left.
  EXPECT_EQ(store_.size(), 6);

  EXPECT_FALSE(store_.Load(path_, true));
  EXPECT_FALSE(store_.Load(installation_.folder()));
  EXPECT_FALSE(store_.Load(path_ + ".missing"));
  EXPECT_EQ(sys::LastError(), ERROR_FILE_NOT_FOUND);
}

TEST_F(BlocklistTest, SavesWhatManyChangesHaveLeft) {
  std::map<std::string, std::string> expected;
  // The generator starts from its default seed, so each run makes the same changes.
  std::minstd_rand random;
  for (int file = 0; file < 4; ++file) {
    std::string lines;
    for (int line = 0; line < 2000; ++line) {
      // 8000 lines share 3000 keys, so many keys are set, removed and set again. About one value
      // in three is empty, which removes the key.
      const std::string key = std::to_string(random() % 3000), value = random() % 3 ? std::to_string(line) : "";
      lines += key + "\t" + value + "\n";
      expected[key] = value;
    }
    Load(lines);
  }
  // Removed keys are dropped only now, since a later line may have set them again.
  std::erase_if(expected, [](const auto& entry) { return entry.second.empty(); });
  std::string saved;
  for (const auto& [key, value] : expected) {
    EXPECT_EQ(Value(key), value);
    // The saved file is sorted by key and has \r\n at its line ends, although the lines were
    // loaded with \n alone.
    saved += key + "\t" + value + "\r\n";
  }
  EXPECT_EQ(store_.size(), expected.size());
  ASSERT_TRUE(store_.Save(path_));
  EXPECT_EQ(sys::ReadWholeFile(path_), saved);
}

TEST(BlocklistHost, IsCleanedAndSplit) {
  EXPECT_THAT(BlocklistLookup::SplitHost("http://ann:x@WWW.Example.com:80/a.b"), ElementsAre("www", "example", "com"));
  // Empty labels, control characters and bytes beyond ASCII vanish, while %2e turns into a dot and
  // so parts "b" from "c".
  EXPECT_THAT(BlocklistLookup::SplitHost("http://.a.\x01.b\xE4%2ec./"), ElementsAre("a", "b", "c"));
  // These escapes stay as they are, but for the lower case of their digits.
  EXPECT_THAT(BlocklistLookup::SplitHost("http://a%20%25%7C/"), ElementsAre("a%20%25%7c"));
  // Without a scheme no host is found, and the result is a single empty part.
  EXPECT_THAT(BlocklistLookup::SplitHost("example.com/a"), ElementsAre(""));
}

TEST_F(BlocklistTest, CoversLinksByThePatternsOfTheirHosts) {
  // Stray characters within a record must be passed over, for spaced.com is still to hit.
  std::string spaced = Record("spaced.com", "/x");
  spaced.insert(40, " *=");
  Load(Record("bank.com", "/never\t(?i)^https?://[^/]+/login\\d") + Record("www.bank.com", "/www$") +
       Record("all.com", "/a\t") + Record("2.1", "/ip") + Record("broken.com", "(\t.") + Record("bytes.com", "\xE4+$") +
       Record("slow.com", "^http://slow\\.com/(a+)+$") + Record("perl.com", "/(\\w+)/\\1$\t\\<login\\>") +
       Record("other.com", ".", "ANOTHER1") + blocklist::RecordKey("QUILLON1", "short.com") + "\tQUJD\n" + spaced);
  const std::pair<const char*, const char*> cases[] = {
      {"http://bank.com/login1", "hit"},    {"https://a.WWW.bank.com/login2", "hit"},
      {"http://bank.com/LOGIN1", "none"},   {"http://www.bank.com/www", "hit"},
      {"http://bank.com/www", "none"},      {"http://xbank.com/login1", "none"},
      {"http://all.com/", "hit"},           {"http://192.0.2.1/ip", "hit"},
      {"http://broken.com/", "failure"},    {"http://bytes.com/\xE4", "hit"},
      {"http://other.com/", "none"},        {"http://short.com/", "none"},
      {"http://spaced.com/x", "hit"},       {"http://slow.com/aaaaaaaaaaaaaaaaaaaaaaaaaaaa!", "none"},
      {"http://perl.com/ab/ab", "hit"},     {"http://perl.com/ab/abc", "none"},
      {"http://perl.com/a?login=b", "hit"}, {"http://perl.com/logins", "none"},
  };
  BlocklistLookup lookup(store_, "QUILLON1");
  for (const auto& [url, expected] : cases) {
    // A broken pattern must raise a failure and not pass for "none". The same lookup goes on to
    // serve the cases after it.
    try {
      EXPECT_STREQ(lookup.is_phish(url, lookup.CollectPatterns(lookup.SplitHost(url))) ? "hit" : "none", expected)
          << url;
    } catch (const blocklist::LookupFailure& failure) {
      EXPECT_STREQ("failure", expected) << failure.what();
    }
  }
}

TEST_F(BlocklistTest, HasALockThatOutlivesNoOwner) {
  EXPECT_EQ(orvelBerkelyDB::MutexNameFromPath("/Data/a:b@c\\d|E.txt"), "!data!a!b!c!d!e.txt");
  testing_support::Child writer([&] {
    libORVELBDBds lock;
    lock._lock(path_);
    // The file is written only under the lock, so its appearance tells the parent that the lock is
    // taken.
    sys::ReplaceFile(path_, "");
    return pause() == 0;
  });
  while (!sys::FileExists(path_)) std::this_thread::yield();
  libORVELBDBds lock;
  // The stop flag is already set, so the wait gives up after its first try.
  EXPECT_EQ(lock._lock(path_, true), E_ABORT);
  writer.Kill();
  // The child was killed without unlocking, and the lock must still pass on to the next one.
  EXPECT_EQ(lock._lock(path_), S_OK);
  EXPECT_EQ(lock._unlock(), S_OK);
}

}  // namespace
