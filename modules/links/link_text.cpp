#include "modules/links/link_text.h"

#include "modules/framework/body_text.h"

namespace links {
namespace {

using Parts = framework::CMessageWrapper::Parts;

constexpr size_t kMostText = 1'048'575;

}  // namespace

std::vector<std::u16string> TextsOf(const Parts& parts, IPropertyBag* bag) {
  std::vector<std::u16string> texts;
  size_t room = kMostText;
  for (const auto& part : parts) {
    if (room == 0) break;
    texts.push_back(framework::BodyText(part.get(), bag).Read(room));
    room -= texts.back().size();
  }
  return texts;
}

void ScanTexts(const framework::CModuleContext& context, const Parts& parts, IPropertyBag* bag,
               const std::function<bool(std::u16string_view text)>& scan) {
  size_t room = kMostText;
  bool goes_on = true;
  for (const auto& part : parts) {
    if (room == 0 || !goes_on) return;
    const framework::BodyText body(part.get(), bag);
    if (body.size() == 0) {
      LogInfo(context, u"Stream is empty ...");
      continue;
    }
    LogInfo(context, u">>");
    LogCharset(context.module().logger(), body);
    const std::u16string text = body.Read(room);
    room -= text.size();
    LogInfo(context, u"Internationalized stream length: %d", text.size() * sizeof(char16_t));
    if (text.empty()) {
      LogWarning(context, u"Could not read anything from intl. stream");
    } else {
      LogInfo(context, u"Bytes read [%d]", text.size() * sizeof(char16_t));
      goes_on = scan(text);
    }
    LogInfo(context, u"<<");
  }
}

}  // namespace links
