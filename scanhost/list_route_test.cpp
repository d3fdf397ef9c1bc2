// List routing as the SMTP service's event handlers use it, from another process.
#include <gtest/gtest.h>

#include <filesystem>

#include "msgobjects/tnefconv/testing/mails.h"
#include "platform/ado/open_file.h"
#include "platform/testing/files.h"
#include "scanhost/testing/host_installation.h"

namespace {

using namespace scanhost_testing;
using com::Bstr;

// The HRESULT form of Win32 error 126 (0x7E), ERROR_MOD_NOT_FOUND.
constexpr HRESULT kNoSuchModule = HRESULT(0x8007007E);

class ListRouteWrapperTest : public testing::Test {
 protected:
  ListRouteWrapperTest() {
    std::filesystem::create_directories(incoming_);
    ado::OpenFile(sys::JoinPath(installation_.folder(), "config.mdb"))
        ->Execute(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'example.org')");
  }

  static com::Ptr<IListRouteWrapper> NewWrapper() { return CreateRemote<IListRouteWrapper>(CLSID_ListRouteWrapper); }

  // Must be declared before incoming_, whose value is made from its folder; members are
  // initialized in this order.
  const HostInstallation installation_;
  const std::string incoming_ = installation_.folder() + "/listsvc/Incoming";
};

// Takes one mail through the whole sequence: create the route, set the sender, add recipients,
// process them, process the message, destroy the route.
TEST_F(ListRouteWrapperTest, RoutesMail) {
  const auto wrapper = NewWrapper();
  DWORD result = 0, flags = 0;
  ASSERT_EQ(wrapper->CreateListRouteObject(0), S_OK);
  // A wrapper holds one route at a time, so a second needs a destroy first.
  EXPECT_EQ(wrapper->CreateListRouteObject(0), E_FAIL);
  EXPECT_EQ(wrapper->SetSender(Bstr(u"ann@example.org").get(), rcpt_type_smtp), S_OK);
  EXPECT_EQ(wrapper->AddRecipient(Bstr(u"bob@example.org").get(), rcpt_type_smtp), S_OK);
  EXPECT_EQ(wrapper->AddRecipient(Bstr(u"news@example.org").get(), rcpt_type_smtp), S_OK);
  EXPECT_EQ(wrapper->ProcessRecipients(&result), S_OK);
  EXPECT_EQ(result, list_inspect | message_process);
  EXPECT_EQ(wrapper->GetRecipientFlags(0, &flags), S_OK);
  // Recipients are numbered from 0 as they were added: bob, an ordinary mailbox, keeps his flags,
  // while the list at 1 is to be removed from the mail and submitted to the list service.
  EXPECT_EQ(flags, rcpt_type_smtp);
  EXPECT_EQ(wrapper->GetRecipientFlags(1, &flags), S_OK);
  EXPECT_EQ(flags, rcpt_type_smtp | rcpt_action_remove | rcpt_action_submit_to_listsvc);

  // Another client's restart doesn't disturb it.
  EXPECT_EQ(NewWrapper()->Uninit(7), S_OK);
  const auto mail = com::NewMemoryStream(tnefconv_testing::TnefMail(outlook::WriteTnef({.text = "Hello"})));
  EXPECT_EQ(wrapper->ProcessMessage(mail.get(), &result), S_OK);
  EXPECT_EQ(result, 0);
  // The message was handed over to the list service as one file.
  EXPECT_EQ(testing_support::FilesIn(incoming_).size(), 1);
  EXPECT_EQ(wrapper->DestroyListRouteObject(), S_OK);
  EXPECT_EQ(wrapper->DestroyListRouteObject(), E_FAIL);
}

// The context belongs to the host process, not to a wrapper: the second Init gets the first one's
// number, and either wrapper can end it for both.
TEST_F(ListRouteWrapperTest, SharesOneContext) {
  const auto first = NewWrapper(), second = NewWrapper();
  DWORD context = 0, other = 0;
  EXPECT_EQ(first->Uninit(0), E_FAIL);
  EXPECT_EQ(first->Init(&context), S_OK);
  EXPECT_EQ(second->Init(&other), S_OK);
  EXPECT_NE(context, 0);
  EXPECT_EQ(other, context);
  // The 7 is no context that was given out; Uninit ignores its argument and ends the current one.
  EXPECT_EQ(second->Uninit(7), S_OK);
  EXPECT_EQ(first->Init(&other), S_OK);
  EXPECT_NE(other, context);
}

// Each call must fail by itself when CreateListRouteObject has not come first.
TEST_F(ListRouteWrapperTest, NeedsARouteForEachCall) {
  const auto wrapper = NewWrapper();
  DWORD number = 0;
  EXPECT_EQ(wrapper->SetSender(Bstr(u"ann@example.org").get(), rcpt_type_smtp), E_FAIL);
  EXPECT_EQ(wrapper->AddRecipient(Bstr(u"bob@example.org").get(), rcpt_type_smtp), E_FAIL);
  EXPECT_EQ(wrapper->ProcessRecipients(&number), E_FAIL);
  EXPECT_EQ(wrapper->ProcessMessage(com::NewMemoryStream().get(), &number), E_FAIL);
  EXPECT_EQ(wrapper->GetRecipientFlags(0, &number), E_FAIL);
}

TEST_F(ListRouteWrapperTest, TellsThatThereIsNoRouter) {
  std::filesystem::remove(sys::JoinPath(installation_.folder(), "listroute.so"));
  const auto wrapper = NewWrapper();
  // Starts at 7 to show that a failed Init does write 0.
  DWORD context = 7;
  EXPECT_EQ(wrapper->Init(&context), kNoSuchModule);
  EXPECT_EQ(context, 0);
  // Without a context this tries to make one itself, and so reports the same error as Init.
  EXPECT_EQ(wrapper->CreateListRouteObject(0), kNoSuchModule);
}

}  // namespace
