// Tests of how a mail's text is prepared for sending.
#include "platform/smtp/service/outgoing_text.h"

#include <gtest/gtest.h>

#include "platform/com/error.h"
#include "platform/com/stream.h"

namespace {

// Hands over no more than so many bytes at a time.
class Trickle final : public com::StreamBase {
 public:
  Trickle(std::string text, size_t piece) : text_(std::move(text)), piece_(piece) {}

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    *read = ULONG(text_.copy(static_cast<char*>(data), std::min<size_t>(size, piece_), position));
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_NOTIMPL; }
  HRESULT Resize(ULONGLONG) override { return E_NOTIMPL; }
  ULONGLONG Size() override { return text_.size(); }

  const std::string text_;
  const size_t piece_;
};

TEST(OutgoingTextTest, ChangesNoMoreThanItMust) {
  // Five times the 1000 characters by which FieldRemover judges a line, so the rest must share the
  // fate of its start, and an X-Gone in the middle of a line begins no field.
  const std::string endless(5000, 'x');
  const struct {
    std::string content;
    std::string text;
  } cases[] = {
      {"", ""},
      {"A: 1\r\n\r\n.\r\na\rb.\r\n\r", "A: 1\r\n\r\n.\r\na\rb.\r\n\r"},
      {"\r\na\r.\r\nb\r\n.\rc\r.\rd\r\n.\r\r\n.\r", "\r\na .\r\nb\r\n. c . d\r\n. \r\n. "},
      {"\na\n.\n", "\r\na\r\n.\r\n"},
      {"A: 1\r\nx-gone : 2\r\n\t3\r\nX-Gone-Not: 4\r\n 5\r\nX-GONE:\r\n\r\nX-Gone: 6\r\n",
       "A: 1\r\nX-Gone-Not: 4\r\n 5\r\n\r\nX-Gone: 6\r\n"},
      {"A: " + endless + "X-Gone: 1\r\nX-Gone: " + endless + "\r\nB: 2", "A: " + endless + "X-Gone: 1\r\nB: 2"},
      {"A: 1\r\nX-Gone: 2", "A: 1\r\n"},
  };
  for (const auto& c : cases) {
    // Pieces of 1 part each CR from what follows it, so LoneCrs has to hold it back; the result
    // must be the same wherever the cuts fall.
    for (const size_t piece : {1, 2, 7, 100'000}) {
      const com::Ptr<IStream> content = com::Make<Trickle>(c.content, piece);
      std::string text;
      // The added field bears the removed name, yet stays: it is written to the copy directly, and
      // only the content goes through the remover.
      com::Check(com::ReadAll(smtp::MakeOutgoingText(content.get(), {"X-Gone: 0\r\n", {"X-Gone"}}).get(), &text));
      EXPECT_EQ(text, "X-Gone: 0\r\n" + c.text) << piece;
    }
  }
}

}  // namespace
