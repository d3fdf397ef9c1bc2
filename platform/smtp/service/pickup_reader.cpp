/*
 * A timer looks into the pickup folder and takes its files one after another: the envelope lines
 * in front are read and checked, and the rest is copied piece by piece into a new mail in the
 * queue folder, which then goes to accept_. The file is deleted only after accept_ has returned,
 * so whatever throws before that leaves it there for the next look. What may work later throws and
 * waits; what cannot is moved away by Reject, which counts as done.
 */
#include "platform/smtp/service/pickup_reader.h"

#include <filesystem>

#include "platform/com/last_error.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/smtp/service/smtp_path.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr DWORD kPeriod = 1000;
constexpr ULONGLONG kLargestMail = 0xFFFFFFFF;  // sizes of content have 32 bits
constexpr char kRejected[] = "rejected";

// A file, read from its start.
class PickupFile {
 public:
  explicit PickupFile(const std::string& path) { com::CheckSystem(file_.Open(path, {})); }

  // Takes the lines in front of the mail.
  Envelope ReadEnvelope() {
    Envelope envelope;
    while (true) {
      while (rest_.find('\n') == rest_.npos && rest_.size() < kPiece && ReadMore()) continue;
      // This is npos at the end of a file without a line break, or when the line is longer than a
      // piece; all of rest_ is then the line.
      const size_t end = rest_.find('\n');
      const std::string_view line = std::string_view(rest_).substr(0, end);
      // Without a colon the whole line becomes the word, so that it matches nothing below: "Hello"
      // gives 4 and the word "hello". An empty line gives 0 instead of running below it.
      const size_t colon = std::min(line.find(':'), line.size() - !line.empty());
      const std::string word = text::ToLowerAscii(line.substr(0, colon + 1));
      const std::string_view value = text::Trim(line.substr(word.size()));
      const bool is_end = word == "x-orvel-smtp:" && text::EqualNoCaseAscii(value, "end");
      if (word == "x-sender:") {
        envelope.sender = AddressText(value);
      } else if (word == "x-receiver:") {
        envelope.receivers.push_back(AddressText(value));
      } else if (word == "x-orvel-folder:") {
        envelope.mailbox_folder = value;
      } else if (word == "x-orvel-junk:") {
        envelope.is_junk = text::EqualNoCaseAscii(value, "yes");
      } else if (word == "x-orvel-unwanted:") {
        envelope.is_unwanted = text::EqualNoCaseAscii(value, "yes");
      } else if (word == "x-orvel-earlier:") {
        envelope.earlier_id = value;
      } else if (word == "x-orvel-report:") {
        envelope.is_report = text::EqualNoCaseAscii(value, "yes");
      } else if (!is_end) {
        // The line stays in rest_, for it is already the first one of the mail.
        return envelope;
      }
      // A last line without a break has npos as its end; then all of rest_ goes.
      rest_.erase(0, std::min(end, rest_.size() - 1) + 1);
      // After this mark even a line such as "X-Sender:" belongs to the mail.
      if (is_end) return envelope;
    }
  }

  // Pieces of the mail; empty at its end.
  std::string ReadMail() {
    if (rest_.empty()) ReadMore();
    return std::exchange(rest_, {});
  }

 private:
  bool ReadMore() {
    const size_t before = rest_.size();
    rest_.resize(before + kPiece);
    // A read that fails must not look like the end of the file, or half a mail would be sent.
    const auto size = file_.Read(rest_.data() + before, kPiece);
    com::CheckSystem(size.has_value());
    rest_.resize(before + *size);
    return *size > 0;
  }

  sys::File file_;
  std::string rest_;
};

// Why nobody can get the mail, or nothing.
std::string FaultOf(const Envelope& envelope) {
  // An empty sender is allowed: in SMTP it is that of reports.
  if (!envelope.sender.empty() && !IsAddress(envelope.sender)) return "its sender is no address";
  if (envelope.receivers.empty()) return "it has no receiver";
  for (const std::string& receiver : envelope.receivers) {
    if (!IsAddress(receiver)) return "a receiver is no address";
  }
  return "";
}

}  // namespace

PickupReader::PickupReader(const std::string& queue_folder, Accept accept, MayReport may_report, Journal journal)
    : queue_folder_(queue_folder),
      accept_(std::move(accept)),
      may_report_(std::move(may_report)),
      journal_(std::move(journal)) {
  if (!MakePickupFolder()) {
    throw std::runtime_error(text::Format("%s: %S", PickupFolder(), sys::ErrorText(sys::LastError())));
  }
  // This comes last, since the first look starts without delay and uses all the other members.
  timers_.emplace().Add([this] { Look(); }, 0, kPeriod);
}

PickupReader::~PickupReader() {
  // Set first, so that a look under way ends after its present file.
  is_stopping_ = true;
  timers_.reset();
}

void PickupReader::Look() {
  const auto files = sys::FindFiles(PickupFolder(), "*");
  if (!files) return;
  for (const sys::FoundFile& file : *files) {
    if (is_stopping_) return;
    // The folder of rejected files is skipped here too. A name in left_alone_ stays there as long
    // as the reader lives.
    if (file.is_folder || file.name.starts_with('.') || left_alone_.contains(file.name)) continue;
    // Whoever opens a pipe waits for somebody at its other end.
    if (std::error_code error; std::filesystem::is_other(sys::JoinPath(PickupFolder(), file.name), error)) {
      left_alone_.insert(file.name);
      journal_(text::Format("%s of the pickup folder is left alone, for it is no file", file.name));
      continue;
    }
    const HRESULT result = com::Guard([&] { return Take(file.name), S_OK; });
    // After a success the same trouble is told anew if it comes back. A new entry begins as 0,
    // which is no failure, so the first failure always differs from it and is told; the same one a
    // second later is not.
    if (SUCCEEDED(result)) {
      troubles_.erase(file.name);
    } else if (std::exchange(troubles_[file.name], result) != result) {
      journal_(text::Format("%s of the pickup folder waits: %S", file.name, sys::ErrorText(DWORD(result))));
    }
  }
}

void PickupReader::Take(const std::string& name) {
  const std::string path = sys::JoinPath(PickupFolder(), name);
  // Checked before anything is written; the file waits until there is room for all of it.
  if (!sys::HasRoomFor(sys::FileSize(path).value_or(0), queue_folder_))
    throw _com_error(HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  PickupFile file(path);
  const Envelope envelope = file.ReadEnvelope();
  if (const std::string fault = FaultOf(envelope); !fault.empty()) return Reject(name, fault);
  // FaultOf has made sure that there is a first receiver. A report that may not go is deleted, not
  // kept among the rejected.
  if (envelope.is_report && !may_report_(envelope.receivers.front(), name)) {
    com::CheckSystem(sys::DeleteFile(path));
    return journal_(
        text::Format("%s of the pickup folder is not sent: too many strangers hear of mail that they may "
                     "never have sent",
                     name));
  }
  NewMail arriving(queue_folder_);
  for (std::string piece = file.ReadMail(); !piece.empty(); piece = file.ReadMail()) {
    arriving.Write(piece);
    // Both limits are checked after each piece, so a mail that breaks one is not copied to its
    // end.
    if (arriving.received_fields() > NewMail::kMostReceivedFields) return Reject(name, "it goes in a circle");
    if (arriving.size() > kLargestMail) return Reject(name, "it is too large");
  }
  com::Ptr<Mail> mail = arriving.Finish({.sender = envelope.sender,
                                         .recipients = envelope.receivers,
                                         .pickup_file = name,
                                         .mailbox_folder = envelope.mailbox_folder});
  if (envelope.is_junk) mail->MarkAsJunk();
  MailRecord& record = mail->record();
  if (arriving.is_fetched()) record.properties.PutNumber(kFetchedFor, DWORD(record.recipients.size()));
  for (Recipient& recipient : record.recipients)
    if (envelope.is_unwanted) recipient.properties.PutNumber(kRecipientFlags, kNotifyNever);
  // Copied now, because the mail is given away in the next line.
  const std::string id = mail->id();
  accept_(std::move(mail));
  if (!envelope.earlier_id.empty()) journal_(text::Format("%s: goes on as %s", envelope.earlier_id, id));
  if (sys::DeleteFile(path)) return;
  // Otherwise the next look would send it again. For the same reason this does not throw, which
  // would mean that the file waits.
  left_alone_.insert(name);
  journal_(text::Format("%s was sent, but cannot be removed: %S", path, sys::ErrorText(sys::LastError())));
}

void PickupReader::Reject(const std::string& name, const std::string& reason) {
  const std::string folder = sys::JoinPath(PickupFolder(), kRejected);
  com::CheckSystem(sys::MakeLastingFolder(folder));
  // If it cannot be moved under its own name, as when an earlier one has it, a new name is put in
  // front.
  const bool is_moved =
      sys::MoveFile(sys::JoinPath(PickupFolder(), name), sys::JoinPath(folder, name), false) ||
      sys::MoveFile(sys::JoinPath(PickupFolder(), name), sys::JoinPath(folder, NewFileName() + "-" + name), false);
  // If neither worked, the file is still in the pickup folder and waits like any other in trouble.
  com::CheckSystem(is_moved);
  journal_(text::Format("%s of the pickup folder is not sent, for %s. It lies in the folder \"%s\" there.", name,
                        reason, kRejected));
}

}  // namespace smtp
