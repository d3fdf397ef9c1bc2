// Whoever shares the store may put links into it, so none is followed.
#include "platform/smtp/public_store.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/net/url.h"
#include "platform/smtp/maildir.h"
#include "platform/system/installation.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

constexpr mode_t kStoreMode = 0770;
// 4 MiB. It is checked after a piece was added, so a header can be longer by part of a piece.
constexpr size_t kLongestHeader = 4 << 20;
constexpr int kMostSearches = 20;  // for an item whose file is renamed again and again

[[noreturn]] void RaiseLastError() {
  throw _com_error(HRESULT_FROM_WIN32(sys::LastError()), sys::ErrorText(sys::LastError()));
}

[[noreturn]] void RaiseErrno() {
  sys::FailWithErrno();
  RaiseLastError();
}

std::vector<std::string_view> SplitAtSlashes(std::string_view url) {
  if (url.ends_with('/')) url.remove_suffix(1);
  std::vector<std::string_view> parts;
  for (size_t slash; (slash = url.find('/')) != url.npos; url.remove_prefix(slash + 1)) {
    parts.push_back(url.substr(0, slash));
  }
  parts.push_back(url);
  return parts;
}

// How many of a URL's parts name the store.
size_t SizeOfBase(const std::vector<std::string_view>& parts) {
  // The check of the index lets a short URL simply not match.
  const auto is = [&](size_t index, std::string_view name) {
    return index < parts.size() && text::EqualNoCaseAscii(parts[index], name);
  };
  if (is(0, "http:") && is(1, "") && (is(2, sys::HostName()) || is(2, sys::FullyQualifiedName())) && is(3, "public")) {
    return 4;
  }
  // Part 4, the domain, may be anything. Parts are compared before they are unescaped, so
  // "public%20folders" doesn't match.
  if (is(0, "file:") && is(1, "") && is(2, ".") && is(3, "backofficestorage") && is(5, "public folders")) return 6;
  throw _com_error(E_INVALIDARG, u"The URL does not name the public folders of this machine");
}

std::string PathOf(std::string_view url) {
  const std::vector<std::string_view> parts = SplitAtSlashes(url);
  std::string folder;
  bool has_names = true;
  for (size_t i = SizeOfBase(parts); i < parts.size(); ++i) {
    // Unescaped only after the split, so a %2F stays within its level, where MaildirLevel makes
    // "_" of it. The levels "News" and "Old" together name a single folder, ".News.Old".
    const std::string name = net::UnescapeUrl(parts[i]);
    has_names &= !name.empty();
    folder += MaildirLevel(name);
  }
  // An empty level, as in "a//b", would leave a bare dot in the folder's name, and without any
  // level the path would be the store itself.
  if (!has_names || folder.empty()) throw _com_error(E_INVALIDARG, u"A public folder needs a name");
  return sys::JoinPath(PublicStoreFolder(), folder);
}

sys::Socket OpenFolder(int parent, const std::string& name) {
  sys::Socket folder(openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder.is_open()) RaiseErrno();
  return folder;
}

std::vector<std::string> VisibleFilesIn(int folder) {
  // closedir closes the descriptor that fdopendir was given, so it gets one of its own. Opening
  // "." anew also starts at the first entry each time, which a duplicate, sharing its position,
  // would not.
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(fdopendir(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
                                                    closedir);
  if (!entries) RaiseErrno();
  std::vector<std::string> names;
  while (const dirent* entry = readdir(entries.get())) {
    // Some file systems don't tell the type; OpenItem looks at the opened file itself.
    if (entry->d_name[0] != '.' && (entry->d_type == DT_REG || entry->d_type == DT_UNKNOWN)) {
      names.push_back(entry->d_name);
    }
  }
  return names;
}

bool IsMarkedAsDeleted(std::string_view file) {
  // In a Maildir the flags follow ":2,", and T marks a trashed mail. The search for T starts
  // there, so "T1.host:2,S" is not marked but "1.host:2,ST" is.
  const size_t flags = file.find(":2,");
  return flags != file.npos && file.find('T', flags) != file.npos;
}

// Hands over the file in pieces, with a CR in front of each LF, for as long as `use` says yes.
template <class Use>
void ReadWithCrLf(int file, Use use) {
  char bytes[32 * 1024];
  std::string piece;
  bool follows_cr = false;
  for (off_t position = 0;;) {
    // pread leaves the descriptor's own position alone, so the same item can be read from its
    // start repeatedly.
    const ssize_t count = pread(file, bytes, sizeof bytes, position);
    if (count < 0) RaiseErrno();
    position += count;
    piece.clear();
    for (std::string_view rest(bytes, count); !rest.empty();) {
      const std::string_view line = rest.substr(0, rest.find('\n'));
      piece += line;
      // An empty line keeps the value from before. If one block ends in CR and the next begins
      // with LF, that LF gets no second CR.
      if (!line.empty()) follows_cr = line.ends_with('\r');
      if (line.size() == rest.size()) break;
      piece += std::exchange(follows_cr, false) ? "\n" : "\r\n";
      rest.remove_prefix(line.size() + 1);
    }
    if (count == 0 || !use(piece)) return;
  }
}

}  // namespace

std::string PublicStoreFolder() {
  return sys::JoinPath(sys::InstallationFolder(), "public");
}

std::string MakePublicStore() {
  const std::string store = PublicStoreFolder();
  // The umask can take bits from mkdir's mode, so chmod sets it in full. A store that exists keeps
  // its mode.
  if (mkdir(store.c_str(), kStoreMode) == 0 ? chmod(store.c_str(), kStoreMode) != 0 : errno != EEXIST) RaiseErrno();
  return store;
}

void CreatePublicFolder(std::string_view url) {
  const std::string folder = PathOf(url);
  struct stat store, existing;
  if (stat(MakePublicStore().c_str(), &store) != 0) RaiseErrno();
  // lstat looks at the link itself, so a link to a folder is refused too.
  if (lstat(folder.c_str(), &existing) == 0 && !S_ISDIR(existing.st_mode)) {
    throw _com_error(E_ACCESSDENIED, u"A link or a file has the folder's name");
  }
  // 07777 drops the file type and keeps the permissions with the setgid and sticky bits.
  if (!MakeMaildir(folder, FolderRights{store.st_mode & 07777, store.st_gid})) RaiseLastError();
}

std::string PublicItem::Header() const {
  constexpr std::string_view kEnd = "\r\n\r\n";
  std::string header;
  ReadWithCrLf(file_.descriptor(), [&](std::string_view piece) {
    // Goes back four characters, as the blank line may be split between pieces: if 100 characters
    // end in CR LF CR and the next piece begins with LF, the search from 96 finds the end at 97.
    const size_t searched = header.size() - std::min(header.size(), kEnd.size());
    header += piece;
    const size_t end = header.find(kEnd, searched);
    if (end != header.npos) header.resize(end + kEnd.size());
    return end == header.npos && header.size() < kLongestHeader;
  });
  return header;
}

com::Ptr<IStream> PublicItem::Content() const {
  com::Ptr<IStream> content = com::NewTemporaryStream(sys::TempFolder());
  ReadWithCrLf(file_.descriptor(),
               [&](std::string_view piece) { return SUCCEEDED(com::Check(com::WriteAll(content.get(), piece))); });
  // Writing has left the position at the end; the caller is to read from the start.
  com::Check(content->Seek(0, STREAM_SEEK_SET, nullptr));
  return content;
}

PublicFolder::PublicFolder(std::string_view url) {
  // Needed only to open the two parts. Their descriptors stay with the same folders even if a path
  // is renamed later.
  const sys::Socket folder = OpenFolder(AT_FDCWD, PathOf(url));
  new_ = OpenFolder(folder.descriptor(), "new");
  cur_ = OpenFolder(folder.descriptor(), "cur");
}

// In the order in which a file passes the two.
void PublicFolder::FindPlaces() {
  places_.clear();
  for (const int part : {new_.descriptor(), cur_.descriptor()}) {
    // The key is the name before the colon, so "17.a.host" in new/ and "17.a.host:2,S" in cur/ are
    // one item, and the later place wins. With cur/ read first, a mail that moves between the two
    // reads could be missed in both.
    for (const std::string& file : VisibleFilesIn(part)) places_[file.substr(0, file.find(':'))] = {part, file};
  }
}

std::vector<std::string> PublicFolder::ListItems() {
  // Also records the places from which OpenItem starts; without an earlier search it finds
  // nothing. Mails marked as deleted are listed too.
  FindPlaces();
  std::vector<std::string> items;
  for (const auto& [item, place] : places_) items.push_back(item);
  return items;
}

// One that a search has missed waits for the next walk.
std::optional<PublicItem> PublicFolder::OpenItem(const std::string& item) {
  for (int search = 0; search < kMostSearches && places_.contains(item); ++search) {
    const Place& place = places_.at(item);
    if (IsMarkedAsDeleted(place.file)) break;
    // O_NONBLOCK keeps a named pipe from holding up the open. A link fails with ELOOP and is
    // passed over below.
    sys::Socket file(openat(place.part, place.file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    if (file.is_open() && fstat(file.descriptor(), &status) == 0) {
      if (S_ISREG(status.st_mode)) return PublicItem(std::move(file));
      break;
    }
    if (errno == ELOOP) break;
    if (errno != ENOENT) RaiseErrno();
    // ENOENT means that the file was renamed or removed since the last search. This replaces the
    // places, so each round looks up its `place` again.
    FindPlaces();
  }
  return std::nullopt;
}

// A search can miss a file that is renamed meanwhile, so only several in a row tell that it is gone.
bool PublicFolder::MoveItem(const std::string& item, const PublicFolder& destination, const std::string& new_name) {
  constexpr int kMostMisses = 4;
  // A name with a folder in it could put the mail outside the destination.
  if (new_name.empty() || sys::PlainFileName(new_name) != new_name) throw _com_error(E_INVALIDARG);
  for (int search = 0, misses = 0; search < kMostSearches; ++search, FindPlaces()) {
    const auto found = places_.find(item);
    // The first round uses the places from the last search, so an unknown item is given up after
    // three new ones. Finding it once starts the count again.
    misses = found == places_.end() ? misses + 1 : 0;
    if (misses == kMostMisses) return false;
    if (misses > 0) continue;
    const Place& place = found->second;
    // The mail goes into cur/ whichever part it came from. A rename replaces a file that already
    // has the new name, so callers need an unused one.
    if (renameat(place.part, place.file.c_str(), destination.cur_.descriptor(), new_name.c_str()) == 0) return true;
    // A destination that was removed gives ENOENT as well, so the rounds can also run out for that
    // reason.
    if (errno != ENOENT) RaiseErrno();
  }
  throw _com_error(E_FAIL, u"The mail's file keeps moving, or the destination is gone");
}

void PublicFolder::Flush() const {
  // A move changes the entries of the source's new/ or cur/ and of the destination's cur/, so both
  // parts are flushed.
  if (fsync(new_.descriptor()) != 0 || fsync(cur_.descriptor()) != 0) RaiseErrno();
}

}  // namespace smtp
