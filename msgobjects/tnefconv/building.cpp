#include "msgobjects/tnefconv/building.h"

#include "msgobjects/tnefconv/copy.h"
#include "msgobjects/tnefconv/item.h"
#include "msgobjects/tnefconv/log.h"
#include "platform/com/stream.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefconv {
namespace {

constexpr char kPlainText[] = "text/plain";
constexpr char kHtml[] = "text/html";
constexpr char kRtf[] = "text/rtf";
constexpr DWORD kWestern = 1252;

// Empty for an unknown code page.
std::string getBodyCharsetFromCodePage(DWORD code_page) {
  const std::optional<std::string> charset = text::CharsetOfCodePage(code_page);
  Log().Info("uiCodePage:0x%X", code_page);
  LogOutcome("CTnefconvImpl::getBodyCharsetFromCodePage", charset ? S_OK : E_FAIL, "FAILED [0x%X]");
  return charset.value_or("");
}

// 8-bit text of an unknown code page is ANSI text.
DWORD PageOfUnknownText(const Utf8Check& check) {
  const DWORD page = text::AnsiCodePage();
  return page == text::kUtf8 && !check.is_valid() ? kWestern : page;
}

void DescribeText(CMimeEntity& part, std::string_view media_type, const std::string& charset) {
  part.SetRawHeader("Content-Transfer-Encoding", "quoted-printable");
  part.SetRawHeader("Content-Type", text::Format("%s; charset=\"%s\"", media_type, charset));
}

}  // namespace

HRESULT MimeBuilder::buildmsgEx(IPackedFile& item, IStream& target) const {
  Log().Info("Starting CTnefconvImpl::buildmsgEx");
  const auto message = com::Make<CMimeMessage>(context);
  message->SetRawHeader("Content-type", "multipart/mixed");
  constexpr struct {
    PackedFileProperty property;
    const char* field;
  } kFields[] = {
      {PACKITEM_PROP_SUBJECT, "Subject"}, {PACKITEM_PROP_FROM, "From"},
      {PACKITEM_PROP_FROM, "Sender"},     {PACKITEM_PROP_TO, "Receiver"},
      {PACKITEM_PROP_TO, "To"},           {PACKITEM_PROP_CC, "CC"},
      {PACKITEM_PROP_BCC, "BCC"},         {PACKITEM_PROP_MESSAGE_ID, "Message-ID"},
  };
  for (const auto& [property, field] : kFields) {
    const std::optional<std::u16string> value = TextOf(item, property);
    if (!value) continue;
    message->AddHeader(field, *value);
    Log().Info("Setting %s...SUCCESS", field);
  }

  Log().Info("Converting from PACKITEM to MIME");
  const HRESULT built = packitem2mimeEx(item, *message);
  LogOutcome("Converting from PACKITEM to MIME", built);
  message->SetMimeFormatted(true);
  const HRESULT saved = message->Save(&target, false);
  Log().Result("Exiting CTnefconvImpl::buildmsgEx [0x%X]", saved);
  return FAILED(built) ? built : saved;
}

HRESULT MimeBuilder::packitem2mimeEx(IPackedFile& item, CMimeEntity& top, const OtherParts& others) const {
  Log().Info("Starting CTnefconvImpl::packitem2mimeEx");
  const std::optional<LONG> code_page =
      Step("Retrieving Code Page", "FAILED", [&] { return NumberOf(item, PACKITEM_PROP_CODE_PAGE); });
  const std::vector<Part> parts = Classify(item);
  if (parts.empty() && others.files.empty() && others.texts.empty()) {
    Log().Info("Message has no child bodyparts");
    top.SetRawHeader("Content-type", kPlainText);
    return S_OK;
  }

  const bool has_body = !parts.empty() && parts.front().body;
  for (const Entity& text : others.texts) {
    if (!has_body) top.AddBodyPart(text);
  }
  const bool is_text_missing = IsTextMissing(parts);
  const Containers containers = MakeContainers(parts, is_text_missing, top);
  HRESULT first_failure = S_OK;
  for (const Part& part : parts) {
    const HRESULT result = com::Guard([&] {
      if (part.body)
        AddBody(part, code_page, is_text_missing, containers.alternative);
      else
        AddAttachment(*part.item, containers);
      return S_OK;
    });
    if (SUCCEEDED(first_failure)) first_failure = result;
    if (FAILED(result) && part.body) return result;
  }
  for (const Entity& file : others.files) top.AddBodyPart(file);
  Log().Info("Exiting CTnefconvImpl::packitem2mimeEx");
  return first_failure;
}

std::vector<MimeBuilder::Part> MimeBuilder::Classify(IPackedFile& item) const {
  std::vector<Part> parts;
  for (const com::Ptr<IPackedFile>& child :
       Step("Getting Enumeration of PACKITEM nodes", "FAILED", [&] { return ChildrenOf(item); })) {
    parts.push_back(ClassifyChild(child));
  }
  const auto bodies = std::ranges::count_if(parts, [](const Part& part) { return part.body != nullptr; });
  const auto related = std::ranges::count_if(parts, &Part::is_inline);
  Log().Info("Text Bodies: %d - Related: %d - Attachments: %d", bodies, related, parts.size() - bodies - related);

  // Plain text, then its other forms, then the attachments.
  std::ranges::stable_sort(parts, {}, [](const Part& part) {
    return !part.body ? 2 : part.media_type == kPlainText ? 0 : 1;
  });
  return parts;
}

MimeBuilder::Part MimeBuilder::ClassifyChild(const com::Ptr<IPackedFile>& item) const {
  const std::optional<std::u16string> type = TextOf(*item, PACKITEM_PROP_CONTENT_TYPE);
  if (!type) {
    const bool is_inline = IsInlineAttachment(*item);
    Log().Info(is_inline ? "Inline attachment found" : "Normal attachment found");
    return {.item = item, .is_inline = is_inline};
  }

  std::string media_type = text::ToLowerAscii(text::ToUtf8(*type));
  com::Ptr<IStream> body;
  if (media_type == kPlainText || media_type == kHtml) {
    com::Check(item->GetData(body.Out()));
  } else if (media_type == kRtf && (body = HtmlOf(*item))) {
    media_type = kHtml;
  }
  if (body) {
    Log().Info("Body part found [%S]", *type);
    return {.item = item, .body = body, .media_type = media_type};
  }
  Log().Info("Attachment part found [%S]", *type);
  if (!TextOf(*item, PACKITEM_PROP_FILE_NAME)) {
    const size_t slash = type->rfind(u'/');
    const bool has_ending = slash != type->npos && slash + 1 < type->size();
    SetProperty(*item, PACKITEM_PROP_FILE_NAME, u"Body" + (has_ending ? u"." + type->substr(slash + 1) : u""));
  }
  return {.item = item};
}

// The HTML that an RTF body holds. Without any, or when it cannot be read, the RTF itself goes along as a file.
com::Ptr<IStream> MimeBuilder::HtmlOf(IPackedFile& rtf) const {
  if (!text_converters) return nullptr;
  com::Ptr<IStream> source;
  com::Check(rtf.GetData(source.Out()));
  const com::Ptr<IStream> html = com::NewTemporaryStream(*context->temporary_folder());
  Log().Info("Using Exchange RTF to HTML convertor");
  const HRESULT result = text_converters->RtfToHtml(source.get(), html.get(), kRtfSource, kHtmlTarget);
  return SUCCEEDED(result) ? html : nullptr;
}

// The text of an HTML body can be made when the mail has no other.
bool MimeBuilder::IsTextMissing(const std::vector<Part>& parts) const {
  return generates_text && text_converters && !parts.empty() && parts[0].media_type == kHtml &&
         (parts.size() == 1 || !parts[1].body);
}

MimeBuilder::Containers MimeBuilder::MakeContainers(const std::vector<Part>& parts, bool is_text_missing,
                                                    CMimeEntity& top) {
  CMimeEntity* related = &top;
  if (std::ranges::any_of(parts, &Part::is_inline)) {
    Log().Info("Adding Related parts");
    related = &NewPart(top, "multipart/related");
  } else {
    Log().Info("No related body parts. bp1 collapsed into bp0");
  }
  CMimeEntity* alternative = related;
  if (is_text_missing) Log().Info("Only HTML bodypart is available but Text bodypart will be generated");
  if (is_text_missing || (parts.size() > 1 && parts[1].body)) {
    Log().Info("Assigning alternative parts");
    alternative = &NewPart(*related, "multipart/alternative");
  } else {
    Log().Info("Only one body part found...bp2 collapsed into bp1");
  }
  return {top, *related, *alternative};
}

void MimeBuilder::AddBody(const Part& part, std::optional<LONG> code_page, bool is_text_missing,
                          CMimeEntity& parent) const {
  if (const auto own_page = NumberOf(*part.item, PACKITEM_PROP_CODE_PAGE)) code_page = own_page;
  CMimeEntity* const text = is_text_missing ? &NewPart(parent, kPlainText) : nullptr;
  CMimeEntity& body = NewPart(parent, part.media_type);
  Log().Info("Body Part encountered");
  Utf8Check check;
  Step("Copying Data to bodypart", "FAILURE",
       [&] { CopyStream(*part.body, *BodyOf(body), code_page ? nullptr : &check); });

  const std::string charset = Step("Retrieving charset", "FAILED", [&] {
    return getBodyCharsetFromCodePage(code_page ? DWORD(*code_page) : PageOfUnknownText(check));
  });
  Log().Info("Putting charset (%s)", charset);
  DescribeText(body, part.media_type, charset);
  if (text) AddTextOf(*part.body, charset, parent, *text);
  AddPartId(*part.item, body);
}

void MimeBuilder::AddTextOf(IStream& html, const std::string& charset, CMimeEntity& parent, CMimeEntity& text) const {
  Log().Info("Using Exchange HTML to Text convertor");
  const HRESULT result = text_converters->HtmlToText(&html, BodyOf(text).get(), kHtmlSource, kTextTarget,
                                                     text::FromUtf8(charset).c_str(), u"");
  Log().Result("Converted HTML to text body part [%#X]", result);
  // The HTML says it all; half a text beside it would only hide the rest.
  if (FAILED(result)) {
    parent.RemoveBodyPart(&text);
  } else {
    DescribeText(text, kPlainText, charset);
  }
}

CMimeEntity& NewPart(CMimeEntity& parent, std::string_view media_type) {
  const Entity part = parent.AddBodyPart(media_type);
  if (!part) throw _com_error(E_FAIL);  // the parent is no multipart
  return *part;
}

com::Ptr<IStream> BodyOf(CMimeEntity& part) {
  com::Ptr<IStream> body;
  com::Check(part.GetData(&body));
  return body;
}

void AddPartId(IPackedFile& item, CMimeEntity& part) {
  const std::optional<std::u16string> id = TextOf(item, PACKITEM_PROP_PART_ID);
  if (!id) return;
  part.SetHeader("X-EC0D2A8E-5CB7-4969-9C36-46D859D137BE-PartID", *id);
  LogOutcome("Adding Part-ID", S_OK);
}

}  // namespace tnefconv
