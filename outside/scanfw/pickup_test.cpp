// Tests of how mail is submitted through the pickup folder.
#include "outside/scanfw/pickup.h"

#include <gmock/gmock.h>

#include "outside/scanfw/bag_testing.h"
#include "platform/ado/testing/streams.h"
#include "platform/com/activation.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

using com::Variant;
using scanfw_testing::Array;
using scanfw_testing::Bag;
using testing::ElementsAre;
using testing::IsEmpty;

// Runs the registered COM object against the pickup folder of a test installation and compares the
// files that it leaves there. A test fills a bag, submits a stream, and then checks the file's
// text, or its name by a pattern. TakeFile deletes what it returns, so each successful submission
// has to be taken before the next one; with two files in the folder it would return an empty text.
class PickupSubmitterTest : public testing::Test {
 protected:
  void SetUp() override {
    // Registration must come first: com::Create finds the class by its CLSID.
    ASSERT_EQ(sys::Module::Load("scanfw.dll").Find<HRESULT()>("DllRegisterServer")(), S_OK);
    submitter_ = com::Create<IPickupSubmitter>(CLSID_PickupSubmitter);
    ASSERT_TRUE(submitter_);
    ASSERT_EQ(submitter_->Init(Bag({{PSM_PROP_CONFIG_REG_ROOT, Variant(u"SOFTWARE\\Test")}}).get()), S_OK);
  }

  // By default the skip flag is an empty variant, which reads as 0. The message begins with the
  // blank line that ends its headers, so the envelope lines stand directly before it in the file.
  HRESULT Submit(const Variant& receivers, const Variant& skip = {}) {
    const auto bag = Bag({{PSM_PROP_RECIPIENTS_RECEIVERS, receivers},
                          {PSM_PROP_RECIPIENTS_SENDER, Variant(u"\"Ann\" <ann@example.org>")},
                          {PSM_PROP_OPERATIONS_ADD_SKIP_QL, skip}});
    return submitter_->SubmitPickupStreamEx(bag.get(), com::NewMemoryStream("\r\nmail").get());
  }

  // The content of the one file that lies there, which is then taken away.
  std::string TakeFile(std::string_view pattern = "*") {
    // No match and several matches both give an empty text, and nothing is deleted then.
    const auto files = sys::FindFiles(smtp::PickupFolder(), pattern);
    if (!files || files->size() != 1) return "";
    const std::string path = sys::JoinPath(smtp::PickupFolder(), files->front().name);
    const std::string content = sys::ReadWholeFile(path).value_or("");
    sys::DeleteFile(path);
    return content;
  }

  // Declared before submitter_, so it is destroyed after it: the object is released while the
  // installation still exists.
  const testing_support::TestInstallation installation_;
  com::Ptr<IPickupSubmitter> submitter_;
};

TEST_F(PickupSubmitterTest, FindsReceiversInAnyForm) {
  const struct {
    Variant receivers;
    std::vector<std::string> found;
  } cases[] = {
      {Variant(u"bob@example.com"), {"bob@example.com"}},
      {Variant(u" bob@example.com, <cy@example.com> ,,BOB@example.com"), {"bob@example.com", "cy@example.com"}},
      {Variant(u"\"Smith, \\\"Bob\\\"\" <bob@example.com>, cy@example.com (Cy, the (other) one)"),
       {"bob@example.com", "cy@example.com"}},
      {Variant(u"Bob \"B <bob@example.com>, (cy@example.com"), {"bob@example.com", "(cy@example.com"}},
      {Variant(u"\"a, b\"@example.com, J\u00FCrgen <j\u00FCrgen@example.com>"),
       {"\"a, b\"@example.com", "j\xC3\xBCrgen@example.com"}},
      {Array({u"Smith, Bob <bob@example.com>", u"postmaster", u"bob@example.com"}), {"bob@example.com", "postmaster"}},
      {Array({u"bob@example.com", u"cy@example.com\r\nx-receiver:eve@example.com"}), {"bob@example.com"}},
  };
  for (const auto& c : cases) {
    // The display name "Ann" is gone: only the bare address goes into the envelope.
    std::string head = "x-sender:ann@example.org\r\n";
    for (const std::string& address : c.found) head += "x-receiver:" + address + "\r\n";
    EXPECT_EQ(Submit(c.receivers), S_OK);
    EXPECT_EQ(TakeFile(), head + "x-orvel-smtp: end\r\n\r\nmail");
  }
  // Without a single usable receiver the submission fails instead of writing a mail for nobody.
  for (const Variant& none : {Variant(), Variant(u""), Variant(u"<>, ,"), Variant(u"a\nb@c"), Array({})}) {
    EXPECT_TRUE(FAILED(Submit(none)));
  }
  // The failed submissions have left no partial file behind, either.
  EXPECT_THAT(*sys::FindFiles(smtp::PickupFolder(), "*"), IsEmpty());
}

TEST_F(PickupSubmitterTest, MarksMailThatIsNotScanned) {
  Variant word_only;
  // Only the number is set here, not the type; the flag must still count as on.
  word_only.lVal = 1;
  for (const Variant& on : {Variant(1), Variant(1u), Variant(true), word_only}) {
    EXPECT_EQ(Submit(Variant(u"bob@example.com"), on), S_OK);
    EXPECT_NE(TakeFile("ORVELQL*"), "");
  }
  for (const Variant& off : {Variant(0), Variant(u"no"), Variant()}) {
    EXPECT_EQ(Submit(Variant(u"bob@example.com"), off), S_OK);
    // The pattern finds nothing and so leaves the file in place. The next call takes it, which
    // proves that the mail was submitted and empties the folder for the next round.
    EXPECT_EQ(TakeFile("ORVELQL*"), "");
    EXPECT_NE(TakeFile(), "");
  }
}

TEST_F(PickupSubmitterTest, MarksMailThatIsOnlyHandedOn) {
  // Both flags are needed, since the ticket alone would give no prefix. The earlier id goes into
  // the file without its braces.
  const auto bag = Bag({{PSM_PROP_RECIPIENTS_RECEIVERS, Variant(u"bob@example.com")},
                        {PSM_PROP_OPERATIONS_ADD_SKIP_QL, Variant(1)},
                        {PSM_PROP_OPERATIONS_ADD_TICKET, Variant(1)},
                        {PSM_PROP_EARLIER_ID, Variant(u"{0B6C1F5E-3A5D-4D0B-8E0E-0F4B6A1D2C3E}")}});
  EXPECT_EQ(submitter_->SubmitPickupStreamEx(bag.get(), com::NewMemoryStream("mail").get()), S_OK);
  EXPECT_THAT(TakeFile("ORVELQL-ON-*"), testing::HasSubstr("x-orvel-earlier:0B6C1F5E-3A5D-4D0B-8E0E-0F4B6A1D2C3E\r\n"));
}

TEST_F(PickupSubmitterTest, TakesAdoStreams) {
  const com::Ptr<_Stream> stream = ado::NewStream();
  stream->Open();
  stream->SetType(ado::StreamType::kBinary);
  // Writing leaves the stream's position at its end, yet the whole content is expected in the
  // file: a submission must not start at the current position.
  stream->Write(com::BytesToVariant("\r\nfrom ADO"));
  const auto bag =
      Bag({{PSM_PROP_RECIPIENTS_RECEIVERS, Variant(u"bob@example.com")}, {PSM_PROP_STREAMS_STREAM_TYPE, Variant(1)}});
  EXPECT_EQ(submitter_->SubmitPickupStreamEx(bag.get(), stream.get()), S_OK);
  // With no sender in the bag, the envelope gets the empty address <>.
  EXPECT_EQ(TakeFile(), "x-sender:<>\r\nx-receiver:bob@example.com\r\nx-orvel-smtp: end\r\n\r\nfrom ADO");
}

TEST_F(PickupSubmitterTest, KnowsThePlatform) {
  Variant mode;
  EXPECT_EQ(submitter_->GetProperty(PSM_PROP_PLATFORM_MODEXCH, mode.Out()), S_OK);
  EXPECT_EQ(mode.vt, VT_I4);
  EXPECT_EQ(mode.lVal, 0);
  sys::RegKey config;
  // The submitter opens "config" in small letters; registry key names ignore case.
  config.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Test\\Config");
  config.SetNumber(u"modexch", 3);
  EXPECT_EQ(submitter_->GetProperty(PSM_PROP_PLATFORM_MODEXCH, mode.Out()), S_OK);
  EXPECT_EQ(mode.Number(), 3);
  // Only the full property name is known, not the name of the registry value behind it.
  EXPECT_TRUE(FAILED(submitter_->GetProperty(u"modexch", mode.Out())));
}

}  // namespace
