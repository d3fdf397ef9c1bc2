#include "platform/smtp/service/fresh_copies.h"

#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "platform/com/last_error.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/system/folder_flush.h"
#include "platform/system/long_wait.h"
#include "platform/system/mount_number.h"
#include "platform/system/path.h"
#include "platform/system/shared_flush.h"
#include "platform/system/successor.h"
#include "platform/system/uptime.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr char kFolder[] = "fresh";
constexpr size_t kLargestCopy = 256 * 1024;  // of others, the own file is flushed as fast
constexpr DWORD kPeriod = 1000;              // milliseconds from one flush of deliveries and marks to the next
constexpr ULONGLONG kOwnFlush = 5;           // milliseconds that a mailbox's own flush takes, or longer
constexpr size_t kSlots = 2048;
constexpr size_t kBlock = 4096;  // no two copies share one, so a write that fails harms no earlier copy

enum State : DWORD {
  kUnused,
  kNeeded,
  kForgotten = 3  // the mail has left the queue. Older versions wrote 2, too, for a mail that needs no copy any more
};

// A line of the table in front of the copies.
struct Slot {
  char id[40];
  DWORD state;
  DWORD offset;
  DWORD size;
  DWORD checksum;
  DWORD mount;  // of the disk (platform/system/mount_number.h), in which the mail was delivered, but not flushed; 0: it
                // was not
  char unused[4];
};
static_assert(sizeof(Slot) == 64);  // it lies in one sector, which is written whole or not at all

DWORD Checksum(std::string_view text) {
  return DWORD(crc32_z(0, reinterpret_cast<const Bytef*>(text.data()), text.size()));
}

dev_t DiskOf(const std::string& folder) {
  struct stat status;
  return stat(folder.c_str(), &status) == 0 ? status.st_dev : 0;
}

// A flush of one kind. Once it has failed it always does: what was written before may be lost, and the disk would not
// say so again.
class StrictFlush {
 public:
  bool Join(const std::function<bool()>& flush) {
    const DWORD error = shared_.Join([&] {
      if (failure_ == ERROR_SUCCESS && !flush()) failure_ = sys::LastError();
      return failure_.load();
    });
    if (error != ERROR_SUCCESS) sys::SetLastError(error);
    return error == ERROR_SUCCESS;
  }
  bool has_failed() const { return failure_ != ERROR_SUCCESS; }

 private:
  sys::SharedFlush shared_;
  std::atomic<DWORD> failure_ = ERROR_SUCCESS;  // of the first that failed
};

}  // namespace

// One file of copies. All but Flush and FlushDisk needs the lock.
class FreshCopies::Shelf {
 public:
  explicit Shelf(const std::string& path) {
    const bool is_open = file_.Open(path, {.disposition = sys::Disposition::kOpenAlways, .write = true});
    com::CheckSystem(is_open && ReadAt(0, slots_.data(), sizeof slots_));
  }

  void Restore(const std::string& queue_folder, DWORD mount) {  // what was lost
    for (Slot& slot : slots_) {
      if (slot.mount != mount) slot.mount = 0;
      Restore(queue_folder, slot);
    }
  }
  bool Empty() {
    slots_ = {};
    return WriteAt(0, slots_.data(), sizeof slots_);
  }

  bool is_used() const { return used_ > 0; }
  bool is_full() const { return is_full_; }
  bool has_room(size_t size, ULONGLONG largest_file) const {
    return !is_full_ && !flush_.has_failed() && used_ < kSlots && end_ + size <= largest_file;
  }
  std::optional<size_t> Put(const std::string& id, std::string_view mail) {
    Slot& slot = slots_[used_] = {};
    id.copy(slot.id, sizeof slot.id - 1);
    slot.offset = DWORD(end_);
    slot.size = DWORD(mail.size());
    slot.checksum = Checksum(mail);
    if (!WriteAt(end_, mail.data(), mail.size()) || !Mark(used_, kNeeded)) return std::nullopt;
    end_ = (end_ + mail.size() + kBlock - 1) / kBlock * kBlock;
    return used_++;
  }
  bool Mark(size_t slot, DWORD state, DWORD mount = 0) {
    slots_[slot].state = state;
    slots_[slot].mount = mount;
    return WriteAt(slot * sizeof(Slot), &slots_[slot], sizeof(Slot));
  }
  bool is_empty() const { return std::ranges::none_of(slots_, &Slot::state); }
  void ForgetDeliveries() {
    for (Slot& slot : slots_) slot.mount = 0;
    WriteAt(0, slots_.data(), sizeof slots_);
  }
  void Close() { is_full_ = true; }
  void OpenAgain() {
    is_full_ = false;
    used_ = 0;
    end_ = sizeof slots_;
  }

  bool Flush() {
    return flush_.Join([&] { return file_.Flush(); });
  }
  // A shelf that could not be emptied keeps its copies. The marks that a failed flush has lost go to the disk again.
  bool SaveMarks() { return WriteAt(0, slots_.data(), sizeof slots_) && file_.Flush(); }
  // With all files of the queue.
  bool FlushDisk() {
    return disk_flush_.Join([&] { return syncfs(file_.descriptor()) == 0 || sys::FailWithErrno(); });
  }

 private:
  void Restore(const std::string& queue_folder, const Slot& slot) {
    const std::string id(slot.id, strnlen(slot.id, sizeof slot.id));
    const std::string path = sys::JoinPath(queue_folder, id + kMailExtension);
    const bool is_delivered = slot.mount != 0;
    // Its end may have been lost, and would look like damage.
    if (slot.state == kForgotten || is_delivered) sys::DeleteFile(path);
    if (slot.state != kNeeded || is_delivered || slot.size > kLargestCopy) return;
    // One that isn't whole was never answered with 250.
    std::string mail(slot.size, '\0');
    if (ReadAt(slot.offset, mail.data(), mail.size()) != mail.size() || Checksum(mail) != slot.checksum) return;
    // Also over one that reads the same: after a write error that may be true in memory only. Where it has its place,
    // it needs none on a full disk.
    sys::File file;
    com::CheckSystem(file.Open(path, {.disposition = sys::Disposition::kOpenAlways, .write = true}) &&
                     file.Write(mail) && file.SetSize(mail.size()));
  }

  std::optional<size_t> ReadAt(ULONGLONG offset, void* data, size_t size) {
    return file_.Seek(LONGLONG(offset), SEEK_SET) ? file_.Read(data, size) : std::nullopt;
  }
  bool WriteAt(ULONGLONG offset, const void* data, size_t size) {
    return file_.Seek(LONGLONG(offset), SEEK_SET) && file_.Write(data, size);
  }

  sys::File file_;
  StrictFlush flush_;
  StrictFlush disk_flush_;
  std::array<Slot, kSlots> slots_ = {};
  size_t used_ = 0;
  ULONGLONG end_ = sizeof slots_;
  bool is_full_ = false;
};

FreshCopies::FreshCopies(const std::string& queue_folder, Journal journal, ULONGLONG largest_file)
    : queue_folder_(queue_folder),
      journal_(std::move(journal)),
      largest_file_(largest_file),
      mount_(sys::MountNumber(queue_folder)) {
  const HRESULT result = com::Guard([&] {
    const std::string folder = sys::JoinPath(queue_folder, kFolder);
    com::CheckSystem(sys::MakeLastingFolder(folder));
    for (size_t i = 0; i < shelves_.size(); ++i) {
      shelves_[i] = std::make_unique<Shelf>(sys::JoinPath(folder, std::to_string(i + 1)));
      shelves_[i]->Restore(queue_folder, mount_);
    }
    com::CheckSystem(sys::FlushFolder(folder));
    const bool are_empty = std::ranges::all_of(shelves_, [](const auto& shelf) { return shelf->is_empty(); });
    if (!are_empty && !FlushDisk()) {
      const HRESULT failure = com::LastResult();
      DeliverAgain();
      return failure;
    }
    for (const auto& shelf : shelves_) com::CheckSystem(shelf->Empty() && shelf->Flush());
    return S_OK;
  });
  if (FAILED(result)) {
    throw std::runtime_error(text::Format("The mail that was accepted last cannot be read in %s: %S", queue_folder,
                                          sys::ErrorText(DWORD(result))));
  }
  // Only on the file systems that have a number no power failure leaves a name without its content
  // (platform/system/successor.h): mail programs may start before this service, and take in what they find. Btrfs does
  // leave some, and others may not even flush all files when they are asked to.
  if (mount_ != 0) disk_ = DiskOf(queue_folder);
  timers_.Add([this] { FlushDepartures(); }, kPeriod, kPeriod);
}

// Whoever changes the queue's folder while no service runs shall find it as he left it. One that is full still could
// not be emptied.
FreshCopies::~FreshCopies() {
  clearing_.Wait();
  for (const auto& shelf : shelves_) {
    if (shelf->is_used() && !shelf->is_full()) Clear(shelf.get());
    const std::lock_guard hold(lock_);
    if (shelf->is_used() && !shelf->SaveMarks()) TellOfFailure();
  }
}

bool FreshCopies::Keep(const std::string& id, const std::string& file) {
  if (sys::FileSize(file).value_or(kLargestCopy + 1) > kLargestCopy) return false;
  const std::optional<std::string> mail = sys::ReadWholeFile(file);
  const std::optional<Copy> copy = mail ? Put(id, *mail) : std::nullopt;
  if (!copy) return false;
  if (copy->shelf->Flush()) return true;
  Mark(id, kUnused);  // it still may be accepted
  return false;
}

// The flush that has a shelf emptied may have begun.
bool FreshCopies::Has(const std::string& id) {
  const std::lock_guard hold(lock_);
  const auto known = copies_.find(id);
  return known != copies_.end() && !known->second.shelf->is_full();
}

std::optional<FreshCopies::Copy> FreshCopies::Put(const std::string& id, std::string_view mail) {
  const std::lock_guard hold(lock_);
  for (const auto& each : shelves_) {
    Shelf* const shelf = each.get();
    if (!shelf->has_room(mail.size(), largest_file_)) {
      if (!shelf->is_full() && clearing_.Queue([this, shelf] { Clear(shelf); })) shelf->Close();
    } else if (const std::optional<size_t> slot = shelf->Put(id, mail)) {
      return copies_[id] = {.shelf = shelf, .slot = *slot};
    }
  }
  return std::nullopt;
}

// Most of its mails have left the queue long ago; the own files of the others go to the disk at once. A shelf that
// cannot be emptied keeps its copies until the next start.
void FreshCopies::Clear(Shelf* shelf) {
  if (!FlushDisk()) return DeliverAgain();
  {
    const std::lock_guard hold(lock_);
    if (!shelf->Empty()) return TellOfFailure();
    std::erase_if(copies_, [&](const auto& copy) { return copy.second.shelf == shelf; });
  }
  if (!shelf->Flush()) return TellOfFailure();
  const std::lock_guard hold(lock_);
  shelf->OpenAgain();
}

void FreshCopies::TellOfFailure() const {
  const std::u16string error = sys::ErrorText(sys::LastError());
  journal_(text::Format("The disk has failed to store copies of accepted mail, which takes longer now: %S", error));
}

// In a shelf that is being emptied the copy may be gone before a flush has begun that covers what was delivered.
bool FreshCopies::Forget(const std::string& id) {
  {
    const std::lock_guard hold(lock_);
    const auto known = copies_.find(id);
    if (known != copies_.end()) {
      Copy& copy = known->second;
      if (!copy.shelf->is_full() && covered_.erase(id) > 0) {
        copy.is_delivered = true;
        copy.shelf->Mark(copy.slot, kNeeded, mount_);
      }
      if (copy.is_delivered) return true;
    }
  }
  if (!FlushMailboxes(id)) return false;
  Mark(id, kForgotten);
  return true;
}

dev_t FreshCopies::CoverMailboxes(const std::string& id) {
  const bool has_copy = Has(id);
  const std::lock_guard hold(lock_);
  const bool are_many = ++deliveries_ * kOwnFlush > disk_flush_;
  if (disk_ == 0 || !has_copy || !are_many) return 0;
  covered_.insert(id);
  return disk_;
}

bool FreshCopies::FlushMailboxes(const std::string& id) {
  {
    const std::lock_guard hold(lock_);
    if (covered_.erase(id) == 0) return true;
  }
  const sys::LongWait disk;
  return FlushDisk();
}

bool FreshCopies::FlushDisk() {
  const ULONGLONG start = sys::Uptime();
  const bool is_flushed = shelves_[0]->FlushDisk();
  disk_flush_ = sys::Uptime() - start;
  return is_flushed;
}

void FreshCopies::FlushDepartures() {
  std::vector<std::string> delivered;
  {
    const std::lock_guard hold(lock_);
    for (const auto& [id, copy] : copies_) {
      if (copy.is_delivered) delivered.push_back(id);
    }
    deliveries_ = 0;
  }
  if (!delivered.empty() && !FlushDisk()) return DeliverAgain();
  for (const std::string& id : delivered) Mark(id, kForgotten);
  if (!has_new_marks_.exchange(false)) return;
  for (const auto& shelf : shelves_) shelf->Flush();
}

// Nobody knows what a disk has whose flush has failed. After the next start, all comes again that was delivered since
// the last one.
void FreshCopies::DeliverAgain() {
  TellOfFailure();
  const std::lock_guard hold(lock_);
  for (const auto& shelf : shelves_) {
    shelf->Close();
    shelf->ForgetDeliveries();
  }
  std::erase_if(copies_, [](const auto& copy) { return copy.second.is_delivered; });
}

// A mark that is lost lets the next start deliver the mail once more, as after any end between delivery and removal.
void FreshCopies::Mark(const std::string& id, DWORD state) {
  const std::lock_guard hold(lock_);
  const auto known = copies_.find(id);
  if (known == copies_.end()) return;
  known->second.shelf->Mark(known->second.slot, state);
  copies_.erase(known);
  has_new_marks_ = true;
}

}  // namespace smtp
