// A service for tests. Addresses at "here" are local, those of "robot" are for its handler, and "list" is a
// mailing list.
#pragma once

#include <gmock/gmock.h>

#include "platform/smtp/mailbox.h"
#include "platform/smtp/service.h"
#include "platform/system/installation.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/mail_date.h"

namespace smtp_testing {

constexpr ULONGLONG kNow = sys::FileTimeOf(1'800'000'000, 0);
constexpr ULONGLONG kDay = sys::FileTimeOf(24 * 60 * 60, 0) - sys::FileTimeOf(0, 0);
constexpr DWORD kMinute = 60'000;  // of the clock's steps

using Handle = std::function<HRESULT(IMailMsgProperties*)>;

class Handler final : public com::Object<IMailTransportSubmission, ISmtpOutCommandSink> {
 public:
  explicit Handler(Handle handle) : handle_(std::move(handle)) {}
  HRESULT OnMessageSubmission(IMailMsgProperties* message, IUnknown*, void*) override { return handle_(message); }
  HRESULT OnSmtpOutCommand(IUnknown*, IUnknown*, IMailMsgProperties* message,
                           ISmtpOutCommandContext* context) override {
    DWORD status = 1;
    EXPECT_EQ(context->GetCommandStatus(&status), S_OK);
    EXPECT_EQ(context->SetCommandStatus(0), S_OK);
    return handle_(message);
  }

 private:
  const Handle handle_;
};

// As a filter puts a line below the text.
inline void Append(IMailMsgProperties* message, const std::string& line, bool commits) {
  DWORD size = 0, written = 0;
  EXPECT_EQ(message->GetContentSize(&size, nullptr), S_OK);
  const auto* const data = reinterpret_cast<const BYTE*>(line.data());
  EXPECT_EQ(message->WriteContent(size, DWORD(line.size()), &written, data, nullptr), S_OK);
  EXPECT_EQ(commits ? message->Commit(nullptr) : S_OK, S_OK);
}

class ServiceTest : public testing::Test {
 protected:
  ServiceTest() { settings_.listen = "127.0.0.1:0"; }

  void Start() {
    service_.emplace(settings_, handlers_,
                     smtp::Callbacks{
                         .is_local = [](std::string_view address) { return address.ends_with("@here"); },
                         .journal =
                             [this](std::string_view line) {
                               const std::lock_guard hold(lock_);
                               journal_.append(line).append("\n");
                             },
                         .is_for_handler = [](std::string_view address) { return address.starts_with("robot@"); },
                         .is_list = [](std::string_view address) { return address.starts_with("list@"); },
                         .has_user = has_user_,
                         .hands_on = [this](std::string_view client) { return client == front_server_; },
                         .vouches = vouches_,
                     });
  }
  void Send(const std::string& sender, const std::vector<std::string>& recipients, std::string_view text = "text\r\n") {
    EXPECT_THAT(testing_support::SmtpClient(service_->address()).SendMail(sender, recipients, text),
                testing::StartsWith("250"));
  }
  std::string Journal() {
    const std::lock_guard hold(lock_);
    return journal_;
  }
  // Waits until something has happened; what doesn't within a minute will not. The clock may go on meanwhile.
  template <class Condition>
  bool Happens(Condition condition, DWORD clock_step = 0) {
    for (int i = 0; i < 6000; ++i) {
      if (condition()) return true;
      clock_.Sleep(clock_step);
      usleep(10'000);
    }
    return false;
  }
  bool IsTold(const std::string& text, DWORD clock_step = 0) {
    return Happens([&] { return Journal().find(text) != std::string::npos; }, clock_step);
  }
  size_t TimesTold(const std::string& text) {
    const std::string journal = Journal();
    size_t times = 0;
    for (size_t at = 0; (at = journal.find(text, at)) != journal.npos; ++at) ++times;
    return times;
  }
  // But for the lock.
  bool IsQueueEmpty(DWORD clock_step = 0) {
    return Happens([] { return testing_support::FilesIn(QueueFolder()).size() == 1; }, clock_step);
  }
  static std::string QueueFolder() { return sys::InstallationFolder() + "/queue"; }
  static std::vector<std::string> MailsOf(const std::string& address, const std::string& folder = "") {
    return testing_support::FilesIn(smtp::MailboxFolder(address) + folder + "/new");
  }

  const testing_support::TestInstallation installation_;
  testing_support::TestClock clock_{kNow};
  testing_support::MailServer next_hop_;
  testing_support::MailServer mail_server_;
  smtp::ServiceSettings settings_;
  smtp::EventHandlers handlers_;
  smtp::HasUser has_user_;
  smtp::Vouches vouches_ = smtp::Callbacks().vouches;
  std::string front_server_;  // a client that hands on what others have sent
  std::mutex lock_;
  std::string journal_;
  std::optional<smtp::Service> service_;
};

}  // namespace smtp_testing
