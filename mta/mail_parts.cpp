/*
 * Reads header fields, parts and bodies of a mail through its MIME objects, and answers questions
 * built on them. FirstField is the base of the header functions, and FirstWord reduces a value to
 * a token that can be compared. A failed call is raised by com::Check, while a missing field comes
 * back as null, nothing or an empty text.
 */
#include "mta/mail_parts.h"

#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace {

com::Ptr<IHeaderField> FirstField(IMimeEntity* entity, const char* name) {
  com::Ptr<IHeaderCollection> fields;
  com::Check(entity->GetHeader(name, fields.Out()));
  com::Ptr<IHeaderField> field;
  if (fields) com::Check(fields->get_Item(0, field.Out()));
  return field;
}

}  // namespace

std::optional<std::u16string> FirstHeader(IMimeEntity* entity, const char* name) {
  const com::Ptr<IHeaderField> field = FirstField(entity, name);
  if (!field) return std::nullopt;
  com::Bstr value;
  com::Check(field->get_Value(value.Out()));
  return value.str();
}

// The explicit denials "no" and "none" count like a missing field; any other first word in these
// two fields makes the mail automatic. Precedence counts only with the one value.
bool IsAutomatic(IMimeEntity* mail) {
  const std::u16string submitted = FirstWord(mail, "Auto-Submitted");
  const std::u16string suppressed = FirstWord(mail, "X-Auto-Response-Suppress");
  return (!submitted.empty() && submitted != u"no") || (!suppressed.empty() && suppressed != u"none") ||
         FirstWord(mail, "Precedence") == u"auto_reply";
}

std::u16string FirstWord(IMimeEntity* entity, const char* name) {
  const std::u16string value = text::ToLowerAscii(FirstHeader(entity, name).value_or(u""));
  const std::u16string_view start = text::Trim(value);
  // Cuts off parameters and remarks: "Auto-Replied (vacation)" gives "auto-replied".
  return std::u16string(start.substr(0, start.find_first_of(u" \t;,(")));
}

std::u16string AddressText(IHeaderField* field) {
  com::Bstr text;
  com::Check(field->get_ValueOutsideWords(text.Out()));
  // Without an "@" outside the encoded words, the whole decoded value is taken instead.
  if (text.view().find(u'@') == text.view().npos) com::Check(field->get_Value(text.Out()));
  return text.str();
}

std::u16string FirstAddressText(IMimeEntity* entity, const char* name) {
  const com::Ptr<IHeaderField> field = FirstField(entity, name);
  return field ? AddressText(field.get()) : u"";
}

std::vector<com::Ptr<IMimeEntity>> Children(IMimeEntity* entity) {
  com::Ptr<IMimeEntityCollection> collection;
  com::Check(entity->get_Children(collection.Out()));
  LONG count = 0;
  if (collection) com::Check(collection->get_Length(&count));
  // Without a collection the count is still 0, so the result is empty and the loop doesn't touch
  // the null pointer.
  std::vector<com::Ptr<IMimeEntity>> children(static_cast<size_t>(count));
  for (LONG i = 0; i < count; ++i) com::Check(collection->get_Item(i, children[size_t(i)].Out()));
  return children;
}

std::u16string ContentTypeOf(IMimeEntity* entity) {
  com::Bstr type;
  com::Check(entity->get_ContentType(type.Out()));
  return type.str();
}

bool IsMultipart(IMimeEntity* entity) {
  VARIANT_BOOL is_multipart = VARIANT_FALSE;
  com::Check(entity->get_IsMultipart(&is_multipart));
  return is_multipart;
}

std::u16string FileNameOf(IMimeEntity* part) {
  com::Bstr name;
  com::Check(part->get_FileName(name.Out()));
  return name.str();
}

com::Ptr<IStream> DataOf(IMimeEntity* part) {
  com::Ptr<IUnknown> data;
  com::Check(part->GetData(data.Out()));
  return data.As<IStream>();
}

bool IsDeliveryReport(IMimeEntity* mail) {
  const std::u16string type = text::ToLowerAscii(FirstHeader(mail, "content-type").value_or(u""));
  // All three words must occur in the content type, in whatever order. This is checked first, so
  // the parts of other mails are not opened.
  for (const std::u16string_view word : {u"multipart/report", u"report-type", u"delivery-status"}) {
    if (type.find(word) == type.npos) return false;
  }
  const auto children = Children(mail);
  // Only direct children are looked at, and a report that is the sole part is not enough.
  return children.size() > 1 && std::any_of(children.begin(), children.end(), [](const auto& part) {
           return text::EqualNoCaseAscii(ContentTypeOf(part.get()), u"message/delivery-status");
         });
}
