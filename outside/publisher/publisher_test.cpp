// Tests of the publisher's web server: who may deliver and fetch, and which files.
#include "outside/publisher/publisher.h"

#include <gmock/gmock.h>
#include <netinet/in.h>

#include "common/passwords/passwords.h"
#include "platform/net/client.h"
#include "platform/system/error.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/loopback.h"
#include "platform/testing/web_server.h"
#include "scanhost/testing/program_installation.h"

namespace publisher {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::FilesIn;
using testing_support::LineSocket;

const net::Login kAccount = {net::kBasic, "quillon", "s\xC3\xA9same"};
const std::string kAuthorization = "Host: a\r\nAuthorization: Basic cXVpbGxvbjpzw6lzYW1l\r\n";
constexpr DWORD kLargest = 3 << 20;

class PublisherTest : public testing::Test {
 protected:
  PublisherTest() {
    key_.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\" + kKey);
    key_.SetText(kListen, text::FromUtf8(address_));
    key_.SetText(kFolder, text::FromUtf8(folder_));
    key_.SetText(kUser, u"quillon");
    key_.SetText(kPasswordHash, passwords::StoredForm(u"sésame"));
    key_.SetNumber(kLargestUpload, kLargest);
  }
  ~PublisherTest() override { Signal(SIGKILL); }

  void Signal(int signal) {
    sys::SignalService(kService, signal);
    EXPECT_TRUE(installation_.Within([&] { return installation_.Hosts().empty(); }));
  }
  int Get(const std::string& path, const net::Login& login = kAccount) {
    body_.clear();
    const auto take = [&](std::string_view piece) { return !body_.append(piece).empty(); };
    return net::Client({}).Send({.url = "http://" + address_ + path, .login = login}, take).status;
  }
  int Put(const std::string& path, const std::string& content, const net::Login& login = kAccount) {
    sys::File file;
    file.OpenUnnamed(sys::TempFolder());
    file.Write(content);
    return net::Client({}).Send({"http://" + address_ + path, net::Request::kPut, {}, {}, &file, login}).status;
  }
  std::unique_ptr<LineSocket> Say(const std::string& request, const char* own_address = "127.0.0.1") {
    auto client = std::make_unique<LineSocket>(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in source = testing_support::Loopback(0);
    inet_pton(AF_INET, own_address, &source.sin_addr);
    EXPECT_EQ(bind(client->descriptor(), reinterpret_cast<const sockaddr*>(&source), sizeof source), 0);
    const sockaddr_in address = testing_support::Loopback(port_.number());
    EXPECT_EQ(connect(client->descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    client->Write(request);
    return client;
  }
  std::unique_ptr<LineSocket> BeginUpload() {
    auto client = Say("PUT /a.zip HTTP/1.1\r\n" + kAuthorization + "Content-Length: 8\r\n\r\nhalf");
    EXPECT_TRUE(installation_.Within([&] { return FilesIn(incoming_) == std::vector<std::string>{"half"}; }));
    return client;
  }
  static std::string Log() { return FilesIn(sys::LogFolder(), "publisher*").at(0); }

  const scanhost_testing::ProgramInstallation installation_;
  const testing_support::ReservedPort port_;
  const std::string address_ = "127.0.0.1:" + std::to_string(port_.number());
  const std::string folder_ = sys::JoinPath(sys::InstallationFolder(), "shelf");
  const std::string incoming_ = sys::JoinPath(folder_, kIncoming);
  sys::RegKey key_;
  std::string body_;
};

TEST_F(PublisherTest, OnlyTheAccountDeliversAndFetches) {
  ASSERT_EQ(sys::StartService(kService), 0u);
  const std::string content(kLargest, 'a');
  EXPECT_EQ(Put("/one_1A.zip", content), 201);
  EXPECT_EQ(Get("/one_1A.zip"), 200);
  EXPECT_TRUE(body_ == content);
  for (const net::Login& stranger : {net::Login{},
                                     {net::kBasic, "quillon", "guess"},
                                     {net::kBasic, "quillon", ""},
                                     {net::kBasic, "other", kAccount.password}}) {
    EXPECT_EQ(Get("/one_1A.zip", stranger), 401);
    EXPECT_EQ(Put("/two.zip", content, stranger), 401);
  }
  EXPECT_EQ(FilesIn(folder_).size(), 1u);
  EXPECT_THAT(Log(), AllOf(HasSubstr("127.0.0.1 PUT /one_1A.zip: received, 3145728 bytes"),
                           HasSubstr("PUT /two.zip: refused with 401"), Not(testing::ContainsRegex("same|guess"))));
}

TEST_F(PublisherTest, NothingButThePlainFilesOfItsFolderIsReached) {
  ASSERT_EQ(sys::StartService(kService), 0u);
  ASSERT_EQ(Put("/a.zip", "first"), 201);
  std::filesystem::create_symlink("../config.mdb", sys::JoinPath(folder_, "link"));
  sys::MakeFolder(sys::JoinPath(folder_, "sub"));
  sys::ReplaceFile(sys::JoinPath(folder_, ".hidden"), "");
  for (const char* path : {"/", "/missing", "/..%2fconfig.mdb", "/%2fetc%2fpasswd", "/link", "/sub", "/.hidden"}) {
    EXPECT_EQ(Get(path), 404) << path;
  }
  for (const char* path : {"/..%2fb.zip", "/sub/b.zip", "/.b.zip", "/updates.txt", "/b%0a.zip", "/b.txt%00.zip"}) {
    EXPECT_EQ(Put(path, "second"), 403) << path;
  }
  EXPECT_EQ(Put("/a.zip", "second"), 409);
  EXPECT_EQ(Put("/b.zip", std::string(kLargest + 1, 'a')), 413);
  const std::string chunks =
      "Transfer-Encoding: chunked\r\n\r\n400000\r\n" + std::string(4 << 20, 'a') + "\r\n0\r\n\r\n";
  EXPECT_THAT(Say("PUT /b.zip HTTP/1.1\r\n" + kAuthorization + chunks)->ReadLine().value_or(""), HasSubstr(" 413 "));
  EXPECT_THAT(Say("DELETE /a.zip HTTP/1.1\r\n" + kAuthorization + "\r\n")->ReadLine().value_or(""), HasSubstr(" 405 "));
  EXPECT_THAT(FilesIn(folder_, "*.zip"), ElementsAre("first"));
  EXPECT_THAT(FilesIn(incoming_), IsEmpty());
}

TEST_F(PublisherTest, AnUploadThatIsNotFinishedLeavesNothing) {
  ASSERT_EQ(sys::StartService(kService), 0u);
  BeginUpload().reset();
  EXPECT_TRUE(installation_.Within([&] { return FilesIn(incoming_).empty(); }));
  EXPECT_THAT(Log(), HasSubstr("cut off after 4 bytes"));
  for (const int signal : {SIGTERM, SIGKILL}) {
    const auto client = BeginUpload();
    Signal(signal);
    const testing_support::FullDisk full(1 << 20);
    ASSERT_EQ(sys::StartService(kService), 0u);
    EXPECT_THAT(FilesIn(incoming_), IsEmpty());
  }
  EXPECT_EQ(Put("/a.zip", std::string(2 << 20, 'a')), 507);
  EXPECT_THAT(FilesIn(folder_), IsEmpty());

  const auto slower = BeginUpload();
  EXPECT_EQ(Put("/a.zip", "faster"), 201);
  slower->Write("half");
  EXPECT_THAT(slower->ReadLine().value_or(""), HasSubstr(" 409 "));
  EXPECT_THAT(FilesIn(folder_), ElementsAre("faster"));
}

TEST_F(PublisherTest, IdleClientsLeaveRoomForTheOthers) {
  ASSERT_EQ(sys::StartService(kService), 0u);
  std::vector<std::unique_ptr<LineSocket>> idle;
  for (int i = 0; i < 600; ++i) idle.push_back(Say("", i % 2 ? "127.0.0.1" : "127.0.0.2"));
  const auto slave = Say("GET /a.zip HTTP/1.1\r\n" + kAuthorization + "\r\n");
  ASSERT_TRUE(sys::WaitFor(*slave, 15'000));  // the idle ones are dropped after 20 seconds
  EXPECT_THAT(slave->ReadLine().value_or(""), HasSubstr(" 404 "));
}

TEST_F(PublisherTest, SaysWhyItDoesNotListen) {
  const auto reason = [&] {
    sys::StartService(kService);
    Signal(0);
    sys::ServiceStatus status;
    sys::QueryServiceStatus(kService, &status);
    return text::ToUtf8(sys::ErrorText(status.exit_code));
  };
  const testing_support::ScriptedWebServer other(testing_support::ScriptedWebServer::KeepSilent);
  key_.SetText(kListen, text::FromUtf8(other.address()));
  EXPECT_THAT(reason(), HasSubstr("port is in use"));
  key_.SetText(kListen, u"127.0.0.1:70000");
  EXPECT_THAT(reason(), HasSubstr("settings"));
  key_.SetText(kListen, text::FromUtf8(address_));
  key_.SetText(kPasswordHash, u"");
  EXPECT_THAT(reason(), HasSubstr("settings"));
  EXPECT_THAT(Log(), HasSubstr("it has no account"));

  key_.SetText(kListen, u"");
  EXPECT_EQ(sys::StartService(kService), 0u);
  EXPECT_EQ(Get("/"), 0);
}

}  // namespace
}  // namespace publisher
