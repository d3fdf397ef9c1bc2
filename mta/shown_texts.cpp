#include "mta/shown_texts.h"

#include <openssl/cms.h>
#include <openssl/err.h>

#include "mime/mimeobj/library.h"
#include "mta/invitation.h"
#include "mta/mail_parts.h"
#include "mta/mta.h"
#include "mta/worksheet.h"
#include "platform/com/stream.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

using Texts = std::vector<ShownText>;

// Mail programs show a text without a name whatever it is called.
bool IsAttachment(IMimeEntity* part) {
  if (FileNameOf(part).empty()) return false;
  const std::u16string disposition = FirstHeader(part, "Content-Disposition").value_or(u"");
  return text::EqualNoCaseAscii(text::Trim(disposition.substr(0, disposition.find(u';'))), u"attachment");
}

bool IsInvitation(std::u16string_view type) {
  return type == u"text/calendar" || type == u"application/ics";
}

bool IsText(std::u16string_view type) {
  if (IsInvitation(type)) return false;  // shown as an appointment
  return type.find(u"text/") != type.npos || type.starts_with(u"message/");
}

bool IsMail(IMimeEntity* part, std::u16string_view type, std::u16string_view parent_type) {
  if (parent_type == u"multipart/digest" && !FirstHeader(part, "Content-Type")) return true;
  constexpr std::u16string_view kMails[] = {u"message/rfc822", u"message/global", u"message/news",
                                            u"text/rfc822-headers"};
  return std::ranges::count(kMails, type) > 0;
}

std::string FirstBytes(IStream* data, ULONG most) {
  ULONGLONG whole = 0;
  com::Check(com::SizeOf(data, &whole));
  ULONG size = ULONG(std::min<ULONGLONG>(whole, most));
  std::string bytes(size, '\0');
  com::Check(data->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(data->Read(bytes.data(), size, &size));
  bytes.resize(size);
  return bytes;
}

// What an S/MIME signature holds; nothing when the text stands beside it, or is encrypted.
std::string SignedMail(IStream* data) {
  constexpr char kSignature[] = "\x2A\x86\x48\x86\xF7\x0D\x01\x07\x02";
  if (FirstBytes(data, 64).find(kSignature) == std::string::npos) return {};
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
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(*content)), size_t(ASN1_STRING_length(*content))};
}

class Finder {
 public:
  Texts Sorted(IMimeEntity* mail) {
    Texts texts = In(mail);
    std::ranges::move(invitations_, std::back_inserter(texts));
    if (texts.empty()) texts = std::move(attached_);
    std::ranges::stable_partition(texts, std::not_fn(&ShownText::is_other_form));
    return texts;
  }

 private:
  Texts In(IMimeEntity* entity, std::u16string_view parent_type = {}) {
    Limit(++parts_, kMostParts);
    const std::u16string type = text::ToLowerAscii(ContentTypeOf(entity));
    const auto children = Children(entity);
    if (type == u"multipart/alternative" && !children.empty()) return InForms(children);
    Texts texts;
    for (const auto& child : children) std::ranges::move(In(child.get(), type), std::back_inserter(texts));
    if (!children.empty()) return texts;

    const com::Ptr<IStream> data = DataOf(entity);
    if (!data) return {};
    if (type.ends_with(u"pkcs7-mime")) return InSignature(data.get());
    if (IsInvitation(type)) return KeepInvitation(entity, data.get()), Texts();
    const ShownText text = {entity, type.find(u"text/html") != type.npos};
    if (IsAttachment(entity)) return type.starts_with(u"text/") ? attached_.push_back(text) : void(), Texts();
    if (IsMail(entity, type, parent_type)) return InMail(data.get());
    if (!IsText(type)) return {};
    return {text};
  }

  // A mail within a mail is parsed by itself, so the innermost one as often as it is deep, and each takes memory and
  // room on the disk. No honest mail has as much as this in all. Behind it something may be hidden, so a mail with more
  // is not read at all, rather than in part.
  static constexpr ULONGLONG kMostParts = 5'000, kDeepestMail = 20, kMostOpened = 400'000'000;

  static void Limit(ULONGLONG count, ULONGLONG most) {
    if (count > most) throw _com_error(kUnreadableMail);
  }
  static ULONGLONG SizeOf(IStream* data) {
    ULONGLONG size = 0;
    com::Check(com::SizeOf(data, &size));
    return size;
  }

  com::Ptr<IMimeEntity> Open(IStream* mail) {
    Limit(size_of_opened_ += SizeOf(mail), kMostOpened);
    const com::Ptr<IMimeMessage> message = MimeLibrary().NewMessage();
    com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
    com::Check(message->Load(mail));
    return message.As<IMimeEntity>();
  }

  Texts InMail(IStream* mail) {
    Limit(++depth_, kDeepestMail);
    Texts texts = In(Open(mail).get());
    --depth_;
    return texts;
  }

  static constexpr ULONG kLongestInvitation = 1'000'000;

  // It is shown beside the mail, whatever else that has. Many bring it twice, the second time as a file.
  void KeepInvitation(IMimeEntity* part, IStream* calendar) {
    const InvitationText shown = TextOfInvitation(FirstBytes(calendar, kLongestInvitation));
    if (shown.text.empty() || shown.text == last_invitation_) return;
    com::Bstr charset;
    com::Check(part->get_Charset(charset.Out()));
    const std::optional<text::Charset> known = text::FindCharset(text::ToUtf8(charset.view()));
    const std::string name = known ? known->name : "utf-8";
    const std::string type = shown.is_page ? "text/html" : "text/plain";
    const std::string mail = "Content-Type: " + type + "; charset=\"" + name +
                             "\"\r\nContent-Transfer-Encoding: binary\r\n\r\n" + shown.text;
    invitations_.push_back({Open(com::NewMemoryStream(mail).get()), shown.is_page});
    last_invitation_ = shown.text;
  }

  Texts InSignature(IStream* signature) {
    const std::string mail = SignedMail(signature);
    return mail.empty() ? Texts() : InMail(com::NewMemoryStream(mail).get());
  }

  // Mail programs show the last form that they can, and some of them a page wherever it stands.
  Texts InForms(const std::vector<com::Ptr<IMimeEntity>>& forms) {
    Texts all;
    size_t shown = 0;  // where the texts of the first form begin that may be shown
    bool has_page = false;
    for (const auto& form : forms) {
      Texts texts = In(form.get());
      const bool is_page = std::ranges::any_of(texts, &ShownText::is_page);
      if (!texts.empty() && (is_page || !has_page)) shown = all.size();
      has_page |= is_page;
      std::ranges::move(texts, std::back_inserter(all));
    }
    for (size_t i = 0; i < shown; ++i) all[i].is_other_form = true;
    return all;
  }

  Texts invitations_, attached_;
  std::string last_invitation_;
  ULONGLONG parts_ = 0, depth_ = 0, size_of_opened_ = 0;
};

}  // namespace

bool IsShownText(IMimeEntity* part) {
  const std::u16string type = text::ToLowerAscii(ContentTypeOf(part));
  return IsText(type) && !IsMail(part, type, u"") && !IsAttachment(part);
}

std::vector<ShownText> ShownTexts(IMimeEntity* mail) {
  return Finder().Sorted(mail);
}

std::vector<ShownText> ShownTexts(IMimeMessage* mail, Worksheet* sheet) {
  if (sheet) {
    for (const auto& [of, texts] : sheet->shown_texts) {
      if (of.get() == mail) return texts;
    }
  }
  const Texts texts = ShownTexts(com::Ptr<IMimeMessage>(mail).As<IMimeEntity>().get());
  if (sheet) sheet->shown_texts.emplace_back(mail, texts);
  return texts;
}
