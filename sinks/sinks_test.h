// The sinks at work on mail of a real queue, with a scan host inside the test's own process that does as it is told.
#pragma once

#include <gmock/gmock.h>

#include <functional>

#include "msgobjects/valuebag/valuebag.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/local_server.h"
#include "platform/com/stream.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"
#include "scanhost/scanhost.h"
#include "sinks/sinks.h"

namespace sinks_testing {

// One scan as the scan host sees it.
struct ScanCall {
  int number;  // the first one is 1
  // The pointers here are the arguments of Engine::Scan, borrowed without a reference. They must
  // not be kept beyond the call.
  IStream* properties;
  IStream* mail;
  // What Init gave out as context: the source id of the sink that asks.
  DWORD source;
  // Engine does not clear it; a test that wants kScanModified or another bit sets it here.
  DWORD* flags;

  std::string Mail() const {
    std::string content;
    com::Check(com::ReadAll(mail, &content));
    return content;
  }
  // SetSize cuts off what is left of a longer mail: without it, 8 new bytes over a mail of 100
  // would leave 92 old ones behind them.
  void WriteMail(const std::string& content) const {
    com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
    com::Check(com::WriteAll(mail, content));
    com::Check(mail->SetSize(content.size()));
    com::Check(mail->Commit(0));
  }
  // Makes a new bag at each call, from the start of the stream. Changes to it stay in the bag;
  // Write is the way to get them into the stream.
  com::Ptr<IPropertyBag> Properties() const {
    com::Ptr<IPropertyBag> bag;
    com::Check(CreatePropertyHolder(bag.Out()));
    com::Check(properties->Seek(0, STREAM_SEEK_SET, nullptr));
    com::Check(bag.As<IPersistStream>()->Load(properties));
    return bag;
  }
  // The marker lets a test tell a missing property from an empty one.
  std::string Property(const char16_t* name) const {
    com::Variant value;
    return SUCCEEDED(Properties()->Read(name, &value, nullptr)) ? text::ToUtf8(value.Text()) : "(absent)";
  }
  void SetLevel(LONG level) const { Write(CSEC_PROP_STAMP_SCL, com::Variant(level)); }
  // Loads all properties, changes one and saves them all, so the others are kept. Loading has
  // moved the stream's position, hence the second Seek.
  void Write(const char16_t* name, com::Variant value) const {
    const com::Ptr<IPropertyBag> bag = Properties();
    com::Check(bag->Write(name, &value));
    com::Check(properties->Seek(0, STREAM_SEEK_SET, nullptr));
    com::Check(bag.As<IPersistStream>()->Save(properties, true));
  }
};

// While it exists, its classes can be made. What it calls may throw.
class FakeScanHost {
 public:
  using Scan = std::function<HRESULT(const ScanCall& call)>;
  explicit FakeScanHost(Scan scan) : scan_(std::move(scan)) {}

  int scans() const { return scans_; }

  // Of the mail by which the sinks find out whether the filters work. It is none of the scans, nor is the call that has
  // a mail tagged which nobody can read.
  std::atomic<HRESULT> result_of_harmless = S_OK;
  // The default is the largest number there is, so no size fails. A mail of exactly this size
  // still passes.
  std::atomic<ULONGLONG> largest_harmless = ~0ull;  // a larger one fails

 private:
  // Refers to its host by a bare pointer, so the FakeScanHost must outlive the engines it has
  // made.
  class Engine final : public com::Object<com::Dual<IScanEngine>> {
   public:
    explicit Engine(FakeScanHost* host) : host_(host) {}
    // Hands the source id back as the context, which Scan then gets with each call. That is how a
    // test sees which sink has asked.
    HRESULT Init(IPropertyBag* source, DWORD* context) override {
      com::Variant id;
      com::Check(source->Read(CONTEXT_SOURCEID, &id, nullptr));
      *context = DWORD(id.Number());
      return S_OK;
    }
    HRESULT Uninit(IPropertyBag*, DWORD) override { return S_OK; }
    // The order decides: a mail to be tagged is answered first, then a trial, and both leave
    // before the count. Only the rest reach the test's function, with a number from 1.
    HRESULT Scan(IStream* properties, IStream* mail, DWORD context, DWORD* flags) override {
      ScanCall call = {0, properties, mail, context, flags};
      if (call.Property(ORVEL_MTAMSGPROPS_IS_UNREADABLE) != "(absent)") {
        call.WriteMail("tagged\r\n");
        // Sets the flag for the rewritten content and then returns the failure; both reach the
        // sink.
        return *flags = kScanModified, kUnreadableMail;
      }
      if (call.Property(ORVEL_MTAMSGPROPS_IS_TRIAL) != "(absent)") {
        ULONGLONG size = 0;
        com::Check(com::SizeOf(mail, &size));
        return size > host_->largest_harmless ? E_FAIL : host_->result_of_harmless.load();
      }
      // Counted before the test's function runs, so scans() includes scans that fail or are still
      // under way.
      call.number = ++host_->scans_;
      return host_->scan_(call);
    }

   private:
    FakeScanHost* const host_;
  };

  // May be called from several threads at once when sinks are; a test's function must guard what
  // it changes.
  const Scan scan_;
  std::atomic<int> scans_ = 0;
  // Declared last: the class can be asked for only once the function and the counter exist, and it
  // goes away before them.
  const com::ClassObject class_{CLSID_ScanEngine, [this](const IID& id, void** object) {
                                  return com::Make<Engine>(this)->QueryInterface(id, object);
                                }};
};

class SinksTest : public testing::Test {
 protected:
  // Runs before any sink is made, which matters because a sink reads its settings only in its
  // constructor.
  SinksTest() {
    for (const char* library : {"submitsink.dll", "outsink.dll", "datasink.dll"}) {
      const sys::Module module = sys::Module::Load(library);
      com::Check(module.Find<HRESULT()>("DllRegisterServer")());
    }
    // The test's own scan host is the only one.
    for (const CLSID& id : {CLSID_ScanEngine, CLSID_ListRouteWrapper}) {
      sys::DeleteRegTree(sys::RegRoot::kClassesRoot, u"CLSID\\" + sys::GuidText(id));
    }
    sys::RegKey config;
    config.Create(sys::RegRoot::kLocalMachine, kConfigKey);
    // The sinks open a log only when both LogDir and Debug are there; the 1 selects the more
    // detailed level.
    config.SetText(u"LogDir", text::FromUtf8(installation_.folder() + "/log"));
    config.SetNumber(u"Debug", 1);
  }

  // Has to come before MakeSinks for whatever ReadSettings reads, such as SinkMailArchive;
  // existing sinks do not look again.
  void Set(const char16_t* name, DWORD value) const {
    sys::RegKey config;
    config.Create(sys::RegRoot::kLocalMachine, kConfigKey);
    config.SetNumber(name, value);
  }
  // A failed ASSERT_TRUE leaves only this function. The test itself goes on unless it checks for
  // the failure.
  void MakeSinks() {
    sinks_ = {.data = com::Create<ISmtpDataSink>(CLSID_DataSink),
              .submission = com::Create<IMailTransportSubmission>(CLSID_SubmissionSink),
              .outbound = com::Create<ISmtpOutCommandSink>(CLSID_OutboundSink)};
    ASSERT_TRUE(sinks_.data && sinks_.submission && sinks_.outbound);
  }

  // Gives a finished mail for which this function has fired no event; the test does that with the
  // Fire functions.
  com::Ptr<smtp::Mail> Receive(const smtp::Origin& origin, std::string_view text = kText) const {
    smtp::NewMail arriving(installation_.folder() + "/temp");
    arriving.Write(text);
    return arriving.Finish(origin);
  }
  SmtpDataAnswer FireData(smtp::Mail* mail) const { return smtp::FireDataEvent(sinks_, mail, journal_); }
  // False when it is to come again.
  bool FireSubmission(smtp::Mail* mail) const { return smtp::FireSubmissionEvent(sinks_, mail, journal_); }
  bool FireOutbound(smtp::Mail* mail) const { return smtp::FireOutboundEvent(sinks_, mail, journal_); }

  // The string gets its full size first. `read` is not looked at: if fewer bytes came, zeros would
  // remain at the end and a comparison would show them.
  static std::string ContentOf(smtp::Mail* mail) {
    std::string content(mail->ContentSize(), '\0');
    DWORD read = 0;
    com::Check(mail->ReadContent(0, DWORD(content.size()), &read, reinterpret_cast<BYTE*>(content.data()), nullptr));
    return content;
  }
  static std::vector<std::string> RecipientsOf(smtp::Mail* mail) {
    std::vector<std::string> addresses;
    for (const auto& recipient : mail->record().recipients) {
      addresses.push_back(recipient.properties.Text(smtp::kRecipient));
    }
    return addresses;
  }

  // Must equal what ReadSettings makes of sys::ProductKey() and "\\Config", or the sinks would not
  // see these settings.
  static constexpr char16_t kConfigKey[] = u"SOFTWARE\\Orvel\\QL15\\Config";
  // Has a Message-ID, which the names of archived copies use, and ends with a line break.
  static constexpr char kText[] = "Message-ID: <1@example.org>\r\nSubject: x\r\n\r\ntext\r\n";
  const smtp::Origin kFromNetwork = {.sender = "ann@example.org",
                                     .recipients = {"bob@localhost", "eve@localhost"},
                                     .client_address = "192.0.2.7",
                                     .helo_name = "mail.example.org"};

  // Declared before the sinks, so its folder, where their log is, outlasts them.
  const testing_support::TestInstallation installation_;
  // Drops each line it is given.
  const smtp::Journal journal_ = [](std::string_view) {};
  smtp::EventHandlers sinks_;  // goes first
};

}  // namespace sinks_testing
