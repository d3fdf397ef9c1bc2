#include "platform/smtp/seen_recipients.h"

#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/address.h"

namespace smtp {
namespace {

constexpr char kFile[] = "seen_recipients.bin";
constexpr ULONGLONG kGroups = 128 * 1024;
constexpr WORD kMemory = 56;  // days

struct Head {
  std::array<char, 16> format = {"seen recipients"};
  std::array<ULONGLONG, 2> key = {};
  std::array<char, 32> unused = {};
};

// Days since 1970.
WORD Today() {
  return WORD((sys::Now() - sys::FileTimeOf(0, 0)) / (sys::FileTimeOf(24 * 60 * 60, 0) - sys::FileTimeOf(0, 0)));
}

bool IsRecent(WORD day) {
  return day != 0 && WORD(Today() - day) <= kMemory;
}

// SipHash-2-4: without the key nobody finds two texts with one result.
ULONGLONG Hash(const std::array<ULONGLONG, 2>& key, std::u16string_view text) {
  ULONGLONG a = key[0] ^ 0x736f6d6570736575, b = key[1] ^ 0x646f72616e646f6d;
  ULONGLONG c = key[0] ^ 0x6c7967656e657261, d = key[1] ^ 0x7465646279746573;
  const auto mix = [&](int rounds) {
    for (; rounds > 0; --rounds) {
      a += b, b = std::rotl(b, 13) ^ a, a = std::rotl(a, 32);
      c += d, d = std::rotl(d, 16) ^ c;
      a += d, d = std::rotl(d, 21) ^ a;
      c += b, b = std::rotl(b, 17) ^ c, c = std::rotl(c, 32);
    }
  };
  const size_t size = text.size() * sizeof(char16_t);
  const char* const data = reinterpret_cast<const char*>(text.data());
  for (size_t at = 0; at <= size; at += sizeof(ULONGLONG)) {
    ULONGLONG word = at + sizeof word > size ? ULONGLONG(size) << 56 : 0;
    std::memcpy(&word, data + at, std::min(sizeof word, size - at));
    d ^= word;
    mix(2);
    a ^= word;
  }
  c ^= 0xFF;
  mix(4);
  return a ^ b ^ c ^ d;
}

}  // namespace

struct SeenRecipients::Entry {
  DWORD name = 0;      // what tells it from others of its group
  WORD taken = 0;      // the day of its last mail
  WORD strangers = 0;  // the day of its last mail from a stranger, unless one was refused since
};

// Where an address stands, or would stand: in place of the one that has got no mail for longest.
struct SeenRecipients::Slot {
  off_t offset;
  Entry entry;  // a new one for an address that has none

  void Write(const sys::File& file) const { std::ignore = pwrite(file.descriptor(), &entry, sizeof entry, offset); }
};

SeenRecipients::SeenRecipients() : path_(sys::JoinPath(sys::InstallationFolder(), kFile)) {}

// A file that is none of this kind is begun anew.
bool SeenRecipients::Open(bool makes_file) const {
  if (file_.is_open()) return true;
  Head head;
  const auto open = [&] {
    if (!file_.Open(path_, {.write = true}) && !file_.Open(path_, {})) return false;
    if (file_.Read(&head, sizeof head) != sizeof head || head.format != Head().format) file_.Close();
    key_ = head.key;
    return file_.is_open();
  };
  if (open()) return true;
  head = {};
  return makes_file && getrandom(&head.key, sizeof head.key, 0) == sizeof head.key &&
         sys::ReplaceFile(path_, {reinterpret_cast<const char*>(&head), sizeof head}, sys::kGroupFile) && open();
}

std::optional<SeenRecipients::Slot> SeenRecipients::Find(std::string_view address, bool makes_file) const {
  if (!Open(makes_file)) return std::nullopt;
  const ULONGLONG hash = Hash(key_, text::Address(address).Lower());
  const DWORD name = DWORD(hash >> 32);
  std::array<Entry, 8> group;
  const off_t offset = off_t(sizeof(Head) + hash % kGroups * sizeof group);
  // The file may end in front of it or within it, where nobody has been noted yet.
  std::ignore = pread(file_.descriptor(), &group, sizeof group, offset);
  auto found = std::ranges::find(group, name, &Entry::name);
  if (found == group.end()) {
    found = std::ranges::min_element(group, {}, &Entry::taken);
    *found = {.name = name};
  }
  return Slot{offset + (found - group.begin()) * off_t(sizeof(Entry)), *found};
}

void SeenRecipients::Note(std::string_view address, bool is_strangers) {
  const std::lock_guard hold(lock_);
  std::optional<Slot> slot = Find(address, true);
  const WORD today = Today();
  if (!slot || (slot->entry.taken == today && (!is_strangers || slot->entry.strangers == today))) return;
  slot->entry.taken = today;
  if (is_strangers) slot->entry.strangers = today;
  slot->Write(file_);
}

void SeenRecipients::NoteRefusal(std::string_view address, bool is_unknown) {
  const std::lock_guard hold(lock_);
  std::optional<Slot> slot = Find(address, false);
  if (!slot || slot->entry.taken == 0) return;
  slot->entry.strangers = 0;
  if (is_unknown) slot->entry.taken = 0;
  slot->Write(file_);
}

bool SeenRecipients::Has(std::string_view address) const {
  const std::lock_guard hold(lock_);
  const std::optional<Slot> slot = Find(address, false);
  return slot && IsRecent(slot->entry.taken);
}

bool SeenRecipients::IsOpenToAll(std::string_view address) const {
  const std::lock_guard hold(lock_);
  const std::optional<Slot> slot = Find(address, false);
  return slot && IsRecent(slot->entry.strangers);
}

}  // namespace smtp
