/*
 * Turns a piece of a source into a child item of the root. HrData2Stream first copies the bytes
 * into memory or a file, and AddPACKITEMNode then hands that stream and the known facts to a new
 * child. DeleteOldTempFiles clears away files by the name pattern that CreateTempFileStream gives
 * them.
 */
#include "contentservers/tnefsplit/child_items.h"

#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/clock.h"
#include "platform/system/path.h"
#include "platform/system/spool.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefsplit {

namespace {

// A file costs a hundred times as much as a small content, and a mail may have a thousand of them.
constexpr ULONGLONG kMostInMemory = sys::Spool::kMemoryLimit;
// In units of 100 nanoseconds, 10 million to the second.
constexpr text::FileTime kDay = 24 * 60 * 60 * 10'000'000ULL;

// "tnf", a new GUID in braces without its first three characters, ".tmp".
std::string MakeUniqueGuidName() {
  // "{01234567-...}" becomes "tnf234567-...}.tmp". The closing brace stays, and the pattern in
  // DeleteOldTempFiles relies on it.
  return "tnf" + text::ToUtf8(sys::GuidText(sys::NewGuid()).substr(3)) + ".tmp";
}

bool IsMessageFile(std::u16string_view name) {
  const size_t dot = name.rfind(u'.');
  return dot != name.npos && text::EqualNoCase(name.substr(dot), u".msg");
}

void SetText(IPackedFile& item, PackedFileProperty id, std::u16string_view text) {
  if (!text.empty()) SetProperty(item, id, text);
}

ChildData CreateTempFileStream(const std::string& folder) {
  HRESULT result = S_OK;
  const auto file = com::Create<IStreamOnFile>(CLSID_StreamOnFile, &result);
  com::Check(result);
  const std::u16string path = text::FromUtf8(sys::JoinPath(folder, MakeUniqueGuidName()));
  // CREATE_NEW fails when the name exists, so no other file is ever overwritten.
  com::Check(file->InitFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_NEW,
                            FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
  return {file.As<IStream>(), path};
}

}  // namespace

ChildData HrData2Stream(Source& source, ULONGLONG size, const std::string& folder) {
  // Data of exactly the limit still goes to the temporary stream, and its path stays empty.
  ChildData data = size > kMostInMemory ? CreateTempFileStream(folder) : ChildData{com::NewTemporaryStream(folder)};
  source.CopyTo(data.stream.get(), size);
  return data;
}

void DeleteOldTempFiles(const std::string& folder) {
  // A folder that cannot be listed counts as empty. The age of more than a day spares files that
  // an unpacking may still be using.
  for (const sys::FoundFile& file : sys::FindFiles(folder, "tnf*}.tmp").value_or(std::vector<sys::FoundFile>())) {
    if (!file.is_folder && file.written + kDay < sys::Now()) sys::DeleteFile(sys::JoinPath(folder, file.name));
  }
}

com::Ptr<IPackedFile> AddPACKITEMNode(IPackedFile& root, const ChildData& data, std::u16string_view plugin_id,
                                      const ChildFacts& facts) {
  com::Ptr<IPackedFile> child;
  com::Check(root.AddFile(child.Out()));
  // Whoever reads the data goes on from where the stream stands.
  com::Check(data.stream->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(child->SetData(data.stream.get()));
  SetText(*child, PACKITEM_PROP_FILE_NAME, facts.name);
  // Only the name decides here, in any case of letters: "Report.MSG" counts. An embedded message
  // gets the TNEF type further down whatever its name, and as the kinds differ, no child gets
  // both.
  if (facts.kind == ChildKind::kFile && IsMessageFile(facts.name)) {
    SetProperty(*child, PACKITEM_PROP_FILE_TYPE, PACKITEM_TYPE_MSG);
  }
  SetText(*child, PACKITEM_PROP_TEMPORARY_FILE, data.path);
  SetText(*child, PACKITEM_PROP_PRODUCED_BY, plugin_id);
  SetText(*child, PACKITEM_PROP_CONTENT_TYPE, facts.content_type);
  if (facts.kind == ChildKind::kMessage) SetProperty(*child, PACKITEM_PROP_FILE_TYPE, PACKITEM_TYPE_TNEF);
  SetText(*child, PACKITEM_PROP_CONTENT_ID, facts.content_id);
  return child;
}

void SetProperty(IPackedFile& item, PackedFileProperty id, LONG number) {
  com::Check(item.SetProp(id, com::Variant(number)));
}

void SetProperty(IPackedFile& item, PackedFileProperty id, std::u16string_view text) {
  com::Check(item.SetProp(id, com::Variant(text)));
}

}  // namespace tnefsplit
