/*
 * Saves a changed mail so that what was left alone is copied byte for byte from the original and
 * the rest is written anew. ChangeWriter walks the tree of entities beside what is noted about
 * their places in the original, and decides between the two for fields, parts and bodies. The
 * Splicer puts both in sequence. Since the output only grows, its calls must come in the order of
 * the mail.
 */
#include "mime/change_writer.h"

#include <algorithm>

#include "mime/body_encoders.h"
#include "platform/com/error.h"

namespace mime {
namespace {

// The output: stretches of the original, of which neighbours are copied in one go, and new text between them.
class Splicer {
 public:
  Splicer(const CUtils& context, IStream* original, IStream* stream) : original_(original), writer_(context, stream) {}

  // Only notes the stretch; the bytes are copied when a gap or new text follows. 0 to 100 and then
  // 100 to 250 become one copy of 250 bytes.
  void Copy(Stretch stretch) {
    if (stretch.begin == stretch.end) return;
    if (stretch.begin != pending_.end) {
      CopyPending();
      pending_.begin = stretch.begin;
    }
    pending_.end = stretch.end;
  }

  // The pending stretch goes out first, so that new text lands behind it. Ask anew after each
  // Copy: a reference kept from before would write ahead of the stretch.
  CLazyStreamWriter& Writer() {
    CopyPending();
    return writer_;
  }

  // The original's last line may lack its break.
  CLazyStreamWriter& WriterAtLineStart() {
    CopyPending();
    if (!writer_.is_empty() && writer_.last_byte() != '\n') writer_.Write("\r\n");
    return writer_;
  }

 private:
  void CopyPending() {
    const ULONGLONG size = pending_.end - pending_.begin;
    // A stretch up to kStreamEnd has no known size, so there a short copy is no error.
    if (size > 0 && writer_.Copy(*original_, pending_.begin, size) < size && pending_.end != Stretch::kStreamEnd) {
      throw _com_error(STG_E_READFAULT);
    }
    pending_ = {};
  }

  IStream* const original_;
  CLazyStreamWriter writer_;
  Stretch pending_;
};

}  // namespace

// Fields and parts are only ever removed or added at the end, so those that are left stand in the order of their
// origin.
class ChangeWriter {
 public:
  ChangeWriter(const CMimeEntity& root, IStream* original, IStream* stream)
      : context_(*root.context_), output_(context_, original, stream) {}

  void WriteMail(CMimeEntity& root) {
    if (IsUntouchedTextWithFiles(root)) {
      // The original lines are copied below, so the content fields that came with them have to
      // stay, not those made for the parts.
      WriteHeader(root, ContentFields::kAsTheyCame);
      PartFromNewHeader(root, ContentFields::kAsTheyCame);
      output_.Copy(root.content_origin_->lines);
    } else {
      // WriteEntity writes the header, so a field that new delimiters call for has to be added
      // before it.
      if (NeedsNewDelimiters(root) && !root.FindHeader("MIME-Version")) root.AddRawHeader("MIME-Version", "1.0");
      WriteEntity(root);
    }
    output_.Writer().Flush();
  }

 private:
  enum class ContentFields { kAsTheyAre, kAsTheyCame };

  static bool IsUntouchedTextWithFiles(const CMimeEntity& root) {
    const ContentOrigin* const origin = root.content_origin_.get();
    return origin && !origin->made_parts.empty() && root.children_ == origin->made_parts &&
           root.FieldsOfContent() == origin->made_fields &&
           std::ranges::none_of(origin->made_fields, [](const Header& field) { return field->is_changed(); }) &&
           std::ranges::none_of(root.children_, [](const Entity& part) { return part->body_->is_changed(); });
  }

  static bool NeedsNewDelimiters(CMimeEntity& entity) {
    if (entity.children_.empty()) return false;
    entity.ParseContentType();
    const ContentOrigin* const origin = entity.content_origin_.get();
    if (!origin || origin->parts.empty()) return true;
    if (!entity.multipart_ || entity.boundary_ == origin->boundary) return false;
    if (std::ranges::count(entity.OtherBoundaries(), origin->boundary) == 0) return true;
    // OtherBoundaries still has the original boundary, so the old delimiters stay and the entity
    // returns to it.
    entity.boundary_ = origin->boundary;
    return false;
  }

  static bool IsBodyAsItCame(const CMimeEntity& entity) {
    const ContentOrigin* const origin = entity.content_origin_.get();
    // With another transfer encoding the same bytes have to be encoded anew.
    return origin && origin->made_parts.empty() && origin->encoding == entity.GetTransferEncoding() &&
           !(entity.body_ && entity.body_->is_changed());
  }

  void WriteEntity(CMimeEntity& entity) {
    const bool needs_new_delimiters = NeedsNewDelimiters(entity);
    // Comes before the header, which names the boundary.
    if (needs_new_delimiters) entity.EnsureBoundary();
    WriteHeader(entity, ContentFields::kAsTheyAre);

    const ContentOrigin* const origin = entity.content_origin_.get();
    if (needs_new_delimiters) {
      BeginNewContent(entity);
      WriteNewParts(entity.children_, entity.boundary_);
      output_.WriterAtLineStart().Write("--" + entity.boundary_ + "--\r\n");
    } else if (origin && !origin->parts.empty()) {
      WriteParts(entity, *origin);
    } else if (IsBodyAsItCame(entity)) {
      PartFromNewHeader(entity, ContentFields::kAsTheyAre);
      output_.Copy(origin->lines);
      if (entity.parent_ && !origin->ends_part) output_.Writer().Write("\r\n");
    } else {
      BeginNewContent(entity);
      if (entity.body_) WriteBody(entity);
      // Written even if the body ends in a break: RFC 2046 counts the one before a delimiter as
      // part of the delimiter.
      if (entity.parent_) output_.Writer().Write("\r\n");
    }
  }

  static bool IsFrozen(const Header& field, ContentFields content_fields) {
    return content_fields == ContentFields::kAsTheyCame && field->IsContentField();
  }

  // New fields follow the last old one: what stands behind that may be the body already to other readers.
  void WriteHeader(const CMimeEntity& entity, ContentFields content_fields) {
    const auto is_frozen = [&](const Header& field) { return IsFrozen(field, content_fields); };
    static const HeaderOrigin kNone;
    const HeaderOrigin& origin = entity.header_origin_ ? *entity.header_origin_ : kNone;
    auto next = entity.headers_.begin();
    output_.Copy({origin.lines.begin, origin.first_field_place});
    ULONGLONG position = origin.first_field_place;
    for (const auto& [field, lines] : origin.fields) {
      // Copies what stands between two fields. With fields at 0 to 40 and 52 to 90, the second
      // turn copies 40 to 52 and moves position to 90.
      output_.Copy({std::exchange(position, lines.end), lines.begin});
      // Both lists have the same order, so an original field that is not the next one was removed.
      // It is skipped unless it is frozen.
      const bool is_there = next != entity.headers_.end() && *next == field;
      if (is_there) ++next;
      if (is_frozen(field) || (is_there && !field->is_changed())) {
        output_.Copy(lines);
      } else if (is_there) {
        WriteField(*field);
      }
    }
    for (; next != entity.headers_.end(); ++next) {
      if (!is_frozen(*next)) WriteField(**next);
    }
    // The rest of the original header, with its empty line if it had one, belongs behind the new
    // fields.
    output_.Copy({position, origin.lines.end});
    if (!entity.header_origin_) output_.Writer().Write("\r\n");
  }

  void WriteField(const CHeaderField& field) {
    CLazyStreamWriter& writer = output_.WriterAtLineStart();
    field.Write(writer);
    writer.Write("\r\n");
  }

  void BeginNewContent(const CMimeEntity& entity) {
    if (entity.header_origin_ && !entity.header_origin_->has_empty_line) output_.WriterAtLineStart().Write("\r\n");
  }

  // A text that no header and no empty line stood before would go on with the last of the new fields.
  void PartFromNewHeader(const CMimeEntity& entity, ContentFields content_fields) {
    const HeaderOrigin* const origin = entity.header_origin_.get();
    if (!origin || !origin->fields.empty() || origin->has_empty_line || entity.content_origin_->size == 0) return;
    const auto is_new = [&](const Header& field) { return !IsFrozen(field, content_fields); };
    if (std::ranges::any_of(entity.headers_, is_new)) output_.WriterAtLineStart().Write("\r\n");
  }

  void WriteParts(const CMimeEntity& entity, const ContentOrigin& origin) {
    output_.Copy({origin.lines.begin, origin.parts.front().delimiter.begin});
    auto next = entity.children_.begin();
    for (const auto& [part, delimiter] : origin.parts) {
      // The part was removed, and its delimiter goes with it.
      if (next == entity.children_.end() || *next != part) continue;
      output_.Copy(delimiter);
      WriteEntity(**next++);
    }
    // The children that are left have no place in the original. They take its boundary, as the end
    // copied below closes the multipart.
    WriteNewParts({next, entity.children_.end()}, origin.boundary);
    output_.Copy({origin.parts_end, origin.lines.end});
  }

  void WriteNewParts(std::span<const Entity> parts, const std::string& boundary) {
    for (const Entity& part : parts) {
      output_.WriterAtLineStart().Write("--" + boundary + "\r\n");
      WriteEntity(*part);
    }
  }

  void WriteBody(const CMimeEntity& entity) {
    CLazyStreamWriter& writer = output_.Writer();
    switch (entity.GetTransferEncoding()) {
      case TransferEncoding::kQuotedPrintable:
        return StrictQuotedPrintableEncodeBody(context_, *entity.body_, writer);
      case TransferEncoding::kBase64:
        Base64EncodeBody(context_, *entity.body_, writer);
        // Called for its effect: it ends a short last line. In a part, WriteEntity adds the break.
        if (!entity.parent_) output_.WriterAtLineStart();
        return;
      case TransferEncoding::kUuencode:
        UUEncodeBody(context_, *entity.body_, writer, false);
        // A line of length 0, which ends the data in uuencode.
        return writer.Put('`');
      default:
        return CopyBody(context_, *entity.body_, writer, Dots::kKept);
    }
  }

  const CUtils& context_;
  Splicer output_;
};

// The stretches are places in original, so it must still hold what they were taken from. Saving
// can change root: it may get a MIME-Version field or a boundary.
void WriteChanges(CMimeEntity& root, IStream* original, IStream* stream) {
  ChangeWriter(root, original, stream).WriteMail(root);
}

}  // namespace mime
