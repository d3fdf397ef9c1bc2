/*
 * Sends an address to the help or to the browser and reports a failure in a box. A link looks up
 * its address when it is clicked, so SetURL may come long after the constructor.
 */
#include "console/common/hyper_link.h"

#include <cstdlib>

#include "platform/text/convert.h"
#include "platform/ui/address.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Message { kRefusedAddress = 20505, kNoBrowser = 20506 };

constexpr std::u16string_view kHelpScheme = u"help:";

}  // namespace

bool OpenURL(std::u16string_view address) {
  if (address.starts_with(kHelpScheme)) {
    // "help:1120" leaves "1120" and shows topic 1120; without digits atoi gives 0.
    ui::host().ShowHelp(std::atoi(text::ToUtf8(address.substr(kHelpScheme.size())).c_str()));
    return true;
  }
  const bool may_open = ui::MayOpenAddress(address);
  if (may_open && ui::host().OpenAddress(address)) return true;
  ui::Warn(may_open ? kNoBrowser : kRefusedAddress, address);
  return false;
}

CHyperLink::CHyperLink(ui::Dialog& dialog, int id) : dialog_(dialog), id_(id) {
  dialog.On(ui::Event::kClicked, {id}, [this] { OpenURL(address_.empty() ? dialog_.Label(id_).text() : address_); });
}

void CHyperLink::SetURL(std::u16string address) {
  address_ = std::move(address);
  // Before the controls exist only the address is kept.
  if (dialog_.has_controls() && dialog_.Label(id_).element().text.empty()) dialog_.Label(id_).SetText(address_);
}

}  // namespace console
