// The structure of a compound file: a row of sectors of one size, and tables that link them into chains. A chain holds
// the folders and streams by name, others the contents. Small contents share one chain, which has sectors and a table
// of its own.
//
// Nothing in a file is trusted: time and memory stay in proportion to its size. What cannot be read raises a
// _com_error.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "platform/com/storage/pieces.h"
#include "platform/com/storage/storage.h"

namespace com {

struct CompoundHeader;

class CompoundReader {
 public:
  explicit CompoundReader(Ptr<ILockBytes> bytes);

  static constexpr DWORD kRoot = 0;

  // Folders and streams go by their place in the directory.
  std::optional<DWORD> Find(DWORD folder, std::u16string_view name) const;
  std::vector<std::u16string> Names(DWORD folder) const;
  bool IsFolder(DWORD entry) const;

  Pieces ContentOf(DWORD stream);
  // `size` bytes, which must lie in the content.
  void Read(const Pieces& content, ULONGLONG position, char* data, ULONGLONG size);

 private:
  struct Entry {  // as the file has it
    char16_t name[32];
    WORD name_size;
    BYTE type;
    BYTE color;
    DWORD left;  // the entries of a folder form a tree
    DWORD right;
    DWORD child;  // its root
    BYTE class_and_times[36];
    DWORD start;
    DWORD size_low;
    DWORD size_high;
  };
  using NameInFolder = std::pair<DWORD, std::u16string_view>;
  struct Less {
    bool operator()(const NameInFolder& a, const NameInFolder& b) const;
  };

  void ReadSectorTable(const CompoundHeader& header);
  void FindNames();

  static std::u16string_view NameOf(const Entry& entry);
  ULONGLONG SizeOf(const Entry& entry) const;
  ULONGLONG SectorSize() const { return 1ULL << sector_shift_; }
  void AddSector(DWORD sector, Pieces& pieces) const;
  Pieces Chain(DWORD first, ULONGLONG most) const;
  Pieces SmallChain(DWORD first, ULONGLONG size) const;

  template <class Item>
  std::vector<Item> ReadTable(const Pieces& pieces) const;
  void ReadAt(ULONGLONG offset, char* data, ULONGLONG size) const;
  void Spend(ULONGLONG size);

  const Ptr<ILockBytes> bytes_;
  ULONGLONG size_ = 0;
  ULONGLONG bytes_left_ = 0;  // that may still be read
  int sector_shift_ = 0;
  DWORD sectors_ = 0;
  DWORD small_limit_ = 0;  // a smaller content lies in small sectors
  std::vector<DWORD> next_;
  std::vector<DWORD> next_small_;
  Pieces small_sectors_;
  std::vector<Entry> directory_;
  std::map<NameInFolder, DWORD, Less> names_;
};

}  // namespace com
