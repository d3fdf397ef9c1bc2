// Values such as `text/plain; charset="utf-8"`, read as mail programs read them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mime {

// Cuts off the word that a value begins with, and the blanks around it: "base64" of `base64; x`.
std::string_view TakeWord(std::string_view* value);

// "text/plain" for what names no type.
std::string MediaTypeIn(std::string_view value);

struct Parameter {
  std::string text;
  std::string charset;  // of the text, where the parameter names it; otherwise encoded words may stand there
};

// What a value says under a name. Where it says several things, the one that most programs go by comes first: a plain
// parameter, then what numbered pieces add up to, then an encoded one.
std::vector<Parameter> ParametersNamed(std::string_view name, std::string_view value);

}  // namespace mime
