#include "mta/shown_texts.h"

#include <openssl/cms.h>
#include <openssl/err.h>

#include "mime/mimeobj/library.h"
#include "mta/mail_parts.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"

namespace {

using Texts = std::vector<ShownText>;

// A mail within a mail is parsed by itself, and so the innermost one as often as it is deep. What is deeper is read as
// it stands.
constexpr int kDeepestMail = 5;

Texts TextsIn(IMimeEntity* entity, std::u16string_view parent_type, int depth);

// Mail programs show a text without a name whatever it is called.
bool IsAttachment(IMimeEntity* part) {
  if (FileNameOf(part).empty()) return false;
  const std::u16string disposition = FirstHeader(part, "Content-Disposition").value_or(u"");
  return text::EqualNoCaseAscii(text::Trim(disposition.substr(0, disposition.find(u';'))), u"attachment");
}

bool IsMail(IMimeEntity* part, std::u16string_view type, std::u16string_view parent_type) {
  if (parent_type == u"multipart/digest" && !FirstHeader(part, "Content-Type")) return true;
  constexpr std::u16string_view kMails[] = {u"message/rfc822", u"message/global", u"message/news",
                                            u"text/rfc822-headers"};
  return std::ranges::count(kMails, type) > 0;
}

Texts TextsInMail(IStream* mail, int depth) {
  const com::Ptr<IMimeMessage> message = MimeLibrary().NewMessage();
  com::Check(message->Load(mail));
  return TextsIn(message.As<IMimeEntity>().get(), u"", depth + 1);
}

// Nothing when it stands beside the signature, or is encrypted.
Texts TextsInSignature(IStream* data, int depth) {
  std::string signature;
  com::Check(com::ReadAll(data, &signature));
  const auto* bytes = reinterpret_cast<const unsigned char*>(signature.data());
  ERR_set_mark();
  const std::unique_ptr<CMS_ContentInfo, void (*)(CMS_ContentInfo*)> parsed(
      d2i_CMS_ContentInfo(nullptr, &bytes, long(signature.size())), CMS_ContentInfo_free);
  ERR_pop_to_mark();  // or whoever next uses the library here would take the failure for his own
  if (!parsed || OBJ_obj2nid(CMS_get0_type(parsed.get())) != NID_pkcs7_signed) return {};
  const ASN1_OCTET_STRING* const* const content = CMS_get0_content(parsed.get());
  if (!content || !*content) return {};
  const auto* const text = reinterpret_cast<const char*>(ASN1_STRING_get0_data(*content));
  return TextsInMail(com::NewMemoryStream({text, size_t(ASN1_STRING_length(*content))}).get(), depth);
}

// Mail programs show the last form that they can, and some of them a page wherever it stands.
Texts TextsInForms(const std::vector<com::Ptr<IMimeEntity>>& forms, int depth) {
  Texts all;
  size_t shown = 0;  // where the texts of the first form begin that may be shown
  bool has_page = false;
  for (const auto& form : forms) {
    Texts texts = TextsIn(form.get(), u"", depth);
    const bool is_page = std::ranges::any_of(texts, &ShownText::is_page);
    if (!texts.empty() && (is_page || !has_page)) shown = all.size();
    has_page |= is_page;
    std::ranges::move(texts, std::back_inserter(all));
  }
  for (size_t i = 0; i < shown; ++i) all[i].is_other_form = true;
  return all;
}

Texts TextsIn(IMimeEntity* entity, std::u16string_view parent_type, int depth) {
  const std::u16string type = text::ToLowerAscii(ContentTypeOf(entity));
  const auto children = Children(entity);
  if (type == u"multipart/alternative" && !children.empty()) return TextsInForms(children, depth);
  Texts texts;
  for (const auto& child : children) std::ranges::move(TextsIn(child.get(), type, depth), std::back_inserter(texts));
  if (!children.empty()) return texts;

  const com::Ptr<IStream> data = DataOf(entity);
  if (!data) return {};
  if (type.ends_with(u"pkcs7-mime")) return depth < kDeepestMail ? TextsInSignature(data.get(), depth) : Texts();
  if (IsAttachment(entity)) return {};
  if (depth < kDeepestMail && IsMail(entity, type, parent_type)) return TextsInMail(data.get(), depth);
  if (type == u"text/calendar") return {};  // shown as an appointment
  if (type.find(u"text/") != type.npos || type.starts_with(u"message/"))
    return {{entity, type.find(u"text/html") != type.npos}};
  return {};
}

}  // namespace

std::vector<ShownText> ShownTexts(IMimeEntity* mail) {
  Texts texts = TextsIn(mail, u"", 0);
  std::ranges::stable_partition(texts, std::not_fn(&ShownText::is_other_form));
  return texts;
}
