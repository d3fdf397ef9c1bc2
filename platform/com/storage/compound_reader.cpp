/*
 * Parses a compound file once and then finds its entries and reads their contents. The constructor
 * keeps a fixed order: header, sector table, directory, names, small sectors. Chain needs next_,
 * and the small sectors hang on the root entry. Afterwards bytes_left_ alone changes, falling with
 * ContentOf and Read. A content is described by Pieces, ranges of the file, which Read turns into
 * calls of ReadAt. Damage ends in an exception.
 */
#include "platform/com/storage/compound_reader.h"

#include <span>

#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace com {

// As the file has it, in its first sector.
struct CompoundHeader {
  BYTE signature[8];
  BYTE class_id[16];
  WORD version[2];
  WORD byte_order;
  WORD sector_shift;
  WORD small_sector_shift;
  BYTE reserved[6];
  DWORD directory_sectors;
  DWORD table_sectors;
  DWORD directory_start;
  DWORD transaction;
  DWORD small_limit;
  DWORD small_table_start;
  DWORD small_table_sectors;
  DWORD table_list_start;  // goes on with the list below
  DWORD table_list_sectors;
  DWORD table_list[109];
};

namespace {

constexpr BYTE kSignature[] = {0xD0, 0xCF, 0x11, 0xE0, 0xA1, 0xB1, 0x1A, 0xE1};
constexpr DWORD kEndOfChain = 0xFFFFFFFE;
constexpr int kSmallSectorShift = 6;
constexpr ULONGLONG kSmallSectorSize = 1 << kSmallSectorShift;
constexpr BYTE kFolder = 1, kStream = 2, kRootFolder = 5;

constexpr ULONGLONG kMostDirectoryBytes = 32 << 20;  // which is 262,144 entries
// Times the file's size, for opening and reading streams together: a file of 100,000 bytes allows
// 3,200,000.
constexpr ULONGLONG kMostReadings = 32;

[[noreturn]] void Damaged() {
  throw _com_error(STG_E_DOCFILECORRUPT);
}

}  // namespace

CompoundReader::CompoundReader(Ptr<ILockBytes> bytes) : bytes_(std::move(bytes)) {
  static_assert(sizeof(CompoundHeader) == 512 && sizeof(Entry) == 128);
  STATSTG status = {};
  Check(bytes_->Stat(&status, STATFLAG_NONAME));
  size_ = status.cbSize;
  bytes_left_ = size_ * kMostReadings;

  CompoundHeader header;
  if (size_ < sizeof header) throw _com_error(STG_E_INVALIDHEADER);
  ReadAt(0, reinterpret_cast<char*>(&header), sizeof header);
  sector_shift_ = header.sector_shift;
  if (!std::ranges::equal(header.signature, kSignature) || (sector_shift_ != 9 && sector_shift_ != 12) ||
      header.small_sector_shift != kSmallSectorShift) {
    throw _com_error(STG_E_INVALIDHEADER);
  }
  // Beside the header's own; the last one may be cut off behind its content.
  sectors_ = DWORD(std::min<ULONGLONG>((size_ - 1) >> sector_shift_, kEndOfChain));
  small_limit_ = header.small_limit;
  ReadSectorTable(header);

  // A chain that is longer than the file runs in a circle.
  const ULONGLONG most = std::min(size_, kMostDirectoryBytes);
  // One byte over the limit lets Chain go past it, so that a chain of just `most` bytes is told
  // from a longer one.
  const Pieces directory = Chain(header.directory_start, most + 1);
  if (directory.size() == 0 || directory.size() > most) Damaged();
  directory_ = ReadTable<Entry>(directory);
  const Entry& root = directory_[kRoot];
  if (root.type != kRootFolder) Damaged();
  // names_ keeps views into directory_, which must not change from here on.
  FindNames();
  small_sectors_ = Chain(root.start, SizeOf(root));
  // Reads as many links as the small sectors need: 1,024 bytes hold 16 of them, whose links take
  // 64 bytes and so one sector.
  next_small_ =
      ReadTable<DWORD>(Chain(header.small_table_start, small_sectors_.size() / kSmallSectorSize * sizeof(DWORD)));
}

// The sectors of this table are not a chain but a list, which begins in the header.
void CompoundReader::ReadSectorTable(const CompoundHeader& header) {
  const ULONGLONG numbers_in_sector = SectorSize() / sizeof(DWORD);
  // The count in the header is capped by what the file can need: 1,000 sectors of 512 bytes give
  // at most 1000 / 128 + 1 = 8. This also ends the loop below when the list runs in a circle.
  ULONGLONG left = std::min<ULONGLONG>(header.table_sectors, sectors_ / numbers_in_sector + 1);
  Pieces table;
  const auto take = [&](std::span<const DWORD> list) {
    for (; left > 0 && !list.empty(); --left, list = list.subspan(1)) AddSector(list[0], table);
  };
  take(header.table_list);
  for (DWORD next = header.table_list_start; left > 0;) {
    Pieces sector;
    AddSector(next, sector);
    const std::vector<DWORD> list = ReadTable<DWORD>(sector);
    // The last number of a list sector names the next one, so 512 bytes bring 127 table sectors.
    take(std::span(list).first(list.size() - 1));
    next = list.back();
  }
  next_ = ReadTable<DWORD>(table);
}

// Each entry belongs to the folder that it is found in first: a damaged file may lead to it again and again.
void CompoundReader::FindNames() {
  std::vector<bool> seen(directory_.size());
  std::vector<std::pair<DWORD, DWORD>> waiting = {{kRoot, directory_[kRoot].child}};  // folders and entries in them
  seen[kRoot] = true;
  while (!waiting.empty()) {
    const auto [folder, index] = waiting.back();
    waiting.pop_back();
    // An index outside the directory ends a branch and is no damage.
    if (index >= directory_.size() || seen[index]) continue;
    seen[index] = true;
    const Entry& entry = directory_[index];
    if (entry.type != kFolder && entry.type != kStream) continue;
    // Of two equal names in a folder the first found stays; the links of the other are still
    // followed.
    names_.emplace(NameInFolder(folder, NameOf(entry)), index);
    waiting.emplace_back(folder, entry.left);
    waiting.emplace_back(folder, entry.right);
    if (entry.type == kFolder) waiting.emplace_back(index, entry.child);
  }
}

bool CompoundReader::Less::operator()(const NameInFolder& a, const NameInFolder& b) const {
  // The folder comes first, so that its entries lie side by side, as Names needs.
  return a.first != b.first ? a.first < b.first : text::CompareNoCase(a.second, b.second) < 0;
}

// The view points into the entry. name_size goes unused: the name ends at the first zero or after
// 32 units.
std::u16string_view CompoundReader::NameOf(const Entry& entry) {
  const std::u16string_view name(entry.name, std::size(entry.name));
  return name.substr(0, name.find(u'\0'));
}

std::optional<DWORD> CompoundReader::Find(DWORD folder, std::u16string_view name) const {
  const auto found = names_.find({folder, name});
  return found == names_.end() ? std::nullopt : std::optional(found->second);
}

std::vector<std::u16string> CompoundReader::Names(DWORD folder) const {
  std::vector<std::u16string> names;
  for (auto next = names_.lower_bound({folder, {}}); next != names_.end() && next->first.first == folder; ++next) {
    names.emplace_back(next->first.second);
  }
  return names;
}

bool CompoundReader::IsFolder(DWORD entry) const {
  return directory_[entry].type == kFolder;
}

// Files with short sectors have a number of 32 bits there, and anything behind it.
ULONGLONG CompoundReader::SizeOf(const Entry& entry) const {
  const ULONGLONG size = sector_shift_ == 9 ? entry.size_low : entry.size_low | ULONGLONG(entry.size_high) << 32;
  if (size > size_) Damaged();
  return size;
}

Pieces CompoundReader::ContentOf(DWORD stream) {
  const Entry& entry = directory_[stream];
  const ULONGLONG size = SizeOf(entry);
  // Thousands of streams can share one content.
  Spend(size);
  Pieces content = size < small_limit_ ? SmallChain(entry.start, size) : Chain(entry.start, size);
  if (content.size() < size) Damaged();
  // Chains come in whole sectors: 5,000 bytes take ten of 512, which is 5,120. The surplus is less
  // than a sector, as CutTo needs.
  content.CutTo(size);
  return content;
}

void CompoundReader::AddSector(DWORD sector, Pieces& pieces) const {
  // With 1,537 bytes and sectors of 512, sectors_ is 1536 >> 9 = 3, so 0 to 2 pass. Sector 0
  // begins behind the header, at 512.
  if (sector >= sectors_) Damaged();
  pieces.Add((sector + 1ULL) << sector_shift_, SectorSize());
}

// The whole chain, or as much as holds `most` bytes.
Pieces CompoundReader::Chain(DWORD first, ULONGLONG most) const {
  Pieces pieces;
  for (DWORD sector = first; pieces.size() < most && sector != kEndOfChain; sector = next_[sector]) {
    // The table may have fewer links than the file has sectors, so this must precede the step to
    // next_[sector].
    if (sector >= next_.size()) Damaged();
    AddSector(sector, pieces);
  }
  return pieces;
}

Pieces CompoundReader::SmallChain(DWORD first, ULONGLONG size) const {
  Pieces pieces;
  for (DWORD sector = first; pieces.size() < size; sector = next_small_[sector]) {
    const ULONGLONG position = ULONGLONG(sector) << kSmallSectorShift;
    // The table is read in whole sectors and may have links for small sectors that do not exist,
    // hence two checks.
    if (sector >= next_small_.size() || position >= small_sectors_.size()) Damaged();
    pieces.Add(small_sectors_.At(position).offset, kSmallSectorSize);
  }
  return pieces;
}

// What a cut-off last sector lacks reads as unused.
template <class Item>
std::vector<Item> CompoundReader::ReadTable(const Pieces& pieces) const {
  std::vector<Item> table(pieces.size() / sizeof(Item));
  char* const data = reinterpret_cast<char*>(table.data());
  // A missing link becomes 0xFFFFFFFF, which AddSector refuses, and a missing entry gets type
  // 0xFF, which FindNames passes over.
  std::fill_n(data, pieces.size(), '\xFF');
  for (ULONGLONG position = 0; position < pieces.size();) {
    const Pieces::Extent extent = pieces.At(position);
    ReadAt(extent.offset, data + position, std::min(extent.size, size_ - extent.offset));
    position += extent.size;
  }
  return table;
}

void CompoundReader::Read(const Pieces& content, ULONGLONG position, char* data, ULONGLONG size) {
  Spend(size);
  while (size > 0) {
    const Pieces::Extent extent = content.At(position);
    const ULONGLONG count = std::min(size, extent.size);
    ReadAt(extent.offset, data, count);
    position += count;
    data += count;
    size -= count;
  }
}

void CompoundReader::ReadAt(ULONGLONG offset, char* data, ULONGLONG size) const {
  while (size > 0) {
    ULONG read = 0;
    // May deliver less than asked for, so the loop goes on; the cap fits the 64-bit size into
    // ULONG.
    Check(bytes_->ReadAt(offset, data, ULONG(std::min<ULONGLONG>(size, 1 << 30)), &read));
    // Without this, an end of the bytes would loop forever.
    if (read == 0) Damaged();
    offset += read;
    data += read;
    size -= read;
  }
}

// Comes before the work it pays for. Comparing first keeps the unsigned budget from wrapping.
void CompoundReader::Spend(ULONGLONG size) {
  if (size > bytes_left_) Damaged();
  bytes_left_ -= size;
}

}  // namespace com
