/*
 * Gathers a header line and its continuation lines into one text and makes a field of it. Read
 * settles name and colon on the first line before Unfold appends the following ones. The text
 * stays within kLongest bytes, and what overflows goes to a stream on file that TakeExcess hands
 * over. ParseHeaderLine then works on a line that Read has filled.
 */
#include "mime/header_parser.h"

#include "platform/text/starts.h"

namespace mime {
namespace {

bool IsBlank(char c) {
  return c == ' ' || c == '\t';
}

// Drops the comments, which may nest. Parentheses in quotes, escaped ones and an unmatched ")" stay.
std::string WithoutComments(std::string_view value) {
  std::string result;
  size_t depth = 0;
  bool quoted = false;
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    const bool escaped = i > 0 && value[i - 1] == '\\';
    // A quote inside a comment is plain text, or a lone one there would hide the closing
    // parenthesis.
    if (depth == 0 && c == '"') quoted = !quoted;
    // "a (b (c) d) e" takes depth through 1, 2, 1, 0 and leaves "a  e", with both outer blanks.
    if (!quoted && !escaped && c == '(') {
      ++depth;
    } else if (!quoted && !escaped && c == ')' && depth > 0) {
      --depth;
    } else if (depth == 0) {
      result += c;
    }
  }
  return result;
}

}  // namespace

bool HeaderLine::Read(CStreamTextReader& reader) {
  text_.clear();
  excess_.Reset();
  excess_writer_.reset();
  AppendLine(reader);
  FindName();
  if (text_.empty() || reader.met_end()) return false;
  Unfold(reader);
  return true;
}

// It stands on the first line whole. Blanks before the colon are an old form, which mail servers mend.
void HeaderLine::FindName() {
  colon_ = text_.find(':');
  const std::string_view name = text().substr(0, colon_);
  // For an empty or blank name the search gives npos, and adding 1 wraps it to 0. "Subject : x"
  // has its colon at 8 but a name size of 7.
  name_size_ = name.find_last_not_of(" \t") + 1;
  const auto is_of_name = [](char c) { return c >= 33 && c <= 126; };
  if (name_size_ == 0 || !std::all_of(name.begin(), name.begin() + name_size_, is_of_name)) colon_ = text_.npos;
}

com::Ptr<IStream> HeaderLine::TakeExcess() {
  // The writer is lazy, so bytes may still wait in it.
  if (excess_) excess_writer_->Flush();
  return std::move(excess_);
}

void HeaderLine::AppendLine(CStreamTextReader& reader) {
  CStreamTextReader::Piece piece;
  do {
    piece = reader.ReadPiece();
    // After the first overflow the text takes nothing more: Unfold may have shortened it by a tab,
    // and later bytes would then slip in ahead of those in the excess.
    const size_t room = excess_ ? 0 : kLongest - text_.size();
    text_ += piece.bytes.substr(0, room);
    if (piece.bytes.size() > room) AddExcess(piece.bytes.substr(room));
  } while (!piece.ends_line);
}

// Appends the continuation lines that follow.
void HeaderLine::Unfold(CStreamTextReader& reader) {
  while (!reader.IsAtEnd() && IsBlank(reader.Peek(1).front())) {
    const size_t start = text_.size();
    // The text drops line breaks, but the excess keeps them. A text that is exactly full sends the
    // whole next line there, so the break goes first.
    if (excess_ || start == kLongest) AddExcess("\r\n");
    AppendLine(reader);
    const size_t length = text_.size() - start;
    if (length > 0 && text_[start] == '\t') {
      // A folding tab becomes a blank only between two non-blanks: "a" and "\tb" give "a b", and
      // so do "a " and "\tb". Read has returned already for an empty first line, so start - 1 is
      // valid.
      const bool needs_blank = length > 1 && !IsBlank(text_[start - 1]) && !IsBlank(text_[start + 1]);
      text_.replace(start, 1, needs_blank ? " " : "");
    }
  }
}

void HeaderLine::AddExcess(std::string_view bytes) {
  if (!excess_) {
    excess_ = com::Make<CStreamOnFile>(context_);
    excess_writer_ = std::make_unique<CLazyStreamWriter>(context_, excess_.get());
  }
  excess_writer_->Write(bytes);
}

Header ParseHeaderLine(const HeaderLine& line, const CUtils& context) {
  if (!line.is_field()) return nullptr;
  std::string_view value = line.value();
  // One blank belongs to the form of the field; further ones are part of the value.
  if (!value.empty() && IsBlank(value.front())) value.remove_prefix(1);
  std::string uncommented;
  if (value.find('(') != value.npos && text::StartsNoCaseAscii(line.name(), "content-")) {
    // The value is a view into this string, which is declared outside the block to live until the
    // field is made.
    value = uncommented = WithoutComments(value);
  }
  return com::Make<CHeaderField>(context, line.name(), value);
}

}  // namespace mime
