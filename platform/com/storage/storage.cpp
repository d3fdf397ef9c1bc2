#include "platform/com/storage/storage.h"

#include <gsf/gsf-infile-impl.h>
#include <gsf/gsf-infile-msole.h>
#include <gsf/gsf-utils.h>

#include "platform/com/error.h"
#include "platform/com/storage/lock_bytes_input.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

using com::Ptr;
using Source = std::shared_ptr<com::LockBytesSource>;

constexpr ULONGLONG kMostEntries = 10'000;
constexpr ULONGLONG kMostReadings = 32;
constexpr size_t kSpaceOfTableSector = 64 * 1024;  // what one sector of a file's table of sectors describes, at least

struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Ref = std::unique_ptr<T, Unref>;

// It would write about each fault of a damaged file to the standard error output.
void InitializeLibrary() {
  gsf_init();
  const auto ignore = [](const gchar*, GLogLevelFlags, const gchar*, gpointer) {};
  for (const char* part : {"libgsf", "libgsf:msole"}) g_log_set_handler(part, G_LOG_LEVEL_MASK, ignore, nullptr);
}

// The library does not say whether the file is damaged or could not be read.
HRESULT Failure(const Source& source) {
  return FAILED(source->failure) ? source->failure : STG_E_DOCFILECORRUPT;
}

class StorageStream final : public com::StreamBase {
 public:
  StorageStream(Ref<GsfInput> input, Source source) : input_(std::move(input)), source_(std::move(source)) {}

 protected:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    if (position >= Size()) return S_OK;
    size = ULONG(std::min<ULONGLONG>(size, Size() - position));
    if (size == 0) return S_OK;
    if (gsf_input_seek(input_.get(), gsf_off_t(position), G_SEEK_SET) ||
        !gsf_input_read(input_.get(), size, static_cast<guint8*>(data))) {
      return Failure(source_);
    }
    *read = size;
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return STG_E_ACCESSDENIED; }
  HRESULT Resize(ULONGLONG) override { return STG_E_ACCESSDENIED; }
  ULONGLONG Size() override { return ULONGLONG(gsf_input_size(input_.get())); }

 private:
  const Ref<GsfInput> input_;
  const Source source_;
};

class Storage final : public com::Object<IStorage> {
 public:
  Storage(Ref<GsfInput> folder, Source source) : folder_(std::move(folder)), source_(std::move(source)) {
    for (int i = 0; i < gsf_infile_num_children(Folder()); ++i) {
      entries_.emplace(text::FromUtf8(text::View(gsf_infile_name_by_index(Folder(), i))), i);
    }
  }

  HRESULT OpenStream(const char16_t* name, IStream** stream) override {
    return Open<StorageStream>(name, false, stream);
  }
  HRESULT OpenStorage(const char16_t* name, IStorage** storage) override { return Open<Storage>(name, true, storage); }
  std::vector<std::u16string> Names() override {
    std::vector<std::u16string> names;
    for (const auto& [name, index] : entries_) names.push_back(name);
    return names;
  }

 private:
  GsfInfile* Folder() const { return GSF_INFILE(folder_.get()); }

  // The library's own function for this complains on the standard error output.
  GsfInput* OpenChild(int index) const {
    return G_TYPE_INSTANCE_GET_CLASS(folder_.get(), GSF_INFILE_TYPE, GsfInfileClass)
        ->child_by_index(Folder(), index, nullptr);
  }

  template <class Class, class Interface>
  HRESULT Open(const char16_t* name, bool is_folder, Interface** object) {
    if (!name || !object) return STG_E_INVALIDPOINTER;
    *object = nullptr;
    return com::Guard([&] {
      const auto entry = entries_.find(text::View(name));
      if (entry == entries_.end()) return STG_E_FILENOTFOUND;
      Ref<GsfInput> child(OpenChild(entry->second));
      if (!child) return Failure(source_);
      // A stream has no children, not even none.
      if ((gsf_infile_num_children(GSF_INFILE(child.get())) >= 0) != is_folder) return STG_E_FILENOTFOUND;
      return com::Give(com::Make<Class>(std::move(child), source_).get(), object);
    });
  }

  const Ref<GsfInput> folder_;
  const Source source_;
  std::map<std::u16string, int, text::LessNoCase> entries_;
};

}  // namespace

HRESULT StgOpenStorageOnILockBytes(ILockBytes* bytes, IStorage** storage) {
  if (!bytes || !storage) return STG_E_INVALIDPOINTER;
  *storage = nullptr;
  return com::Guard([&] {
    static std::once_flag initialized;
    std::call_once(initialized, InitializeLibrary);

    STATSTG status = {};
    com::Check(bytes->Stat(&status, STATFLAG_NONAME));
    const Source source = std::make_shared<com::LockBytesSource>();
    source->bytes = bytes;
    // The library reads once for each entry, and once for each sector of the table.
    source->reads_left = kMostEntries + status.cbSize / kSpaceOfTableSector;
    const Ref<GsfInput> input(com::NewLockBytesInput(source, status.cbSize));
    Ref<GsfInput> root(GSF_INPUT(gsf_infile_msole_new(input.get(), nullptr)));
    if (FAILED(source->failure)) return source->failure;
    if (source->reads_left == 0) return STG_E_DOCFILECORRUPT;
    if (!root) return STG_E_INVALIDHEADER;
    source->reads_left = UINT64_MAX;
    source->bytes_left = status.cbSize * kMostReadings;
    return com::Give(com::Make<Storage>(std::move(root), source).get(), storage);
  });
}
