// A mail in the queue: the object that event handlers get, with the service's own view of it. Whoever works on a mail
// has the only object for it.
#pragma once

#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "platform/smtp/message.h"
#include "platform/smtp/service/content.h"
#include "platform/smtp/service/mail_record.h"
#include "platform/smtp/service/networks.h"
#include "platform/text/date.h"

namespace smtp {

// What the service has to know of a mail that waits.
struct QueuedMail {
  std::string id;
  std::string party;             // that has sent it, or has caused this report
  bool is_own = false;           // the party belongs to the own networks
  std::string own_sender = {};   // then: who of it (turns.h)
  ULONGLONG room = 0;            // that it takes on the disk
  ULONGLONG since = 0, due = 0;  // the uptimes from which on it waits for what comes next, and for its turn
  DWORD pause = 0;  // seconds before its last attempt. It begins anew with the service: what kept the mail may have
                    // changed, or other servers of this machine are still starting
  bool may_have_arrived = false;  // a server has got all of it, and said nothing to that
  // Who has got it, as long as the queue's folder takes no change and cannot be told. Nobody gets it again.
  std::set<std::string> unsaved_deliveries = {};
};

// Any thread may call the interfaces. The other functions are the service's and throw a _com_error.
class Mail final : public com::Object<IMailMsgProperties, IMailMsgPropertyManagement, IMailMsgRecipients> {
 public:
  // A new mail, which is nowhere until it is saved.
  Mail(const std::string& folder, const std::string& id, MailRecord record, std::unique_ptr<Content> content);
  // One that was saved; it fails when it cannot be read.
  Mail(const std::string& folder, const std::string& id);

  const std::string& id() const { return id_; }
  // For the service while no handler runs.
  MailRecord& record() { return record_; }
  std::string Sender() const { return record_.properties.Text(kSender); }
  text::FileTime Arrival() const;
  QueuedMail InQueue(const Networks& own_networks) const;
  com::Ptr<IStream> OpenContent();  // for reading
  // Once the mail was saved, the file may hold more behind the content.
  std::string ContentPath() const { return content_->Path(); }
  ULONGLONG ContentSize() const { return content_->Size(); }
  DWORD SpamLevel();  // 0 without one
  bool IsJunk();      // by its level: the recipients find it in their junk folders
  void MarkAsJunk();
  bool IsRemoved() const;  // a handler has taken it out of the queue

  // After an event: content counts as far as it was committed.
  void DropUncommitted();
  // All that is known of the mail takes the place of what was saved before, in one moment.
  // The first time, with the `copies` of the queue, it need not wait for the mail's own files.
  void Save(FreshCopies* copies = nullptr);
  void Remove();

  HRESULT GetProperty(DWORD id, DWORD size, DWORD* length, BYTE* value) override;
  HRESULT PutStringA(DWORD id, const char* text) override;
  HRESULT GetStringA(DWORD id, DWORD length, char* text) override;
  HRESULT PutStringW(DWORD id, const char16_t* text) override;
  HRESULT GetStringW(DWORD id, DWORD length, char16_t* text) override;
  HRESULT PutDWORD(DWORD id, DWORD value) override;
  HRESULT GetDWORD(DWORD id, DWORD* value) override;
  HRESULT PutBool(DWORD id, DWORD value) override;
  HRESULT GetBool(DWORD id, DWORD* value) override;

  HRESULT GetContentSize(DWORD* size, IUnknown*) override;
  HRESULT ReadContent(DWORD offset, DWORD size, DWORD* read, BYTE* data, IUnknown*) override;
  HRESULT WriteContent(DWORD offset, DWORD size, DWORD* written, const BYTE* data, IUnknown*) override;
  HRESULT SetContentSize(DWORD size, IUnknown*) override;
  HRESULT Commit(IUnknown*) override;

  HRESULT AllocPropIDRange(const GUID& range, DWORD count, DWORD* first) override;

  HRESULT Count(DWORD* count) override;
  HRESULT GetStringA(DWORD index, DWORD id, DWORD length, char* text) override;
  HRESULT PutDWORD(DWORD index, DWORD id, DWORD value) override;
  HRESULT GetDWORD(DWORD index, DWORD id, DWORD* value) override;
  HRESULT AllocNewList(IMailMsgRecipientsAdd** list) override;
  HRESULT WriteList(IMailMsgRecipientsAdd* list) override;

 private:
  class NewRecipients;

  std::string PathOf(std::string_view extension) const;
  void* FindOther(const IID& id) override;

  // Both run the body under the lock, and no exception leaves them.
  template <class Body>
  HRESULT Locked(Body body);
  template <class Body>
  HRESULT WithRecipient(DWORD index, Body body);

  const std::string folder_;
  const std::string id_;
  std::mutex lock_;  // guards all below
  bool is_saved_ = false;
  MailRecord record_;
  std::unique_ptr<Content> content_;
};

}  // namespace smtp
