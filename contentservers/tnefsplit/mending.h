// Damaged TNEF streams, as lenient readers take them.
#pragma once

#include <string>

namespace tnefsplit {

// The unpacker gives up at a wrong checksum, and so it should where a mail is converted for good. Mail programs that
// pass over them show the text all the same. Afterwards all checksums are right, and an attribute that was cut off ends
// where the data does.
void MendTnef(std::string* tnef);

}  // namespace tnefsplit
