// Tests of the tools that hide a mail's address fields and open and close gaps in it.
#include "msgobjects/msgtools/msgtools.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/ado/testing/streams.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using testing::HasSubstr;

// The library reads its settings when it is loaded, so the process loads it once, in an installation with settings.
class MessageTools : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    installation_ = std::make_unique<testing_support::TestInstallation>();
    sys::WriteIniValue(sys::JoinPath(installation_->folder(), "registrykey.ini"), "registrykey", "usekey", "tools");
    sys::RegKey config;
    config.Create(sys::RegRoot::kLocalMachine, u"tools\\config");
    config.SetNumber(u"debug", 1);
    config.SetText(u"logdir", text::FromUtf8(LogFolder()));
    library_ = sys::Module::Load("msgtools.dll");
    ASSERT_TRUE(library_.is_loaded());
  }
  static void TearDownTestSuite() { installation_.reset(); }

  static std::string LogFolder() { return sys::JoinPath(installation_->folder(), "log"); }

  // What the function makes of a mail.
  static std::string Edit(const char* function, const std::string& mail) {
    const com::Ptr<IStream> content = com::NewMemoryStream(mail);
    EXPECT_EQ(library_.Find<decltype(hideEmailHeaders)>(function)(ado::NewMessage(content).get()), E_NOTIMPL);
    return ContentOf(content);
  }
  static std::string Hide(const std::string& mail) { return Edit("hideEmailHeaders", mail); }
  static std::string Restore(const std::string& mail) { return Edit("unhideEmailHeaders", mail); }

  static std::string Shift(const char* function, const std::string& bytes, LONG offset, LONG count,
                           HRESULT expected = S_OK) {
    const com::Ptr<IStream> content = com::NewMemoryStream(bytes);
    const com::Ptr<_Stream> stream = ado::NewMessage(content)->GetStream();
    EXPECT_EQ(library_.Find<decltype(stmPositiveShiftBy)>(function)(stream.get(), offset, count), expected);
    return ContentOf(content);
  }
  static std::string Open(const std::string& bytes, LONG offset, LONG count, HRESULT expected = S_OK) {
    return Shift("stmPositiveShiftBy", bytes, offset, count, expected);
  }
  static std::string Close(const std::string& bytes, LONG offset, LONG count, HRESULT expected = S_OK) {
    return Shift("stmNegativeShiftBy", bytes, offset, count, expected);
  }

 private:
  static std::string ContentOf(const com::Ptr<IStream>& stream) {
    std::string content;
    EXPECT_EQ(com::ReadAll(stream.get(), &content), S_OK);
    return content;
  }

  static inline std::unique_ptr<testing_support::TestInstallation> installation_;
  static inline sys::Module library_;
};

TEST_F(MessageTools, HidesAddressFieldsAndBringsThemBack) {
  const std::string blank(11, ' ');
  const struct {
    std::string plain, hidden, restored;
  } kCases[] = {
      {"From: alpha\r\nTo: beta\r\n", "x-orvel-ql-from: alpha\r\nx-orvel-ql-to: beta\r\n",
       "From: alpha\r\nTo: beta\r\n"},
      {"FROM: gamma\r\ncc:a\r\n", "x-orvel-ql-from: gamma\r\nx-orvel-ql-cc:a\r\n", "From: gamma\r\nCC:a\r\n"},
      {"To: a\r\nSender: s\r\nTo: b\r\n", "x-orvel-ql-to: a\r\nx-orvel-ql-sender: s\r\nTo: b\r\n",
       "To: a\r\nSender: s\r\nTo: b\r\n"},
      {"To:" + blank + "a\r\nTo: b\r\n", "To:" + blank + "a\r\nx-orvel-ql-to: b\r\n", "To:" + blank + "a\r\nTo: b\r\n"},
      {"Subject: To: x\r\n", "Subject: To: x\r\n", "Subject: To: x\r\n"},
  };
  // Larger than the piece in which a stream is moved.
  const std::string body = "\r\nTo: nobody\r\n" + std::string(12000, 'b') + "\xFF\r\nx-orvel-ql-to: nobody\r\n";
  for (const auto& [plain, hidden, restored] : kCases) {
    EXPECT_EQ(Hide(plain + body), hidden + body) << plain;
    EXPECT_EQ(Restore(hidden + body), restored + body) << plain;
  }
}

TEST_F(MessageTools, OpensAndClosesGaps) {
  EXPECT_EQ(Open("abcdef", 2, 3), "abcdecdef");
  EXPECT_EQ(Open("ab", 2, 2).size(), 4u);
  EXPECT_EQ(Open("abc", 4, 1, E_FAIL), "abc");
  EXPECT_EQ(Open("abc", 4, 0), "abc");
  EXPECT_EQ(Close("abcdecdef", 5, 3), "abcdef");
  EXPECT_EQ(Close("0123456789", 0, 4), "456789");
  EXPECT_EQ(Close("0123456789", 2, 5), "23456789");
  EXPECT_EQ(Close("abc", 3, 1), "ab");
  EXPECT_EQ(Close("abc", 4, 1, E_FAIL), "abc");
  EXPECT_EQ(Close("abc", 0, -1, E_INVALIDARG), "abc");
  for (const size_t size : {1, 5120, 5121, 10241}) {
    std::string tail(size, '\0');
    for (size_t i = 0; i < size; ++i) tail[i] = char(i % 251);
    EXPECT_EQ(Open("head" + tail, 4, 300).substr(304), tail) << size;
    EXPECT_EQ(Close("head" + tail, 4, 3), "h" + tail) << size;
  }
}

TEST_F(MessageTools, LogWhatTheyDo) {
  Hide("To: a\r\n\r\n");
  const std::string log = sys::ReadWholeFile(sys::JoinPath(LogFolder(), "msgtools.orvel_log.txt")).value_or("");
  EXPECT_THAT(log, HasSubstr(std::string(87, '=')));
  EXPECT_THAT(log, HasSubstr("\"QL_MSGTOOLS\",\"MCXPROP_CONFIGREGKEY: [tools\\config]\""));
  EXPECT_THAT(log, HasSubstr("MCXPROP_DEBUGMODE: [1]"));
  EXPECT_THAT(log, HasSubstr("hiding[to]"));
}

}  // namespace
