// Reads the lines of a header block and the fields that they hold.
#pragma once

#include <string>
#include <string_view>

#include "mime/entity.h"
#include "mime/stream_io.h"

namespace mime {

// A line together with its continuation lines.
class HeaderLine {
 public:
  static constexpr size_t kLongest = 256 * 1024;

  explicit HeaderLine(const CUtils& context) : context_(context) {}

  // Takes the next one. False at the end of the block: an empty line, or a line that the end of the input cut off.
  bool Read(CStreamTextReader& reader);

  std::string_view text() const { return text_; }  // unfolded, and no longer than kLongest
  bool is_field() const { return colon_ != std::string::npos; }
  std::string_view name() const { return text().substr(0, name_size_); }  // only of a field, as is its value
  std::string_view value() const { return text().substr(colon_ + 1); }
  com::Ptr<IStream> TakeExcess();  // all the rest, with its line breaks; null without one

 private:
  void AppendLine(CStreamTextReader& reader);
  void Unfold(CStreamTextReader& reader);
  void AddExcess(std::string_view bytes);

  void FindName();

  const CUtils& context_;
  std::string text_;
  size_t name_size_ = 0;
  size_t colon_ = std::string::npos;
  com::Ptr<IStream> excess_;
  std::unique_ptr<CLazyStreamWriter> excess_writer_;
};

// The field that such a line holds, or null when it is none.
Header ParseHeaderLine(const HeaderLine& line, const CUtils& context);

}  // namespace mime
