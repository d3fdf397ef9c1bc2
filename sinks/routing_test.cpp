// Mail of the server's own users on its way through the list router.
#include "platform/text/convert.h"
#include "sinks/sinks_test.h"

namespace {

using sinks_testing::SinksTest;
using testing::ElementsAre;
using testing::IsEmpty;

struct Routing {
  DWORD todo = 0;                 // result of ProcessRecipients
  DWORD result = 0;               // of ProcessMessage
  std::vector<DWORD> flags = {};  // of the recipients
  HRESULT failure = S_OK;         // of ProcessMessage
};

// The list router: a mail needs a context of this scan host.
class FakeListRouter {
 public:
  Routing routing;
  // Init hands this number out and CreateListRouteObject takes no other. Once it has changed from
  // 1 to 2, a context of 1 gets E_INVALIDARG, and a new one has to come from Init.
  DWORD context = 1;  // a new scan host has another one
  std::vector<std::string> seen;
  int objects = 0;  // that are there

 private:
  // Holds a bare pointer to the router and counts itself there, so a wrapper must be gone before
  // the router is.
  class Wrapper final : public com::Object<com::Dual<IListRouteWrapper>> {
   public:
    explicit Wrapper(FakeListRouter* router) : router_(router) { ++router_->objects; }
    ~Wrapper() override { --router_->objects; }
    HRESULT Init(DWORD* context) override { return *context = router_->context, S_OK; }
    HRESULT Uninit(DWORD) override { return S_OK; }
    HRESULT SetSender(BSTR sender, DWORD flags) override { return See(sender, flags); }
    HRESULT AddRecipient(BSTR recipient, DWORD flags) override { return See(recipient, flags); }
    HRESULT ProcessRecipients(DWORD* result) override { return *result = router_->routing.todo, S_OK; }
    HRESULT ProcessMessage(IStream* mail, DWORD* result) override {
      std::string text;
      com::Check(com::ReadAll(mail, &text));
      router_->seen.push_back(text);
      *result = router_->routing.result;
      return router_->routing.failure;
    }
    // The index counts the recipients that were added, not those of the mail: with "?" left out,
    // index 1 is news@x. An index past the flags throws, so a case with kInspect needs a flag for
    // each added recipient.
    HRESULT GetRecipientFlags(DWORD index, DWORD* flags) override {
      return *flags = router_->routing.flags.at(index), S_OK;
    }
    HRESULT CreateListRouteObject(DWORD context) override { return context == router_->context ? S_OK : E_INVALIDARG; }
    HRESULT DestroyListRouteObject() override { return S_OK; }

   private:
    HRESULT See(BSTR address, DWORD flags) {
      router_->seen.push_back(text::ToUtf8(com::View(address)) + " " + std::to_string(flags));
      return S_OK;
    }
    FakeListRouter* const router_;
  };

  // Stands last so that it is destroyed first, while the fields that a new wrapper touches are
  // still there.
  const com::ClassObject class_{CLSID_ListRouteWrapper, [this](const IID& id, void** object) {
                                  return com::Make<Wrapper>(this)->QueryInterface(id, object);
                                }};
};

class RoutingTest : public SinksTest {
 protected:
  // Members of this class die before those of SinksTest. A sink that still held a wrapper would
  // then count down in a router that is gone, so the sinks go first.
  ~RoutingTest() override { sinks_ = {}; }

  // The second recipient has no address that anybody could route.
  com::Ptr<smtp::Mail> Submit() {
    const com::Ptr<smtp::Mail> mail = Receive({.sender = "ann@x", .recipients = {"a@x", "?", "news@x", "c@x"}});
    mail->record().recipients[1].properties = {};
    FireSubmission(mail.get());
    return mail;
  }

  FakeListRouter router_;
};

TEST_F(RoutingTest, TakesOffWhomTheListServerServes) {
  MakeSinks();
  constexpr DWORD kInspect = 1, kProcess = 2, kStay = 1, kToList = 49;
  // Flags alone take recipients off. A result of 2 takes the whole mail and leaves its recipients
  // as they were, even news@x with kToList. After E_FAIL nothing changes. In the third case the
  // recipient without an address is the one left, which is enough to keep the mail.
  const struct {
    Routing routing;
    std::vector<std::string> recipients;  // who remain
    bool is_removed;
  } cases[] = {
      {{}, {"a@x", "", "news@x", "c@x"}, false},
      {{.todo = kInspect | kProcess, .flags = {kStay, kToList, kStay}}, {"a@x", "", "c@x"}, false},
      {{.todo = kInspect, .flags = {kToList, kToList, kToList}}, {""}, false},
      {{.todo = kInspect | kProcess, .result = 2, .flags = {kStay, kToList, kStay}},
       {"a@x", "", "news@x", "c@x"},
       true},
      {{.todo = kProcess, .result = 2}, {"a@x", "", "news@x", "c@x"}, true},
      {{.todo = kInspect | kProcess, .flags = {kStay, kToList, kStay}, .failure = E_FAIL},
       {"a@x", "", "news@x", "c@x"},
       false},
  };
  for (const auto& c : cases) {
    router_.routing = c.routing;
    const com::Ptr<smtp::Mail> mail = Submit();
    EXPECT_EQ(RecipientsOf(mail.get()), c.recipients) << &c - cases;
    EXPECT_EQ(mail->IsRemoved(), c.is_removed) << &c - cases;
  }
}

TEST_F(RoutingTest, MailOfListsOnlyLeavesTheQueue) {
  MakeSinks();
  router_.routing = {.todo = 1, .flags = {49, 49}};
  const com::Ptr<smtp::Mail> mail = Receive({.sender = "ann@x", .recipients = {"news@x", "jobs@x"}});
  FireSubmission(mail.get());
  EXPECT_THAT(RecipientsOf(mail.get()), IsEmpty());
  EXPECT_TRUE(mail->IsRemoved());
}

TEST_F(RoutingTest, NamesTheKindOfEachAddress) {
  MakeSinks();
  router_.routing.todo = 2;
  Submit();
  // The sender comes first, then the recipients in their order without the one that has no
  // address, and the text of the mail last.
  EXPECT_THAT(router_.seen, ElementsAre("ann@x 1", "a@x 1", "news@x 1", "c@x 1", kText));
  router_.seen.clear();
  const com::Ptr<smtp::Mail> mail = Receive({.sender = "ann@x", .recipients = {"?"}});
  // The mail now has two sender addresses. The legacy one is told, with 2 for its kind, and ann@x
  // is not.
  mail->PutStringA(smtp::kSenderLegacyExchange, "/o=x/cn=ann");
  mail->record().recipients[0].properties = {};
  mail->record().recipients[0].properties.PutText(smtp::kRecipientLegacyExchange, "/o=x/cn=bob");
  FireSubmission(mail.get());
  EXPECT_THAT(router_.seen, ElementsAre("/o=x/cn=ann 2", "/o=x/cn=bob 2", kText));
}

TEST_F(RoutingTest, MailThatNoFilterJudgesMeetsTheListsToo) {
  MakeSinks();
  router_.routing = {.todo = 1, .flags = {1, 49}};
  for (const char* file : {"ORVELQL1.eml", "ORVELQL-ON-1.eml"}) {
    const com::Ptr<smtp::Mail> mail =
        Receive({.sender = "ann@x", .recipients = {"a@x", "news@x"}, .pickup_file = file});
    mail->MarkAsJunk();
    FireSubmission(mail.get());
    EXPECT_THAT(RecipientsOf(mail.get()), ElementsAre("a@x")) << file;
    // 65 is the 1 of an SMTP address plus 64; mail without the junk mark gives "ann@x 1" above.
    // The sender is told first, hence index 0, and the list is cleared for the next file.
    EXPECT_EQ(router_.seen.at(0), "ann@x 65");
    router_.seen.clear();
  }
}

TEST_F(RoutingTest, OutlivesTheScanHost) {
  MakeSinks();
  // A context that was handed out before this line is refused from here on. Two rounds show that
  // the sink recovers and then goes on with what it has.
  router_.context = 2;
  router_.routing = {.todo = 1, .flags = {1, 49, 1}};
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(RecipientsOf(Submit().get()), ElementsAre("a@x", "", "c@x"));
    EXPECT_EQ(router_.objects, 1);  // the one that is kept
  }
}

}  // namespace
