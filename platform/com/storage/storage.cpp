/*
 * Puts IStorage and IStream over a CompoundReader. StgOpenStorageOnILockBytes parses the file and
 * gives out its root; from there Open finds an entry by name and wraps it as a further Storage or
 * a StorageStream. These objects share the reader, which lives as long as one of them does and
 * counts their reading against one budget. Exceptions from the reader become results in
 * com::Guard.
 */
#include "platform/com/storage/storage.h"

#include "platform/com/error.h"
#include "platform/com/storage/compound_reader.h"
#include "platform/com/stream.h"

namespace {

using com::CompoundReader;

class StorageStream final : public com::StreamBase {
 public:
  StorageStream(std::shared_ptr<CompoundReader> file, DWORD entry)
      : file_(std::move(file)), content_(file_->ContentOf(entry)) {}

 protected:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    if (position >= Size()) return S_OK;
    // CompoundReader::Read must stay inside the content: at 4,900 of 5,000 bytes a read of 200
    // becomes 100. The check above keeps the difference from wrapping.
    size = ULONG(std::min<ULONGLONG>(size, Size() - position));
    return com::Guard([&] {
      file_->Read(content_, position, static_cast<char*>(data), size);
      *read = size;
      return S_OK;
    });
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return STG_E_ACCESSDENIED; }
  HRESULT Resize(ULONGLONG) override { return STG_E_ACCESSDENIED; }
  ULONGLONG Size() override { return content_.size(); }

 private:
  // Declared before content_, which is initialised through it.
  const std::shared_ptr<CompoundReader> file_;
  const com::Pieces content_;
};

class Storage final : public com::Object<IStorage> {
 public:
  Storage(std::shared_ptr<CompoundReader> file, DWORD folder) : file_(std::move(file)), folder_(folder) {}

  HRESULT OpenStream(const char16_t* name, IStream** stream) override {
    return Open<StorageStream>(name, false, stream);
  }
  HRESULT OpenStorage(const char16_t* name, IStorage** storage) override { return Open<Storage>(name, true, storage); }
  std::vector<std::u16string> Names() override { return file_->Names(folder_); }

 private:
  template <class Class, class Interface>
  HRESULT Open(const char16_t* name, bool is_folder, Interface** object) {
    if (!name || !object) return STG_E_INVALIDPOINTER;
    *object = nullptr;
    return com::Guard([&] {
      const std::optional<DWORD> entry = file_->Find(folder_, name);
      // An entry of the other kind counts as not found.
      if (!entry || file_->IsFolder(*entry) != is_folder) return STG_E_FILENOTFOUND;
      // Both classes are made from a reader and an entry. A stream works out its content here, so
      // a broken chain shows on opening.
      return com::Give(com::Make<Class>(file_, *entry).get(), object);
    });
  }

  const std::shared_ptr<CompoundReader> file_;
  const DWORD folder_;
};

}  // namespace

HRESULT StgOpenStorageOnILockBytes(ILockBytes* bytes, IStorage** storage) {
  if (!bytes || !storage) return STG_E_INVALIDPOINTER;
  *storage = nullptr;
  return com::Guard([&] {
    const auto file = std::make_shared<CompoundReader>(com::Ptr<ILockBytes>(bytes));
    return com::Give(com::Make<Storage>(file, CompoundReader::kRoot).get(), storage);
  });
}
