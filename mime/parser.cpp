#include "mime/parser.h"

#include "mime/errors.h"
#include "mime/header_parser.h"
#include "platform/text/compare.h"

namespace mime {

// A multipart deeper than this is read as text, so that a mail's own nesting cannot exhaust the stack.
constexpr size_t kDeepestMultipart = 200;

class Parser {
 public:
  Parser(const Context& context, IStream* stream) : context_(context), reader_(*context, stream) {}

  bool Run(CMimeEntity& root) {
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
    reader_.SetBinary(false);
    ParseHeaders(reader_, context_, entity.headers_);
    if (!entity.IsMultipart()) return ParseLeaf(entity);

    const ULONGLONG body = reader_.GetPosition();
    const bool is_usable = !entity.boundary_.empty() && open_.size() < kDeepestMultipart;
    if (is_usable && SkipPreamble(entity.boundary_)) return ParseParts(entity);
    if (is_usable) reader_.SeekTo(body);
    reader_.SetBinary(is_usable);
    entity.TreatAsText();
    return ParseBody(TransferEncoding::kNone, entity.MakeBody());
  }

  // Moves behind the first delimiter line of a multipart. False when the part ends before one is found.
  bool SkipPreamble(const std::string& boundary) {
    open_.push_back(boundary);
    std::optional<Ending> delimiter;
    do {
      delimiter = SkipToDelimiter();
    } while (delimiter && delimiter->multipart == open_.size() - 1 && delimiter->is_closing);
    const bool found = delimiter && delimiter->multipart == open_.size() - 1;
    if (!found) open_.pop_back();
    return found;
  }

  Ending ParseParts(CMimeEntity& entity) {
    const size_t place = open_.size() - 1;
    if (place == 0) followed_root_header_ = true;
    Ending ending;
    do {
      entity.children_.push_back(std::make_shared<CMimeEntity>(context_, &entity));
      ending = ParseEntity(*entity.children_.back());
    } while (ending.multipart == place && !ending.is_closing);
    open_.pop_back();
    if (ending.multipart != place || open_.empty()) return ending;
    return SkipToDelimiter().value_or(kInputEnd);  // the epilogue
  }

  Ending ParseLeaf(CMimeEntity& entity) {
    const TransferEncoding encoding = entity.GetTransferEncoding();
    reader_.SetBinary(encoding == TransferEncoding::kBinary);
    const bool is_copied = encoding == TransferEncoding::kNone || encoding == TransferEncoding::kBinary;
    if (open_.empty()) followed_root_header_ = !is_copied;
    const bool may_hold_files = open_.empty() && encoding != TransferEncoding::kBinary;
    return ParseBody(encoding, entity.MakeBody(), may_hold_files ? &entity : nullptr);
  }

  // Decodes the lines up to the end of the part. The break in front of a delimiter line is not part of the body.
  // `holder` is set for a plain text in which uuencoded files may stand; they become its attachments.
  Ending ParseBody(TransferEncoding encoding, CStreamOnFile* body, CMimeEntity* holder = nullptr) {
    const com::Ptr<CStreamOnFile> keep(body);  // the body moves to another entity when the first file is found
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
    const auto is_octal = [](char c) { return c >= '0' && c <= '7'; };
    const bool is_begin = begin.size() > 10 && std::all_of(&begin[6], &begin[9], is_octal) && begin[9] == ' ';
    const ULONGLONG data = reader_.GetPosition();
    if (!is_begin || !IsFirstDataLine(reader_.ReadLine())) {
      reader_.SeekTo(start);
      return false;
    }
    reader_.SeekTo(data);

    const Entity file = holder.AddAttachment("application/octet-stream",
                                             context_->DecodeHeaderValue(std::string_view(begin).substr(10)), false);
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

  static bool IsFirstDataLine(std::string_view line) {
    return IsUuencodedLine(line) || line == "`" || line == " " || text::EqualNoCaseAscii(line, "end");
  }

  static bool StartsNoCase(std::string_view text, std::string_view start) {
    return text::EqualNoCaseAscii(text.substr(0, start.size()), start);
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

  // Takes the line that starts here when it is a delimiter line of an open multipart, the innermost first.
  std::optional<Ending> ReadDelimiter() {
    if (open_.empty() || !reader_.Peek(2).starts_with("--")) return std::nullopt;
    for (size_t i = open_.size(); i-- > 0;) {
      const std::string& boundary = open_[i];
      if (!StartsNoCase(reader_.Peek(2 + boundary.size()).substr(2), boundary)) continue;
      const ULONGLONG start = reader_.GetPosition();
      std::string_view rest = reader_.ReadLine().substr(2 + boundary.size());
      const bool is_closing = rest.starts_with("--");
      if (is_closing) rest.remove_prefix(2);
      if (rest.find_first_not_of(" \t") == rest.npos) return Ending{i, is_closing};
      reader_.SeekTo(start);
    }
    return std::nullopt;
  }

  const Context context_;
  CStreamTextReader reader_;
  std::vector<std::string> open_;  // boundaries of the multiparts around the current place, the outermost first
  bool followed_root_header_ = false;
};

bool ParseMessage(CMimeEntity& root, IStream* stream) {
  return Parser(root.context_, stream).Run(root);
}

}  // namespace mime
