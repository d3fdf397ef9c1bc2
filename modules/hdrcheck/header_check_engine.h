// Makes the checks that are switched on, one after the other until one hits. With a large mail, those that read much of
// it run beside each other on the threads of the pool. Any hit makes the mail spam; of several, the check with the
// lowest number decides.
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

struct IJobInfo;

// What a check looks at. It is read when a check that is on needs it.
enum Need {
  kNothing = 0,
  kSender = 1,      // in the mail's header,
  kRecipients = 2,  // as are these
  kSubject = 4,
  kParts = 8,
  kTexts = 16,    // of the bodies
  kAnswers = 32,  // of name servers, on the sender's domain
};

enum Thread {
  kHere,
  kPool,  // when the mail is large: the check then takes longer than waking a thread
};

struct Check {
  DWORD id;  // in the log; no other check has it
  const char16_t* name;
  // Both are keys of setup/m_datalog_antispam_strings.strings.
  DWORD reason_id;         // for the data log: the rule, as reports name it
  const char16_t* report;  // what is said of a mail that it has caught
  const char16_t* column;  // of its switch
  int needs;               // bits of Need
  Thread thread;
  bool (*run)(const IJobInfo& job);                 // true for a hit
  bool (*concerns)(const IJobInfo& job) = nullptr;  // none: all mail
};

struct Setting {
  DWORD is_on = 0;  // any number but 0
  DWORD limit = 0;
};

// What the administrator chose.
struct CheckSettings {
  std::map<std::u16string_view, Setting> switches;  // by column

  DWORD charsets_mode = 0;  // 0: the languages chosen are refused, 1: all others are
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
  DomainLookup(const text::Domain& of_sender, const std::string& its_server);
  void Ask() override;

  const std::string domain;
  const std::string server;
  enum { kUnknown, kExists, kMissing } answer = kUnknown;
};

// What takes long to find in the bodies. It is worked out before the mail's turn, and stands in CheckedMessage then.
struct BodyFindings final : framework::Findings {
  struct Links {
    size_t count = 0;
    bool hides_host = false;  // one of them
  } links;
  std::optional<size_t> size_without_tags;  // of the pages; none when the tags could not be removed
};

// What the checks look at. Nothing of it changes while a check runs on a thread of the pool.
struct CheckedMessage {
  int read = kNothing;  // bits of Need: what stands below
  IPropertyBag* bag = nullptr;
  com::Ptr<IMimeEntity> mail;
  text::Address sender;
  std::u16string from;  // the field of the sender, as it is written
  const DomainLookup* domain = nullptr;
  std::vector<text::Address> recipients;
  std::u16string subject;
  framework::CMessageWrapper::Parts texts, pages;
  std::string text_body, html_body;  // of all texts, and of all pages
  const BodyFindings* findings = nullptr;
  DWORD leaf_parts = 0;
  DWORD attachments = 0;           // those that are no text
  std::u16string attachment_name;  // of the last one
};

class HeaderCheckEngine;

// A check as a part of an engine.
struct IJobInfo {
  const HeaderCheckEngine& engine;
  const Check& check;
  const Setting& setting;
  std::u16string block_report;

  // Whether a check with a lower number has hit: this one can stop.
  bool IsDecided() const;

  // The formats begin with "[ID:%2.2d]".
  template <class... T>
  void Info(const char16_t* format, const T&... values) const;
  template <class... T>
  void Warning(const char16_t* format, const T&... values) const;
  template <class... T>
  void Error(const char16_t* format, const T&... values) const;
};

// How far the checks of a message are.
class JobRunState {
 public:
  DWORD first_hit() const { return first_hit_; }  // the lowest number of a check that has hit, or kNone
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
  void LookAhead(IPropertyBag* bag) const;  // on any thread
  // The check that decided, or null: also when it leaves questions.
  const IJobInfo* Process(IPropertyBag* bag);
  void ResetMessage();

  // For the checks.
  framework::CModuleContext& context() const { return context_; }
  const CheckSettings& settings() const { return settings_; }
  const CheckedMessage& message() const { return message_; }
  DWORD first_hit() const { return run_state_.first_hit(); }
  // Held by a check while it uses MIME objects: one thread at a time may do so.
  std::mutex& mime_lock() const { return mime_lock_; }

 private:
  bool has_hit() const { return first_hit() != JobRunState::kNone; }
  void CreateJobs();
  int NeedsOfAll() const;
  void Read(int needs);
  void FindAttachments(IMimeEntity* part);
  bool IsLarge() const;
  void Start(const IJobInfo& job);
  void Run(const IJobInfo& job);

  // Steps of loading.
  template <class Step>
  void Load(const char16_t* failure, Step step);
  com::Ptr<_Recordset> Retrieve(const char16_t* what, const char16_t* query);
  bool ReadConfigInt(_Recordset& records, const char16_t* column, const char16_t* label, DWORD* value);
  void LoadChecks();
  void LoadAttachmentSettings();
  void LoadLanguages(_Recordset& records);
  void LoadLanguageGroups();
  void LoadLocalDomains();

  framework::CModuleContext& context_;
  CheckSettings settings_;
  bool is_database_read_ = true;
  std::atomic<bool> looks_ahead_ = false;
  std::map<DWORD, IJobInfo> jobs_;         // by number
  std::vector<const IJobInfo*> in_order_;  // in which they begin
  CheckedMessage message_;
  JobRunState run_state_;
  mutable std::mutex mime_lock_;
};

inline bool IJobInfo::IsDecided() const {
  return engine.first_hit() < check.id;
}

template <class... T>
void IJobInfo::Info(const char16_t* format, const T&... values) const {
  LogInfo(engine.context(), format, check.id, values...);
}
template <class... T>
void IJobInfo::Warning(const char16_t* format, const T&... values) const {
  LogWarning(engine.context(), format, check.id, values...);
}
template <class... T>
void IJobInfo::Error(const char16_t* format, const T&... values) const {
  LogError(engine.context(), format, check.id, values...);
}

}  // namespace hdrcheck
