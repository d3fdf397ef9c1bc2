// The text in which a module looks for links.
#pragma once

#include "modules/framework/module_context.h"

namespace links {

// Hands over the first million units of a body part, unless it has none. The module's log tells of the part.
void ScanText(const framework::CModuleContext& context, IMimeEntity* part, IPropertyBag* bag,
              const std::function<void(std::u16string_view text)>& scan);

// The same text, without a word in the log.
std::u16string TextOf(IMimeEntity* part, IPropertyBag* bag);

}  // namespace links
