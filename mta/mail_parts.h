// Looking into a mail through its MIME objects. What fails there raises a _com_error.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mime/mimeobj/mimeobj.h"

// The decoded value of the first field with the name; nothing when there is none.
std::optional<std::u16string> FirstHeader(IMimeEntity* entity, const char* name);
// Whether the mail says that a program has written it, or that none shall answer it.
bool IsAutomatic(IMimeEntity* mail);
// The first word of that value, in lower case; empty when there is none.
std::u16string FirstWord(IMimeEntity* entity, const char* name);
// What may hold addresses of a field's value: not its encoded words, which are names whatever they say, unless all
// addresses stand there.
std::u16string AddressText(IHeaderField* field);
std::u16string FirstAddressText(IMimeEntity* entity, const char* name);  // empty without such a field

std::vector<com::Ptr<IMimeEntity>> Children(IMimeEntity* entity);
std::u16string ContentTypeOf(IMimeEntity* entity);
bool IsMultipart(IMimeEntity* entity);
std::u16string FileNameOf(IMimeEntity* part);  // empty without one

// The decoded body, from its start; null for a part that holds other parts.
com::Ptr<IStream> DataOf(IMimeEntity* part);

// Whether the mail says that it reports on the delivery of another one, and has a part that does.
bool IsDeliveryReport(IMimeEntity* mail);
