#include "mta/shown_texts.h"

#include <openssl/cms.h>
#include <openssl/err.h>

#include <set>
#include <span>

#include "mime/mimeobj/library.h"
#include "mime/parameters.h"
#include "msgobjects/tnefconv/item.h"
#include "msgobjects/tnefconv/tnefconv.h"
#include "mta/converted_texts.h"
#include "mta/mail_parts.h"
#include "mta/mta.h"
#include "mta/text_blocks.h"
#include "mta/worksheet.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

using Texts = std::vector<ShownText>;

constexpr std::u16string_view kMail = u"message/rfc822";

bool IsFile(IMimeEntity* part) {
  const std::u16string disposition = FirstHeader(part, "Content-Disposition").value_or(u"");
  return text::EqualNoCaseAscii(text::Trim(disposition.substr(0, disposition.find(u';'))), u"attachment");
}

bool IsMail(IMimeEntity* part, std::u16string_view type, std::u16string_view parent_type) {
  if (parent_type == u"multipart/digest" && !FirstHeader(part, "Content-Type")) return true;
  constexpr std::u16string_view kMails[] = {kMail, u"message/global", u"message/news", u"message/partial",
                                            u"text/rfc822-headers"};
  return std::ranges::count(kMails, type) > 0;
}

bool IsInvitation(std::u16string_view types) {
  return types.find(u"text/calendar") != types.npos || types.find(u"application/ics") != types.npos;
}

bool IsCalledText(std::u16string_view types) {
  return types.find(u"text/") != types.npos || types.find(u"message/") != types.npos;
}

// Of several fields mail programs take the first or the last, some know what "html" means, and others go by the name.
// So all that is said counts.
std::u16string TypesOf(IMimeEntity* part) {
  std::u16string types = text::ToLowerAscii(ContentTypeOf(part));
  com::Ptr<IHeaderCollection> fields;
  com::Check(part->GetHeader("Content-Type", fields.Out()));
  LONG count = 0;
  if (fields) com::Check(fields->get_Length(&count));
  for (LONG i = 0; i < count; i += std::max(count - 1, 1)) {
    com::Ptr<IHeaderField> field;
    com::Bstr value;
    com::Check(fields->get_Item(i, field.Out()));
    com::Check(field->get_Value(value.Out()));
    const std::u16string type = text::ToLowerAscii(text::Trim(value.view().substr(0, value.view().find(u';'))));
    if (types.find(type) == types.npos) types.append(u" ").append(type);
  }
  constexpr std::pair<std::u16string_view, std::u16string_view> kEndings[] = {
      {u".html", u"text/html"}, {u".htm", u"text/html"}, {u".eml", kMail}, {u".mht", kMail}, {u".mhtml", kMail}};
  const std::u16string name = text::ToLowerAscii(FileNameOf(part));
  for (const auto& [ending, type] : kEndings) {
    if (name.ends_with(ending) && types.find(type) == types.npos) types.append(u" ").append(type);
  }
  return types;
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

bool IsSignature(std::string_view start) {
  return start.substr(0, 64).find("\x2A\x86\x48\x86\xF7\x0D\x01\x07\x02") != start.npos;
}

// What an S/MIME signature holds; null when the text stands beside it, or is encrypted.
com::Ptr<IStream> SignedMail(IStream* data) {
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
  return com::NewMemoryStream(
      {reinterpret_cast<const char*>(ASN1_STRING_get0_data(*content)), size_t(ASN1_STRING_length(*content))});
}

enum class Form { kNone, kPlain, kPage, kEnriched, kRtf, kInvitation, kJoinedLines };

// By its beginning. One in UTF-16 has a mark there, and a few odd characters make no text binary. A PDF file and a
// signature have as few.
bool IsText(std::string_view start) {
  const auto is_odd = [](char c) { return (c >= 0 && c < '\t') || (c > '\r' && c < '\x1B'); };
  return start.starts_with("\xFF\xFE") || start.starts_with("\xFE\xFF") ||
         (!start.starts_with("%PDF") && !IsSignature(start) &&
          20 * size_t(std::ranges::count_if(start, is_odd)) <= start.size());
}

// Types that nobody takes for a text, if they are all that is said.
bool IsOfNoText(std::u16string_view types) {
  const bool is_picture = types.starts_with(u"image/") && types != u"image/svg+xml";
  return types.find(u' ') == types.npos && (is_picture || types.starts_with(u"audio/") ||
                                            types.starts_with(u"video/") || types == u"application/pgp-signature");
}

// An id as it is compared.
std::string Bare(std::string id) {
  std::erase_if(id, [](char c) { return text::IsSpace(c) || c == '<' || c == '>'; });
  return text::ToLowerAscii(id);
}

// Of parts that make up a page, the ids of those that the mail calls the one to show.
std::set<std::string> NamedRoots(IMimeEntity* related) {
  std::set<std::string> roots;
  const std::string type = text::ToUtf8(FirstHeader(related, "Content-Type").value_or(u""));
  for (const mime::Parameter& start : mime::ParametersNamed("start", type)) roots.insert(Bare(start.text));
  roots.erase("");  // which a part without an id would have
  return roots;
}

bool HasJoinedLines(IMimeEntity* part) {
  return text::ToLowerAscii(FirstHeader(part, "Content-Type").value_or(u"")).find(u"delsp") != std::u16string::npos;
}

// Some mail programs go by the type of a part, others by its name or by what it holds. So whatever holds a text is one.
Form FormOf(std::u16string_view types, IStream* data) {
  const auto has = [&](std::u16string_view type) { return types.find(type) != types.npos; };
  if (types == u"text/plain") return Form::kPlain;
  if (types == u"text/html") return Form::kPage;
  if (IsOfNoText(types)) return Form::kNone;
  const std::string start = FirstBytes(data, 1000);
  if (!IsCalledText(types) && !IsText(start)) return Form::kNone;
  if (IsInvitation(types) || has(u"vcard")) return Form::kInvitation;
  if (start.starts_with("{\\rtf")) return Form::kRtf;
  if (has(u"text/enriched") || has(u"text/richtext")) return Form::kEnriched;
  const bool has_markup = text::Trim(std::string_view(start)).starts_with('<') || start.find("</") != start.npos;
  return has(u"html") || has_markup ? Form::kPage : Form::kPlain;
}

class Finder {
 public:
  Texts Sorted(IMimeEntity* mail) {
    Texts texts = In(mail);
    const auto others = std::ranges::stable_partition(texts, std::not_fn(&ShownText::is_other_form));
    const std::span shown(texts.begin(), others.begin());
    const auto apart = std::ranges::stable_partition(shown, std::not_fn(&ShownText::is_apart));
    if (apart.size() == shown.size()) std::ranges::for_each(shown, [](ShownText& text) { text.is_apart = false; });
    return texts;
  }

 private:
  Texts In(IMimeEntity* entity, std::u16string_view parent_type = {}) {
    Limit(++parts_, kMostParts);
    const std::u16string type = text::ToLowerAscii(ContentTypeOf(entity));
    const auto children = Children(entity);
    if (type == u"multipart/alternative" && !children.empty()) return InForms(children);
    if (type == u"multipart/related" && !children.empty()) return InRelated(children, NamedRoots(entity));
    Texts texts;
    for (const auto& child : children) std::ranges::move(In(child.get(), type), std::back_inserter(texts));
    if (!children.empty()) return texts;

    const com::Ptr<IStream> data = DataOf(entity);
    if (!data) return {};
    return IsMail(entity, type, parent_type) ? InMailWithin(data.get()) : InLeaf(entity, data.get());
  }

  // Mail programs show the root, or else the first part. Only some show the other texts, too.
  Texts InRelated(std::vector<com::Ptr<IMimeEntity>> parts, const std::set<std::string>& roots) {
    const auto others = std::ranges::stable_partition(parts, [&](const auto& part) {
      return roots.contains(Bare(text::ToUtf8(FirstHeader(part.get(), "Content-ID").value_or(u""))));
    });
    Texts texts;
    for (auto part = parts.begin(); part != parts.end(); ++part) {
      Texts more = In(part->get(), u"multipart/related");
      const bool is_root = part < others.begin() || texts.empty();
      for (ShownText& text : more) text.is_apart |= !is_root;
      std::ranges::move(more, std::back_inserter(texts));
    }
    return texts;
  }

  Texts InMailWithin(IStream* data) {
    Texts texts = InMail(data);
    for (ShownText& text : texts) text.is_apart = true;
    return texts;
  }

  Texts InLeaf(IMimeEntity* part, IStream* data) {
    const std::u16string types = TypesOf(part);
    const bool is_common = types == u"text/plain" || types == u"text/html";
    // Some programs take it for a mail, and others show it as it stands.
    Texts texts = types.find(kMail) == types.npos ? Texts() : InMailWithin(data);
    if (const com::Ptr<IStream> mail = is_common ? nullptr : PackedMail(data))
      std::ranges::move(forms_ > 0 ? InMailWithin(mail.get()) : InMail(mail.get()), std::back_inserter(texts));
    std::ranges::move(AsItStands(part, types, is_common, data), std::back_inserter(texts));
    return texts;
  }

  Texts AsItStands(IMimeEntity* part, std::u16string_view types, bool is_common, IStream* data) {
    const Form form = FormOf(types, data);
    if (form == Form::kNone) return {};
    if (!is_common && form != Form::kPlain) return Converted(part, form);
    Texts texts = {{part, form == Form::kPage, !is_common || IsFile(part)}};
    if (form == Form::kPlain && HasJoinedLines(part)) {
      texts.push_back(Converted(part, Form::kJoinedLines)[0]);
      texts.back().is_apart = texts[0].is_apart;
      texts[0].is_other_form = true;
    }
    return texts;
  }

  // Within a signature, or as Outlook packs mail ("winmail.dat").
  com::Ptr<IStream> PackedMail(IStream* data) {
    const std::string start = FirstBytes(data, 64);
    if (start.starts_with("\x78\x9F\x3E\x22")) return UnpackedTnef(data);
    return IsSignature(start) ? SignedMail(data) : nullptr;
  }

  com::Ptr<IStream> UnpackedTnef(IStream* data) {
    std::string tnef;
    com::Check(com::ReadAll(data, &tnef));
    tnef.insert(0, "Content-Type: application/ms-tnef\r\nContent-Transfer-Encoding: binary\r\n\r\n");
    if (!unpacker_) unpacker_.emplace();
    com::Ptr<IPackedFile> content;
    unpacker_->GetPackitem(com::NewMemoryStream(tnef).get(), content.Out());
    if (!content) return nullptr;
    if (IsCutShort(content.get()) && tnef.size() < kLargeTnef) throw _com_error(kUnreadableMail);
    com::Ptr<IStream> mail = com::NewTemporaryStream();
    com::Check(unpacker_->GetMime(content.get(), mail.get()));
    return mail;
  }

  // By the unpacker's limits, itself or a message in it.
  static bool IsCutShort(IPackedFile* item) {
    const std::optional<LONG> error = tnefconv::NumberOf(*item, PACKITEM_PROP_ERROR);
    return error == PACKITEM_ERROR_FILE_LIMIT || error == PACKITEM_ERROR_BYTE_LIMIT ||
           std::ranges::any_of(tnefconv::ChildrenOf(*item), [](const auto& child) { return IsCutShort(child.get()); });
  }

  // Into what everybody can read.
  Texts Converted(IMimeEntity* part, Form form) {
    bool is_page = form == Form::kPage;
    std::string text;
    ReadInBlocks({part, is_page}, [&](std::u16string_view block) {
      text += text::ToUtf8(block);
      return true;
    });
    if (form == Form::kEnriched) text = TextOfEnriched(text);
    if (form == Form::kRtf) text = TextOfRtf(text);
    if (form == Form::kJoinedLines) text = TextOfJoinedLines(text);
    if (form == Form::kInvitation) {
      InvitationText shown = TextOfInvitation(text);
      if (shown.text.empty() || shown.text == last_invitation_) return {};  // many mails bring it twice
      last_invitation_ = text = std::move(shown.text);
      is_page = shown.is_page;
    }
    const std::string fields = "; charset=utf-8\r\nContent-Transfer-Encoding: binary\r\n\r\n";
    text.insert(0, (is_page ? "Content-Type: text/html" : "Content-Type: text/plain") + fields);
    Texts texts = {{Open(com::NewMemoryStream(text).get()), is_page, true}};
    if (form == Form::kRtf) texts.push_back({part, false, true, true});  // has links, headers and boxes, too
    return texts;
  }

  // A mail within a mail is parsed by itself, so the innermost one as often as it is deep, and each takes memory and
  // room on the disk. No honest mail has as much as this in all. Behind it something may be hidden, so a mail with more
  // is not read at all, rather than in part.
  static constexpr ULONGLONG kMostParts = 5'000, kDeepestMail = 20, kMostOpened = 400'000'000;
  // An honest one may have more attachments than are unpacked. Its text stands in front of them.
  static constexpr size_t kLargeTnef = 10'000'000;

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
    const com::Ptr<IMimeMessage> message = library_.NewMessage();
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

  // Mail programs show the last form that they can, and some of them a page wherever it stands. What only some can show
  // hides none.
  Texts InForms(const std::vector<com::Ptr<IMimeEntity>>& forms) {
    Texts all;
    size_t shown = 0;  // where the texts of the first form begin that may be shown
    bool has_page = false;
    ++forms_;
    for (const auto& form : forms) {
      Texts texts = In(form.get());
      const bool is_common = !std::ranges::all_of(texts, &ShownText::is_apart);
      const bool is_page = std::ranges::any_of(texts, [](auto& text) { return text.is_page && !text.is_apart; });
      if (is_common && (is_page || !has_page)) shown = all.size();
      has_page |= is_page;
      std::ranges::move(texts, std::back_inserter(all));
    }
    --forms_;
    for (size_t i = 0; i < shown; ++i) all[i].is_other_form |= !all[i].is_apart;
    return all;
  }

  const MimeLibrary library_;  // one for all: each has large buffers of its own
  std::optional<tnef2packitem::CTnef2Packitem> unpacker_;
  std::string last_invitation_;
  ULONGLONG parts_ = 0, depth_ = 0, size_of_opened_ = 0;
  int forms_ = 0;  // that hold what is read
};

}  // namespace

bool IsAttachment(IMimeEntity* part) {
  const std::u16string type = text::ToLowerAscii(ContentTypeOf(part));
  return !IsCalledText(type) || IsInvitation(type) || IsMail(part, type, u"") || IsFile(part);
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
