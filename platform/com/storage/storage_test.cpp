// Tests of reading compound files, whole and damaged.
#include "platform/com/storage/storage.h"

#include <gtest/gtest.h>

#include "platform/com/storage/testing/compound_file.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace {

using testing_support::CompoundFolder;
using testing_support::WriteCompoundFile;

// Serves a string as ILockBytes, with the two calls that the reader makes: Stat and ReadAt.
class MemoryBytes final : public com::Object<ILockBytes> {
 public:
  explicit MemoryBytes(std::string content) : content_(std::move(content)) {}

  // With 300 bytes at a time even the header takes two calls, 300 and then 212. An offset beyond
  // the end would throw in copy; the reader stays within the size from Stat.
  HRESULT ReadAt(ULONGLONG offset, void* data, ULONG size, ULONG* read) override {
    if (fails) return E_ACCESSDENIED;
    // Fewer bytes than asked for, as other streams deliver them.
    *read = ULONG(content_.copy(static_cast<char*>(data), std::min<ULONG>(size, 300), offset));
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG, ULONG*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return E_NOTIMPL; }
  HRESULT SetSize(ULONGLONG) override { return E_NOTIMPL; }
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT Stat(STATSTG* status, DWORD) override {
    status->cbSize = content_.size();
    return S_OK;
  }

  // Affects ReadAt alone, so that a file can be opened first and fail afterwards.
  bool fails = false;

 private:
  const std::string content_;
};

std::string ReadStream(IStorage& storage, const char16_t* name) {
  com::Ptr<IStream> stream;
  std::string content;
  EXPECT_EQ(storage.OpenStream(name, stream.Out()), S_OK);
  EXPECT_EQ(com::ReadAll(stream.get(), &content), S_OK);
  return content;
}

// Everything that a file holds, as far as it can be read.
CompoundFolder ReadFolder(IStorage& storage) {
  CompoundFolder folder;
  for (const std::u16string& name : storage.Names()) {
    com::Ptr<IStream> stream;
    com::Ptr<IStorage> inner;
    std::string content;
    // A stream is refused here as not found and then tried as one. What cannot be read is left
    // out, so the result differs from the tree that was written.
    if (storage.OpenStorage(name.c_str(), inner.Out()) == S_OK) {
      folder.folders[text::ToUtf8(name)] = ReadFolder(*inner);
    } else if (storage.OpenStream(name.c_str(), stream.Out()) == S_OK && com::ReadAll(stream.get(), &content) == S_OK) {
      folder.streams[text::ToUtf8(name)] = content;
    }
  }
  return folder;
}

// Empty when the file is refused; a refusal with another code than these two fails the test.
std::optional<CompoundFolder> ReadFile(const std::string& content) {
  com::Ptr<IStorage> storage;
  const HRESULT result = StgOpenStorageOnILockBytes(com::Make<MemoryBytes>(content).get(), storage.Out());
  if (result == S_OK) return ReadFolder(*storage);
  EXPECT_TRUE(result == STG_E_INVALIDHEADER || result == STG_E_DOCFILECORRUPT) << result;
  return std::nullopt;
}

// Contents on both sides of the usual limit of 4,096 bytes for small sectors. With the root there
// are five directory entries, on which LeavesCircles relies.
CompoundFolder SmallFile() {
  CompoundFolder root;
  root.streams = {{"Small", std::string(100, 's')}, {"Large", std::string(5000, 'l')}};
  root.folders["Folder"].streams = {{"Inner", "inside"}};
  return root;
}

TEST(StorageTest, ReadsStreamsOfAllSizesInFolders) {
  const std::string large(100'000, 'x');
  CompoundFolder root;
  root.streams = {{"Small", "abc"}, {"Empty", ""}, {"Large", large}};
  root.folders["Folder"].streams = {{"Inner", "inside"}};
  const auto bytes = com::Make<MemoryBytes>(WriteCompoundFile(root));
  com::Ptr<IStorage> storage, folder;
  ASSERT_EQ(StgOpenStorageOnILockBytes(bytes.get(), storage.Out()), S_OK);

  EXPECT_EQ(ReadStream(*storage, u"SMALL"), "abc");
  EXPECT_EQ(ReadStream(*storage, u"Empty"), "");
  EXPECT_EQ(ReadStream(*storage, u"Large"), large);
  // Three streams and the folder.
  EXPECT_EQ(storage->Names().size(), 4u);
  ASSERT_EQ(storage->OpenStorage(u"folder", folder.Out()), S_OK);
  EXPECT_EQ(ReadStream(*folder, u"Inner"), "inside");

  com::Ptr<IStream> stream;
  EXPECT_EQ(storage->OpenStream(u"Folder", stream.Out()), STG_E_FILENOTFOUND);
  EXPECT_EQ(storage->OpenStorage(u"Small", folder.Out()), STG_E_FILENOTFOUND);
  EXPECT_EQ(storage->OpenStream(u"Missing", stream.Out()), STG_E_FILENOTFOUND);

  ASSERT_EQ(storage->OpenStream(u"Large", stream.Out()), S_OK);
  // Opening the stream worked out where the content lies but read none of it, so the failure comes
  // from Read, with its own code.
  bytes->fails = true;
  char byte;
  EXPECT_EQ(stream->Read(&byte, 1, nullptr), E_ACCESSDENIED);
}

// Nine streams of 1 MiB take 18,432 sectors of 512 bytes. At 128 links to a sector that makes 144
// table sectors, more than the 109 that the header lists, so ReadSectorTable has to follow the
// list. The small streams lie forty to a folder.
TEST(StorageTest, ReadsFilesOfManySectorsAndManyEntries) {
  CompoundFolder root;
  // So large that the header has no room for the list of its tables.
  for (int i = 0; i < 9; ++i) root.streams["Large" + std::to_string(i)] = std::string(1 << 20, char('a' + i));
  for (int i = 0; i < 40'000; ++i) root.folders[std::to_string(i % 1000)].streams[std::to_string(i)] = "x";
  for (const unsigned sector_size : {512, 4096}) EXPECT_TRUE(ReadFile(WriteCompoundFile(root, sector_size)) == root);
}

TEST(StorageTest, RefusesWhatIsNoCompoundFile) {
  com::Ptr<IStorage> storage;
  // The first is shorter than a header, the second has no signature.
  for (const std::string& content : {std::string(), std::string(2000, 'x')}) {
    const auto bytes = com::Make<MemoryBytes>(content);
    EXPECT_EQ(StgOpenStorageOnILockBytes(bytes.get(), storage.Out()), STG_E_INVALIDHEADER);
  }
  // Stat still works here; the failure of ReadAt keeps its code and is not taken for a bad header.
  const auto unreadable = com::Make<MemoryBytes>(std::string(2000, 'x'));
  unreadable->fails = true;
  EXPECT_EQ(StgOpenStorageOnILockBytes(unreadable.get(), storage.Out()), E_ACCESSDENIED);
}

TEST(StorageTest, ComesBackFromFilesCutAnywhere) {
  const std::string whole = WriteCompoundFile(SmallFile());
  // What is read does not matter here: ReadFile checks the code of a refusal, and a reader that
  // ran on would hang the test.
  for (size_t size = 0; size < whole.size(); ++size) ReadFile(whole.substr(0, size));
  EXPECT_TRUE(ReadFile(whole) == SmallFile());
}

TEST(StorageTest, ComesBackFromFilesWithAnyByteChanged) {
  const std::string whole = WriteCompoundFile(SmallFile());
  int unharmed = 0;
  for (size_t at = 0; at < whole.size(); ++at) {
    // Three of these flip one bit, the last flips the whole byte.
    for (const int change : {0x01, 0x02, 0x80, 0xFF}) {
      std::string changed = whole;
      changed[at] = char(changed[at] ^ change);
      unharmed += ReadFile(changed) == SmallFile();
    }
  }
  // Shows that changes in bytes without meaning for the reader are not refused.
  EXPECT_GT(unharmed, 100);
}

DWORD NumberAt(const std::string& file, size_t position) {
  DWORD number = 0;
  file.copy(reinterpret_cast<char*>(&number), sizeof number, position);
  return number;
}
void PutNumber(std::string& file, size_t position, DWORD number) {
  file.replace(position, sizeof number, reinterpret_cast<const char*>(&number), sizeof number);
}

size_t CountOf(const CompoundFolder& folder) {
  size_t count = folder.streams.size() + folder.folders.size();
  for (const auto& [name, inner] : folder.folders) count += CountOf(inner);
  return count;
}

TEST(StorageTest, LeavesCircles) {
  const std::string whole = WriteCompoundFile(SmallFile());
  // In CompoundHeader directory_start lies at 48 and the first number of table_list at 76. Sector
  // n begins at (n + 1) * 512, behind the header.
  const DWORD directory = NumberAt(whole, 48);
  const size_t table = (NumberAt(whole, 76) + 1) * 512, entries = (directory + 1) * 512;

  std::string chain = whole;
  // Links the directory's first sector to itself, so that its chain outgrows the file.
  PutNumber(chain, table + directory * 4, directory);
  EXPECT_EQ(ReadFile(chain), std::nullopt);

  // Each entry of the directory leads to all the others.
  std::string tree = whole;
  for (DWORD i = 0; i < 5; ++i) {
    // Left, right and child lie at 68, 72 and 76 of an entry. Entry 0 gets 1, 2 and 3, entry 4
    // gets 0, 1 and 2. Entry 4 begins 512 bytes on, so the directory's second sector must directly
    // follow its first.
    for (DWORD link = 0; link < 3; ++link) PutNumber(tree, entries + i * 128 + 68 + link * 4, (i + link + 1) % 5);
  }
  const std::optional<CompoundFolder> read = ReadFile(tree);
  ASSERT_TRUE(read);
  EXPECT_EQ(CountOf(*read), 4u) << "each is in one folder";
}

// Opening the stream costs 100,000 bytes of the budget, and so does a full reading. The file is
// slightly larger than that and may be read 32 times over, so the loop should stop after about 32
// rounds.
TEST(StorageTest, StopsWhoeverReadsTheFileAgainAndAgain) {
  CompoundFolder root;
  root.streams["Large"] = std::string(100'000, 'x');
  const auto bytes = com::Make<MemoryBytes>(WriteCompoundFile(root));
  com::Ptr<IStorage> storage;
  com::Ptr<IStream> stream;
  ASSERT_EQ(StgOpenStorageOnILockBytes(bytes.get(), storage.Out()), S_OK);
  ASSERT_EQ(storage->OpenStream(u"Large", stream.Out()), S_OK);
  std::string content;
  // The bound of 100 below ends the test even if the budget does not.
  int times = 0;
  while (com::ReadAll(stream.get(), &content) == S_OK && times < 100) ++times;
  EXPECT_GT(times, 10);
  EXPECT_LT(times, 50);
}

}  // namespace
