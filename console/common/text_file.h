// The text files that the console imports and exports. A byte-order mark tells UTF-8 and UTF-16 of either order; a file
// without one is ANSI text. What fails sets sys::LastError.
//
//   std::optional<LineReader> reader = OpenTextFile(path);
//   while (reader && !reader->at_end()) Add(reader->ReadLine());
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace console {

// All of it, without the mark.
std::optional<std::u16string> ReadTextFile(const std::string& path);
// Whether what was read is text: it has no control characters but those of layout, and does not end within a letter.
bool IsWholeText(std::u16string_view text);

class LineReader {
 public:
  explicit LineReader(std::u16string text) : text_(std::move(text)) {}

  // A line ends at CR LF or a lone LF, but not at CR CR LF. Behind the last line break comes one more line, even if it
  // is empty. The result lives as long as the reader.
  std::u16string_view ReadLine();
  bool at_end() const { return position_ > text_.size(); }

 private:
  std::u16string text_;
  size_t position_ = 0;
};

// The file is read whole, so no line can fail afterwards.
std::optional<LineReader> OpenTextFile(const std::string& path);

// Appends each line, as far as its first zero, and CR LF.
bool LoadTextFile(const std::string& path, std::u16string* text);

// Collects a text and saves it as UTF-8. The mark comes with the first write: a file without one is empty.
class TextFileWriter {
 public:
  void Write(std::u16string_view text);
  void WriteLine(std::u16string_view text);  // and CR LF

  // After a failure the file is as it was.
  bool Save(const std::string& path) const;

 private:
  std::string bytes_;
};

}  // namespace console
