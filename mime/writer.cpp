/*
 * Turns an entity tree into the bytes of a mail, either as nested MIME parts or as one text with
 * uuencoded files. Both entry points build a MimeWriter, which walks the tree depth first, sends
 * its output through one CLazyStreamWriter and flushes it last. The MIME walk keeps the delimiters
 * of the open multiparts on a stack. Saving can change the tree: a multipart without a boundary
 * gets one.
 */
#include "mime/writer.h"

#include "mime/body_encoders.h"
#include "platform/system/guid.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace mime {
namespace {

// Where a header field may be folded: behind this many characters, and not among this many last ones.
constexpr size_t kFoldBehind = 78;
constexpr size_t kKeepTogether = 39;

// Whether blanks behind a comma mean nothing, as among the addresses of To or Resent-Cc. In a text people would see
// them.
bool IsAddressList(std::string_view name) {
  // The last two letters decide, so Reply-To and Bcc count too.
  const std::string_view end = name.substr(std::max<size_t>(name.size(), 2) - 2);
  return text::EqualNoCaseAscii(end, "to") || text::EqualNoCaseAscii(end, "cc");
}

}  // namespace

// No line has blanks alone: some readers take one for the end of the header.
void CHeaderField::Write(CLazyStreamWriter& writer) const {
  const std::string_view text = text_;
  const size_t last = text.find_last_not_of(" \t");
  size_t written = 0;
  size_t column = 0;
  bool quoted = false;
  bool has_text = true;  // the line so far
  const bool folds_at_commas = IsAddressList(GetName());
  for (size_t i = name_size_ + 2; i + kKeepTogether < text.size() && i < last; ++i) {
    const char c = text[i];
    const bool is_blank = c == ' ' || c == '\t';
    if (c == '"') quoted = !quoted;
    has_text |= !is_blank;
    // `column` starts at 0 behind the name, so 79 characters pass before the first fold. A blank
    // moves to the front of the next line and counts there; a comma stays, and a tab is added
    // behind the break.
    if (column++ <= kFoldBehind || quoted || !has_text || (!is_blank && !(folds_at_commas && c == ','))) continue;
    writer.Write(text.substr(written, i - written));
    writer.Write(c == ',' ? ",\r\n\t" : "\r\n");
    written = c == ',' ? i + 1 : i;
    column = c == ',' ? 0 : 1;
    has_text = false;
  }
  writer.Write(text.substr(written));
  if (excess_) writer.Copy(*excess_, 0);
}

std::string MakeBoundary() {
  std::string boundary = "part_" + text::ToUtf8(sys::GuidText(sys::NewGuid()));
  for (char& c : boundary) {
    if (c == '{' || c == '-' || c == '}') c = '_';
  }
  // `part_` and the braced GUID make 43 characters; the cut drops the closing brace and the last
  // three digits.
  return boundary.substr(0, 39);
}

class MimeWriter {
 public:
  MimeWriter(const CUtils& context, IStream* stream, bool dot_stuffing)
      : context_(context), writer_(context, stream), dot_stuffing_(dot_stuffing) {}

  static void SaveMime(CMimeEntity& root, IStream* stream, bool dot_stuffing) {
    MimeWriter writer(*root.context_, stream, dot_stuffing);
    writer.WriteMime(root);
    writer.writer_.Flush();
  }

  static void SavePlain(CMimeEntity& root, IStream* stream, bool dot_stuffing) {
    MimeWriter writer(*root.context_, stream, dot_stuffing);
    // With named parts the output is a header, text and files, so fields describing the old
    // structure are left out.
    const bool keep_content_fields = !root.HasNamedPart();
    writer.WriteHeaders(root, keep_content_fields);
    writer.WritePlain(root, 0);
    writer.writer_.Flush();
  }

 private:
  void WriteHeaders(const CMimeEntity& entity, bool with_content_fields = true) {
    for (const Header& header : entity.headers_) {
      if (!with_content_fields && header->IsContentField()) continue;
      // Folding opens lines with a blank or a tab, so it is the name that can put a dot in front.
      if (dot_stuffing_ && header->GetName().starts_with('.')) writer_.Put('.');
      header->Write(writer_);
      writer_.Write("\r\n");
    }
    writer_.Write("\r\n");
  }

  void WriteMime(CMimeEntity& entity) {
    const bool is_multipart = entity.IsMultipart();
    // Leaves before the delimiter is written, so the parent shows no trace of an empty multipart.
    if (is_multipart && entity.children_.empty()) return;
    // Must come before WriteHeaders, which writes the Content-Type with the boundary.
    if (is_multipart) entity.EnsureBoundary();
    // The top of the stack is still the parent's delimiter; the entity's own is pushed after its
    // header.
    if (!delimiters_.empty()) WriteDelimiter("\r\n");
    WriteHeaders(entity);
    if (!is_multipart) {
      if (entity.body_) WriteEncoded(entity);
      return;
    }
    if (!entity.parent_) writer_.Write("This is a multi-part message in MIME format.\r\n");
    delimiters_.push_back("--" + entity.boundary_);
    for (const Entity& child : entity.children_) WriteMime(*child);
    WriteDelimiter("--\r\n");
    delimiters_.pop_back();
  }

  void WriteDelimiter(std::string_view end) {
    // This break belongs to the delimiter, not to the body before it.
    writer_.Write("\r\n");
    writer_.Write(delimiters_.back());
    writer_.Write(end);
  }

  void WriteEncoded(CMimeEntity& entity) {
    switch (entity.GetTransferEncoding()) {
      case TransferEncoding::kQuotedPrintable:
        return QuotedPrintableEncodeBody(context_, *entity.body_, writer_, dot_stuffing_, delimiters_);
      case TransferEncoding::kBase64:
        // Base64 uses neither dots nor hyphens, so its lines need no doubling and cannot look like
        // a delimiter.
        return Base64EncodeBody(context_, *entity.body_, writer_);
      case TransferEncoding::kUuencode:
        UUEncodeBody(context_, *entity.body_, writer_, dot_stuffing_);
        return writer_.Put('`');
      default:
        return CopyBody(context_, *entity.body_, writer_, dot_stuffing_ ? Dots::kDoubledBehindAnyBreak : Dots::kKept);
    }
  }

  // `index` numbers the part among its siblings, for files without a name.
  void WritePlain(CMimeEntity& entity, size_t index) {
    if (entity.IsMultipart()) {
      for (const Entity& child : entity.children_) WritePlain(*child, index++);
      return;
    }
    if (!entity.body_) return;
    const CHeaderField* type = entity.FindHeader("Content-Type");
    const std::string_view media_type = type ? text::Trim(type->GetRawValue()) : "text/plain";
    if (text::StartsNoCaseAscii(media_type, "text/")) {
      return CopyBody(context_, *entity.body_, writer_, dot_stuffing_ ? Dots::kDoubledBehindCrLf : Dots::kKept);
    }
    // `begin` must start a line. The writer remembers its last byte across a flush, so the test
    // also works with an empty buffer.
    if (writer_.last_byte() != '\n') writer_.Write("\r\n");
    writer_.Write("begin 666 " + PlainFileName(entity, index) + "\r\n");
    // Dots matter here too: a line of 14 bytes opens with character 32 + 14 = 46, a dot.
    UUEncodeBody(context_, *entity.body_, writer_, dot_stuffing_);
    writer_.Write("`\r\nend\r\n\r\n");
  }

  std::string PlainFileName(CMimeEntity& entity, size_t index) {
    const std::u16string& name = entity.GetFileName();
    // Not split, so that the name stays on the `begin` line.
    return name.empty() ? text::Format("ATT%06d.dat", index) : context_.EncodeHeaderValue(name, false);
  }

  const CUtils& context_;
  CLazyStreamWriter writer_;
  const bool dot_stuffing_;
  std::vector<std::string> delimiters_;  // of the multiparts around the current entity, the outermost first
};

void SaveMime(CMimeEntity& root, IStream* stream, bool dot_stuffing) {
  MimeWriter::SaveMime(root, stream, dot_stuffing);
}

void SavePlain(CMimeEntity& root, IStream* stream, bool dot_stuffing) {
  MimeWriter::SavePlain(root, stream, dot_stuffing);
}

}  // namespace mime
