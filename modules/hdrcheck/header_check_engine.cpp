/*
 * Turns the rows of the check tables into jobs and runs them on one message at a time. Process
 * first makes sure that the sender's domain has been looked up if a check needs it, then reads
 * what each job needs and starts it, here or on the pool. Run reports each result to JobRunState,
 * which counts the running jobs and keeps the lowest number that hit. LookAhead may run on other
 * threads and leaves its findings in the bag, where Read picks them up. ResetMessage must clear
 * the state before the next message.
 */
#include "modules/hdrcheck/header_check_engine.h"

#include "modules/hdrcheck/checks.h"
#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/threads.h"
#include "platform/text/compare.h"

namespace hdrcheck {

void JobRunState::Register() {
  const std::lock_guard hold(lock_);
  ++running_;
}

void JobRunState::Complete(DWORD id, bool is_hit) {
  const std::lock_guard hold(lock_);
  // kNone is the largest DWORD, so any number replaces it. If 8 hits and then 6, the result is 6;
  // a later hit of 10 changes nothing.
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
  for (const auto checks : {kAddressChecks, kStructureChecks, kBodyChecks, kDomainChecks, kAttachmentChecks}) {
    for (const Check& check : checks) {
      // The job refers to its Setting inside the map. Entries of a std::map stay where they are,
      // so values that LoadConfig writes later are seen here without building the jobs anew. Until
      // then the entry is new and off.
      const auto [job, is_new] = jobs_.emplace(check.id, IJobInfo{*this, check, settings_.switches[check.column], {}});
      if (!is_new) LogError(context_, u"[ID:%d] is the number of two checks. %s is never made", check.id, check.name);
      in_order_.push_back(&job->second);
    }
  }
  for (auto& [id, job] : jobs_) {
    if (!context_.module().LoadReportString(&job.block_report, u"m_datalog_antispam_strings", job.check.report)) {
      LogError(context_, u"Unable to load block report for: %s", job.check.name);
    }
    LogInfo(context_, u"[ID:%d] Check: %s - Block Report: %s", id, job.check.name, job.block_report);
  }
}

const IJobInfo* HeaderCheckEngine::Process(IPropertyBag* bag) {
  message_.bag = bag;
  message_.mail = context_.message().MimeMessage();
  if (!message_.mail) {
    LogWarning(context_, u"The message cannot be read - skipping");
    return nullptr;
  }
  const int needs_of_all = NeedsOfAll();
  if (needs_of_all & kAnswers) {
    message_.domain = framework::FindingsIn<DomainLookup>(bag);
    if (!message_.domain) {
      const text::Domain domain = context_.message().MimeFrom()->domain();
      // No check starts before the lookup is there, not even one that has no use for it. The next
      // call for this bag finds it and goes on.
      framework::LeaveQuestions(bag, com::Make<DomainLookup>(domain, settings_.dns_server));
      return nullptr;
    }
  }
  {
    // The checks look at the message until the last one has ended, also when a step here fails.
    const struct End {
      JobRunState& state;
      ~End() { state.WaitForAll(); }
    } end{run_state_};
    for (const IJobInfo* const job : in_order_) {
      // Stops further starts only. Jobs already on the pool still finish, and one with a lower
      // number can yet take over the decision.
      if (has_hit()) break;
      if (!job->setting.is_on || (job->check.concerns && !job->check.concerns(*job))) continue;
      // What those on other threads look at is complete before the first of them begins.
      Read(job->check.thread == kPool ? needs_of_all : job->check.needs);
      Start(*job);
    }
  }
  // Stands after the block on purpose: its end has waited for all jobs, so the lowest number is
  // final.
  return has_hit() ? &jobs_.at(first_hit()) : nullptr;
}

int HeaderCheckEngine::NeedsOfAll() const {
  int needs = kNothing;
  for (const IJobInfo* const job : in_order_) needs |= job->setting.is_on ? job->check.needs : kNothing;
  return needs;
}

namespace {

// The decoded content, in pieces each of which ends at its first NUL.
std::string ReadBodies(const framework::CMessageWrapper::Parts& parts) {
  std::string bodies;
  for (const com::Ptr<IMimeEntity>& part : parts) {
    if (!bodies.empty()) bodies += '\n';
    const auto stream = DataOf(part.get());
    char piece[5120];
    ULONG size = 0;
    // A piece that is not full ends the loop: 6000 bytes come as 5120 and 880. A body of exactly
    // 5120 bytes takes a second read, which yields 0.
    do {
      com::Check(stream->Read(piece, sizeof piece, &size));
      bodies.append(piece, strnlen(piece, size));
    } while (size == sizeof piece);
  }
  return bodies;
}

}  // namespace

void HeaderCheckEngine::LookAhead(IPropertyBag* bag) const {
  constexpr size_t kLongestMail = 1 << 20;  // as many as there are threads are in memory at a time
  if (!looks_ahead_) return;
  com::Variant mail;
  ULONGLONG size = 0;
  com::Check(bag->Read(ORVEL_MTA_IStream, &mail, nullptr));
  com::Check(com::SizeOf(mail.Object<IStream>().get(), &size));
  if (size > kLongestMail) return;
  framework::CMessageWrapper message = framework::MessageIn(bag);
  framework::KeepFindings(bag, SearchBodies(ReadBodies(message.texts()), ReadBodies(message.pages())));
}

void HeaderCheckEngine::Read(int needs) {
  // The bodies are read from the lists of parts, so those must be filled too. A need of 16 becomes
  // 24; if 8 was read before, the next line leaves 16.
  if (needs & kTexts) needs |= kParts;
  needs &= ~message_.read;
  message_.read |= needs;
  if (needs & kSender) {
    message_.sender = *context_.message().MimeFrom();
    message_.from = FirstAddressText(message_.mail.get(), "From");
  }
  if (needs & kRecipients) message_.recipients = context_.message().MimeRecipients();
  if (needs & kSubject) message_.subject = *context_.message().Subject();
  if (needs & kParts) {
    message_.texts = context_.message().texts();
    message_.pages = context_.message().pages();
    FindAttachments(message_.mail.get());
  }
  if (needs & kTexts) {
    message_.text_body = ReadBodies(message_.texts);
    message_.html_body = ReadBodies(message_.pages);
    message_.findings = framework::FindingsIn<BodyFindings>(message_.bag);
  }
}

// Only leaves are counted, multiparts just passed through. Each attachment overwrites the name, so
// the last one stays.
void HeaderCheckEngine::FindAttachments(IMimeEntity* part) {
  if (IsMultipart(part)) {
    for (const auto& child : Children(part)) FindAttachments(child.get());
    return;
  }
  ++message_.leaf_parts;
  if (!IsAttachment(part)) return;
  ++message_.attachments;
  message_.attachment_name = FileNameOf(part);
}

bool HeaderCheckEngine::IsLarge() const {
  constexpr size_t kLargeBodies = 64 << 10;
  constexpr DWORD kManyParts = 100;
  return message_.text_body.size() + message_.html_body.size() > kLargeBodies || message_.leaf_parts > kManyParts;
}

void HeaderCheckEngine::Start(const IJobInfo& job) {
  // Must come before the job is queued, or WaitForAll could see a count of 0 while the job has yet
  // to begin.
  run_state_.Register();
  // With the findings at hand the long searches are already done, and a thread of the pool would
  // gain nothing.
  const bool is_searched = message_.findings && job.check.needs & kTexts;
  const bool is_for_pool = job.check.thread == kPool && IsLarge() && !is_searched;
  // If the pool does not take the job, it runs here, so a registered job is always run.
  if (!is_for_pool || !sys::QueueWork([this, &job] { Run(job); })) Run(job);
}

void HeaderCheckEngine::Run(const IJobInfo& job) {
  job.Info(u"[ID:%2.2d] >> %s", job.check.name);
  bool is_hit = false;
  try {
    is_hit = job.check.run(job);
    job.Info(u"[ID:%2.2d] << %s [%s]", job.check.name, is_hit ? u"Spam" : u"Ham");
  } catch (...) {
    job.Error(u"[ID:%2.2d] << Thread Exited Unexpectedly");
  }
  run_state_.Complete(job.check.id, is_hit);
}

void HeaderCheckEngine::ResetMessage() {
  message_ = {};
  run_state_.Reset();
}

}  // namespace hdrcheck
