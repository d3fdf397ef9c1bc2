// The texts in which a module looks for links.
#pragma once

#include "modules/framework/module_context.h"

namespace links {

// Hands over the texts, as long as `scan` answers true; of all together, the first million units. The module's log
// tells of each.
void ScanTexts(const framework::CModuleContext& context, const framework::CMessageWrapper::Parts& parts,
               IPropertyBag* bag, const std::function<bool(std::u16string_view text)>& scan);

// The same texts, without a word in the log.
std::vector<std::u16string> TextsOf(const framework::CMessageWrapper::Parts& parts, IPropertyBag* bag);

}  // namespace links
