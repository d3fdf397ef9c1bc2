#include "modules/links/link_text.h"

#include "modules/framework/body_text.h"

namespace links {

constexpr size_t kLongestText = 1'048'575;

std::u16string TextOf(IMimeEntity* part, IPropertyBag* bag) {
  return framework::BodyText(part, bag).Read(kLongestText);
}

void ScanText(const framework::CModuleContext& context, IMimeEntity* part, IPropertyBag* bag,
              const std::function<void(std::u16string_view text)>& scan) {
  const framework::BodyText body(part, bag);
  if (body.size() == 0) return LogInfo(context, u"Stream is empty ...");
  LogInfo(context, u">>");
  LogCharset(context.module().logger(), body);
  const std::u16string text = body.Read(kLongestText);
  LogInfo(context, u"Internationalized stream length: %d", text.size() * sizeof(char16_t));
  if (text.empty()) {
    LogWarning(context, u"Could not read anything from intl. stream");
  } else {
    LogInfo(context, u"Bytes read [%d]", text.size() * sizeof(char16_t));
    scan(text);
  }
  LogInfo(context, u"<<");
}

}  // namespace links
