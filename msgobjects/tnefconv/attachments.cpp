// Attachments, and the messages inside a message, as parts of a MIME mail.
#include "msgobjects/tnefconv/building.h"
#include "msgobjects/tnefconv/copy.h"
#include "msgobjects/tnefconv/item.h"
#include "msgobjects/tnefconv/log.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefconv {
namespace {

constexpr LONG kUsedByHtml = 4;

void SetFileName(CMimeEntity& part, std::u16string_view name) {
  part.SetRawHeader("Content-Disposition", "attachment; filename=\"" + mime::CUtils::EncodeFileName(name) + "\"");
}

// Without control characters, with which the sender could add header fields.
void SetContentId(CMimeEntity& part, std::u16string_view id) {
  std::string value = text::ToUtf8(id);
  std::erase_if(value, [](char c) { return BYTE(c) < ' ' || c == 0x7F; });
  part.SetRawHeader("content-id", "<" + value + ">");
}

void AddFile(IPackedFile& item, CMimeEntity& part) {
  if (const auto name = TextOf(item, PACKITEM_PROP_FILE_NAME)) {
    SetFileName(part, *name);
    Log().Info("Adding content-dispostion header: %S", *name);
  }
  if (const auto id = TextOf(item, PACKITEM_PROP_CONTENT_ID)) {
    SetContentId(part, *id);
    Log().Info("Adding content-id header: %S", *id);
  }
  part.SetRawHeader("Content-Transfer-Encoding", "base64");
  if (text::EqualNoCaseAscii(TextOf(item, PACKITEM_PROP_CONTENT_TYPE).value_or(u""), u"text/rtf")) {
    part.SetRawHeader("x-orvel-bdy", "rtf");
  }
  Step("Copying Data to bodypart", "FAILURE", [&] {
    com::Ptr<IStream> data;
    com::Check(item.GetData(data.Out()));
    CopyStream(*data, *BodyOf(part));
  });
}

}  // namespace

bool MimeBuilder::IsInlineAttachment(IPackedFile& item) const {
  if (mode == TCVMODE_IIS) return TextOf(item, PACKITEM_PROP_CONTENT_ID).has_value();
  return NumberOf(item, PACKITEM_PROP_ATTACHMENT_HIDDEN).value_or(VARIANT_FALSE) != VARIANT_FALSE &&
         NumberOf(item, PACKITEM_PROP_ATTACHMENT_FLAGS) == kUsedByHtml;
}

void MimeBuilder::AddAttachment(IPackedFile& item, const Containers& containers) const {
  Log().Info("Processing Attachment [%s MODE]", mode == TCVMODE_EXCHANGE ? "E2k10" : "IIS");
  const bool is_inline = IsInlineAttachment(item);
  CMimeEntity& part = NewPart(is_inline ? containers.related : containers.top, "application/octet-stream");
  Log().Info("Adding new body part as %s: SUCCESS", is_inline ? "Related" : "Attachment");
  if (NumberOf(item, PACKITEM_PROP_FILE_TYPE) == PACKITEM_TYPE_TNEF) {
    Log().Info("MSG attachment detected");
    part.SetRawHeader("content-type", "message/rfc822");
    Step("Build MSG file into bodypart data", "FAILED", [&] { com::Check(buildmsgEx(item, *BodyOf(part))); });
  } else {
    AddFile(item, part);
  }
  AddPartId(item, part);
}

}  // namespace tnefconv
