#include "mime/parser.h"

#include <algorithm>
#include <bitset>
#include <span>

#include "mime/alphabets.h"
#include "mime/header_parser.h"
#include "mime/parameters.h"
#include "platform/com/error.h"
#include "platform/text/charset.h"
#include "platform/text/starts.h"

namespace mime {

// What no honest mail has. Each part and field takes far more memory than the few bytes that it needs in a mail, deep
// nesting the stack, and for each other boundary the rest of the mail is read once more. Behind that many something may
// be hidden, so a mail with more is not read at all, rather than in part.
constexpr size_t kMostParts = 5'000, kMostFields = 20'000, kDeepestMultipart = 200, kMostOtherBoundaries = 10;

constexpr std::string_view kTransferEncoding = "Content-Transfer-Encoding";
// Each stands once, and people see a change of it.
constexpr std::string_view kWeightyFields[] = {"Content-Type", kTransferEncoding, "Content-Disposition", "From",
                                               "Subject"};

// The boundaries of the multiparts around a place, the outermost first. They are sorted too, so that a line costs no
// more than its length, however many there are.
class OpenBoundaries {
 public:
  size_t size() const { return open_.size(); }
  bool empty() const { return open_.empty(); }
  size_t longest() const { return empty() ? 0 : open_.back().longest; }
  const std::string& operator[](size_t place) const { return open_[place].text; }

  void push_back(const std::string& boundary) {
    const auto text = [&](size_t place) -> const std::string& { return open_[place].text; };
    sorted_.insert(std::ranges::lower_bound(sorted_, boundary, {}, text), size());
    open_.push_back({boundary, std::max(longest(), boundary.size())});
  }
  void pop_back() {
    open_.pop_back();
    std::erase(sorted_, size());
  }

  // The place of the longest one with which the text begins, and of equal ones that of the innermost.
  std::optional<size_t> Find(std::string_view text) const {
    std::optional<size_t> found;
    std::span<const size_t> alike = sorted_;  // as far as the text was read
    for (size_t i = 0; i < text.size() && !alike.empty(); ++i) {
      const auto next = [&](size_t place) { return i < open_[place].text.size() ? BYTE(open_[place].text[i]) : -1; };
      const auto range = std::ranges::equal_range(alike, int(BYTE(text[i])), {}, next);
      alike = {range.begin(), range.end()};
      if (!alike.empty() && open_[alike.front()].text.size() == i + 1) found = alike.front();
    }
    return found;
  }

 private:
  struct Boundary {
    std::string text;
    size_t longest;  // of this one and those around it
  };
  std::vector<Boundary> open_;
  std::vector<size_t> sorted_;  // places
};

class Parser {
 public:
  Parser(const Context& context, IStream* stream) : context_(context), reader_(*context, stream), line_(*context) {}

  ParseResult Run(CMimeEntity& root) {
    reader_.SetBinary(false);
    ParseEntity(root);
    root.content_origin_->lines.end = Stretch::kStreamEnd;  // with the epilogue, which is not read
    reader_.Finish();
    return result_;
  }

 private:
  // What ended an entity: a delimiter line of one of the multiparts around it, or the end of the input.
  struct Ending {
    size_t multipart;  // its place in `open_`
    bool is_closing;
    Stretch line;
  };
  static constexpr Ending kInputEnd = {size_t(-1), true, {Stretch::kStreamEnd, Stretch::kStreamEnd}};
  static constexpr size_t kWeighty = std::size(kWeightyFields);

  static void Limit(size_t count, size_t most) {
    if (count > most) throw _com_error(E_ABORT);
  }

  Ending ParseEntity(CMimeEntity& entity) {
    auto header = std::make_unique<HeaderOrigin>();
    auto content = std::make_unique<ContentOrigin>();
    Limit(++parts_, kMostParts);
    header->lines.begin = header->first_field_place = reader_.GetPosition();
    std::optional<Ending> ending = ParseHeaders(entity, *header);
    header->lines.end = ending ? ending->line.begin : reader_.GetPosition();
    NoteEncoding(entity);
    NoteDoubts(entity);

    content->encoding = entity.GetTransferEncoding();
    if (!ending) ending = ParseContent(entity, *content);
    content->lines = {header->lines.end, ending->line.begin};
    content->size = SizeOf(content->lines);
    content->ends_part = !open_.empty();

    // What the parser itself has altered is no change.
    for (const HeaderOrigin::Field& loaded : header->fields) loaded.field->is_changed_ = false;
    entity.header_origin_ = std::move(header);
    entity.content_origin_ = std::move(content);
    return *ending;
  }

  // Of lines that have just been read.
  ULONGLONG SizeOf(const Stretch& lines) {
    const ULONGLONG end = lines.end == Stretch::kStreamEnd ? reader_.GetPosition() : lines.end - 2;
    return end - std::min(lines.begin, end);
  }

  Ending ParseContent(CMimeEntity& entity, ContentOrigin& origin) {
    if (!entity.IsMultipart()) return ParseText(entity, origin);

    const bool is_usable = !entity.boundary_.empty();
    if (is_usable) {
      if (const std::optional<Ending> first = FindFirstPart(entity)) return ParseParts(entity, *first, origin);
    }
    result_.doubts |= kOddBoundary;
    reader_.SetBinary(is_usable);
    entity.TreatAsText();
    return ParseLeaf(entity, false);
  }

  // Where the text begins for want of an empty line. That is a guess until the header's end.
  struct TextStart {
    ULONGLONG place = Stretch::kStreamEnd;
    size_t fields = 0;  // in front of it
    bool is_multipart = false;
    std::bitset<kWeighty> repeated = {};  // of those behind it

    bool is_guessed() const { return place != Stretch::kStreamEnd; }
  };

  // A part may end within its header block. A line that is no field begins its text, unless a field of weight follows
  // that the header lacks so far.
  std::optional<Ending> ParseHeaders(CMimeEntity& entity, HeaderOrigin& origin) {
    TextStart text;
    std::optional<Ending> ending;
    bool is_on_top = true;  // but for what mail servers have put there since
    while (!(ending = ReadDelimiter())) {
      const ULONGLONG begin = reader_.GetPosition();
      const bool goes_on = line_.Read(reader_);
      if (line_.text().empty()) break;
      if (!line_.is_field() && is_on_top && IsMailboxLine(line_.text())) {
        if (origin.fields.empty()) origin.first_field_place = reader_.GetPosition();
        continue;
      }
      is_on_top = is_on_top && line_.is_field() && IsTrace(line_.name());
      const bool begins_parts = !line_.is_field() && GuessText(entity, {begin, origin.fields.size()}, &text);
      if (!goes_on || begins_parts) break;
      if (!line_.is_field()) continue;

      if (text.is_guessed()) Reconsider(entity, &text);
      Limit(++fields_, kMostFields);
      const Header header = ParseHeaderLine(line_, *context_);
      header->excess_ = line_.TakeExcess();
      entity.headers_.push_back(header);
      origin.fields.push_back({header, {begin, reader_.GetPosition()}});
    }
    if (text.is_guessed()) return EndHeaderAt(text, entity, origin);
    origin.has_empty_line = !ending && !reader_.met_end();
    return ending;
  }

  // True when the line is certain to end the header, for the first part begins there.
  bool GuessText(CMimeEntity& entity, TextStart here, TextStart* text) {
    here.is_multipart = text->is_guessed() ? text->is_multipart : entity.IsMultipart();
    const std::string_view line = line_.text();
    const bool begins_parts = here.is_multipart && !entity.boundary_.empty() && line.starts_with("--") &&
                              line.substr(2).starts_with(entity.boundary_);
    if (begins_parts || !text->is_guessed()) *text = here;
    return begins_parts;
  }

  void Reconsider(const CMimeEntity& entity, TextStart* text) {
    const auto is_it = [&](std::string_view weighty) { return text::EqualNoCaseAscii(weighty, line_.name()); };
    const size_t field = size_t(std::ranges::find_if(kWeightyFields, is_it) - std::begin(kWeightyFields));
    if (field == kWeighty || text->repeated[field]) return;
    text->repeated[field] = entity.FindHeader(kWeightyFields[field]) != nullptr;
    if (text->repeated[field]) return;
    result_.doubts |= kLineAmongFields;
    *text = {};
  }

  std::nullopt_t EndHeaderAt(const TextStart& text, CMimeEntity& entity, HeaderOrigin& origin) {
    result_.doubts |= kNoEmptyLine;
    const size_t excess = origin.fields.size() - text.fields;
    fields_ -= excess;
    entity.headers_.resize(entity.headers_.size() - excess);
    origin.fields.resize(text.fields);
    reader_.SeekTo(text.place);
    return std::nullopt;
  }

  // What a mailbox file puts in front of a mail.
  static bool IsMailboxLine(std::string_view line) { return line.starts_with("From ") || line.starts_with(">From "); }

  static bool IsTrace(std::string_view name) {
    constexpr std::string_view kTrace[] = {"Received", "Return-Path", "Delivered-To", "X-Original-To", "Envelope-To"};
    return std::ranges::any_of(kTrace, [&](std::string_view trace) { return text::EqualNoCaseAscii(trace, name); });
  }

  // Groups without a branch in them, so that the compiler tests all their bytes at once.
  static bool HasRawText(std::string_view value) {
    constexpr size_t kGroup = 16;
    for (; value.size() >= kGroup; value.remove_prefix(kGroup)) {
      char bits = 0;
      for (size_t i = 0; i < kGroup; ++i) bits |= value[i];
      if (bits & 0x80) return true;
    }
    return std::ranges::any_of(value, [](char c) { return c & 0x80; });
  }

  // Programs that write raw 8-bit text into a header do so in the charset of the mail's text.
  static void NoteEncoding(CMimeEntity& entity) {
    constexpr DWORD kUnicode = 1200;
    if (std::ranges::none_of(entity.headers_, [](const Header& h) { return HasRawText(h->GetRawValue()); })) return;
    const std::optional<text::Charset> charset = text::FindCharset(entity.GetCharset());
    if (!charset || charset->family == kUnicode) return;
    for (const Header& header : entity.headers_) header->encoding_ = charset->encoding;
  }

  void NoteDoubts(CMimeEntity& entity) {
    const bool is_multipart = entity.IsMultipart();
    std::optional<std::string> first[kWeighty];
    for (const Header& field : entity.headers_) {
      for (size_t i = 0; i < kWeighty; ++i) {
        if (!field->IsNamed(kWeightyFields[i])) continue;
        std::string text = Meaning(*field, is_multipart);
        if (!first[i])
          first[i] = std::move(text);
        else if (*first[i] != text)
          result_.doubts |= kRepeatedField;
      }
    }
    GuessEncoding(entity);
    if (is_multipart && (!entity.has_one_boundary_ || IsTooLong(*entity.FindHeader(kWeightyFields[0]))))
      result_.doubts |= kOddBoundary;
  }

  // For programs, capitals and blanks make a difference only in a boundary.
  static std::string Meaning(const CHeaderField& field, bool may_be_boundary) {
    if (may_be_boundary) return std::string(text::Trim(field.GetRawValue()));
    std::string text = text::ToLowerAscii(field.GetRawValue());
    std::erase_if(text, text::IsSpace<char>);
    return text;
  }

  // Mail servers cut such a field, and who has the mail from them does not see its end.
  static bool IsTooLong(const CHeaderField& field) { return field.GetRawValue().size() > 50'000; }

  // Programs differ on a field with anything beside the encoding, and on a repeated one: what stands in the text tells.
  void GuessEncoding(CMimeEntity& entity) {
    const CHeaderField* const first = entity.FindHeader(kTransferEncoding);
    if (!first) return;
    std::string_view rest = first->GetRawValue();
    TakeWord(&rest);
    const CHeaderField* const last = entity.FindLastHeader(kTransferEncoding);
    TransferEncoding one = ParseTransferEncoding(first->GetRawValue());
    const TransferEncoding mentioned =
        one == TransferEncoding::kNone ? MentionedEncoding(first->GetRawValue()) : TransferEncoding::kNone;
    const bool is_odd = !rest.empty() || IsTooLong(*first) || mentioned != TransferEncoding::kNone;
    TransferEncoding other = is_odd ? mentioned : ParseTransferEncoding(last->GetRawValue());
    if (one == other) return;
    if (is_odd) result_.doubts |= kOddEncoding;
    if (one == TransferEncoding::kNone || other == TransferEncoding::kBase64) std::swap(one, other);
    entity.guessed_encoding_ = one == TransferEncoding::kBase64 && !IsBase64Ahead() ? other : one;
  }

  // Whether the first line of the text could be one in Base64.
  bool IsBase64Ahead() {
    constexpr size_t kEnough = 1000;
    std::string_view text = reader_.Peek(kEnough).substr(0, kEnough);
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    return line.size() % 4 == 0 && !line.empty() && std::ranges::all_of(line, IsBase64);
  }

  // Moves behind the first delimiter line of a multipart, whichever of its boundaries that has. Without one, it stays.
  std::optional<Ending> FindFirstPart(CMimeEntity& entity) {
    const ULONGLONG body = reader_.GetPosition();
    if (const std::optional<Ending> first = SkipPreamble(entity.boundary_)) return first;
    for (const std::string& boundary : entity.OtherBoundaries()) {
      Limit(++other_boundaries_tried_, kMostOtherBoundaries);
      reader_.SeekTo(body);
      const std::optional<Ending> first = SkipPreamble(boundary);
      if (!first) continue;
      result_.doubts |= kOddBoundary;
      entity.boundary_ = boundary;
      return first;
    }
    reader_.SeekTo(body);
    return std::nullopt;
  }

  // Nothing when the part ends before a delimiter line is found.
  std::optional<Ending> SkipPreamble(const std::string& boundary) {
    const size_t place = open_.size();
    open_.push_back(boundary);
    Limit(open_.size(), kDeepestMultipart);
    std::optional<Ending> delimiter;
    do {
      delimiter = SkipToDelimiter();
    } while (delimiter && delimiter->multipart == place && delimiter->is_closing);
    if (delimiter && delimiter->multipart == place) return delimiter;
    open_.pop_back();
    return std::nullopt;
  }

  Ending ParseParts(CMimeEntity& entity, Ending ending, ContentOrigin& origin) {
    const size_t place = open_.size() - 1;
    if (place == 0) result_.followed_root_header = true;
    origin.boundary = entity.boundary_;
    do {
      entity.children_.push_back(com::Make<CMimeEntity>(context_, &entity));
      origin.parts.push_back({entity.children_.back(), ending.line});
      ending = ParseEntity(*entity.children_.back());
    } while (ending.multipart == place && !ending.is_closing);
    origin.parts_end = ending.line.begin;
    open_.pop_back();
    if (ending.multipart != place || open_.empty()) return ending;
    return SkipToDelimiter().value_or(kInputEnd);  // the epilogue
  }

  // In a plain text that is the whole mail uuencoded files may stand; they become its attachments.
  Ending ParseText(CMimeEntity& entity, ContentOrigin& origin) {
    const Ending ending = ParseLeaf(entity, true);
    origin.made_parts = entity.children_;
    if (!origin.made_parts.empty()) origin.made_fields = entity.FieldsOfContent();
    return ending;
  }

  Ending ParseLeaf(CMimeEntity& entity, bool may_hold_files) {
    const TransferEncoding encoding = entity.GetTransferEncoding();
    const bool is_binary = encoding == TransferEncoding::kBinary;
    if (is_binary) reader_.SetBinary(true);
    if (open_.empty()) result_.followed_root_header = !is_binary && encoding != TransferEncoding::kNone;
    const bool holds_files = may_hold_files && open_.empty() && !is_binary && encoding != TransferEncoding::kUuencode;
    CMimeEntity* const holder = holds_files ? &entity : nullptr;
    return ParseBody(encoding, entity.MakeBody(), holder);
  }

  // Decodes the lines up to the end of the part. The break in front of a delimiter line is not part of the body.
  Ending ParseBody(TransferEncoding encoding, CStreamOnFile* body, CMimeEntity* holder) {
    const com::Ptr<CStreamOnFile> keep(body);  // it moves to another entity when the first file is found
    const std::unique_ptr<CBaseDecoder> decoder = MakeDecoder(encoding, *context_, body);
    std::optional<Ending> ending;
    for (bool first = true; !ending; first = false) {
      while (holder && ParseUuencodedFile(*holder)) {
      }
      ending = ReadDelimiter();
      if (!ending && !open_.empty() && reader_.IsAtEnd()) ending = kInputEnd;
      if (ending) break;
      if (!first) decoder->Write("\r\n");
      CStreamTextReader::Piece piece;
      do {
        piece = reader_.ReadPiece();
        decoder->Write(piece.bytes);
      } while (!piece.ends_line);
      if (reader_.met_end()) ending = kInputEnd;
    }
    decoder->Finish();
    if (decoder->went_on_behind_end()) result_.doubts |= kTextBehindEnd;
    body->SetLoaded();
    return *ending;
  }

  // Takes a block from "begin 644 name" to "end" when one starts here. With any other text in it, people see that.
  bool ParseUuencodedFile(CMimeEntity& holder) {
    const ULONGLONG start = reader_.GetPosition();
    if (start < no_file_before_ || !text::StartsNoCaseAscii(reader_.Peek(6), "begin ")) return false;
    const std::string begin(reader_.ReadLine().substr(0, HeaderLine::kLongest));
    const ULONGLONG data = reader_.GetPosition();
    if (!IsBeginLine(begin) || !SkipUuencodedLines()) {
      reader_.SeekTo(start);
      return false;
    }
    reader_.SeekTo(data);

    const std::u16string name = context_->DecodeHeaderValue(std::string_view(begin).substr(10));
    const Entity file = holder.AddAttachment("application/octet-stream", name, false);
    file->AddRawHeader("Content-Transfer-Encoding", "uuencode");
    const std::unique_ptr<CBaseDecoder> decoder = MakeDecoder(TransferEncoding::kUuencode, *context_, file->MakeBody());
    while (!reader_.met_end()) {
      const std::string_view line = reader_.ReadLine();
      if (text::EqualNoCaseAscii(line, "end")) break;
      decoder->Write(line);
      decoder->Write("\r\n");
    }
    decoder->Finish();
    Limit(++parts_, kMostParts);
    file->body_->SetLoaded();
    file->content_origin_ = std::make_unique<ContentOrigin>();
    file->content_origin_->lines = {start, reader_.GetPosition()};
    file->content_origin_->size = reader_.GetPosition() - start;
    file->content_origin_->encoding = TransferEncoding::kUuencode;
    return true;
  }

  static bool IsBeginLine(std::string_view line) {
    const auto is_octal = [](char c) { return c >= '0' && c <= '7'; };
    return line.size() > 10 && line[9] == ' ' && std::all_of(&line[6], &line[9], is_octal);
  }

  // False when a line follows that is no data.
  bool SkipUuencodedLines() {
    for (bool first = true; !reader_.met_end(); first = false) {
      no_file_before_ = reader_.GetPosition();
      const std::string_view line = reader_.ReadLine();
      if (text::EqualNoCaseAscii(line, "end")) return true;
      const bool is_empty = line == "`" || line == " " || (line.empty() && !first);
      if (!is_empty && !IsUuencodedLine(line)) return false;
    }
    return true;
  }

  // Drops lines up to and including the next delimiter line of any open multipart.
  std::optional<Ending> SkipToDelimiter() {
    while (true) {
      if (const std::optional<Ending> delimiter = ReadDelimiter()) return delimiter;
      while (!reader_.ReadPiece().ends_line) {
      }
      if (reader_.met_end()) return std::nullopt;
    }
  }

  // Takes the line that starts here when it is a delimiter line of an open multipart: of the one with the longest
  // boundary, and of equal ones the innermost. What follows is read in line mode again.
  std::optional<Ending> ReadDelimiter() {
    if (open_.empty()) return std::nullopt;
    if (!reader_.Peek(2).starts_with("--")) return std::nullopt;
    const std::optional<size_t> place = open_.Find(reader_.Peek(2 + open_.longest()).substr(2));
    if (!place) return std::nullopt;

    const ULONGLONG start = reader_.GetPosition();
    std::string_view rest = reader_.ReadLine();
    rest.remove_prefix(2 + open_[*place].size());
    const bool is_closing = rest.starts_with("--");
    if (is_closing) rest.remove_prefix(2);
    if (!text::Trim(rest).empty()) result_.doubts |= kOddDelimiter;
    reader_.SetBinary(false);
    return Ending{*place, is_closing, {start, reader_.GetPosition()}};
  }

  const Context context_;
  CStreamTextReader reader_;
  HeaderLine line_;
  OpenBoundaries open_;
  size_t other_boundaries_tried_ = 0;
  size_t parts_ = 0;
  size_t fields_ = 0;
  ULONGLONG no_file_before_ = 0;  // this place, no uuencoded one begins any more
  ParseResult result_;
};

ParseResult ParseMessage(CMimeEntity& root, IStream* stream) {
  return Parser(root.context_, stream).Run(root);
}

}  // namespace mime
