// Putting disclaimers, whose tags are replaced already, into a body. Failures are raised as a _com_error.
#pragma once

#include "modules/disclaimer/body.h"
#include "modules/disclaimer/rules.h"

namespace disclaimer {

// Between disclaimers in a plain text, and between them and the text.
constexpr char16_t kSeparator[] = u"\r\n\r\n";

// Leaves a body alone that carries these words already.
void PutTextD(Body& body, std::u16string_view disclaimer, Position position, EncodingSetting setting, const Log& log);
// Behind the opening body tag, or in front of the closing one.
void PutHtmlD(Body& body, std::u16string_view disclaimer, Position position, EncodingSetting setting, const Log& log);

// An invisible link behind a rule's HTML disclaimer, by which it is known again in a reply.
std::u16string MarkerAnchor(const Rule& rule);
bool DetectHtmlMarker(const Rule& rule, const Body& body);

}  // namespace disclaimer
