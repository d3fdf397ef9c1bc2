// What the event sinks have in common: their settings, and the way of a mail to the scan host. Each sink is a class of
// its own library, made once and called for every event, from many threads.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "mta/mta.h"
#include "platform/com/activation.h"
#include "platform/smtp/events.h"
#include "platform/system/uptime.h"
#include "sinks/item_source_context.h"
#include "sinks/queue_item.h"

namespace sinks {

enum class FailedMails { kNoFolder, kWhenSet, kAlwaysAFolder };

// What tells the sinks apart.
struct SinkTraits {
  CLSID class_id;
  LONG source_id;  // an EngineId
  std::u16string_view library;
  std::u16string_view log_source;   // in each line, and in front of the log file's name
  std::string_view archive_folder;  // of copies of all mail; a sink without one makes none
  FailedMails failed_mails = FailedMails::kNoFolder;
  bool sets_use_key = false;  // tells the process's other components where the settings are
  AddressKinds sender_kinds = kSmtpAddressFirst;
  Line scan_line = Line::kInfo;  // before and after a scan
};

// A mail whose event has begun.
struct MailEvent {
  explicit MailEvent(IMailMsgProperties* mail);

  // For the log.
  std::u16string ShownMessageId() const { return message_id.empty() ? u"<No Message ID>" : message_id; }

  IMailMsgProperties* const item;
  const DWORD number;         // by which the log tells events apart
  com::Bstr unique_email_id;  // null when there is none
  std::u16string message_id;  // empty without one
  const bool is_trial;        // nothing may be kept of the mail
};

// How a mail came here, as far as it came over the network.
struct Connection {
  std::optional<std::string> helo_domain;
  std::optional<std::string> address;
  bool is_whitelisted = false;
};
Connection ReadConnection(const MailEvent& event);

constexpr DWORD kLongestPickupName = 260;
// Whose mail it is, as the name of its file in the pickup folder says. No filter judges what the suite has put there.
enum class Author {
  kSomebody,
  kHandedOn,  // somebody, and the suite only hands it on
  kSuite,
};
Author AuthorOf(const MailEvent& event, std::string_view pickup_name);

struct Scan {
  HRESULT result = E_FAIL;
  DWORD flags = 0;         // bits of ScanFlag
  com::Ptr<IStream> mail;  // as the scan left it; the mail in the queue is as before
  com::Ptr<IStream> properties;
  std::u16string deeds;  // what the filters did, as mta/deeds.h has it
};

class Sink {
 protected:
  explicit Sink(const SinkTraits& traits);
  ~Sink();
  Sink(const Sink&) = delete;
  Sink& operator=(const Sink&) = delete;

  // Nothing when the mail is for nobody.
  std::optional<Scan> ScanMail(const MailEvent& event, const Connection* connection);

  // What becomes of a mail whose scan has failed.
  enum class Fate {
    kUnreadable,  // it is to blame: who has made it would else have found the way into every inbox
    kWaits,       // the filters have failed, and get it again
    kGoesOn,      // they can scan nothing, and did so for an hour
  };
  Fate FateOf(const MailEvent& event, const Scan& failed);

  // Copies for the archives; nothing when they are off.
  void ArchiveBefore(const MailEvent& event) const { Archive(event, "IB"); }
  void ArchiveAfter(const MailEvent& event) const { Archive(event, "IA"); }
  void ArchiveFailure(const MailEvent& event) const;

  const SinkTraits& traits_;

 private:
  void ReadSettings();
  void StartScanSource();
  void Archive(const MailEvent& event, std::string_view prefix) const;

  std::string archive_folder_;       // empty: the archive is off
  std::string failed_mails_folder_;  // the same
  const ULONGLONG start_ = sys::Uptime();
  std::atomic<ULONGLONG> failing_since_ = 0;  // an uptime, or 0: that of the first scan since one has succeeded
  CItemSourceContext scan_source_{traits_.class_id, traits_.source_id == kSourceEndOfData};
};

// Held while a sink is made or goes away.
std::mutex& SinksLock();

// A changed mail takes the place of the one in the queue. Unless all of it can be written, the scan has failed.
void KeepChangedMail(const MailEvent& event, Scan* scan);

struct ISink : IDispatch {
  static constexpr IID kId = sys::Guid("{EE982ABE-343D-44A2-B908-E4E9C24F322E}");
};

// The interfaces of every sink. `Event` is that of its event.
template <class Event>
class SinkObject : public com::Object<Event, IEventIsCacheable, IPersistPropertyBag, com::Dual<ISink>>, protected Sink {
 public:
  HRESULT IsCacheable() override { return S_OK; }
  HRESULT GetClassID(CLSID* id) override { return id ? (*id = traits_.class_id, S_OK) : E_POINTER; }
  HRESULT InitNew() override { return S_OK; }
  HRESULT Load(IPropertyBag*, IErrorLog*) override { return S_OK; }
  HRESULT Save(IPropertyBag*, BOOL, BOOL) override { return S_OK; }

 protected:
  explicit SinkObject(const SinkTraits& traits) : Sink(traits) {}

 private:
  void* FindOther(const IID& id) override {
    return id == IDispatch::kId ? static_cast<IDispatch*>(static_cast<com::Dual<ISink>*>(this)) : nullptr;
  }
};

}  // namespace sinks
