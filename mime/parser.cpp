#include "mime/parser.h"

#include "mime/header_parser.h"

namespace mime {

// A multipart deeper than this is read as text, so that a mail's own nesting cannot exhaust the stack.
constexpr size_t kDeepestMultipart = 200;

class Parser {
 public:
  Parser(const Context& context, IStream* stream) : context_(context), reader_(*context, stream) {}

  bool Run(CMimeEntity& root) {
    reader_.SetBinary(false);
    ParseEntity(root);
    reader_.Finish();
    return followed_root_header_;
  }

 private:
  // What ended an entity: a delimiter line of one of the multiparts around it, or the end of the input.
  struct Ending {
    size_t multipart;  // its place in `open_`
    bool is_closing;
  };
  static constexpr Ending kInputEnd = {size_t(-1), true};

  Ending ParseEntity(CMimeEntity& entity) {
    if (const std::optional<Ending> delimiter = ParseHeaders(entity)) return *delimiter;
    if (!entity.IsMultipart()) return ParseLeaf(entity, true);

    const ULONGLONG body = reader_.GetPosition();
    const bool is_usable = !entity.boundary_.empty() && open_.size() < kDeepestMultipart;
    if (is_usable && SkipPreamble(entity.boundary_)) return ParseParts(entity);
    if (is_usable) reader_.SeekTo(body);
    reader_.SetBinary(is_usable);
    entity.TreatAsText();
    return ParseLeaf(entity, false);
  }

  // A part may end within its header block.
  std::optional<Ending> ParseHeaders(CMimeEntity& entity) {
    while (true) {
      if (const std::optional<Ending> delimiter = ReadDelimiter()) return delimiter;
      if (!ReadHeaderLine(reader_, line_)) return std::nullopt;
      if (Header header = ParseHeaderLine(line_, *context_)) entity.headers_.push_back(std::move(header));
    }
  }

  // Moves behind the first delimiter line of a multipart. False when the part ends before one is found.
  bool SkipPreamble(const std::string& boundary) {
    const size_t place = open_.size();
    open_.push_back(boundary);
    std::optional<Ending> delimiter;
    do {
      delimiter = SkipToDelimiter();
    } while (delimiter && delimiter->multipart == place && delimiter->is_closing);
    if (delimiter && delimiter->multipart == place) return true;
    open_.pop_back();
    return false;
  }

  Ending ParseParts(CMimeEntity& entity) {
    const size_t place = open_.size() - 1;
    if (place == 0) followed_root_header_ = true;
    Ending ending;
    do {
      entity.children_.push_back(com::Make<CMimeEntity>(context_, &entity));
      ending = ParseEntity(*entity.children_.back());
    } while (ending.multipart == place && !ending.is_closing);
    open_.pop_back();
    if (ending.multipart != place || open_.empty()) return ending;
    return SkipToDelimiter().value_or(kInputEnd);  // the epilogue
  }

  // In a plain text that is the whole mail uuencoded files may stand; they become its attachments.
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
    return *ending;
  }

  // Takes a block from "begin 644 name" to "end" when one starts here.
  bool ParseUuencodedFile(CMimeEntity& holder) {
    if (!StartsNoCase(reader_.Peek(6), "begin ")) return false;
    const ULONGLONG start = reader_.GetPosition();
    const std::string begin(reader_.ReadLine());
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
      return StartsNoCase(reader_.Peek(2 + boundary.size()).substr(2), boundary);
    };
    if (std::none_of(open_.begin(), open_.end(), starts_line)) return std::nullopt;

    const ULONGLONG start = reader_.GetPosition();
    const std::string_view line = reader_.ReadLine().substr(2);
    const size_t length = line.find_last_not_of(" \t") + 1;
    for (size_t i = open_.size(); i-- > 0;) {
      if (!StartsNoCase(line, open_[i])) continue;
      const size_t size = open_[i].size();
      const bool is_closing = line.substr(size).starts_with("--");
      if (length > size + (is_closing ? 2 : 0)) continue;
      reader_.SetBinary(false);
      return Ending{i, is_closing};
    }
    reader_.SeekTo(start);
    return std::nullopt;
  }

  const Context context_;
  CStreamTextReader reader_;
  std::string line_;               // of a header
  std::vector<std::string> open_;  // boundaries of the multiparts around the current place, the outermost first
  bool followed_root_header_ = false;
};

bool ParseMessage(CMimeEntity& root, IStream* stream) {
  return Parser(root.context_, stream).Run(root);
}

}  // namespace mime
