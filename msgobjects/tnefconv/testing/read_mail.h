// What a mail program sees of a mail: read with GMime, which knows nothing of ours.
#pragma once

#include <string>

namespace tnefconv_testing {

// The parts in order, texts in UTF-8 and files byte for byte:
//
//   mixed[alternative[plain "Hello", html "<b>Hello</b>"], octet-stream a.doc <id> "data", rfc822 Inner: plain "Hi"]
std::string DescribeMail(const std::string& mail);

// A field of the mail's own header, decoded; "" when it has none.
std::string FieldOf(const std::string& mail, const char* name);

}  // namespace tnefconv_testing
