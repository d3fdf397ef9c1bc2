/*
 * Opens a button's menu on a click, and takes the body or the length of the readable text out of
 * an HTML control.
 */
#include "console/common/small_controls.h"

#include "console/common/validation.h"
#include "outside/htmlreader/html_reader.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {

CMenuButton::CMenuButton(ui::Dialog& dialog, int id, std::function<void(int)> chosen) {
  dialog.On(ui::Event::kClicked, {id}, [this, &dialog, id, chosen = std::move(chosen)] {
    if (is_disabled_ || menu_ == -1) return;
    // 0 stands for no choice, and then nothing is called.
    if (const int item = ui::PopUp(menu_, dialog.Item(id))) chosen(item);
  });
}

std::u16string CWebEditCtrl::GetBodyHtml() const {
  const std::u16string& html = dialog_.Html(id_).html();
  const std::u16string lower = text::ToLowerAscii(html);
  const size_t tag_end = lower.find(u'>', lower.find(u"<body"));
  if (tag_end == lower.npos) return html;
  // With the opening tag's end at 5 and the closing tag at 8, 8 - 5 - 1 = 2 characters are taken;
  // without a closing tag, all the rest.
  const size_t end = lower.rfind(u"</body");
  return html.substr(tag_end + 1, end != lower.npos && end > tag_end ? end - tag_end - 1 : lower.npos);
}

size_t CWebEditCtrl::GetTextLength() const {
  return TrimBlanks(html::Read(dialog_.Html(id_).html()).text).size();
}

}  // namespace console
