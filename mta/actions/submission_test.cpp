// What the middle layer gets, and in which state it finds the action bag.
#include <gmock/gmock.h>

#include "mta/actions/testing/scene.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "outside/scanfw/middleman.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;

// Answers as it is told, and looks into the bag.
class Receiver final : public com::Object<IMiddleManTx> {
 public:
  HRESULT Init(IPropertyBag*) override { return S_OK; }
  HRESULT UnInit() override { return S_OK; }
  HRESULT Submit(IPropertyBag* actions, IStream* message) override {
    bag = actions;
    // Taken during the call, since the mail is back in the bag by the time the test looks.
    had_mail_in_bag = HasMail();
    com::ReadAll(message, &mail);
    return answer;
  }

  bool HasMail() const {
    return ReadProperty(bag.get(), QLS_ACTIONS_MAIL_ISTREAM) || ReadProperty(bag.get(), QLS_ACTIONS_MAIL_ORVELMIME);
  }
  std::u16string Text(const char16_t* name) const { return ReadText(bag.get(), name); }

  HRESULT answer = S_OK;
  com::Ptr<IPropertyBag> bag;
  // True at first, so that a test fails if Submit is never called.
  bool had_mail_in_bag = true;
  std::string mail;
};

class SubmissionTest : public testing::Test {
 protected:
  // The filter puts the receiver into the place of the middle layer.
  TestModule Filter() const {
    TestModule filter = ActionScene::Filter();
    // The lambda keeps a pointer to the fixture, so an engine made with this filter must not
    // outlive it.
    filter.work = [this](IPropertyBag*, VARIANT* channels) {
      com::Variant receiver(receiver_.get());
      // The swap moves the receiver's reference into the channel, and what was there goes into the
      // local variable.
      std::swap(static_cast<VARIANT&>(receiver), channels[QLCHAN_MIDDLEMAN_TX]);
    };
    return filter;
  }

  const ActionScene scene_;
  const com::Ptr<Receiver> receiver_ = com::Make<Receiver>();
};

TEST_F(SubmissionTest, LendsTheMailBesideTheBag) {
  scene_.ChooseActions(0x64A);
  const TestEngine engine({Filter()});
  for (const HRESULT answer : {S_OK, S_FALSE, E_ACCESSDENIED}) {
    receiver_->answer = answer;
    TestMessage message(engine, {.text = "Subject: hello\r\n\r\n"});
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_FALSE(receiver_->had_mail_in_bag);
    EXPECT_TRUE(receiver_->HasMail());
    EXPECT_THAT(receiver_->mail, testing::HasSubstr("Subject: hello - listed\r\n"));
    const auto actions = ReadProperty(receiver_->bag.get(), QLS_ACTIONS_PROP_CURRENT_ACTION);
    EXPECT_EQ(actions->vt, VT_I4);
    // Of 0x64A the bits 0x600 are not among the actions handed over. A failure takes 0x8 and 0x2
    // away and leaves 0x40; S_FALSE counts as success.
    EXPECT_EQ(actions->lVal, FAILED(answer) ? 0x40 : 0x4A);  // the record comes once more, for it tells what was done
  }
}

TEST_F(SubmissionTest, LosesNoMailWhateverIsChosen) {
  constexpr DWORD kAllActions = 0x1FFF;
  // One row for each even number from 0 to 0x1FFE, 4,096 in all, with the number as both its name
  // and its actions. So one database serves the whole loop.
  scene_.Configure(
      text::Format(u"WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 2 FROM n WHERE i + 2 <= %lu) "
                   u"INSERT INTO actions (stringid, actionsflag) SELECT i, i FROM n",
                   kAllActions));
  for (const DWORD source : {1, 2}) {
    const TestEngine engine({Filter()}, source);
    engine.script().keeps_calls = false;
    int moved = 0;
    for (DWORD actions = 0; actions <= kAllActions; ++actions) {
      if (actions & QLS_ACTION_DELETE) continue;
      // The first property of ActionScene::Filter is the module's name, so this line selects the
      // row with these actions. It relies on the order of the properties there.
      engine.script().modules[0].properties[0].second = com::Variant(text::Format(u"%lu", actions));
      // A bag left from the mail before would pass for this one's.
      receiver_->bag.Reset();
      TestMessage message(engine, {.text = "Message-ID: <1@x>\r\n\r\n"});
      ASSERT_EQ(message.Process(), S_OK);
      // A mail that is neither deleted nor rejected still reaches its recipients and needs no
      // copy.
      if (!(message.flags() & (kEngineDelete | kEngineReject))) continue;
      ++moved;
      ASSERT_TRUE(receiver_->bag &&
                  ReadProperty(receiver_->bag.get(), QLS_ACTIONS_PROP_CURRENT_ACTION)->lVal & kCopyingActions)
          << "source " << source << ", actions 0x" << std::hex << actions;
    }
    // Shows that the loop checked something: each further action is in half of the 4,096 sets
    // without deletion, which makes 2,048.
    EXPECT_GT(moved, 2048);  // more than those with the quarantine
  }
}

// The recipient check names the one address that it is about.
TEST_F(SubmissionTest, SaysWhomAForwardedMailWasFor) {
  // An empty recipient stands for a property that is not there, and then all recipients are named.
  // A mail without a subject gets the filter's reason and a placeholder instead.
  const struct {
    const char* mail;
    const char16_t* recipient;
    const char16_t* subject;
  } cases[] = {
      {"Subject: hello\r\n\r\n", u"", u"bob@x, cy@x - hello"},
      {"Subject: hello\r\n\r\n", u"eve@x", u"eve@x - hello"},
      {"To: a\r\n\r\n", u"", u"bob@x,cy@x - listed - N\\A"},
  };
  scene_.ChooseActions(0x8);
  for (const auto& c : cases) {
    TestModule filter = Filter();
    if (*c.recipient) {
      filter.properties.push_back({QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT, com::Variant(c.recipient)});
    }
    const TestEngine engine({filter});
    TestMessage message(engine, {.text = c.mail, .recipients = {"bob@x", "cy@x"}});
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(receiver_->Text(QLS_ACTIONS_FORWARD_PROP_SUBJECT), c.subject);
  }
}

TEST_F(SubmissionTest, NamesOurOwnRecipientsInReports) {
  scene_.ChooseActions(0x80);
  scene_.Configure(u"INSERT INTO DOMAIN_LIST (entry) VALUES ('Example.com')");
  const TestEngine engine({Filter()});
  // The domain is what follows the last at sign, and its case does not count. So the quoted
  // address is local, d@localhost@x is not, and neither is localhost without an at sign. The first
  // recipient is the one named in the report, though it is not local.
  TestMessage message(engine,
                      {.text = "From: Ann <ann@x>\r\n\r\n",
                       .recipients = {"a@x", "B@EXAMPLE.COM", "localhost", "\"c@x\"@localhost", "d@localhost@x"}});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(receiver_->Text(QLS_ACTIONS_FAKENDR_PROP_SENDER), u"Ann <ann@x>");
  EXPECT_EQ(receiver_->Text(QLS_ACTIONS_FAKENDR_PROP_RECIPIENT), u"a@x");
  const auto local = ReadProperty(receiver_->bag.get(), QLS_ACTIONS_FAKENDR_PROP_LOCAL_RECIPIENTS);
  ASSERT_EQ(local->vt, VT_ARRAY | VT_BSTR);
  ASSERT_EQ(com::ElementCount(local->parray), 2u);
  const BSTR* const texts = static_cast<const BSTR*>(local->parray->pvData);
  EXPECT_EQ(com::View(texts[0]), u"B@EXAMPLE.COM");
  EXPECT_EQ(com::View(texts[1]), u"\"c@x\"@localhost");
}

}  // namespace
