// The thirteen tests that header checking can make of a mail. What takes longer than waking a thread runs on those of
// the pool. Any hit makes the mail spam; of several, the test with the lowest number decides.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "modules/framework/findings.h"
#include "modules/framework/module_context.h"
#include "mta/local_domains.h"

namespace hdrcheck {

// What the administrator chose. Switches and limits are named after their columns; any number but 0 is on.
struct CheckSettings {
  DWORD checkemptyfrom = 0;
  DWORD checkemailformat = 0;
  DWORD checkrecipcount = 0, maxrecipcount = 0;
  DWORD checkvalidto = 0;
  DWORD enable_remoteimage = 0, remoteimage_bytecount = 0;
  DWORD checkdnslookup = 0;
  DWORD enable_numaddr = 0, numaddr = 0;
  DWORD enable_recipientinsubject = 0;
  DWORD enable_encodedip = 0;
  DWORD embeddedgifblocker_enabled = 0;
  DWORD checkpdfspam_enabled = 0;
  DWORD enable_charsets = 0, charsets_mode = 0;  // 0: the languages chosen are refused, 1: all others are

  LocalDomains local_domains;
  std::string dns_server;                                     // "" for the system's
  std::optional<std::map<DWORD, const char16_t*>> languages;  // chosen ones by code page; none until they were read

  // A mail that is little more than its attachment. Without a limit, that condition is off.
  struct {
    std::optional<DWORD> subject_words, text_size, html_size;
    DWORD file_mode = 0;  // 0: the files listed, 1: all others, 2: all
    std::vector<std::u16string> file_list;
  } attachment;
};

// Whether the domain of a mail's sender exists, as name servers tell.
struct DomainLookup final : framework::Questions {
  DomainLookup(const std::u16string& sender, const std::string& its_server);
  void Ask() override;

  const std::string domain;
  const std::string server;
  enum { kUnknown, kExists, kMissing } answer = kUnknown;
};

// What the tests look at. Nothing of it changes while a test runs that uses it.
struct CheckedMessage {
  IPropertyBag* bag = nullptr;
  com::Ptr<IMimeEntity> mail;
  std::u16string sender;                 // in the mail, as are the recipients
  const DomainLookup* domain = nullptr;  // of the sender, when that is tested
  std::vector<std::u16string> recipients;
  std::u16string subject;
  com::Ptr<IMimeEntity> text_part, html_part;
  std::string text_body, html_body;
  DWORD leaf_parts = 0;
  std::u16string attachment_name;  // of the last part that is no body
};

class HeaderCheckEngine;

// One of the tests.
struct IJobInfo {
  const HeaderCheckEngine& engine;
  const DWORD id;
  const char16_t* const name;
  const DWORD reason_id;                     // for the data log
  bool (*const check)(const IJobInfo& job);  // true for a hit
  const std::u16string block_report;

  // Whether a test with a lower number has hit: this one can stop.
  bool IsDecided() const;

  // The formats begin with "[ID:%2.2d]".
  template <class... T>
  void Info(const char16_t* format, const T&... values) const;
  template <class... T>
  void Warning(const char16_t* format, const T&... values) const;
  template <class... T>
  void Error(const char16_t* format, const T&... values) const;
};

// How far the tests of a message are.
class JobRunState {
 public:
  DWORD first_hit() const { return first_hit_; }  // the lowest number of a test that has hit, or kNone
  void Register();
  void Complete(DWORD id, bool is_hit);
  void WaitForAll();
  void Reset() { first_hit_ = kNone; }

  static constexpr DWORD kNone = DWORD(-1);

 private:
  std::mutex lock_;
  std::condition_variable none_left_;
  int running_ = 0;
  std::atomic<DWORD> first_hit_ = kNone;
};

class HeaderCheckEngine {
 public:
  explicit HeaderCheckEngine(framework::CModuleContext& context);

  // What cannot be read keeps its value, and the log tells why. False when the database itself could not be read.
  bool LoadConfig();
  // The test that decided, or null: also when it leaves questions.
  const IJobInfo* Process(IPropertyBag* bag);
  void ResetMessage();

  // For the tests.
  framework::CModuleContext& context() const { return context_; }
  const CheckSettings& settings() const { return settings_; }
  const CheckedMessage& message() const { return message_; }
  DWORD first_hit() const { return run_state_.first_hit(); }
  // Held by a test while it uses MIME objects: one thread at a time may do so.
  std::mutex& mime_lock() const { return mime_lock_; }

 private:
  enum Place { kHere, kPool };

  bool has_hit() const { return first_hit() != JobRunState::kNone; }
  void CreateJobs();
  void Start(DWORD id, Place place);
  void Run(const IJobInfo& job);

  // Steps of a message, in their order.
  void CheckSender();
  void CheckRecipients();
  void CheckBodies();
  bool IsFetchedHere() const;
  void CollectBodies(const com::Ptr<IMimeEntity>& part);
  bool IsLarge() const;

  // Steps of loading.
  template <class Step>
  void Load(const char16_t* failure, Step step);
  com::Ptr<_Recordset> Retrieve(const char16_t* what, const char16_t* query);
  bool ReadConfigInt(_Recordset& records, const char16_t* column, const char16_t* label, DWORD* value);
  void LoadChecks();
  void LoadAttachmentSettings();
  void LoadLanguageGroups();
  void LoadLocalDomains();

  framework::CModuleContext& context_;
  CheckSettings settings_;
  bool is_database_read_ = true;
  std::vector<IJobInfo> jobs_;  // by number
  CheckedMessage message_;
  JobRunState run_state_;
  mutable std::mutex mime_lock_;
};

inline bool IJobInfo::IsDecided() const {
  return engine.first_hit() < id;
}

template <class... T>
void IJobInfo::Info(const char16_t* format, const T&... values) const {
  LogInfo(engine.context(), format, id, values...);
}
template <class... T>
void IJobInfo::Warning(const char16_t* format, const T&... values) const {
  LogWarning(engine.context(), format, id, values...);
}
template <class... T>
void IJobInfo::Error(const char16_t* format, const T&... values) const {
  LogError(engine.context(), format, id, values...);
}

}  // namespace hdrcheck
