// A body part as UTF-16, decoded as mta/text_blocks.h does. Malformed bytes are never a failure. What fails in the part
// or in a stream raises a _com_error.
//
//   const BodyText body(part);
//   LogCharset(logger, body);
//   const std::u16string text = body.Read(1'048'575);
#pragma once

#include <functional>
#include <string>

#include "mime/mimeobj/mimeobj.h"
#include "modules/framework/module_logger.h"
#include "mta/text_blocks.h"

namespace framework {

// What a page hides from people excuses no mail, but must not hide what a filter looks for.
enum class HiddenText { kBehindSeen, kLeftOut };

class BodyText {
 public:
  // A part which names no charset, an unknown one or us-ascii is read as text::FromAnsi does, unless it is a page that
  // names its own. With the message's bag, a short text is decoded once for all modules.
  explicit BodyText(IMimeEntity* part, IPropertyBag* bag = nullptr);

  const com::Ptr<IStream>& data() const { return data_; }  // the bytes; empty for a part without data
  ULONGLONG size() const;                                  // of the bytes
  const std::u16string& content_type() const { return content_type_; }
  const std::u16string& charset() const { return charset_; }  // as the part names it
  bool is_charset_known() const;
  bool is_page() const { return text_.is_page; }  // HTML

  // The text, or its first units. Of a long one nothing behind the limit is decoded.
  std::u16string Read(size_t limit = std::u16string::npos) const;
  // Writes the text at the stream's place as people see it, without markup, and ends its last line.
  void WriteSeen(IStream* stream, HiddenText hidden) const;

 private:
  // Until the text ends or `take` answers false.
  void ForEachBlock(const std::function<bool(std::u16string_view)>& take) const;
  Worksheet::ShortText* Kept() const;

  std::u16string content_type_;
  ShownText text_;
  com::Ptr<IStream> data_;
  std::u16string charset_;
  IPropertyBag* bag_;
  mutable Worksheet::ShortText* kept_ = nullptr;  // once it was asked for
};

// The texts one below the other, at the start of a stream of their own: `work_file` when they are long, else memory.
com::Ptr<IStream> SeenText(const std::vector<BodyText>& bodies, const com::Ptr<IStream>& work_file,
                           HiddenText hidden = HiddenText::kBehindSeen);

// A stream for SeenText in a file that nobody else may open, and that goes with the stream. Empty when the file cannot
// be opened.
com::Ptr<IStream> OpenWorkFile(const std::string& path);

// The type, charset and size of a part, and whether the charset is known.
void LogCharset(const CModuleLogger& logger, const BodyText& body);

}  // namespace framework
