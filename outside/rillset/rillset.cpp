/*
 * Two COM classes that present a file, or a copy of an ADO stream's content, as an IStream.
 * OpenedStream does the common work: it holds the stream with the content and passes reads, writes
 * and changes of size on to it. InitFile and Load drop the old content, get the new one and put it
 * in through Open. The table at the end serves both the creation of the objects and their
 * registration.
 */
#include "outside/rillset/rillset.h"

#include "platform/ado/stream.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace {

using com::Check;

constexpr LONG kPiece = 64 * 1024;  // of a copy

// A stream over content that another interface of the same object opens. While there is none, reading and writing fail
// with E_POINTER.
template <class Interface>
class OpenedStream : public com::StreamBase, public Interface {
 public:
  // Both bases declare these three methods. Leading them all to StreamBase gives the object a
  // single reference count.
  HRESULT QueryInterface(const IID& id, void** object) override { return StreamBase::QueryInterface(id, object); }
  ULONG AddRef() override { return StreamBase::AddRef(); }
  ULONG Release() override { return StreamBase::Release(); }

  HRESULT Close() override {
    content_.Reset();
    return S_OK;
  }

 protected:
  void Open(com::Ptr<IStream> content) {
    content_ = std::move(content);
    // The position belongs to this object and not to the content, so it would otherwise stay where
    // the former content was left.
    Seek(0, STREAM_SEEK_SET, nullptr);
  }

  void* FindOther(const IID& id) override {
    // The caller gets a bare void*, so it must already point to the base that the id names.
    return id == Interface::kId ? static_cast<Interface*>(this) : StreamBase::FindOther(id);
  }
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    // The position comes with each call, so the content's own is set anew every time.
    Check(content_->Seek(LONGLONG(position), STREAM_SEEK_SET, nullptr));
    return content_->Read(data, size, read);
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    Check(content_->Seek(LONGLONG(position), STREAM_SEEK_SET, nullptr));
    return content_->Write(data, size, nullptr);
  }
  HRESULT Resize(ULONGLONG size) override { return content_->SetSize(size); }
  ULONGLONG Size() override {
    ULONGLONG size = 0;
    Check(com::SizeOf(&*content_, &size));
    return size;
  }
  HRESULT Flush() override { return content_->Commit(0); }

 private:
  com::Ptr<IStream> content_;
};

class StreamOnFile final : public OpenedStream<IStreamOnFile> {
 public:
  HRESULT InitFile(const char16_t* path, DWORD access, DWORD share, void*, DWORD disposition, DWORD attributes,
                   void*) override {
    if (!path || disposition < CREATE_NEW || disposition > TRUNCATE_EXISTING) return E_INVALIDARG;
    return com::Guard([&] {
      // Lets go of the former file first, so that the same path can be opened again even if it was
      // held without sharing.
      Close();
      sys::OpenOptions options;
      options.disposition = sys::Disposition(disposition);
      options.read = access & GENERIC_READ;
      options.write = access & (GENERIC_WRITE | FILE_APPEND_DATA);
      // Reading and writing are not told apart: either bit shares the file.
      options.share = share != 0;
      options.delete_on_close = attributes & FILE_FLAG_DELETE_ON_CLOSE;
      com::Ptr<IStream> file;
      const HRESULT result = com::OpenFileStream(text::ToUtf8(path), options, &file);
      Open(file);
      return result;
    });
  }
};

com::Ptr<IStream> CopyOf(_Stream& source) {
  const LONGLONG position = source.Position();
  const ado::StreamType type = source.Type();
  // ADO allows a change of type only at position 0. So the position goes there before each change,
  // and the caller's own position is put back last.
  source.SetPosition(0);
  source.SetType(ado::StreamType::kBinary);
  const com::Ptr<IStream> copy = com::NewMemoryStream();
  // Read gives VT_NULL at the end. 150000 bytes come as 65536, 65536 and 18928, and an empty
  // source gives an empty copy.
  for (com::Variant bytes; (bytes = source.Read(kPiece)).vt != VT_NULL;) {
    Check(com::WriteAll(copy.get(), com::BytesOf(bytes)));
  }
  source.SetPosition(0);
  source.SetType(type);
  source.SetPosition(position);
  return copy;
}

class StreamOnAdo final : public OpenedStream<IStreamOnAdo> {
 public:
  HRESULT Load(IUnknown* source, LONG kind) override {
    if (!source || kind != kLoadAdoStream) return E_INVALIDARG;
    return com::Guard([&] {
      Close();
      const com::Ptr<_Stream> stream = com::Ptr<IUnknown>(source).As<_Stream>();
      // The former content is already gone here, whereas a null source or a wrong kind leaves it
      // in place.
      if (!stream) return E_NOINTERFACE;
      Open(CopyOf(*stream));
      return S_OK;
    });
  }
};

const com::ClassEntry kClasses[] = {
    {CLSID_StreamOnFile, u"StreamOnFile Class", nullptr, nullptr, com::CreateUnknown<StreamOnFile>},
    {CLSID_StreamOnAdo, u"StreamOnAdo Class", nullptr, nullptr, com::CreateUnknown<StreamOnAdo>},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"rillset.dll");
}
