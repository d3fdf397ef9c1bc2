#include "mta/shown_texts.h"

#include <openssl/cms.h>
#include <openssl/err.h>

#include "mime/mimeobj/library.h"
#include "mta/invitation.h"
#include "mta/mail_parts.h"
#include "mta/worksheet.h"
#include "platform/com/stream.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

using Texts = std::vector<ShownText>;

constexpr ULONG kMostKeptMails = 256 * 1024;  // bytes of the mails within a mail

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

std::string FirstBytes(IStream* data, ULONG size) {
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
    std::ranges::stable_partition(texts, std::not_fn(&ShownText::is_other_form));
    return texts;
  }
  ULONG size_of_mails() const { return kDeepestMail * kLongestMail - room_; }  // that were opened within this one

 private:
  Texts In(IMimeEntity* entity, std::u16string_view parent_type = {}) {
    const std::u16string type = text::ToLowerAscii(ContentTypeOf(entity));
    const auto children = Children(entity);
    if (type == u"multipart/alternative" && !children.empty()) return InForms(children);
    Texts texts;
    for (const auto& child : children) std::ranges::move(In(child.get(), type), std::back_inserter(texts));
    if (!children.empty()) return texts;

    const com::Ptr<IStream> data = DataOf(entity);
    if (!data) return {};
    if (type.ends_with(u"pkcs7-mime")) return MayOpenMail() ? InSignature(data.get()) : Texts();
    if (IsInvitation(type)) return MayOpenMail() ? KeepInvitation(entity, data.get()) : void(), Texts();
    if (IsAttachment(entity)) return {};
    if (MayOpenMail() && IsMail(entity, type, parent_type)) return InMail(data.get());
    return IsText(type) ? Texts{{entity, type.find(u"text/html") != type.npos}} : Texts();
  }

  // A mail within a mail is parsed by itself, so the innermost one as often as it is deep, and each takes memory. Of a
  // long one the beginning is parsed, which has the text that people see first. Those that are deeper, or behind so
  // many or so much, are read as they stand.
  static constexpr int kDeepestMail = 5, kMostMails = 100;
  static constexpr ULONG kLongestMail = 1'000'000;

  bool MayOpenMail() const { return depth_ < kDeepestMail && mails_ < kMostMails && room_ > 0; }

  com::Ptr<IMimeEntity> Open(const std::string& mail) {
    const com::Ptr<IMimeMessage> message = MimeLibrary().NewMessage();
    com::Check(message->Load(com::NewMemoryStream(mail).get()));
    room_ -= std::min(ULONG(mail.size()), room_);
    ++mails_;
    return message.As<IMimeEntity>();
  }

  Texts InMail(IStream* mail) {
    const com::Ptr<IMimeEntity> message = Open(FirstBytes(mail, std::min(kLongestMail, room_)));
    ++depth_;
    Texts texts = In(message.get());
    --depth_;
    return texts;
  }

  // It is shown beside the mail, whatever else that has. Many bring it twice, the second time as a file.
  void KeepInvitation(IMimeEntity* part, IStream* calendar) {
    const InvitationText shown = TextOfInvitation(FirstBytes(calendar, std::min(kLongestMail, room_)));
    if (shown.text.empty() || shown.text == last_invitation_) return;
    com::Bstr charset;
    com::Check(part->get_Charset(charset.Out()));
    const std::optional<text::Charset> known = text::FindCharset(text::ToUtf8(charset.view()));
    const std::string name = known ? known->name : "utf-8";
    const std::string type = shown.is_page ? "text/html" : "text/plain";
    invitations_.push_back({Open("Content-Type: " + type + "; charset=\"" + name +
                                 "\"\r\nContent-Transfer-Encoding: binary\r\n\r\n" + shown.text),
                            shown.is_page});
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

  Texts invitations_;
  std::string last_invitation_;
  int depth_ = 0;
  int mails_ = 0;
  ULONG room_ = kDeepestMail * kLongestMail;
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
  Finder finder;
  const Texts texts = finder.Sorted(com::Ptr<IMimeMessage>(mail).As<IMimeEntity>().get());
  // Many messages may be in the engine, and a mail within one of them stays in memory as long as its texts are kept.
  if (sheet && finder.size_of_mails() <= kMostKeptMails) sheet->shown_texts.emplace_back(mail, texts);
  return texts;
}
