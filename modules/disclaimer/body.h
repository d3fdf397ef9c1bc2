// A text or HTML body while disclaimers go into it. All happens to a copy in memory, which is always in a charset that
// keeps ASCII as it is; the part gets bytes, label and transfer encoding together at the end. Failures are raised as
// a _com_error.
#pragma once

#include <string>

#include "mime/mimeobj/mimeobj.h"
#include "modules/disclaimer/part_fields.h"
#include "platform/text/exact_encoding.h"

namespace disclaimer {

class Body {
 public:
  explicit Body(com::Ptr<IMimeEntity> part);

  const std::string& bytes() const { return bytes_; }
  size_t start() const;  // behind a byte-order mark
  std::u16string Text() const;
  // The bytes for a search for ASCII, which finds nothing in the middle of other characters. The view may lie in
  // `room`.
  std::string_view Searchable(std::string* room) const;

  std::string charset() const;
  text::Encoded Encode(std::u16string_view text, text::Lacking lacking) const;
  // A body in an unknown charset takes only ASCII, and cannot be converted.
  bool is_charset_unknown() const { return label_ == Label::kUnknown; }
  // Whether a PGP signature within the text would no longer fit it in another charset.
  bool is_charset_signed() const;
  void SwitchToUtf8();

  // `encoded` is in the body's charset.
  void Insert(size_t place, std::string_view encoded);

  // Does nothing when nothing was inserted.
  void Store(IMimeMessage& mail) const;

 private:
  enum class Label {
    kRight,
    kMissing,  // which does no harm as long as only ASCII is inserted
    kDue,
    kUnknown,
  };

  void ChooseCodePage();
  DWORD GuessCodePage() const;
  bool BreaksLimits(std::string_view added, std::string_view lines) const;

  com::Ptr<IMimeEntity> part_;
  TransferLimits limits_;
  std::string bytes_;
  DWORD code_page_ = 0;
  Label label_ = Label::kRight;
  bool is_changed_ = false;
  bool needs_encoding_ = false;
};

}  // namespace disclaimer
