// Child items. Small data stays in memory. Larger data lies in a temporary file of the child's own, which goes with the
// last reference to its stream.
#pragma once

#include "contentservers/tnefsplit/source.h"
#include "outside/packitem/packitem.h"

namespace tnefsplit {

struct ChildData {
  com::Ptr<IStream> stream;
  std::u16string path = {};  // of the file; empty for data in memory
};

// Raises a _com_error when the file cannot be made or written.
ChildData HrData2Stream(Source& source, ULONGLONG size, const std::string& folder);

// Files that a crash has left in a folder of the plug-in's own.
void DeleteOldTempFiles(const std::string& folder);

enum class ChildKind { kOther, kFile, kOleObject, kMessage };

// Texts that are empty are left out.
struct ChildFacts {
  std::u16string_view name = {};
  std::u16string_view content_type = {};
  std::u16string_view content_id = {};
  ChildKind kind = ChildKind::kOther;
};

com::Ptr<IPackedFile> AddPACKITEMNode(IPackedFile& root, const ChildData& data, std::u16string_view plugin_id,
                                      const ChildFacts& facts);

void SetProperty(IPackedFile& item, PackedFileProperty id, LONG number);
void SetProperty(IPackedFile& item, PackedFileProperty id, std::u16string_view text);

}  // namespace tnefsplit
