// The retriever's answers, its configuration, and the hosted service's list.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "contentservers/infofetch/retriever_testing.h"
#include "platform/ado/testing/streams.h"
#include "platform/net/dns.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/testing/clock.h"
#include "platform/testing/dns_server.h"

namespace {

using infofetch::kGetAllIps;
using infofetch::kGetConnectingIp;
using infofetch::kGetReceivedLines;
using infofetch_testing::RetrieverTest;
using testing::HasSubstr;
using testing::Not;

// Each line tries one rule: a folded line stays whole, "Received:" inside a subject does not
// count, capitals do not matter, a blank before the colon makes it another header, a line may lack
// an address, and nothing behind the empty line is read.
constexpr char kMail[] =
    "Received: from B (b.example.org [198.51.100.7])\r\n\tby A; today\r\n"
    "Subject: Received: from [8.8.8.8]\r\n"
    "RECEIVED: from C ([2001:DB8::1]) by B\r\n"
    "Received : from D ([203.0.113.1]) by C\r\n"
    "Received: from nobody by C\r\n"
    "Received: from E ([198.51.100.7]) by D\r\n"
    "\r\n"
    "Received: from F ([203.0.113.2]) by E\r\n";

TEST_F(RetrieverTest, IsRegisteredAsAnApplication) {
  sys::RegKey key;
  EXPECT_EQ(key.Open(sys::RegRoot::kClassesRoot, u"AppID\\infofetch.DLL"), ERROR_SUCCESS);
  EXPECT_EQ(key.Text(u"AppID"), u"{1EB41A8D-2DB5-4A94-9BCD-61A89FFCC220}");
  EXPECT_EQ(key.Open(sys::RegRoot::kClassesRoot, u"AppID\\{1EB41A8D-2DB5-4A94-9BCD-61A89FFCC220}"), ERROR_SUCCESS);
  EXPECT_EQ(key.Text(u""), u"infofetch");

  // Unregistering goes through the library's own export, and must take away the application's key
  // as well as the name of the class.
  const auto unregister = sys::Module::Load("infofetch.dll").Find<HRESULT()>("DllUnregisterServer");
  ASSERT_TRUE(unregister);
  EXPECT_EQ(unregister(), S_OK);
  for (const char16_t* name : {u"AppID\\infofetch.DLL", u"infofetch.InfoRetriever"}) {
    EXPECT_NE(key.Open(sys::RegRoot::kClassesRoot, name), ERROR_SUCCESS);
  }
}

TEST_F(RetrieverTest, AnswersForTheLoadedMessage) {
  HRESULT result;
  // Without a loaded message each of these questions fails alike. The plus sign makes plain
  // pointers of the names, so that the list has one element type.
  for (const char16_t* name : {+kGetReceivedLines, +kGetAllIps, +kGetConnectingIp}) {
    Ask(name, &result);
    EXPECT_EQ(result, E_POINTER);
  }

  EXPECT_EQ(Load(kMail), S_OK);
  // The second round is answered from what the first one kept, and must not differ from it. The
  // line from "nobody" has no known address and therefore shows among the lines only.
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(Ask(kGetReceivedLines, &result),
              "received: from b (b.example.org [198.51.100.7])\r\n\tby a; today\r\n"
              "received: from c ([2001:db8::1]) by b\r\n"
              "received: from nobody by c\r\n"
              "received: from e ([198.51.100.7]) by d\r\n");
    EXPECT_EQ(result, S_OK);
    EXPECT_EQ(Ask(kGetAllIps, &result), "198.51.100.7;2001:0db8:0000:0000:0000:0000:0000:0001;198.51.100.7;");
    EXPECT_EQ(result, S_OK);
    // No configuration has been read in this test, so the option still has its initial value.
    EXPECT_EQ(Ask(infofetch::kPerimeterMachine, &result), "0");
    EXPECT_EQ(result, S_OK);
  }
  Ask(kGetConnectingIp, &result);
  // There are addresses, but without gateways none of them is a perimeter server, so the search
  // ends without an answer and without an error.
  EXPECT_EQ(result, S_FALSE);
  Ask(u"http://schemas.quillon/mail/contentsecurity/infofetcher/operations/GetAllIPs", &result);
  EXPECT_EQ(result, E_FAIL);
  EXPECT_EQ(retriever_->UnInit(nullptr), S_OK);
  // UnInit has not dropped the message.
  EXPECT_NE(Ask(kGetAllIps), "");

  // Loading over a loaded message has to throw away its answers too, or the old addresses would
  // come back here.
  EXPECT_EQ(Load("Received: from [192.0.2.1] by A\r\n\r\n"), S_OK);
  EXPECT_EQ(Ask(kGetAllIps), "192.0.2.1;");
  EXPECT_EQ(retriever_->UnLoadMessage(), S_OK);
  Ask(kGetAllIps, &result);
  EXPECT_EQ(result, E_POINTER);
}

TEST_F(RetrieverTest, TellsWhatAMessageLacks) {
  // The header before the Received line is longer than one part of 16384 bytes, so it reaches the
  // collector in pieces. None of them may be taken for the start of a new line.
  const std::string long_header = "X: " + std::string(100000, 'x') + "\r\nReceived: from [192.0.2.1] by A\r\n";
  const std::string line = "Received: from [192.0.2.1] by A\r\n";
  const struct {
    std::string message;
    // The three results belong to the questions about the lines, all addresses and the connecting
    // address, in this order. A zero byte ends the text like the end of the stream: lines before
    // it count, lines behind it do not. Where no address is known, the second question gives
    // E_INVALIDARG and the third hands on the E_FAIL of the step below. A loopback address is
    // listed but is never the connecting one.
    HRESULT lines, ips, connecting;
  } cases[] = {
      {line + "\r\n", S_OK, S_OK, S_OK},
      {long_header + "\r\n", S_OK, S_OK, S_OK},
      {line, S_OK, S_OK, S_OK},  // without an end of the header
      {line + "X: " + std::string(1, '\0') + "\r\n\r\n", S_OK, S_OK, S_OK},
      {"", E_POINTER, E_INVALIDARG, E_FAIL},
      {std::string(1, '\0') + "\r\n" + line, E_POINTER, E_INVALIDARG, E_FAIL},
      {"Subject: x\r\n\r\n" + line, E_POINTER, E_INVALIDARG, E_FAIL},
      {"Received: from A by B\r\n\r\n", S_OK, E_INVALIDARG, E_FAIL},
      {"Received: from [1.2.3] by B\r\n\r\n", S_OK, E_INVALIDARG, E_FAIL},
      {"Received: from [127.0.0.1] by B\r\n\r\n", S_OK, S_OK, S_FALSE},
  };
  // The configuration makes this machine the perimeter, hence S_FALSE, and the newest address
  // becomes the connecting one.
  EXPECT_EQ(retriever_->Init(Configuration().get()), S_FALSE);
  for (const auto& c : cases) {
    EXPECT_EQ(Load(c.message), S_OK);
    HRESULT result;
    Ask(kGetReceivedLines, &result);
    EXPECT_EQ(result, c.lines) << c.message.substr(0, 80);
    Ask(kGetAllIps, &result);
    EXPECT_EQ(result, c.ips) << c.message.substr(0, 80);
    Ask(kGetConnectingIp, &result);
    EXPECT_EQ(result, c.connecting) << c.message.substr(0, 80);
  }
}

TEST_F(RetrieverTest, NormalizesAddresses) {
  // IPv4 addresses keep their digits as written, even 999 or leading zeros, and lose only a dot at
  // the end. IPv6 addresses are written out as eight groups of four digits, except that a mapped
  // IPv4 address becomes the plain one.
  const struct {
    const char* text;
    const char* address;  // "" when it is refused
  } cases[] = {
      {"192.0.2.7", "192.0.2.7"},
      {"192.000.002.007", "192.000.002.007"},
      {"192.0.2.7.", "192.0.2.7"},
      {"999.1.1.1", "999.1.1.1"},
      {"1.2.3", ""},
      {"1.2.3.4.5", ""},
      {"1234.1.1.1", ""},
      {"1.2.3.4/24", ""},
      {"1:2:3:4:5:6:7:8", "0001:0002:0003:0004:0005:0006:0007:0008"},
      {":2:3:4:5:6:7:8", "0000:0002:0003:0004:0005:0006:0007:0008"},
      {"1::", "0001:0000:0000:0000:0000:0000:0000:0000"},
      {"::ffff:192.0.2.7", "192.0.2.7"},
      {"IPv6:2001:db8::1", "2001:0db8:0000:0000:0000:0000:0000:0001"},
  };
  for (const auto& c : cases) {
    Load("Received: from x ([" + std::string(c.text) + "]) by y\r\n\r\n");
    // A refused address leaves the message without any, so the question fails and the text is
    // empty.
    EXPECT_EQ(Ask(kGetAllIps), *c.address ? std::string(c.address) + ";" : "") << c.text;
  }
}

// A message whose store breaks off the first time.
class FailingStream final : public com::StreamBase {
 public:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    // The read at the start succeeds and the first one further on fails, once. Later reads go
    // through, so a second attempt can reach the end.
    if (position > 0 && !failed_) return failed_ = true, STG_E_READFAULT;
    *read = ULONG(std::min<ULONGLONG>(size, content_.size() - position));
    memcpy(data, content_.data() + position, *read);
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_NOTIMPL; }
  HRESULT Resize(ULONGLONG) override { return E_NOTIMPL; }
  ULONGLONG Size() override { return content_.size(); }

 private:
  // The long line makes the header larger than one part, so that the failing read falls between
  // the two Received lines.
  const std::string content_ = "Received: from [192.0.2.1] by A\r\nX: " + std::string(50000, 'x') +
                               "\r\nReceived: from [192.0.2.2] by B\r\n\r\n";
  bool failed_ = false;
};

TEST_F(RetrieverTest, ForgetsWhatABrokenReadBrought) {
  EXPECT_EQ(Load(com::Make<FailingStream>()), S_OK);
  HRESULT result;
  Ask(kGetReceivedLines, &result);
  EXPECT_EQ(result, E_INVALIDARG);
  EXPECT_EQ(Ask(kGetAllIps), "192.0.2.1;192.0.2.2;");
}

TEST_F(RetrieverTest, TakesAdoStreams) {
  const com::Ptr<_Stream> source = ado::NewStream();
  source->Open();
  source->WriteText(text::FromUtf8(kMail));
  const auto bag = BagWith(infofetch::kStreamType, com::Variant(infofetch::kAdoStream));
  EXPECT_EQ(retriever_->LoadMessage(source.get(), bag.get()), S_OK);
  EXPECT_NE(Ask(kGetAllIps), "");

  // A plain memory stream is no ADO stream. The load fails, and the message from before is gone
  // nevertheless, as the next question shows.
  EXPECT_TRUE(FAILED(retriever_->LoadMessage(com::NewMemoryStream(kMail).get(), bag.get())));
  HRESULT result;
  Ask(kGetAllIps, &result);
  EXPECT_EQ(result, E_POINTER);
  // Without a bag the source is taken as an IStream, so the same kind of stream loads now.
  EXPECT_EQ(retriever_->LoadMessage(com::NewMemoryStream(kMail).get(), nullptr), S_OK);
  // A connection is an object without that interface, and the failure of the query comes back
  // unchanged.
  EXPECT_EQ(retriever_->LoadMessage(connection_.get(), nullptr), E_NOINTERFACE);
  EXPECT_EQ(retriever_->LoadMessage(nullptr, nullptr), E_POINTER);
}

// The configuration, and what becomes of it when it cannot be read.
class ConfigurationTest : public RetrieverTest {
 protected:
  // The message is loaded anew each time, because a connecting address once found would outlast a
  // change of the configuration.
  std::string Find() {
    Load(
        "Received: from [192.0.2.1] by A\r\nReceived: from [192.0.2.2] by B\r\nReceived: from [192.0.2.3] by "
        "C\r\n\r\n");
    return Ask(kGetConnectingIp);
  }
  HRESULT Refresh() { return retriever_->RefreshContext(Configuration().get()); }
  std::string Log() { return sys::ReadWholeFile(installation_.folder() + "/log/infofetch.orvel_log.txt").value_or(""); }
};

TEST_F(ConfigurationTest, CountsFromTheNextRefresh) {
  EXPECT_EQ(retriever_->Init(Configuration().get()), S_FALSE);
  EXPECT_EQ(Ask(infofetch::kPerimeterMachine), "1");
  // This machine is the perimeter, so the newest line names the peer.
  EXPECT_EQ(Find(), "192.0.2.1");

  SetPerimeter({u"192.0.2.1"});
  // The database has changed, but the retriever still goes by what it read before.
  EXPECT_EQ(Find(), "192.0.2.1");
  EXPECT_EQ(Refresh(), S_OK);
  EXPECT_EQ(Ask(infofetch::kPerimeterMachine), "0");
  EXPECT_EQ(Find(), "192.0.2.2");

  SetPerimeter({u"192.0.2.2\\255.255.255.255"});
  EXPECT_EQ(Refresh(), S_OK);
  EXPECT_EQ(Find(), "192.0.2.3");

  connection_->Execute(u"DELETE FROM perimetersmtpservers");
  EXPECT_EQ(Refresh(), S_FALSE);
  // The empty table has replaced the gateways, so no perimeter server is found any more.
  EXPECT_EQ(Find(), "");
}

TEST_F(ConfigurationTest, StaysWhenItCannotBeRead) {
  SetPerimeter({u"192.0.2.1"});
  EXPECT_EQ(retriever_->Init(Configuration().get()), S_OK);

  // This connection has never been opened, so the query on it throws. Like the missing bag and the
  // foreign object below, it leaves the settings alone and gives S_OK; only a value that is no
  // object is reported as an error.
  const com::Variant closed(ado::NewConnection().get());
  EXPECT_EQ(retriever_->RefreshContext(BagWith(infofetch::kDbConnection, closed).get()), S_OK);
  EXPECT_THAT(Log(), HasSubstr("COM Exception when loading Gateways: The connection is closed. [0x800A0E78]"));
  EXPECT_EQ(retriever_->RefreshContext(nullptr), S_OK);
  const com::Variant other(com::NewMemoryStream().get());
  EXPECT_EQ(retriever_->RefreshContext(BagWith(infofetch::kDbConnection, other).get()), S_OK);
  const com::Variant number(LONG(1));
  EXPECT_EQ(retriever_->RefreshContext(BagWith(infofetch::kDbConnection, number).get()), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(Find(), "192.0.2.2");

  // The first query still succeeds here and only the one for the gateways fails, which keeps the
  // old list.
  connection_->Execute(u"DROP TABLE perimetersmtpservers");
  EXPECT_EQ(Refresh(), S_OK);
  EXPECT_THAT(Log(), HasSubstr("Exception while loading perimeter servers: no such table: perimetersmtpservers"));
  connection_->Execute(u"DELETE FROM edt");
  EXPECT_EQ(Refresh(), S_OK);
  EXPECT_EQ(Find(), "192.0.2.2");
}

TEST_F(ConfigurationTest, IsToldInTheLogWithWhatFollowsFromIt) {
  // The retriever is let go and created again round the change of the registry, so that the new
  // one starts with Debug set.
  retriever_.Reset();
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  key.SetNumber(u"Debug", 1);
  retriever_ = com::Create<IInfoRetriever>(CLSID_InfoRetriever);
  SetPerimeter({u"192.0.2.1"});
  retriever_->Init(Configuration().get());
  EXPECT_EQ(Find(), "192.0.2.2");
  retriever_->UnLoadMessage();

  std::string told;
  const std::string log = Log();
  // Each message stands between this marker and the next quotation mark, so the search gathers the
  // texts without the other columns of the log.
  for (size_t at = 0; (at = log.find("\"infofetch\",\"", at)) != log.npos;) {
    at += strlen("\"infofetch\",\"");
    told += log.substr(at, log.find('"', at) - at) + "\n";
  }
  // The whole sequence is compared, so a changed, added or reordered log line breaks this test.
  // The blank after "no" belongs to the format. The second address is checked as well, because the
  // search looks whether the peer is itself a perimeter server.
  EXPECT_EQ(told, R"(>> Init
[RefreshContext] Local machine is perimeter: no 
>> Load Gateways
<< Load Gateways
Current Orvel Skyward Perimeters Check: disabled
<< Init [0x0]
>> LoadMessage
Input stream is IStream
<< LoadMessage [0x0]
>> GetProp
Get Property: Connecting IP
Received Header: received: from [192.0.2.1] by a
Received Header: received: from [192.0.2.2] by b
Received Header: received: from [192.0.2.3] by c
Checking server [192.0.2.1] against local perimeter list ...
Checking server [192.0.2.2] against local perimeter list ...
Perimeter server found [192.0.2.1], connecting IP is [192.0.2.2]
IP: 192.0.2.2
Match Found: 192.0.2.2
<< GetProp [0x0]
>> UnLoadMessage
<< UnLoadMessage [0x0]
)");
}

// The servers of the hosted mail service, whose name server answers only as long as the test wants it to.
class HostedListTest : public ConfigurationTest {
 protected:
  HostedListTest() {
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    EXPECT_EQ(key.Text(u"PerimeterHost"), u"");
    key.SetText(u"PerimeterHost", u"hosted.example.com");
    net::SetSystemDnsServer(server_.address());
    clock_.Sleep(40000);
    // This gateway does not occur in the message that Find loads, so an answer can come from the
    // hosted list only.
    SetPerimeter({u"203.0.113.1"});
  }
  ~HostedListTest() override {
    // The retriever belongs to the base class and would outlive the clock and the name server of
    // this one. It is released here, while both still exist.
    retriever_.Reset();
    net::SetSystemDnsServer("");
  }

  void Publish(const std::string& text) {
    server_.Set("hosted.example.com", net::DnsType::kTxt,
                {{{"hosted.example.com", net::DnsType::kTxt, 30, {"v=spf1 " + text + " -all"}}}});
  }
  // Only a question that nobody has cancelled is told as failed.
  static constexpr char kWaitedToTheEnd[] = "Failed to get SPF";
  void FallSilent() { server_.Set("hosted.example.com", net::DnsType::kTxt, {.is_silent = true}); }
  void Use(bool use) {
    connection_->Execute(use ? u"UPDATE edt SET UseSkywardPerimeters = -1"
                             : u"UPDATE edt SET UseSkywardPerimeters = 0");
    EXPECT_EQ(Refresh(), S_OK);
  }
  // The list is filled on another thread, so the tests wait for its effect. There is no time
  // limit: a condition that never comes true keeps the test running.
  void WaitFor(const std::function<bool()>& condition) {
    while (!condition()) std::this_thread::yield();
  }

  testing_support::TestClock clock_;
  testing_support::DnsServer server_;
};

TEST_F(HostedListTest, FillsStaysAndIsRenewed) {
  Publish("ip4:192.0.2.1");
  Use(true);
  WaitFor([&] { return Find() == "192.0.2.2"; });

  FallSilent();
  // The count is taken before the clock moves on, so that the wait below sees a renewed question
  // and not the first one.
  const int before = server_.questions();
  clock_.Sleep(32000);
  WaitFor([&] { return server_.questions() > before; });
  // The renewal is still without an answer, and until there is one the old list counts.
  EXPECT_EQ(Find(), "192.0.2.2");
  // Switching off has to cancel the open question. Had it been waited for to its end, the log
  // would tell of a failure.
  Use(false);
  EXPECT_THAT(Log(), Not(HasSubstr(kWaitedToTheEnd)));
  EXPECT_EQ(Find(), "");

  Publish("ip4:192.0.2.0/31 ip4:192.0.2.2");
  Use(true);
  WaitFor([&] { return Find() == "192.0.2.3"; });
}

TEST_F(HostedListTest, LeavesNoThreadBehindWhenTheProcessEnds) {
  FallSilent();
  // In this style the child runs the test binary again from the start, with a fixture of its own,
  // instead of going on from a fork of a process that has threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The child exits while a question to the silent name server is open. It must still end with
  // code 0 and without the message of a failed question. Its standard output is sent to standard
  // error, since that is the only text the matcher sees.
  EXPECT_EXIT(
      {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        Use(true);
        WaitFor([&] { return server_.questions() > 0; });
        std::filesystem::remove_all(installation_.folder());  // this process has one of its own
        std::exit(0);
      },
      testing::ExitedWithCode(0), Not(HasSubstr("Failed to get TEXT")));
}

}  // namespace
