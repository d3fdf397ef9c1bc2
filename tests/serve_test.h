// What the tests of ./quillon serve share.
#pragma once

#include <gmock/gmock.h>

#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/smtp_client.h"
#include "tests/filtering_installation.h"
#include "tests/programs.h"

namespace suite_testing {

class ServeTest : public testing::Test {
 protected:
  // Members are constructed before this body runs, so the setting goes into the new installation.
  // Port 0 lets the system choose a free one, which service.address() tells.
  ServeTest() { Service::Set(u"Listen", u"127.0.0.1:0"); }

  std::vector<std::string> MailOf(const std::string& address) const {
    return testing_support::FilesIn(sys::JoinPath(smtp::MailboxFolder(address), "new"));
  }
  // The mail stays in the mailbox, so a second call for the same address returns the same one. If
  // none comes, the test fails and the result is "".
  std::string WaitForMail(const std::string& address) const {
    EXPECT_TRUE(installation_.Within([&] { return !MailOf(address).empty(); })) << address;
    const std::vector<std::string> mails = MailOf(address);
    return mails.empty() ? "" : mails[0];
  }
  void WaitFor(const Service& service, const std::string& text) const {
    EXPECT_TRUE(installation_.Within([&] { return service.Output().find(text) != std::string::npos; }))
        << text << " is missing in\n"
        << service.Output();
  }

  const FilteringInstallation installation_;
};

}  // namespace suite_testing
