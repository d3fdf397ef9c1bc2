// Damaged and hostile files end quickly, with a clear error and in little memory, and leave nothing behind.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "contentservers/tnefsplit/rtf_text.h"
#include "contentservers/tnefsplit/testing/msg_writer.h"
#include "contentservers/tnefsplit/testing/tnef_writer.h"
#include "contentservers/tnefsplit/testing/unpack.h"
#include "platform/com/stream.h"

// The sanitizers end a test that asks for more memory at once than any of these small files may take.
extern "C" const char* __asan_default_options() {
  // With 0 the allocator ends the process at such a request. A null could pass for an ordinary
  // failure of the plug-in.
  return "max_allocation_size_mb=32:allocator_may_return_null=0";
}
extern "C" const char* __tsan_default_options() {
  return "max_allocation_size_mb=32:allocator_may_return_null=0";
}

namespace {

using namespace tnefsplit;

using namespace outlook;
using testing::AnyOf;

// Without a sanitizer the system refuses what goes beyond it.
class MemoryLimit {
 public:
  MemoryLimit() {
    getrlimit(RLIMIT_AS, &before_);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    size_t pages = 0;
    // The first number is the size of the address space in pages. The limit lies 64 MB above it:
    // 25600 pages of 4096 bytes are 100 MB and give 164 MB. The sanitizers reserve far more
    // address space than that, so it is left out for them.
    std::ifstream("/proc/self/statm") >> pages;
    // Only the soft limit changes. The hard one stays, as a lowered one could not be raised again
    // by the destructor.
    const rlimit limit{pages * sysconf(_SC_PAGESIZE) + (64 << 20), before_.rlim_max};
    setrlimit(RLIMIT_AS, &limit);
#endif
  }
  ~MemoryLimit() {
    setrlimit(RLIMIT_AS, &before_);
  }

 private:
  rlimit before_;
};

class DamageTest : public testing::Test {
 protected:
  // Whatever the file holds, the plug-in comes back with a status.
  LONG Try(const std::string& data, LONG kind = PACKITEM_TYPE_TNEF, bool reads_on = false) {
    const Unpacked unpacked =
        Unpack(*plugin_, data, {.kind = kind, .stop_on_corruption = !reads_on, .reads_on = reads_on});
    EXPECT_THAT(unpacked.status,
                AnyOf(PACKITEM_ERROR_NONE, PACKITEM_ERROR_FAILED, PACKITEM_ERROR_CORRUPT, PACKITEM_ERROR_BYTE_LIMIT));
    // Running into the memory limit would otherwise look like any other failed unpacking.
    EXPECT_NE(unpacked.raw_error, E_OUTOFMEMORY);
    // The tests look at these counts afterwards, to see that their changes led to both good and
    // bad ends.
    ++statuses_[unpacked.status];
    return unpacked.status;
  }
  // The unpacked items are local to Try and gone by now, so a file still in the folder was left
  // behind.
  void TearDown() override { EXPECT_TRUE(std::filesystem::is_empty(installation_.temp_folder())); }

  const PluginInstallation installation_;
  const com::Ptr<IUnpackingPlugin2> plugin_ = installation_.NewPlugin();
  // Declared after the plug-in, so that loading it does not count against the limit, and lifted
  // before the plug-in goes.
  const MemoryLimit memory_limit_;
  std::map<LONG, int> statuses_;
};

// Has one of each part but stays small, since the tests unpack it again for each of its bytes. The
// escape \'cf in charset 204 is a Cyrillic letter, so the text has to go through a code page.
Message SmallMessage() {
  Message message;
  message.subject = u"S";
  message.sender_address = u"a@b";
  message.recipients = {{1, u"B", u"b@b"}};
  message.rtf = "{\\rtf1{\\fonttbl{\\f1\\fcharset204 A;}}\\f1\\'cf}";
  message.html = "<p>";
  message.attachments = {{.name = u"a", .data = "data"}};
  return message;
}

TEST_F(DamageTest, TnefCutAnywhere) {
  const std::string whole = WriteTnef(SmallMessage());
  for (size_t size = 0; size < whole.size(); ++size) {
    // Stricter than Try: a cut must be seen as damage or not at all, never as a general failure.
    EXPECT_THAT(Try(whole.substr(0, size)), AnyOf(PACKITEM_ERROR_NONE, PACKITEM_ERROR_CORRUPT));
  }
  // The number depends on how many attributes WriteTnef makes of SmallMessage, so it changes with
  // them.
  EXPECT_EQ(statuses_[PACKITEM_ERROR_NONE], 5) << "only a cut between two attributes cannot be seen";
}

TEST_F(DamageTest, TnefWithAnyByteChanged) {
  const std::string whole = WriteTnef(SmallMessage());
  for (size_t at = 0; at < whole.size(); ++at) {
    // Flips the lowest bit, one bit of the upper half, or all eight: 0x00 becomes 0x01, 0x10 and
    // 0xFF. Each file is tried twice, once stopping at damage and once reading on.
    for (const int change : {0x01, 0x10, 0xFF}) {
      std::string changed = whole;
      changed[at] = char(changed[at] ^ change);
      Try(changed);
      Try(changed, PACKITEM_TYPE_TNEF, true);
    }
  }
  EXPECT_GT(statuses_[PACKITEM_ERROR_CORRUPT], 100);
  EXPECT_GT(statuses_[PACKITEM_ERROR_NONE], 100);
}

TEST_F(DamageTest, MessageFileCutAnywhere) {
  const std::string whole = WriteMsg(SmallMessage());
  for (size_t size = 0; size < whole.size(); size += 3) Try(whole.substr(0, size), PACKITEM_TYPE_MSG);
  EXPECT_GT(statuses_[PACKITEM_ERROR_FAILED], 100);
}

TEST_F(DamageTest, MessageFileWithAnyByteChanged) {
  const std::string whole = WriteMsg(SmallMessage());
  for (size_t at = 0; at < whole.size(); ++at) {
    std::string changed = whole;
    // One change for each byte keeps the time down: all bits at odd positions, the lowest bit at
    // even ones.
    changed[at] = char(changed[at] ^ (at % 2 ? 0xFF : 0x01));
    Try(changed, PACKITEM_TYPE_MSG);
  }
  EXPECT_GT(statuses_[PACKITEM_ERROR_FAILED], 100);
  EXPECT_GT(statuses_[PACKITEM_ERROR_NONE], 100);
}

// Reads at most 1 MB, so a damaged stream that goes on and on still ends. The test below ignores
// the result; it is enough that each call returns.
HRESULT ReadRtf(const std::string& compressed) {
  com::Ptr<IStream> text;
  const HRESULT result = CRtfTextStream::Open(com::NewMemoryStream(compressed).get(), text.Out(), 65001);
  return FAILED(result) ? result : text->CopyTo(com::NewMemoryStream().get(), 1 << 20, nullptr, nullptr);
}

TEST_F(DamageTest, RtfCutOrChangedAnywhere) {
  // Holds what is hard to read when cut: a character of two bytes in charset 128, three raw bytes
  // after \bin3 that include braces, an escape with one digit, and a symbol field.
  const std::string rtf =
      "{\\rtf1{\\fonttbl{\\f1\\fcharset128 G;}}\\f1\\'83\\'65{\\*\\x\\bin3 }}\\par\\'4"
      "{\\field{\\*\\fldinst SYMBOL 74 \\\\f \"Wingdings\" }}}";
  for (const std::string& whole : {CompressRtf(rtf), StoreRtf(rtf)}) {
    for (size_t at = 0; at < whole.size(); ++at) {
      ReadRtf(whole.substr(0, at));
      for (int change = 1; change < 256; ++change) {
        std::string changed = whole;
        changed[at] = char(changed[at] ^ change);
        ReadRtf(changed);
      }
    }
  }
}

// A row of four bytes that stands for a billion things.
TEST_F(DamageTest, FalseCountsAndLengths) {
  constexpr DWORD kSubjectTag = 0x0037001F;
  // The highest signed number, one that wraps to 0 when rounded up to a multiple of four
  // (0xFFFFFFFD + 3 = 2^32), and one that is -1 when signed.
  for (const DWORD count : {0x7FFFFFFFu, 0xFFFFFFFDu, 0xFFFFFFFFu}) {
    const std::string false_number = Bytes(count, 4);
    const std::string text = Bytes(kSubjectTag, 4) + Bytes(1, 4);
    // The number takes the place of each count or length in turn, with few or no bytes behind it.
    // The last case is put together by hand, because there it is the length of the attribute
    // itself.
    const std::string cases[] = {
        TnefWriter().Add(kMessageProperties, false_number).str(),
        TnefWriter().Add(kMessageProperties, Bytes(1, 4) + Bytes(kSubjectTag, 4) + false_number).str(),
        TnefWriter().Add(kMessageProperties, Bytes(1, 4) + text + false_number + "text").str(),
        TnefWriter().Add(kMessageProperties, Bytes(1, 4) + Bytes(0x00171003, 4) + false_number).str(),
        TnefWriter().Add(kMessageProperties, Bytes(1, 4) + Bytes(0x10090102, 4) + Bytes(1, 4) + false_number).str(),
        TnefWriter().Add(kRecipients, false_number).str(),
        TnefWriter().Add(kRecipients, Bytes(1, 4) + false_number).str(),
        TnefWriter().str() + "\1" + Bytes(kBody, 4) + false_number + "text",
    };
    for (const std::string& tnef : cases) EXPECT_EQ(Try(tnef), PACKITEM_ERROR_CORRUPT);
  }
}

}  // namespace
