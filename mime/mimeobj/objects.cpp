/*
 * Serves COM callers by passing their calls to the mail element that the object holds and turning
 * the results into COM terms. Methods with an out parameter go through Answer, which checks and
 * empties it first, so their bodies may write to it without a check. Text comes back as a new
 * BSTR, and entities come back as new objects over the same elements, so two calls can give two
 * objects that share one state. Streams arrive as plain IUnknown and pass through WithStream
 * before the message sees them.
 */
#include "mime/mimeobj/objects.h"

#include "mime/encoded_words.h"
#include "mime/mimeobj/collections.h"
#include "platform/text/convert.h"

namespace mimeobj {
namespace {

// The string belongs to the caller afterwards. `out` must already have been checked, which Answer
// does.
HRESULT GiveText(std::u16string_view text, BSTR* out) {
  *out = com::NewBstr(text);
  return S_OK;
}

// An empty entity is reported as a failure, so a method for which none is a normal result, such as
// get_Parent, has to test for that first.
HRESULT GiveEntity(const mime::Entity& entity, IMimeEntity** out) {
  return entity ? com::Give(new CIMimeEntity(entity), out) : E_OUTOFMEMORY;
}

// Runs `use` with the stream that an argument answers to.
template <class Use>
HRESULT WithStream(IUnknown* argument, Use use) {
  if (!argument) return E_POINTER;
  // Holds a reference until `use` returns, and `use` gets a borrowed pointer. An argument without
  // IStream fails with the error code of its own QueryInterface.
  com::Ptr<IStream> stream;
  const HRESULT result = argument->QueryInterface(IStream::kId, stream.OutVoid());
  return FAILED(result) ? result : use(stream.get());
}

}  // namespace

HRESULT CIHeaderField::get_Name(BSTR* pVal) {
  return Answer(pVal, [&] { return GiveText(text::FromAnsi(header_->GetName()), pVal); });
}

HRESULT CIHeaderField::get_Value(BSTR* pVal) {
  return Answer(pVal, [&] { return GiveText(header_->GetValue(), pVal); });
}

HRESULT CIHeaderField::put_Value(const char16_t* newVal) {
  return com::Guard([&] {
    header_->SetValue(text::View(newVal));
    return S_OK;
  });
}

HRESULT CIHeaderField::get_ValueOutsideWords(BSTR* pVal) {
  return Answer(pVal, [&] { return GiveText(mime::DropWords(header_->GetRawValue()), pVal); });
}

HRESULT CIMimeEntity::AddBodyPart(const char* ContentType, IMimeEntity** ppout) {
  return Answer(ppout, [&] { return GiveEntity(entity_->AddBodyPart(text::View(ContentType)), ppout); });
}

HRESULT CIMimeEntity::AddHeader(const char* Name, const char16_t* Value) {
  return com::Guard([&] {
    entity_->AddHeader(text::View(Name), text::View(Value));
    return S_OK;
  });
}

HRESULT CIMimeEntity::get_Charset(BSTR* pVal) {
  return Answer(pVal, [&] { return GiveText(text::FromAnsi(entity_->GetCharset()), pVal); });
}

HRESULT CIMimeEntity::get_ContentType(BSTR* pVal) {
  return Answer(pVal, [&] { return GiveText(text::FromAnsi(entity_->GetContentType()), pVal); });
}

HRESULT CIMimeEntity::get_FileName(BSTR* pVal) {
  return Answer(pVal, [&] {
    const std::u16string& name = entity_->GetFileName();
    // No name is a success with a null BSTR, which Answer has already put there.
    return name.empty() ? S_OK : GiveText(name, pVal);
  });
}

HRESULT CIMimeEntity::get_IsMultipart(VARIANT_BOOL* pVal) {
  return Answer(pVal, [&] {
    *pVal = entity_->IsMultipart() ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  });
}

HRESULT CIMimeEntity::SetHeader(const char* Header, const char16_t* Value) {
  return com::Guard([&] {
    entity_->SetHeader(text::View(Header), text::View(Value));
    return S_OK;
  });
}

HRESULT CIMimeEntity::RemoveHeader(const char* Header) {
  // S_FALSE counts as success for FAILED, so a caller who wants to know whether something was
  // removed must compare with S_OK.
  return com::Guard([&] { return entity_->RemoveHeader(text::View(Header)) ? S_OK : S_FALSE; });
}

HRESULT CIMimeEntity::get_Parent(IMimeEntity** pVal) {
  return Answer(pVal, [&] {
    mime::CMimeEntity* parent = entity_->GetParent();
    // An entity without a parent gives S_OK and a null pointer, not the error that GiveEntity
    // would make of it.
    return parent ? GiveEntity(mime::Entity(parent), pVal) : S_OK;
  });
}

HRESULT CIMimeEntity::RemoveBodyPart(LONG index) {
  // The sign is tested before the cast, since -1 would turn into the largest size_t.
  return com::Guard([&] { return index >= 0 && entity_->RemoveBodyPart(size_t(index)) ? S_OK : S_FALSE; });
}

HRESULT CIMimeEntity::GetHeader(const char* Name, IHeaderCollection** ppout) {
  return Answer(ppout, [&] { return com::Give(new CHeaderCollection(entity_->GetHeader(text::View(Name))), ppout); });
}

HRESULT CIMimeEntity::GetHeaders(IHeaderCollection** ppout) {
  return Answer(ppout, [&] { return com::Give(new CHeaderCollection(entity_->GetHeaders()), ppout); });
}

HRESULT CIMimeEntity::get_Children(IMimeEntityCollection** pVal) {
  return Answer(pVal, [&] { return com::Give(new CIMimeEntityCollection(entity_->GetChildren()), pVal); });
}

HRESULT CIMimeEntity::GetData(IUnknown** ppout) {
  return Answer(ppout, [&] {
    // GetData fills an IStream pointer while the caller expects IUnknown, hence the local one.
    // Detach hands its reference over without releasing it.
    com::Ptr<IStream> stream;
    const HRESULT result = entity_->GetData(&stream);
    *ppout = stream.Detach();
    return result;
  });
}

HRESULT CIMimeMessage::QueryInterface(const IID& id, void** object) {
  if (id != IMimeEntity::kId) return MimeObject::QueryInterface(id, object);
  // The temporary pointer drops its own reference at the end of the statement, and the one that
  // QueryInterface added keeps the new object alive for the caller.
  return Answer(object, [&] { return com::Make<CIMimeEntity>(message_)->QueryInterface(id, object); });
}

HRESULT CIMimeMessage::Load(IUnknown* pStream) {
  return WithStream(pStream, [&](IStream* stream) { return message_->Load(stream); });
}

HRESULT CIMimeMessage::Save(IUnknown* pStream, VARIANT_BOOL bStuffDot) {
  // Only VARIANT_TRUE, which is -1, turns the option on; a caller that passes 1 gets it off.
  return WithStream(pStream, [&](IStream* stream) { return message_->Save(stream, bStuffDot == VARIANT_TRUE); });
}

HRESULT CIMimeMessage::AddAttachment(const char* ContentType, const char16_t* FileName, VARIANT_BOOL bInline,
                                     IMimeEntity** ppEntity) {
  return Answer(ppEntity, [&] {
    return GiveEntity(message_->AddAttachment(text::View(ContentType), text::View(FileName), bInline == VARIANT_TRUE),
                      ppEntity);
  });
}

HRESULT CIMimeMessage::get_MimeFormatted(VARIANT_BOOL* pVal) {
  return Answer(pVal, [&] {
    *pVal = message_->GetMimeFormatted() ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  });
}

HRESULT CIMimeMessage::put_MimeFormatted(VARIANT_BOOL newVal) {
  return com::Guard([&] {
    message_->SetMimeFormatted(newVal == VARIANT_TRUE);
    return S_OK;
  });
}

HRESULT CIMimeMessage::RemoveHeaders(const char* name) {
  message_->RemoveHeaders(text::View(name));
  return S_OK;
}

}  // namespace mimeobj
