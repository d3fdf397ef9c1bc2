#include "modules/dirrobot/bodies.h"

#include "modules/framework/body_text.h"
#include "mta/mail_parts.h"
#include "outside/tagstrip/tagstrip.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace dirrobot {
namespace {

constexpr ULONG kTextRoom = 65'536;

com::Ptr<IMimeEntity> FindBodyPart(IMimeEntity* entity, std::u16string_view type) {
  if (IsMultipart(entity)) {
    for (const com::Ptr<IMimeEntity>& child : Children(entity)) {
      if (auto found = FindBodyPart(child.get(), type)) return found;
    }
    return {};
  }
  return text::EqualNoCaseAscii(ContentTypeOf(entity), type) && FileNameOf(entity).empty() ? entity : nullptr;
}

std::u16string ConvertToText(const logging::ComponentLog& log, const com::Ptr<IMimeEntity>& part) {
  if (!part) return {};
  try {
    const framework::BodyText body(part.get());
    if (body.charset().empty() || body.is_charset_known()) return body.Read();
    log.Error("ConvertToText: failed to get charset information[%S], err[0x%X]", body.charset(), E_FAIL);
  } catch (const _com_error& error) {
    log.Error("ConvertToText: failed to convert stream, err[0x%X]", error.Error());
  }
  return {};
}

}  // namespace

Bodies ReadBodies(const logging::ComponentLog& log, IMimeEntity* mail) {
  Bodies bodies = {ConvertToText(log, FindBodyPart(mail, u"text/plain")),
                   ConvertToText(log, FindBodyPart(mail, u"text/html"))};
  if (bodies.text.empty()) bodies.text = ConvertHtmlToText(log, bodies.html);
  return bodies;
}

std::u16string ConvertHtmlToText(const logging::ComponentLog& log, const std::u16string& html) {
  std::vector<char16_t> buffer(kTextRoom);
  const HRESULT result = fnTagstripW(buffer.data(), kTextRoom, html.c_str());
  if (FAILED(result)) log.Error("ConvertHtmlToText: tagStrip failed[0x%X]", result);
  return buffer.data();
}

}  // namespace dirrobot
