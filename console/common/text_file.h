// The text files that the console imports and exports. A byte-order mark tells UTF-8 and UTF-16 of either order; a file
// without one is ANSI text. What fails sets sys::LastError.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace console {

// All of it, without the mark.
std::optional<std::u16string> ReadTextFile(const std::string& path);
// Whether what was read is text: it has no control characters but those of layout, and does not end within a letter.
bool IsWholeText(std::u16string_view text);

// They end at CR LF, CR or LF. Behind the last line break comes one more line, even if it is empty.
std::vector<std::u16string_view> LinesIn(std::u16string_view text);

// Appends each line, as far as its first zero, and CR LF.
bool LoadTextFile(const std::string& path, std::u16string* text);

// Collects a text and saves it as UTF-8. The mark comes with the first write: a file without one is empty.
class TextFileWriter {
 public:
  void Write(std::u16string_view text);
  void WriteLine(std::u16string_view text);  // and CR LF
  const std::string& bytes() const { return bytes_; }

  // After a failure the file is as it was.
  bool Save(const std::string& path) const;

 private:
  std::string bytes_;
};

}  // namespace console
