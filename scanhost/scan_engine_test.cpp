// What the scan engine answers, and what it leaves in the streams of its caller.
#include "scanhost/scan_engine.h"

#include <gmock/gmock.h>

#include "msgobjects/tnefconv/testing/mails.h"
#include "msgobjects/tnefconv/testing/read_mail.h"
#include "mta/actions/testing/scene.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "platform/com/local_server.h"
#include "platform/com/safearray.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"
#include "scanhost/active_scans.h"
#include "scanhost/testing/scanned_mail.h"

namespace {

using namespace mta_testing;
using namespace scanhost_testing;
using testing::ElementsAre;

constexpr char kMail[] = "Message-ID: <1@example.com>\r\nSubject: hello\r\n\r\nbody\r\n";
// The conversion test names its registry value "4" after this id.
constexpr DWORD kSourceTnef = 4;

// The order of the members matters: the installation must stand before the engine is made, and it
// goes last. Both pointers hold the same object, engine_ for the methods of the class and
// scan_engine_ as the interface that ScannedMail takes.
class ScanEngineTest : public testing::Test {
 protected:
  ScanEngineTest() { EXPECT_EQ(engine_->FinalConstruct(), S_OK); }

  HRESULT Init(DWORD source, DWORD* context = nullptr) {
    DWORD made = 0;
    // Init answers a null pointer with E_POINTER, so a test that doesn't care about the context
    // gets a local one.
    return engine_->Init(Source(source).get(), context ? context : &made);
  }
  HRESULT Scan(ScannedMail& mail, DWORD source = kSourceSubmission) { return mail.Scan(scan_engine_, source); }
  static void SetConfig(std::u16string_view name, DWORD value) {
    sys::RegKey config;
    // Names in the registry ignore case, so this is the key that the engine opens as "config".
    config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    config.SetNumber(name, value);
  }

  const ActionScene installation_;
  com::Ptr<CScanEngine> engine_ = com::Make<CScanEngine>();
  com::Ptr<IScanEngine> scan_engine_{engine_.get()};
};

TEST_F(ScanEngineTest, MakesOneContextForEachSource) {
  TestEngine engine({{.name = "any"}});
  DWORD context = 7;
  EXPECT_EQ(Init(kSourceSubmission, &context), S_OK);
  EXPECT_EQ(context, kSourceSubmission);
  EXPECT_EQ(Init(kSourceSubmission, &context), S_OK);
  EXPECT_EQ(engine_->FindSource(kSourceSubmission)->count, 2);
  // Uninit leaves the context in place, so the scan after it still succeeds.
  EXPECT_EQ(engine_->Uninit(nullptr, context), S_OK);
  ScannedMail mail(kMail);
  EXPECT_EQ(Scan(mail), S_OK);

  // The failed source isn't kept, so the scan for it finds no context.
  EXPECT_TRUE(FAILED(Init(99, &context)));
  EXPECT_EQ(context, 0);
  EXPECT_EQ(Scan(mail, 99), E_FAIL);
  EXPECT_EQ(engine_->Init(Bag({}).get(), &context), E_FAIL);
  EXPECT_EQ(engine_->Init(Bag({{CONTEXT_SOURCEID, com::Variant(u"x")}}).get(), &context), E_UNEXPECTED);
}

TEST_F(ScanEngineTest, TellsWhatBecomesOfAMail) {
  struct Case {
    DWORD module;
    DWORD flags;
  };
  TestEngine engine({{.name = "any"}});
  ASSERT_EQ(Init(kSourceSubmission), S_OK);
  // The last case has two bits, to show that verdicts are combined and don't replace each other.
  for (const Case& c : {Case{0, 0}, Case{kModuleDelete, kScanDelete}, Case{kModuleModified, kScanModified},
                        Case{kModuleNoNdr, kScanNoNdr}, Case{kModuleReject, kScanReject},
                        Case{kModuleDelay | kModuleNoNdr, kScanDelay | kScanNoNdr}}) {
    engine.script().modules[0].result = c.module;
    ScannedMail mail(kMail);
    // Taken before "rest" is written behind the saved properties. A verdict makes the scan write
    // them anew and cut the stream there, so the four extra bytes vanish. Without one the stream
    // stays as it was, with "rest" at its end.
    const std::string before = mail.SavedProperties();
    mail.properties->Write("rest", 4, nullptr);
    EXPECT_EQ(Scan(mail), S_OK);
    EXPECT_EQ(mail.flags, c.flags);
    EXPECT_EQ(mail.SavedProperties(), c.flags ? before : before + "rest") << "what was behind them is gone";
  }
}

TEST_F(ScanEngineTest, StampsTheSpamLevel) {
  constexpr DWORD kMoveToJunk = 0x10;
  installation_.ChooseActions(kMoveToJunk);
  TestEngine engine({ActionScene::Filter()});
  ASSERT_EQ(Init(kSourceSubmission), S_OK);
  ScannedMail mail(kMail);
  EXPECT_EQ(Scan(mail), S_OK);
  EXPECT_EQ(mail.flags, kScanHasSpamLevel);
  const com::Variant level = mail.Property(CSEC_PROP_STAMP_SCL);
  EXPECT_EQ(level.vt, VT_I4);
  EXPECT_EQ(level.lVal, 9);
  // The sender must still be there after the level was added to the properties.
  EXPECT_EQ(mail.Property(CSEC_PROP_SENDER_EMAIL).Text(), u"ann@example.com");
}

// What a module finds out about a mail.
TEST_F(ScanEngineTest, HandsOnTheEnvelope) {
  std::vector<std::u16string> recipients, properties;
  // Runs inside each scan and leaves what it sees in the two vectors, which therefore have to
  // outlive the engine.
  const auto look = [&](IPropertyBag* bag, VARIANT*) {
    com::Variant list;
    bag->Read(ORVEL_MTASMTP_RecipientList, &list, nullptr);
    const BSTR* const texts = static_cast<const BSTR*>(list.parray->pvData);
    // The array has two columns, stored one after the other, and the addresses are in the second.
    // Two recipients make four elements, with the addresses at 2 and 3.
    const size_t count = com::ElementCount(list.parray) / 2;
    recipients.clear();
    for (size_t i = 0; i < count; ++i) recipients.emplace_back(com::View(texts[count + i]));
    properties.clear();
    // The plus turns each array into a pointer, so that names of different lengths fit into one
    // list.
    for (const char16_t* name :
         {+ORVEL_MTAMSGPROPS_ALK, +ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, +ORVEL_MTAMSGPROPS_HELO_DOMAIN,
          +ORVEL_MTAMSGPROPS_SMTPCommand, +ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID, +ORVEL_ASEMSGPROPS_WHITELISTED}) {
      com::Variant value;
      bag->Read(name, &value, nullptr);
      properties.push_back(value.Text());
    }
  };
  TestEngine engine({{.name = "any", .work = look}});
  ASSERT_EQ(Init(kSourceSubmission), S_OK);
  // An entry counts when it starts with "[SMTP:" in capitals and its closing bracket is followed
  // by a semicolon or the end. So the third list yields nothing, while "[SMTP:];" yields an empty
  // address. Brackets inside an address are kept. A semicolon between quotes doesn't split, but a
  // single quote, as in the fifth list, doesn't swallow the next entry.
  const std::pair<const char16_t*, std::vector<std::u16string>> lists[] = {
      {u"[SMTP:bob@x];[SMTP:cy@x];", {u"bob@x", u"cy@x"}}, {u";;[SMTP:bob@[IPv6:::1]]", {u"bob@[IPv6:::1]"}},
      {u"[smtp:bob@x];bob@x;[SMTP:bob@x]x;[SMTP:", {}},    {u"[SMTP:];[SMTP:\"a;b\"@x];", {u"", u"\"a;b\"@x"}},
      {u"[SMTP:a\"@x];[SMTP:b@x];", {u"a\"@x", u"b@x"}},   {u"", {}},
  };
  for (const auto& [list, expected] : lists) {
    ScannedMail mail(kMail, u"ann@example.com", list);
    EXPECT_EQ(Scan(mail), S_OK);
    EXPECT_EQ(recipients, expected) << text::ToUtf8(list);
  }

  // The recipients are given although empty, because a mail with a sender but no recipients is
  // refused, as the next test shows.
  ScannedMail mail(kMail, {{CSEC_PROP_SENDER_EMAIL, com::Variant(u"ann@x")},
                           {CSEC_PROP_ADDR_TO, com::Variant(u"")},
                           {ORVEL_MTAMSGPROPS_ALK, com::Variant(u"alk")},
                           {ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, com::Variant(u"192.0.2.7")},
                           {ORVEL_MTAMSGPROPS_HELO_DOMAIN, com::Variant(u"mail.x")},
                           {ORVEL_MTAMSGPROPS_SMTPCommand, com::Variant(ULONG(3))},
                           {ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID, com::Variant(u"{ID}")},
                           {ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(true)}});
  EXPECT_EQ(Scan(mail), S_OK);
  // The command goes in as the number 3 and is read as text. The last property is expected to be
  // empty although the mail carries it.
  EXPECT_THAT(properties, ElementsAre(u"alk", u"192.0.2.7", u"mail.x", u"3", u"{ID}", u""));
}

TEST_F(ScanEngineTest, RefusesWhatItCannotScan) {
  // The module deletes whatever reaches it, so kScanDelete shows that a mail got through.
  TestEngine engine({{.name = "any", .result = kModuleDelete}});
  ASSERT_EQ(Init(kSourceSubmission), S_OK);
  const com::Variant text(u"text");
  const std::pair<Properties, HRESULT> cases[] = {
      {{{CSEC_PROP_ADDR_TO, text}}, E_INVALIDARG},
      {{{CSEC_PROP_SENDER_EMAIL, text}}, E_INVALIDARG},
      {{{CSEC_PROP_SENDER_EMAIL, text}, {CSEC_PROP_ADDR_TO, text}}, S_OK},
  };
  for (const auto& [properties, result] : cases) {
    ScannedMail mail(kMail, properties);
    EXPECT_EQ(Scan(mail), result);
    // 0xFFFF means that the scan didn't touch the flags. A refused mail leaves them so, whereas a
    // module that fails, further down, sets them to 0.
    EXPECT_EQ(mail.flags, result == S_OK ? DWORD(kScanDelete) : 0xFFFF);
  }
  ScannedMail mail(kMail);
  // Cut to 20 bytes, the saved properties can't be loaded any more.
  mail.properties->SetSize(20);
  EXPECT_EQ(Scan(mail), E_FAIL);

  engine.script().modules[0].fails = ModuleStep::kProcessMessage;
  ScannedMail failing(kMail);
  EXPECT_EQ(Scan(failing), E_UNEXPECTED);
  EXPECT_EQ(failing.flags, 0);

  // 120,000 bytes of header lines, without the empty line that would end them.
  std::string endless_header;
  for (int i = 0; i < 30'000; ++i) endless_header += "a:\r\n";
  ScannedMail unreadable(endless_header);
  EXPECT_EQ(Scan(unreadable), kUnreadableMail);
}

TEST_F(ScanEngineTest, TrapsExceptionsWhenItIsTold) {
  testing_support::TestClock clock;
  TestEngine engine({{.name = "any"}});
  ASSERT_EQ(Init(kSourceSubmission), S_OK);
  const auto scan = [&] {
    ScannedMail mail(kMail);
    // A scan without a mail stream raises an exception, which is what the setting either lets
    // through or turns into E_UNEXPECTED.
    mail.mail.Reset();
    return Scan(mail);
  };
  // This scan reads the registry, finds no value and starts the minute. The new value is therefore
  // not seen after 59,999 milliseconds, but it is one millisecond later.
  EXPECT_THROW(scan(), _com_error);
  SetConfig(u"TrapScanExceptions", 1);
  clock.Sleep(59'999);
  EXPECT_THROW(scan(), _com_error);
  clock.Sleep(1);
  EXPECT_EQ(scan(), E_UNEXPECTED);
  scan_engine_.Reset();  // before the clock goes
  engine_.Reset();
}

// A mail that can be read only.
class FullStream final : public com::StreamBase {
 public:
  explicit FullStream(const std::string& content) : content_(content) {}

 protected:
  // copy raises an exception for a start behind the end, so the position is limited to the size.
  // Such a read then succeeds with 0 bytes.
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    *read = ULONG(content_.copy(static_cast<char*>(data), size, std::min<size_t>(position, content_.size())));
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return STG_E_MEDIUMFULL; }
  // Succeeds, so that the error a scan meets is the one from WriteAt.
  HRESULT Resize(ULONGLONG) override { return S_OK; }
  ULONGLONG Size() override { return content_.size(); }

 private:
  const std::string content_;
};

// The caller's mail changes only when there is a verdict.
TEST_F(ScanEngineTest, ConvertsMailInOutlooksFormat) {
  com::Check(sys::Module::Load("textconverters.dll").Find<HRESULT()>("DllRegisterServer")());
  sys::RegKey engines;
  engines.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Engines");
  engines.SetText(u"4", u"Store");
  TestEngine engine({{.name = "any"}}, kSourceTnef);
  ASSERT_EQ(Init(kSourceTnef), S_OK);
  const std::string packed = tnefconv_testing::TnefMail(outlook::WriteTnef({.text = "Hello"}));

  ScannedMail passed(packed);
  EXPECT_EQ(Scan(passed, kSourceTnef), S_OK);
  // The scan has no verdict, so even a mail that needed converting comes back byte for byte.
  EXPECT_EQ(passed.Text(), packed);
  engine.script().modules[0].result = kModuleNoNdr;
  ScannedMail judged(packed);
  EXPECT_EQ(Scan(judged, kSourceTnef), S_OK);
  EXPECT_EQ(judged.flags, kScanNoNdr);
  // With a verdict the caller gets the converted mail, in which the text is an ordinary part.
  EXPECT_EQ(tnefconv_testing::DescribeMail(judged.Text()), "mixed[plain \"Hello\"]");

  ScannedMail full(packed);
  full.mail = com::Make<FullStream>(packed);
  // The error of the caller's own stream is passed on as it is.
  EXPECT_EQ(Scan(full, kSourceTnef), STG_E_MEDIUMFULL);
  ScannedMail plain(kMail);
  EXPECT_EQ(Scan(plain, kSourceTnef), E_INVALIDARG);
  // Checked at the end so that it also covers the two scans that failed.
  EXPECT_THAT(testing_support::FilesIn(sys::TempFolder()), ElementsAre());
}

TEST_F(ScanEngineTest, NoneBeginsAfterTheStop) {
  // A stop holds for the whole process and would refuse the scans of later tests, so it happens in
  // a child. No source was announced there, so the answer also shows that the stop is looked at
  // before the context, whose absence would give E_FAIL.
  testing_support::Child stopped([&] {
    ActiveScan::RequestStop();
    ScannedMail mail(kMail);
    return Scan(mail) == RPC_S_SERVER_UNAVAILABLE && mail.flags == 0xFFFF && ActiveScan::WaitForAll([] {});
  });
  EXPECT_TRUE(stopped.Succeeds());
}

// A scan runs until a moment of this clock.
class ScanClock final : public sys::Clock {
 public:
  explicit ScanClock(ULONGLONG end) : end_(end) { sys::SetClock(this); }
  // A scan that outlasted the wait ends with this object, so the next case starts without it.
  ~ScanClock() override { sys::SetClock(nullptr); }

  text::FileTime Now() override { return 0; }
  ULONGLONG Milliseconds() override { return passed_; }
  void Sleep(DWORD milliseconds) override {
    passed_ += milliseconds;
    if (passed_ >= end_) scan_.reset();
  }

 private:
  const ULONGLONG end_;
  ULONGLONG passed_ = 0;
  std::optional<ActiveScan> scan_{std::in_place};
};

TEST(ActiveScanTest, HasHalfAMinuteToEnd) {
  const struct {
    ULONGLONG end;
    bool has_ended;
    // The counts fit one report for each full second before the end: 2 for a scan of 2,500
    // milliseconds and 29 for one of 30,000, which still ends in time. One of 31,000 is given up,
    // also after 29 reports.
    int reports;
  } cases[] = {{2'500, true, 2}, {30'000, true, 29}, {31'000, false, 29}};
  for (const auto& c : cases) {
    const ScanClock clock(c.end);
    int reports = 0;
    EXPECT_EQ(ActiveScan::WaitForAll([&] { ++reports; }), c.has_ended) << c.end;
    EXPECT_EQ(reports, c.reports) << c.end;
  }
}

}  // namespace
