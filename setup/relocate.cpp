// An installation that was copied or moved: its settings hold full paths, which still lead into the old place.
#include <filesystem>

#include "platform/ado/relocation.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "setup/setup.h"

namespace setup {
namespace {

// The registry is last: as long as it names the old place, a run that was killed is made up for.
constexpr const char* kFilesWithPaths[] = {sys::kConfigDatabase, "Data/qlstrx.mdb", sys::kRegistryFile};
// The length is given because the zero byte belongs to the set; without it the view would end
// before that byte.
constexpr std::string_view kBehindAName("/\";\0", 4);

// The folder's name has to stand there whole: /opt/q is found in /opt/q/log and in /opt/q;x, but
// not in /opt/q2.
bool StandsAt(std::string_view text, size_t at, std::string_view folder) {
  const size_t end = at + folder.size();
  return text.substr(at).starts_with(folder) && (end == text.size() || kBehindAName.find(text[end]) != text.npos);
}

struct Folders {
  std::string data, programs;
};

class Mover {
 public:
  explicit Mover(Folders old) : old_(std::move(old)) {}

  // Copies the text and exchanges folders on the way. A path may begin only at the start or behind
  // a quote, an equals sign or a semicolon: when /a moved to /n, DB=/a/x becomes DB=/n/x, but
  // /b/a/x stays. A folder that was found is stepped over whole, and what takes its place is not
  // searched again.
  std::string operator()(const std::string& text) const {
    std::string moved;
    for (size_t at = 0; at < text.size();) {
      const bool may_begin = at == 0 || std::string_view("\"=;").find(text[at - 1]) != text.npos;
      const auto [from, to] = may_begin ? MoveAt(text, at) : Move();
      moved += from.empty() ? std::string_view(text).substr(at, 1) : to;
      at += std::max<size_t>(from.size(), 1);
    }
    return moved;
  }

 private:
  using Move = std::pair<std::string_view, std::string_view>;

  Move MoveAt(std::string_view text, size_t at) const {
    for (const std::string* place : {&new_.data, &new_.programs}) {  // which may lie inside the old one
      // A path that is already in a new place maps to itself. After a move from /a to /a/b, a
      // second run would otherwise turn /a/b/x into /a/b/b/x.
      if (place->size() > old_.data.size() && StandsAt(text, at, *place)) return {*place, *place};
    }
    // The programs may have been in a folder inside that of the data, so theirs is tried first.
    if (old_.programs != old_.data && StandsAt(text, at, old_.programs)) return {old_.programs, new_.programs};
    if (!StandsAt(text, at, old_.data)) return {};
    const std::string_view rest = text.substr(at + old_.data.size());
    // The search starts behind the leading slash, so /listsvc/Incoming gives /listsvc. If the new
    // programs' folder has something of that name, the path goes there, otherwise to the data.
    const std::string name(rest.substr(0, rest.find_first_of(kBehindAName, 1)));
    return {old_.data, rest.starts_with('/') && sys::FileExists(new_.programs + name) ? new_.programs : new_.data};
  }

  const Folders old_, new_ = {sys::InstallationFolder(), sys::ProgramFolder()};
};

}  // namespace

void Relocate(const std::u16string& product_key) {
  sys::RegKey product;
  // In a first installation the key is missing, as Install creates it only after this call, and
  // there is nothing to move.
  if (product.Open(sys::RegRoot::kLocalMachine, product_key) != 0) return;
  const std::string folder = sys::InstallationFolder();
  Folders old = {.data = text::ToUtf8(product.Text(u"Path").value_or(u"")), .programs = {}};
  old.programs = text::ToUtf8(product.Text(u"Programs").value_or(text::FromUtf8(old.data)));
  std::error_code missing;
  // An old folder that is gone sets the error code and counts as different, so the move goes on.
  // The same folder under another name, such as a link, is no move.
  if (old.data.empty() || std::filesystem::equivalent(old.data, folder, missing)) return;

  const std::string common = old.programs == old.data ? old.data : sys::FolderOf(old.data);
  for (const char* name : kFilesWithPaths) {
    const std::string file = sys::JoinPath(folder, name);
    if (sys::FileExists(file)) ado::RewritePaths(file, common, Mover(old));
  }
}

}  // namespace setup
