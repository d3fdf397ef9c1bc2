// The values of a message file's properties, and the chains of buffers that hold them.
#include "contentservers/tnefsplit/msg_properties.h"

#include <gtest/gtest.h>

#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/testing/message.h"
#include "platform/com/stream.h"

namespace {

using namespace tnefsplit;

using outlook::Bytes;

// A block added to a chain belongs to the head. It can be neither extended nor freed by itself, a
// refused request clears the pointer it was given, and a head that was freed is not accepted
// again.
TEST(ChainBufferTest, FreesWhatHangsTogether) {
  void *head = nullptr, *more = nullptr;
  EXPECT_EQ(AllocateChainBuffer(10, &head), S_OK);
  EXPECT_EQ(AllocateChainMore(10, head, &more), S_OK);
  void* refused = head;
  EXPECT_EQ(AllocateChainMore(10, more, &refused), E_INVALIDARG);
  EXPECT_EQ(refused, nullptr);
  EXPECT_EQ(FreeChainBuffer(more), E_FAIL);
  EXPECT_EQ(FreeChainBuffer(head), S_OK);
  EXPECT_EQ(FreeChainBuffer(head), E_FAIL);
}

// A folder in memory that has streams but no inner folders. Names have to match exactly, and a
// missing one gives the code that MsgProperties turns into a BadItem.
class MemoryFolder final : public com::Object<IStorage> {
 public:
  explicit MemoryFolder(std::map<std::u16string, std::string> streams) : streams_(std::move(streams)) {}

  HRESULT OpenStream(const char16_t* name, IStream** stream) override {
    const auto found = streams_.find(name);
    if (found == streams_.end()) return STG_E_FILENOTFOUND;
    return com::Give(com::NewMemoryStream(found->second).get(), stream);
  }
  HRESULT OpenStorage(const char16_t*, IStorage**) override { return STG_E_FILENOTFOUND; }
  std::vector<std::u16string> Names() override { return {}; }

 private:
  const std::map<std::u16string, std::string> streams_;
};

// Has the layout of a PropertyEntry: tag, flags and number. The flags are only copied into the
// value, so 6 has no effect on the reading.
std::string Entry(DWORD tag, ULONGLONG number) {
  return Bytes(tag, 4) + Bytes(6, 4) + Bytes(number, 8);
}

// Next gives the six entries in the order of the stream, so the expectations have to keep that
// order.
TEST(MsgPropertiesTest, ReadsValuesOfAllKinds) {
  const auto folder = com::Make<MemoryFolder>(std::map<std::u16string, std::string>{
      {u"__properties_version1.0", "head" + Entry(0x0037001E, 6) + Entry(0x00170003, 2) +
                                       Entry(0x10130102, 0xFFFFFFFF) + Entry(0x0039001F, 0) + Entry(0x0039101F, 8) +
                                       Entry(0x00390102, 8) + "rest"},
      {u"__substg1.0_0037001E", "Hello"},
      {u"__substg1.0_10130102", "<p>"}});
  MsgProperties properties(*folder, 4);
  EXPECT_EQ(properties.header(), "head");

  const PropValuePtr text = properties.ReadPropValue(*properties.Next());
  EXPECT_EQ(text->view(), "Hello");
  // The entry says 6 but the stream has 5 bytes: the size is 5, and with the 8 zeros behind them
  // 13 bytes can be read.
  EXPECT_EQ(std::string_view(text->bytes, 13), std::string_view("Hello\0\0\0\0\0\0\0\0", 13));
  EXPECT_EQ(properties.ReadPropValue(*properties.Next())->view(), Bytes(2, 4));
  EXPECT_EQ(properties.ReadPropValue(*properties.Next())->view(), "<p>") << "however large its entry says it is";
  // In turn: a text of size 0, a type with the PT_MULTIPLE flag, and a binary value that has no
  // stream.
  for (const HRESULT error : {DISP_E_TYPEMISMATCH, DISP_E_TYPEMISMATCH, STG_E_FILENOTFOUND}) {
    try {
      properties.ReadPropValue(*properties.Next());
      ADD_FAILURE();
    } catch (const BadItem& refused) {
      EXPECT_EQ(refused.Error(), error);
    }
  }
  // The four bytes of "rest" are too few for an entry and end the list.
  EXPECT_FALSE(properties.Next());
}

}  // namespace
