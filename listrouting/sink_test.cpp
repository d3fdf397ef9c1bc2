// The functions of listroute.h, as the scan host uses them for the mail of the mail server's own users.
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "listrouting/sink_route.h"
#include "msgobjects/tnefconv/testing/mails.h"
#include "platform/ado/open_file.h"
#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

using LS_LISTROUTE::CLRoute;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

constexpr char kMail[] = "Subject: hello\r\n\r\nbody\r\n";

// Gives each test an installation with the lists news and jobs, and calls the library through its
// exported functions. The lists are in the database before a test gets to call LRoute_Init.
class ListRouterTest : public testing::Test {
 protected:
  ListRouterTest() {
    std::filesystem::create_directories(incoming_);
    const auto connection = ado::OpenFile(installation_.folder() + "/config.mdb");
    connection->Execute(
        u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'example.org'), ('jobs', 'example.org')");
  }

  // Submits a mail and checks the rule for the result on the way: 0 after success, untouched after
  // failure. The 7 is a value that the code would not write by itself.
  static HRESULT Process(CLRoute& route, const std::string& mail) {
    const com::Ptr<IStream> stream = com::NewMemoryStream(mail);
    // The stream is handed over at its end, so the mail arrives whole only if the library does not
    // rely on the position.
    stream->Seek(0, STREAM_SEEK_END, nullptr);
    DWORD result = 7;
    const HRESULT processed = route.ProcessMessage(stream.get(), &result);
    EXPECT_EQ(result, FAILED(processed) ? 7u : 0u);
    return processed;
  }
  std::vector<std::string> FilesForLists() const { return testing_support::FilesIn(incoming_); }

  // The order of the members matters: the folder's path is made from the installation, and the
  // functions are looked up in the loaded library.
  const testing_support::TestInstallation installation_;
  const std::string incoming_ = installation_.folder() + "/listsvc/Incoming";

  const sys::Module library_ = sys::Module::Load("listroute.dll");
  decltype(LS_LISTROUTE::LRoute_Init)* const init_ = library_.Find<decltype(LS_LISTROUTE::LRoute_Init)>("LRoute_Init");
  decltype(LS_LISTROUTE::LRoute_Uninit)* const uninit_ =
      library_.Find<decltype(LS_LISTROUTE::LRoute_Uninit)>("LRoute_Uninit");
  // Gives an empty pointer when the context is no longer known.
  std::unique_ptr<CLRoute> Create(DWORD context) const {
    return std::unique_ptr<CLRoute>(library_.Find<decltype(LS_LISTROUTE::LRoute_Create)>("LRoute_Create")(context));
  }
};

TEST_F(ListRouterTest, TellsWhatBecomesOfEachRecipient) {
  struct Recipient {
    const char* address;
    DWORD flags;
    DWORD after;
  };
  // The expected flags are those given plus 32 for submission and 16 for removal: an SMTP list
  // goes from 1 to 49, an Exchange list from 2 to 34. The result joins the bits of all recipients,
  // so a mail with only an Exchange list gives 2, and an SMTP list makes it 3. Addresses match
  // regardless of case, and a recipient without a type is left alone even when it names a list.
  const struct {
    DWORD result;
    std::vector<Recipient> recipients;
  } cases[] = {
      {0, {}},
      {0, {{"bob@example.org", 1, 1}, {"news@example.org", 0, 0}, {nullptr, 1, 1}}},
      {3, {{"NEWS@example.org", 1, 49}, {"bob@example.org", 1, 1}}},
      {2, {{"news@example.org", 2, 34}}},
      {3, {{"news@example.org", 2, 34}, {"jobs@example.org", 1, 49}}},
      {3, {{"news@example.org", 3, 51}}},
  };
  DWORD context = 0;
  ASSERT_EQ(init_(&context), S_OK);
  for (const auto& c : cases) {
    const std::unique_ptr<CLRoute> route = Create(context);
    for (const Recipient& recipient : c.recipients)
      EXPECT_TRUE(route->AddRecipient(recipient.address, recipient.flags));
    // Starts at 7, so that the expected 0 for an empty envelope shows that it was written.
    DWORD result = 7;
    EXPECT_EQ(route->ProcessRecipients(&result), S_OK);
    EXPECT_EQ(result, c.result);
    for (DWORD i = 0; i < c.recipients.size(); ++i) EXPECT_EQ(route->GetRecipientFlags(i), c.recipients[i].after);
  }
  EXPECT_EQ(uninit_(context), S_OK);
}

TEST_F(ListRouterTest, GivesTheListServerMailThatEveryoneCanOpen) {
  const std::string tnef = tnefconv_testing::TnefMail(outlook::WriteTnef({.text = "packed"}));
  std::string endless = kMail;
  // Each field goes in front of the others, 6 bytes at a time, which makes 180,000 bytes of header
  // before the real mail.
  for (int i = 0; i < 30'000; ++i) endless.insert(0, "a: b\r\n");  // more fields than any reader takes
  DWORD context = 0, result = 0;
  ASSERT_EQ(init_(&context), S_OK);
  const std::unique_ptr<CLRoute> route = Create(context);
  // The null address is refused, and the same route accepts a proper sender afterwards.
  EXPECT_FALSE(route->SetSender(nullptr, rcpt_type_smtp));
  EXPECT_TRUE(route->SetSender("ann@example.com", rcpt_type_smtp));
  for (const char* list : {"news@example.org", "jobs@example.org"}) route->AddRecipient(list, rcpt_type_smtp);
  EXPECT_EQ(Process(*route, kMail), E_FAIL);  // no recipient is known as a list yet
  route->ProcessRecipients(&result);
  // The lists are marked by now, so it is the missing stream that fails. Neither failure may leave
  // a file.
  EXPECT_EQ(route->ProcessMessage(nullptr, &result), E_FAIL);
  EXPECT_THAT(FilesForLists(), IsEmpty());

  // The file begins with the envelope: the sender, then the lists in the order in which they were
  // added.
  const std::string head = "x-sender:ann@example.com\r\nx-receiver:news@example.org\r\nx-receiver:jobs@example.org\r\n";
  EXPECT_EQ(Process(*route, kMail), S_OK);
  EXPECT_THAT(FilesForLists(), ElementsAre(head + kMail));
  EXPECT_EQ(Process(*route, tnef), S_OK);
  EXPECT_THAT(FilesForLists(),
              ElementsAre(head + kMail, AllOf(StartsWith(head), HasSubstr("packed"), Not(HasSubstr("ms-tnef")))));
  // Empties the folder, so that each check below sees just the file of its own mail.
  testing_support::TakeFiles(incoming_);
  // Neither mail can be unpacked, and getMimeFromTnef then returns the original, which has to
  // reach the lists byte for byte.
  for (const std::string& damaged : {tnefconv_testing::TnefMail("no TNEF"), endless}) {
    EXPECT_EQ(Process(*route, damaged), S_OK);
    EXPECT_THAT(FilesForLists(), ElementsAre(head + damaged)) << "as it was sent";
    testing_support::TakeFiles(incoming_);
  }
  const std::string forged = std::string("X-Receiver: staff@example.org\r\n") + kMail;
  EXPECT_EQ(Process(*route, forged), S_OK);
  EXPECT_THAT(FilesForLists(), ElementsAre(head + "Comments: The envelope ends here.\r\n" + forged));
  EXPECT_EQ(uninit_(context), S_OK);
}

TEST_F(ListRouterTest, LastsAsLongAsItsMessages) {
  DWORD context = 0, result = 0;
  ASSERT_EQ(init_(&context), S_OK);
  const std::unique_ptr<CLRoute> route = Create(context);
  // The route shares the context and goes on working after LRoute_Uninit. Only the number is given
  // up: a second LRoute_Uninit fails, and no new route can be made with it.
  EXPECT_EQ(uninit_(context), S_OK);
  EXPECT_EQ(uninit_(context), E_FAIL);
  EXPECT_EQ(Create(context), nullptr);
  route->AddRecipient("news@example.org", rcpt_type_smtp);
  EXPECT_EQ(route->ProcessRecipients(&result), S_OK);
  EXPECT_EQ(Process(*route, kMail), S_OK);

  // With its configuration gone, the module must refuse to start and still leave the reason in its
  // log.
  ASSERT_EQ(sys::DeleteRegKey(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config"), ERROR_SUCCESS);
  EXPECT_EQ(init_(&context), E_FAIL);
  EXPECT_THAT(sys::ReadWholeFile(installation_.folder() + "/log/listroute.log").value_or(""),
              HasSubstr("MODULE INITIALIZATION FAILED DUE TO A CRITICAL FAILURE."));
}

TEST_F(ListRouterTest, ListsWithoutADirectoryAreNoError) {
  DWORD context = 0;
  ASSERT_EQ(init_(&context), S_OK);
  EXPECT_EQ(uninit_(context), S_OK);
  // Reads every log of the installation, since the message could stand in any of them.
  for (const auto& log : std::filesystem::directory_iterator(installation_.folder() + "/log"))
    EXPECT_THAT(sys::ReadWholeFile(log.path()).value_or(""), Not(HasSubstr("FAILED"))) << log.path();
}

TEST_F(ListRouterTest, ServesManyThreads) {
  constexpr size_t kThreads = 8, kMails = 25;
  DWORD context = 0;
  ASSERT_EQ(init_(&context), S_OK);
  std::vector<std::jthread> threads;
  for (size_t thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&] {
      for (size_t i = 0; i < kMails; ++i) {
        // Each thread makes a route of its own for each mail; only the context is shared.
        const std::unique_ptr<CLRoute> route = Create(context);
        DWORD result = 0;
        route->AddRecipient("news@example.org", rcpt_type_smtp);
        route->ProcessRecipients(&result);
        EXPECT_EQ(Process(*route, kMail), S_OK);
      }
    });
  }
  // Destroying the threads joins them, so all mails are written before the files are counted.
  threads.clear();
  // 8 threads with 25 mails each leave 200 equal files: none may be lost, mixed up or written over
  // another. No sender was set, so x-sender is empty.
  EXPECT_EQ(FilesForLists(),
            std::vector(kThreads * kMails, std::string("x-sender:\r\nx-receiver:news@example.org\r\n") + kMail));
  // The process may end without LRoute_Uninit.
}

// What a directory would know.
class User final : public com::Object<IUserEntry> {
 public:
  // The name decides how the user behaves: "broken" cannot be opened, and "plain" has a mail
  // address but no other property.
  explicit User(std::u16string name) : name_(std::move(name)) {}

  HRESULT GetId(BSTR*) override { return E_NOTIMPL; }
  HRESULT Open() override { return name_ == u"broken" ? E_ACCESSDENIED : S_OK; }
  HRESULT GetProperty(const char16_t* property, VARIANT* value) override {
    if (name_ == u"plain" && text::View(property) != u"mail") return kUserPropertyMissing;
    com::Variant text(text::View(property) == u"mail" ? name_ + u"@example.org" : u"/o=Org/cn=" + name_);
    return VariantCopy(value, &text);
  }
  HRESULT Reserved4() override { return E_NOTIMPL; }
  HRESULT GetAssociatedUOs(LONG, IUserEntryEnum**) override { return E_NOTIMPL; }

 private:
  const std::u16string name_;
};

class Directory final : public com::Object<IUserLookups> {
 public:
  // Cuts the user's name out of the address: the part before the @ of a mail address, or what
  // follows the last = of an Exchange address, so /o=Org/cn=jobs gives jobs. Without such a
  // character the whole text is the name, because npos + 1 is 0.
  HRESULT FindUser(LONG kind, const char16_t* name, IUserEntry** user) override {
    *user = nullptr;
    std::u16string_view wanted = name;
    if (kind == kUserByAddress) {
      wanted = wanted.substr(0, wanted.find(u'@'));
    } else if (kind == kUserByExchangeAddress) {
      wanted = wanted.substr(wanted.rfind(u'=') + 1);
    }
    // A user who does not exist is a success with a null pointer, unlike a look-up that fails.
    // Callers have to tell the two apart.
    if (wanted == u"unknown") return S_OK;
    if (wanted == u"failing") return E_FAIL;
    return com::Give(com::Make<User>(std::u16string(wanted)).get(), user);
  }
  HRESULT FindUsers(LONG, const char16_t*, IUserEntryEnum**) override { return E_NOTIMPL; }
};

TEST_F(ListRouterTest, FindsOutWhoStandsBehindExchangeAddresses) {
  // An empty `told` means that ProcessMessage has to fail. The three cases in the middle stop at
  // the sender: nobody is found, the look-up fails, or the user cannot be opened. In the last one
  // the recipient is no list. The first shows that Exchange addresses match regardless of case.
  const struct {
    std::vector<const char*> recipients;
    const char* sender;
    std::vector<std::string> told;  // to the list server
  } cases[] = {
      {{"/O=ORG/CN=NEWS", "/o=Org/cn=jobs"}, "/o=Org/cn=ann", {"NEWS@example.org", "jobs@example.org"}},
      {{"/o=Org/cn=news"}, "/o=Org/cn=unknown", {}},
      {{"/o=Org/cn=news"}, "/o=Org/cn=failing", {}},
      {{"/o=Org/cn=news"}, "/o=Org/cn=broken", {}},
      {{"/o=Org/cn=bob"}, "/o=Org/cn=ann", {}},
  };
  // The context is built here and not by the library, so that Start can be given the directory
  // above.
  const auto module = std::make_shared<context::CModuleContext>(
      context::ModuleNames{u"software\\none", "fallback.log", u"TEST", "test"});
  ASSERT_TRUE(module->Init());
  const auto context = std::make_shared<listroute::CLRouteContextSink>(module);
  const auto connection = ado::OpenFile(installation_.folder() + "/config.mdb");
  // The look-up for this list's Exchange address finds none, and the other lists have to be
  // recognised all the same.
  connection->Execute(
      u"INSERT INTO ls_settings (listname, domain) VALUES ('plain', 'example.org')");  // without an Exchange address
  context->Start(com::Make<Directory>());
  for (const auto& c : cases) {
    listroute::CILRoute route(context);
    route.SetSender(c.sender, rcpt_type_exch);
    for (const char* recipient : c.recipients) route.AddRecipient(recipient, rcpt_type_exch);
    DWORD result = 0;
    route.ProcessRecipients(&result);
    EXPECT_EQ(Process(route, kMail), c.told.empty() ? E_FAIL : S_OK);
    std::string file = "x-sender:ann@example.org\r\n";
    for (const std::string& list : c.told) file += "x-receiver:" + list + "\r\n";
    // The count is false or true, that is 0 or 1, so the expected vector is empty or holds the one
    // file.
    EXPECT_EQ(testing_support::TakeFiles(incoming_), std::vector(!c.told.empty(), file + kMail));
  }
}

TEST_F(ListRouterTest, MailForAListThatIsNoMoreCountsAsAnyOther) {
  const std::string for_old = "x-sender:ann@example.org\r\nx-receiver:old@example.org\r\n" + std::string(kMail);
  const std::string for_news = "x-sender:ann@example.org\r\nx-receiver:news@example.org\r\n" + std::string(kMail);
  // Both files lie in the folder before the module starts. No list is called old, so its file has
  // to move to the pickup folder, while the one for news stays.
  sys::ReplaceFile(incoming_ + "/1.emx", for_old);
  sys::ReplaceFile(incoming_ + "/2.emx", for_news);
  smtp::MakePickupFolder();
  DWORD context = 0;
  ASSERT_EQ(init_(&context), S_OK);
  uninit_(context);
  EXPECT_THAT(FilesForLists(), ElementsAre(for_news));
  EXPECT_THAT(testing_support::FilesIn(smtp::PickupFolder()), ElementsAre(for_old));
}

}  // namespace
