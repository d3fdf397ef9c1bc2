// For other modules: whether SPF says that a mail doesn't come from the server of its sender.
#pragma once

#include <optional>

#include "modules/spf/context.h"

namespace spf {

class ForgeryCheck {
 public:
  // With the channels of the module's context, which have to stay.
  void Open(const VARIANT* channels);
  void Refresh();

  // Of the domain of the envelope's sender, or else that of the mail's author. False while SPF is off. Nothing when it
  // leaves questions (modules/framework/findings.h).
  std::optional<bool> IsForged(IPropertyBag* bag, const text::Address& author);

 private:
  const VARIANT* channels_ = nullptr;
  std::optional<CSPFContext> context_;  // none when it could not be started
};

}  // namespace spf
