// The COM objects over the elements of a message. Each holds its element, which outlives the message when it must.
#pragma once

#include "mime/message.h"
#include "mime/mimeobj/mail_doubts.h"
#include "mime/mimeobj/mail_editing.h"
#include "mime/mimeobj/mimeobj.h"
#include "mime/mimeobj/part_size.h"
#include "platform/com/error.h"
#include "platform/com/unknown.h"

namespace mimeobj {

// What all classes share: they support error information for their first interface, and never set any.
template <class First, class... Others>
class MimeObject : public com::Object<First, ISupportErrorInfo, Others...> {
 public:
  HRESULT InterfaceSupportsErrorInfo(const IID& id) override { return id == First::kId ? S_OK : S_FALSE; }
};

// Runs a method with an out parameter: null is refused, and the value is empty on every failure.
template <class Out, class Body>
HRESULT Answer(Out* out, Body body) {
  if (!out) return E_POINTER;
  *out = {};
  return com::Guard(body);
}

class CIHeaderField final : public MimeObject<IHeaderField> {
 public:
  explicit CIHeaderField(mime::Header header) : header_(std::move(header)) {}

  HRESULT get_Name(BSTR* pVal) override;
  HRESULT get_Value(BSTR* pVal) override;
  HRESULT put_Value(const char16_t* newVal) override;
  HRESULT get_ValueOutsideWords(BSTR* pVal) override;

 private:
  const mime::Header header_;
};

class CIMimeEntity final : public MimeObject<IMimeEntity, IPartSize> {
 public:
  explicit CIMimeEntity(mime::Entity entity) : entity_(std::move(entity)) {}

  HRESULT AddBodyPart(const char* ContentType, IMimeEntity** ppout) override;
  HRESULT AddHeader(const char* Name, const char16_t* Value) override;
  HRESULT get_Charset(BSTR* pVal) override;
  HRESULT get_ContentType(BSTR* pVal) override;
  HRESULT get_FileName(BSTR* pVal) override;
  HRESULT get_IsMultipart(VARIANT_BOOL* pVal) override;
  HRESULT SetHeader(const char* Header, const char16_t* Value) override;
  HRESULT RemoveHeader(const char* Header) override;
  HRESULT get_Parent(IMimeEntity** pVal) override;
  HRESULT RemoveBodyPart(LONG index) override;
  HRESULT GetHeader(const char* Name, IHeaderCollection** ppout) override;
  HRESULT GetHeaders(IHeaderCollection** ppout) override;
  HRESULT get_Children(IMimeEntityCollection** pVal) override;
  HRESULT GetData(IUnknown** ppout) override;
  ULONGLONG SizeInMail() override { return entity_->GetSizeInMail(); }

 private:
  const mime::Entity entity_;
};

class CIMimeMessage final : public MimeObject<IMimeMessage, IMailEditing, IMailDoubts> {
 public:
  explicit CIMimeMessage(mime::Context context) : message_(com::Make<mime::CMimeMessage>(std::move(context))) {}

  // Asked for IMimeEntity, a message hands out a new object over its root, with an identity of its own.
  HRESULT QueryInterface(const IID& id, void** object) override;
  HRESULT Load(IUnknown* pStream) override;
  HRESULT Save(IUnknown* pStream, VARIANT_BOOL bStuffDot) override;
  HRESULT AddAttachment(const char* ContentType, const char16_t* FileName, VARIANT_BOOL bInline,
                        IMimeEntity** ppEntity) override;
  HRESULT get_MimeFormatted(VARIANT_BOOL* pVal) override;
  HRESULT put_MimeFormatted(VARIANT_BOOL newVal) override;
  HRESULT SaveChanges(IStream* original, IStream* stream) override { return message_->SaveChanges(original, stream); }
  HRESULT RemoveHeaders(const char* name) override;
  DWORD Doubts() override { return message_->GetDoubts(); }

 private:
  const com::Ptr<mime::CMimeMessage> message_;
};

}  // namespace mimeobj
