#include "modules/hdrcheck/header_check_engine.h"

#include "modules/hdrcheck/checks.h"
#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/machine.h"
#include "platform/system/threads.h"
#include "platform/text/compare.h"

namespace hdrcheck {

void JobRunState::Register() {
  const std::lock_guard hold(lock_);
  ++running_;
}

void JobRunState::Complete(DWORD id, bool is_hit) {
  const std::lock_guard hold(lock_);
  if (is_hit) first_hit_ = std::min(first_hit_.load(), id);
  if (--running_ == 0) none_left_.notify_all();
}

void JobRunState::WaitForAll() {
  std::unique_lock hold(lock_);
  none_left_.wait(hold, [&] { return running_ == 0; });
}

HeaderCheckEngine::HeaderCheckEngine(framework::CModuleContext& context) : context_(context) {
  CreateJobs();
}

void HeaderCheckEngine::CreateJobs() {
  static constexpr struct {
    const char16_t* name;
    DWORD reason_id;
    const char16_t* section;
    const char16_t* key;
    bool (*check)(const IJobInfo& job);
  } kJobs[] = {
      {u"Empty FROM", 20007, u"m_antispam2", u"ids_checkmimefromfield", RunEmptyFromCheck},
      {u"Rcpt Count", 20003, u"m_antispam2", u"ids_checkrecipientcount", RunRecipientCountCheck},
      {u"Matching TO", 20002, u"m_antispam2", u"ids_checktomatch", RunMatchingToCheck},
      {u"Malformed Email", 20001, u"m_antispam2", u"ids_checkemailformat", RunMalformedAddressCheck},
      {u"Digits in Email", 20004, u"m_antispam2", u"ids_checknumericaddress", RunDigitsCheck},
      {u"Charset", 20010, u"m_reportstrings", u"ashc_char_set", CharsetJob},
      {u"Encoded IP", 20011, u"m_antispam2", u"ids_encodedip", EncodedIpJob},
      {u"Remote Images", 20009, u"m_antispam2", u"ids_checkremoteimage", RemoteImageJob},
      {u"Rcpt in Subject", 20008, u"m_antispam2", u"ids_checklocalpartinsubject", RunRecipientInSubjectCheck},
      {u"Valid Domain", 20006, u"m_antispam2", u"ids_checksendingdomain", RunDomainCheck},
      {u"Embedded Image", 20012, u"m_antispam2", u"ids_gifblocker", EmbeddedGifJob},
      {u"File Spam", 20013, u"m_antispam2", u"ids_pdfblocker", FileSpamJob},
      {u"PDF Spam", 20013, u"m_antispam2", u"ids_pdfblocker", PdfSpamJob},
  };
  for (const auto& entry : kJobs) {
    std::u16string report;
    if (!context_.module().LoadReportString(&report, entry.section, entry.key)) {
      LogError(context_, u"Unable to load block report for: %s", entry.name);
    }
    const DWORD id = DWORD(jobs_.size() + 1);
    LogInfo(context_, u"[ID:%d] Check: %s - Block Report: %s", id, entry.name, report);
    jobs_.push_back({*this, id, entry.name, entry.reason_id, entry.check, report});
  }
}

const IJobInfo* HeaderCheckEngine::Process(IPropertyBag* bag) {
  message_.bag = bag;
  message_.mail = context_.message().MimeMessage();
  if (!message_.mail) {
    LogWarning(context_, u"The message cannot be read - skipping");
    return nullptr;
  }
  if (settings_.checkdnslookup) {
    message_.domain = framework::FindingsIn<DomainLookup>(bag);
    if (!message_.domain) {
      framework::LeaveQuestions(bag, com::Make<DomainLookup>(*context_.message().MimeFrom(), settings_.dns_server));
      return nullptr;
    }
  }
  {
    // The tests look at the message until the last one has ended, also when a step here fails.
    const struct End {
      JobRunState& state;
      ~End() { state.WaitForAll(); }
    } end{run_state_};
    if (settings_.checkrecipcount) Start(2, kHere);
    CheckSender();
    CheckRecipients();
    CheckBodies();
  }
  return has_hit() ? &jobs_[first_hit() - 1] : nullptr;
}

// Does nothing when some test has hit already.
void HeaderCheckEngine::Start(DWORD id, Place place) {
  if (has_hit()) return;
  const IJobInfo& job = jobs_[id - 1];
  run_state_.Register();
  if (place == kPool) {
    try {
      return sys::QueueWork([this, &job] { Run(job); });
    } catch (const std::exception&) {
      // The system has no thread left: this one does the work.
    }
  }
  Run(job);
}

void HeaderCheckEngine::Run(const IJobInfo& job) {
  job.Info(u"[ID:%2.2d] >> %s", job.name);
  bool is_hit = false;
  try {
    is_hit = job.check(job);
    job.Info(u"[ID:%2.2d] << %s [%s]", job.name, is_hit ? u"Spam" : u"Ham");
  } catch (...) {
    job.Error(u"[ID:%2.2d] << Thread Exited Unexpectedly");
  }
  run_state_.Complete(job.id, is_hit);
}

void HeaderCheckEngine::CheckSender() {
  const CheckSettings& on = settings_;
  if (!on.checkemptyfrom && !on.enable_numaddr && !on.checkemailformat) return;
  message_.sender = *context_.message().MimeFrom();
  if (on.checkemptyfrom) Start(1, kHere);
  if (on.checkemailformat) Start(4, kHere);
  if (on.enable_numaddr) Start(5, kHere);
}

void HeaderCheckEngine::CheckRecipients() {
  if (has_hit()) return;
  if (settings_.enable_recipientinsubject || settings_.checkvalidto) {
    message_.recipients = context_.message().MimeRecipients();
  }
  if (settings_.checkvalidto && !IsFetchedHere()) Start(3, kHere);
  if (settings_.enable_recipientinsubject || settings_.checkpdfspam_enabled) {
    message_.subject = *context_.message().Subject();
  }
  if (settings_.enable_recipientinsubject) Start(9, kHere);
}

// Mail that this machine's POP3 service fetched for its users was addressed before.
bool HeaderCheckEngine::IsFetchedHere() const {
  const auto fetched_by = FirstHeader(message_.mail.get(), "X-ORVEL-FETCHWELL");
  return fetched_by && text::EqualNoCase(*fetched_by, sys::ComputerName());
}

void HeaderCheckEngine::CheckBodies() {
  const CheckSettings& on = settings_;
  if (has_hit()) return;
  if (on.enable_charsets || on.enable_remoteimage || on.checkpdfspam_enabled || on.embeddedgifblocker_enabled ||
      on.enable_encodedip) {
    CollectBodies(message_.mail);
  }
  const Place place = IsLarge() ? kPool : kHere;
  if (on.enable_charsets) Start(6, place);
  if (on.enable_encodedip) Start(7, place);
  if (on.enable_remoteimage) Start(8, place);
  if (on.checkdnslookup) Start(10, kHere);
  if (on.embeddedgifblocker_enabled) Start(11, place);
  if (on.checkpdfspam_enabled) {
    Start(12, place);
    Start(13, place);
  }
}

bool HeaderCheckEngine::IsLarge() const {
  constexpr size_t kLargeBodies = 64 << 10;
  constexpr DWORD kManyParts = 100;
  return message_.text_body.size() + message_.html_body.size() > kLargeBodies || message_.leaf_parts > kManyParts;
}

namespace {

// The decoded content, in pieces each of which ends at its first NUL.
std::string ReadBody(IMimeEntity* part) {
  const auto stream = DataOf(part);
  ULONGLONG whole = 0;
  com::Check(com::SizeOf(stream.get(), &whole));
  std::string body;
  body.reserve(whole);
  char piece[5120];
  ULONG size = 0;
  do {
    com::Check(stream->Read(piece, sizeof piece, &size));
    body.append(piece, strnlen(piece, size));
  } while (size == sizeof piece);
  return body;
}

}  // namespace

void HeaderCheckEngine::CollectBodies(const com::Ptr<IMimeEntity>& part) {
  if (has_hit()) return;
  if (IsMultipart(part.get())) {
    for (const auto& child : Children(part.get())) CollectBodies(child);
    return;
  }
  ++message_.leaf_parts;
  const std::u16string type = ContentTypeOf(part.get());
  const bool is_text = !message_.text_part && text::EqualNoCaseAscii(type, u"text/plain");
  const bool is_html = !message_.html_part && text::EqualNoCaseAscii(type, u"text/html");
  const std::u16string file_name = FileNameOf(part.get());
  if (!file_name.empty() || (!is_text && !is_html)) {
    message_.attachment_name = file_name;
    return;
  }
  (is_text ? message_.text_part : message_.html_part) = part;
  if (settings_.enable_remoteimage || settings_.enable_encodedip || settings_.checkpdfspam_enabled) {
    (is_text ? message_.text_body : message_.html_body) = ReadBody(part.get());
  }
}

void HeaderCheckEngine::ResetMessage() {
  message_ = {};
  run_state_.Reset();
}

}  // namespace hdrcheck
