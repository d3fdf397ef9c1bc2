/*
 * Lets event handlers and the service work on the same two things: a record with properties and
 * recipients, and the content. Interface calls that touch the mail run under one lock and turn
 * exceptions into results, while the service's functions throw. A change of the content is
 * written, then committed, then saved, and DropUncommitted takes back what has only been written.
 * The first Save puts content and record into one file; a later one replaces only the record,
 * which names the file that holds the content.
 */
#include "platform/smtp/service/mail.h"

#include "platform/com/last_error.h"
#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/smtp/service/property_ranges.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/system/uptime.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

// Each read goes through ReadContent and takes the mail's lock for itself, so a change between two
// reads shows up in the second. The reference keeps the mail alive as long as the stream.
class ContentStream final : public com::StreamBase {
 public:
  explicit ContentStream(Mail* mail) : mail_(mail) {}

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    return mail_->ReadContent(DWORD(position), size, read, static_cast<BYTE*>(data), nullptr);
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return STG_E_INVALIDFUNCTION; }
  HRESULT Resize(ULONGLONG) override { return STG_E_INVALIDFUNCTION; }
  ULONGLONG Size() override { return mail_->ContentSize(); }

  const com::Ptr<Mail> mail_;
};

}  // namespace

// A list of recipients that an event handler makes to put it in place of the mail's own.
class Mail::NewRecipients final : public com::Object<IMailMsgRecipientsAdd> {
 public:
  HRESULT AddPrimary(DWORD count, const char* const*, const DWORD*, DWORD* index, IMailMsgRecipientsBase* from,
                     DWORD from_index) override {
    auto* const mail = dynamic_cast<Mail*>(from);
    if (!mail || count != 0) return E_INVALIDARG;
    return mail->Locked([&] {
      if (from_index >= mail->record_.recipients.size()) return E_INVALIDARG;
      // The whole recipient is copied, with its state and properties, so later changes in the mail
      // don't reach the list. Adding recipients 2 and 0 gives them the indexes 0 and 1 here.
      recipients_.push_back(mail->record_.recipients[from_index]);
      if (index) *index = DWORD(recipients_.size() - 1);
      return S_OK;
    });
  }

  const std::vector<Recipient>& recipients() const { return recipients_; }

 private:
  std::vector<Recipient> recipients_;
};

Mail::Mail(const std::string& folder, const std::string& id, MailRecord record, std::unique_ptr<Content> content)
    : folder_(folder), id_(id), record_(std::move(record)), content_(std::move(content)) {}

// is_saved_ starts as true, so the next Save writes a record file and leaves the first file alone.
// The record has to be in place before the content is made, which takes its file name from there.
Mail::Mail(const std::string& folder, const std::string& id) : folder_(folder), id_(id), is_saved_(true) {
  SavedMail saved = ReadSavedMail(folder, id);
  record_ = std::move(saved.record);
  content_ = std::make_unique<Content>(folder, id, record_.content, saved.content_size);
}

std::string Mail::PathOf(std::string_view extension) const {
  return sys::JoinPath(folder_, id_).append(extension);
}

text::FileTime Mail::Arrival() const {
  text::FileTime time = 0;
  record_.properties.Get(kArrivalTime, sizeof time, nullptr, &time);
  return time;
}

// Many newsletters name each recipient in their sender, as in news+17@example.com. That is one sender nevertheless.
QueuedMail Mail::InQueue(const Networks& own_networks) const {
  std::string client = record_.properties.Text(kConnectionAddress);
  if (client.empty()) client = record_.properties.Text(kReportedClient);
  const bool is_own = client.empty() || own_networks.Contain(client);
  const std::string sender = Sender();
  const size_t domain = std::min(sender.rfind('@'), sender.size());
  return {
      .id = id_,
      .party = is_own ? client : PartyOf(client),
      .is_own = is_own,
      .own_sender = is_own ? client + ' ' + sender.substr(0, sender.find_first_of("+-=@")) + sender.substr(domain) : "",
      .room = std::max(ContentSize(), kLeastRoom),
      .since = sys::Uptime()};
}

com::Ptr<IStream> Mail::OpenContent() {
  return com::Make<ContentStream>(this);
}

// This interface is a base of one that the class lists for com::Object, but isn't listed itself.
// The cast is needed because the object has several bases, which lie at different addresses.
void* Mail::FindOther(const IID& id) {
  return id == IMailMsgRecipientsBase::kId ? static_cast<IMailMsgRecipientsBase*>(this) : nullptr;
}

DWORD Mail::SpamLevel() {
  DWORD level = 0;
  GetDWORD(FirstPropertyId(SclRange), &level);
  return level;
}

bool Mail::IsJunk() {
  const DWORD level = SpamLevel();
  return level >= kFirstJunkLevel && level <= kLastJunkLevel;
}

void Mail::MarkAsJunk() {
  com::Check(PutDWORD(FirstPropertyId(SclRange), kFirstJunkLevel));
}

bool Mail::IsRemoved() const {
  DWORD status = 0;
  return record_.properties.GetNumber(kMessageStatus, &status) == S_OK && status == kRemoveFromQueue;
}

void Mail::DropUncommitted() {
  const std::lock_guard hold(lock_);
  content_->Drop();
}

void Mail::Save(FreshCopies* copies) {
  const std::lock_guard hold(lock_);
  if (!is_saved_) {
    // The name must be in the record before the record becomes text. When SaveWith throws,
    // is_saved_ stays false, and the next Save starts again with the first file.
    record_.content = id_ + kMailExtension;
    content_->Drop();
    content_->SaveWith(WriteMailRecord(record_), record_.content, copies);
    is_saved_ = true;
    return;
  }
  // Content goes to the disk before the record that names it. Otherwise a crash between the two
  // could leave a record without its content.
  content_->Flush();
  record_.content = sys::FileNameOf(content_->Path());
  sys::Successor file;
  com::CheckSystem(file.Open(folder_, 0600) && file.file().Write(WriteMailRecord(record_)));
  const bool is_on_disk = file.TakePlace(PathOf(kRecordExtension), true);
  // The content has to learn the outcome before a failure throws: the record on the disk now names
  // the new file, or still the former one.
  content_->Keep(is_on_disk);
  com::CheckSystem(is_on_disk);
}

void Mail::Remove() {
  const std::lock_guard hold(lock_);
  // This file goes first because it is what keeps the mail in the queue. If it cannot be deleted,
  // the exception leaves the other files alone, and the mail is still whole.
  com::CheckSystem(sys::DeleteFile(PathOf(kMailExtension)));
  sys::DeleteFile(PathOf(kRecordExtension));  // if there is one
  content_->Remove();
}

// The mutex is not recursive: a body must not call a function that locks again, such as GetDWORD.
// When a body throws, the lock is released before Guard makes a result of the exception.
template <class Body>
HRESULT Mail::Locked(Body body) {
  return com::Guard([&] {
    const std::lock_guard hold(lock_);
    return body();
  });
}

template <class Body>
HRESULT Mail::WithRecipient(DWORD index, Body body) {
  // The index is compared under the lock because WriteList may shorten the list in another thread.
  // With three recipients, 2 is the last index that works.
  return Locked(
      [&] { return index < record_.recipients.size() ? body(record_.recipients[index].properties) : E_INVALIDARG; });
}

HRESULT Mail::GetProperty(DWORD id, DWORD size, DWORD* length, BYTE* value) {
  return Locked([&] { return record_.properties.Get(id, size, length, value); });
}

// Addresses become lines of envelopes and commands to other servers.
HRESULT Mail::PutStringA(DWORD id, const char* text) {
  if (id == kSender && !IsAddress(text::View(text))) return E_INVALIDARG;
  return Locked([&] { return record_.properties.PutText(id, text::View(text)), S_OK; });
}

HRESULT Mail::GetStringA(DWORD id, DWORD length, char* text) {
  return Locked([&] { return record_.properties.GetText(id, length, text); });
}

HRESULT Mail::PutStringW(DWORD id, const char16_t* text) {
  return Locked([&] { return record_.properties.PutText(id, text::View(text)), S_OK; });
}

HRESULT Mail::GetStringW(DWORD id, DWORD length, char16_t* text) {
  return Locked([&] { return record_.properties.GetText(id, length, text); });
}

HRESULT Mail::PutDWORD(DWORD id, DWORD value) {
  return Locked([&] { return record_.properties.PutNumber(id, value), S_OK; });
}

HRESULT Mail::GetDWORD(DWORD id, DWORD* value) {
  return Locked([&] { return record_.properties.GetNumber(id, value); });
}

HRESULT Mail::PutBool(DWORD id, DWORD value) {
  return PutDWORD(id, value != 0);
}

HRESULT Mail::GetBool(DWORD id, DWORD* value) {
  return GetDWORD(id, value);
}

HRESULT Mail::GetContentSize(DWORD* size, IUnknown*) {
  if (!size) return E_POINTER;
  return Locked([&] { return *size = DWORD(content_->Size()), S_OK; });
}

HRESULT Mail::ReadContent(DWORD offset, DWORD size, DWORD* read, BYTE* data, IUnknown*) {
  // Cleared before the checks, so that no failure leaves an old count with the caller. Reading
  // across the end is no failure: it gives S_OK and fewer bytes.
  if (read) *read = 0;
  if (!read || (!data && size)) return E_POINTER;
  return Locked([&] { return *read = DWORD(content_->Read(offset, data, size)), S_OK; });
}

// The sum is made in 64 bits, as it would wrap in 32: offset 0xFFFFFFFF and size 1 give
// 0x100000000, which is refused, while 0xFFFFFFFE and size 1 still fit.
HRESULT Mail::WriteContent(DWORD offset, DWORD size, DWORD* written, const BYTE* data, IUnknown*) {
  if (written) *written = 0;
  if (!data && size) return E_POINTER;
  // Sizes have 32 bits.
  if (ULONGLONG(offset) + size > 0xFFFFFFFF) return HRESULT_FROM_WIN32(ERROR_DISK_FULL);
  return Locked([&] {
    content_->Write(offset, data, size);
    if (written) *written = size;
    return S_OK;
  });
}

HRESULT Mail::SetContentSize(DWORD size, IUnknown*) {
  return Locked([&] { return content_->SetSize(size), S_OK; });
}

HRESULT Mail::Commit(IUnknown*) {
  return Locked([&] { return content_->Commit(), S_OK; });
}

// The count is compared with the limit but not passed on, so the same range gives the same first
// id whatever the count. Nothing of the mail is touched, hence Guard without the lock.
HRESULT Mail::AllocPropIDRange(const GUID& range, DWORD count, DWORD* first) {
  if (!first) return E_POINTER;
  if (count > kLargestPropertyRange) return E_INVALIDARG;
  return com::Guard([&] { return *first = FirstPropertyId(range), S_OK; });
}

HRESULT Mail::Count(DWORD* count) {
  if (!count) return E_POINTER;
  return Locked([&] { return *count = DWORD(record_.recipients.size()), S_OK; });
}

HRESULT Mail::GetStringA(DWORD index, DWORD id, DWORD length, char* text) {
  return WithRecipient(index, [&](Properties& recipient) { return recipient.GetText(id, length, text); });
}

HRESULT Mail::PutDWORD(DWORD index, DWORD id, DWORD value) {
  return WithRecipient(index, [&](Properties& recipient) { return recipient.PutNumber(id, value), S_OK; });
}

HRESULT Mail::GetDWORD(DWORD index, DWORD id, DWORD* value) {
  return WithRecipient(index, [&](Properties& recipient) { return recipient.GetNumber(id, value); });
}

HRESULT Mail::AllocNewList(IMailMsgRecipientsAdd** list) {
  return com::Guard([&] { return com::Give(com::Make<NewRecipients>().get(), list); });
}

HRESULT Mail::WriteList(IMailMsgRecipientsAdd* list) {
  const auto* const made = dynamic_cast<NewRecipients*>(list);
  if (!made) return E_INVALIDARG;
  // The list is copied and can be used again. Recipients that were not added to it are gone from
  // the mail, and the others take the indexes of the list.
  return Locked([&] { return record_.recipients = made->recipients(), S_OK; });
}

}  // namespace smtp
