#include "mime/parser.h"

#include <algorithm>
#include <bitset>

#include "mime/header_parser.h"
#include "platform/com/error.h"
#include "platform/text/charset.h"
#include "platform/text/starts.h"

namespace mime {

// A multipart deeper than this is read as text, so that a mail's own nesting cannot exhaust the stack.
constexpr size_t kDeepestMultipart = 200;

// Each part and field takes far more memory than the few bytes that it needs in a mail. Behind so many parts, the rest
// is one last part. Behind so many fields, a header keeps apart only one more of each of those that a mail is judged
// by.
constexpr size_t kMostParts = 5'000;
constexpr size_t kMostFields = 20'000;
constexpr std::string_view kTellingFields[] = {
    "Content-Type:",
    "Content-Transfer-Encoding:",
    "Content-Disposition:",
    "MIME-Version:",
    "From:",
    "To:",
    "Cc:",
    "Subject:",
    "Date:",
    "Message-ID:",
};

class Parser {
 public:
  Parser(const Context& context, IStream* stream) : context_(context), reader_(*context, stream), line_(*context) {}

  bool Run(CMimeEntity& root) {
    reader_.SetBinary(false);
    ParseEntity(root);
    root.content_origin_->lines.end = Stretch::kStreamEnd;  // with the epilogue, which is not read
    reader_.Finish();
    return followed_root_header_;
  }

 private:
  // What ended an entity: a delimiter line of one of the multiparts around it, or the end of the input.
  struct Ending {
    size_t multipart;  // its place in `open_`
    bool is_closing;
    Stretch line;
  };
  static constexpr Ending kInputEnd = {size_t(-1), true, {Stretch::kStreamEnd, Stretch::kStreamEnd}};
  using TellingFields = std::bitset<std::size(kTellingFields)>;

  Ending ParseEntity(CMimeEntity& entity) {
    auto header = std::make_unique<HeaderOrigin>();
    auto content = std::make_unique<ContentOrigin>();
    entity.is_unparsed_ = ++parts_ > kMostParts;
    header->lines.begin = reader_.GetPosition();
    std::optional<Ending> ending = entity.is_unparsed_ ? std::nullopt : ParseHeaders(entity, *header);
    header->lines.end = ending ? ending->line.begin : reader_.GetPosition();
    NoteEncoding(entity);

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
    if (entity.is_unparsed_) return TakeRest(*entity.MakeBody());
    if (!entity.IsMultipart()) return ParseText(entity, origin);

    const ULONGLONG body = reader_.GetPosition();
    const bool is_usable = !entity.boundary_.empty() && open_.size() < kDeepestMultipart;
    if (is_usable) {
      if (const std::optional<Ending> first = SkipPreamble(entity.boundary_)) return ParseParts(entity, *first, origin);
      reader_.SeekTo(body);
    }
    reader_.SetBinary(is_usable);
    entity.TreatAsText();
    return ParseLeaf(entity, false);
  }

  // A part may end within its header block.
  std::optional<Ending> ParseHeaders(CMimeEntity& entity, HeaderOrigin& origin) {
    TellingFields told;
    while (true) {
      if (const std::optional<Ending> delimiter = ReadDelimiter()) return delimiter;
      const ULONGLONG begin = reader_.GetPosition();
      if (!line_.Read(reader_)) break;
      if (fields_ >= kMostFields && !IsNewTellingField(line_.text(), &told)) continue;
      const Header header = ParseHeaderLine(line_.text(), *context_);
      if (!header) continue;
      header->excess_ = line_.TakeExcess();
      ++fields_;
      entity.headers_.push_back(header);
      origin.fields.push_back({header, {begin, reader_.GetPosition()}});
    }
    origin.has_empty_line = !reader_.met_end();
    return std::nullopt;
  }

  // Programs that write raw 8-bit text into a header do so in the charset of the mail's text.
  static void NoteEncoding(CMimeEntity& entity) {
    constexpr DWORD kUnicode = 1200;
    const auto is_raw = [](const Header& header) {
      return std::ranges::any_of(header->GetRawValue(), [](char c) { return c & 0x80; });
    };
    if (std::ranges::none_of(entity.headers_, is_raw)) return;
    const std::optional<text::Charset> charset = text::FindCharset(entity.GetCharset());
    if (!charset || charset->family == kUnicode) return;
    for (const Header& header : entity.headers_) header->encoding_ = charset->encoding;
  }

  static bool IsNewTellingField(std::string_view line, TellingFields* told) {
    for (size_t i = 0; i < told->size(); ++i) {
      const size_t colon = kTellingFields[i].size() - 1;
      if (line.size() <= colon || line[colon] != ':' || (*told)[i] || !text::StartsNoCaseAscii(line, kTellingFields[i]))
        continue;
      told->set(i);
      return true;
    }
    return false;
  }

  // Moves behind the first delimiter line of a multipart. Nothing when the part ends before one is found.
  std::optional<Ending> SkipPreamble(const std::string& boundary) {
    const size_t place = open_.size();
    open_.push_back(boundary);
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
    if (place == 0) followed_root_header_ = true;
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

  Ending TakeRest(CStreamOnFile& body) {
    while (!reader_.IsAtEnd()) com::Check(com::WriteAll(&body, reader_.ReadBlock()));
    body.SetLoaded();
    return kInputEnd;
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
    if (open_.empty()) followed_root_header_ = !is_binary && encoding != TransferEncoding::kNone;
    CMimeEntity* const holder = may_hold_files && open_.empty() && !is_binary ? &entity : nullptr;
    return ParseBody(encoding, entity.MakeBody(), holder);
  }

  // Decodes the lines up to the end of the part. The break in front of a delimiter line is not part of the body.
  Ending ParseBody(TransferEncoding encoding, CStreamOnFile* body, CMimeEntity* holder) {
    const com::Ptr<CStreamOnFile> keep(body);  // it moves to another entity when the first file is found
    const std::unique_ptr<CBaseDecoder> decoder = MakeDecoder(encoding, *context_, body);
    std::optional<Ending> ending;
    for (bool first = true; !ending; first = false) {
      while (holder && parts_ < kMostParts && ParseUuencodedFile(*holder)) {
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
    body->SetLoaded();
    return *ending;
  }

  // Takes a block from "begin 644 name" to "end" when one starts here.
  bool ParseUuencodedFile(CMimeEntity& holder) {
    if (!text::StartsNoCaseAscii(reader_.Peek(6), "begin ")) return false;
    const ULONGLONG start = reader_.GetPosition();
    const std::string begin(reader_.ReadLine().substr(0, HeaderLine::kLongest));
    const ULONGLONG data = reader_.GetPosition();
    if (!IsBeginLine(begin) || !IsFirstDataLine(reader_.ReadLine())) {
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
    ++parts_;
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

  static bool IsFirstDataLine(std::string_view line) {
    return IsUuencodedLine(line) || line == "`" || line == " " || text::EqualNoCaseAscii(line, "end");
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

  // Takes the line that starts here when it is a delimiter line of an open multipart, the innermost first. What follows
  // is read in line mode again.
  std::optional<Ending> ReadDelimiter() {
    if (open_.empty() || !reader_.Peek(2).starts_with("--")) return std::nullopt;
    const auto starts_line = [&](const std::string& boundary) {
      return text::StartsNoCaseAscii(reader_.Peek(2 + boundary.size()).substr(2), boundary);
    };
    if (std::none_of(open_.begin(), open_.end(), starts_line)) return std::nullopt;

    const ULONGLONG start = reader_.GetPosition();
    const std::string_view line = reader_.ReadLine().substr(2);
    const size_t length = line.find_last_not_of(" \t") + 1;
    for (size_t i = open_.size(); i-- > 0;) {
      if (!text::StartsNoCaseAscii(line, open_[i])) continue;
      const size_t size = open_[i].size();
      const bool is_closing = line.substr(size).starts_with("--");
      if (length > size + (is_closing ? 2 : 0)) continue;
      reader_.SetBinary(false);
      return Ending{i, is_closing, {start, reader_.GetPosition()}};
    }
    reader_.SeekTo(start);
    return std::nullopt;
  }

  const Context context_;
  CStreamTextReader reader_;
  HeaderLine line_;
  std::vector<std::string> open_;  // boundaries of the multiparts around the current place, the outermost first
  size_t parts_ = 0;
  size_t fields_ = 0;
  bool followed_root_header_ = false;
};

bool ParseMessage(CMimeEntity& root, IStream* stream) {
  return Parser(root.context_, stream).Run(root);
}

}  // namespace mime
