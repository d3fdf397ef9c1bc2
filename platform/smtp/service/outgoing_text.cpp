#include "platform/smtp/service/outgoing_text.h"

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/service/mail_text.h"
#include "platform/text/compare.h"

namespace smtp {
namespace {

// Passes a mail through, piece by piece, but for the fields of some names in its header. An empty piece is the end.
class FieldRemover {
 public:
  explicit FieldRemover(std::vector<std::string_view> names)
      : names_(std::move(names)), is_in_header_(!names_.empty()) {}
  std::string Pass(std::string_view piece);

 private:
  void JudgeLine();

  static constexpr size_t kLineStart = 1000;  // enough of a line to know its field

  const std::vector<std::string_view> names_;
  bool is_in_header_;
  bool is_removing_ = false;  // the field to which the line belongs
  bool is_judged_ = false;    // the line
  std::string line_;          // what of it was not passed on yet
};

std::string FieldRemover::Pass(std::string_view piece) {
  std::string text;
  const bool is_end = piece.empty();
  while (is_in_header_ && (!piece.empty() || (is_end && !line_.empty()))) {
    const size_t size = is_end ? 0 : std::min(piece.find('\n'), piece.size() - 1) + 1;
    line_ += piece.substr(0, size);
    piece.remove_prefix(size);
    const bool is_whole = is_end || line_.ends_with('\n');
    if (!is_judged_ && !is_whole && line_.size() < kLineStart) break;
    if (!is_judged_) JudgeLine();
    if (!is_removing_) text += line_;
    line_.clear();
    is_judged_ = !is_whole;
  }
  return text += piece;
}

void FieldRemover::JudgeLine() {
  if (line_.front() == ' ' || line_.front() == '\t') return;
  const std::string_view start = std::string_view(line_).substr(0, kLineStart);
  is_in_header_ = start != "\r\n";
  const std::string_view name = text::Trim(start.substr(0, start.find(':')));
  is_removing_ = std::ranges::any_of(names_, [&](std::string_view each) { return text::EqualNoCaseAscii(name, each); });
}

// Some servers take a lone CR for the end of a line, and one with a dot for the end of the mail. An empty piece is the
// end.
class LoneCrs {
 public:
  std::string Defuse(std::string_view piece) {
    std::string text = std::string(holds_cr_, '\r').append(piece);
    holds_cr_ = piece.ends_with('\r');
    if (holds_cr_) text.pop_back();
    for (size_t at = 0; (at = text.find('\r', at)) != text.npos; ++at) {
      const char before = at > 0 ? text[at - 1] : last_, after = text[at + 1];
      if (after == '.' || (before == '.' && after != '\n')) text[at] = ' ';
    }
    if (!text.empty()) last_ = text.back();
    return text;
  }

 private:
  bool holds_cr_ = false;  // of which it is not known yet what follows
  char last_ = '\n';       // that was passed on
};

}  // namespace

com::Ptr<IStream> MakeOutgoingText(IStream* content, const FieldChanges& changes) {
  const com::Ptr<IStream> copy = com::NewTemporaryStream();
  com::Check(com::WriteAll(copy.get(), changes.added));
  LineEnds line_ends;
  LoneCrs lone_crs;
  FieldRemover remover(changes.removed);
  const auto write = [&](std::string_view text) { com::Check(com::WriteAll(copy.get(), text)); };
  const auto write_fields = [&](std::string_view text) {
    if (!text.empty()) write(remover.Pass(text));
  };
  ReadInPieces(content, [&](std::string_view piece) { write_fields(lone_crs.Defuse(line_ends.Complete(piece))); });
  write_fields(lone_crs.Defuse({}));
  write(remover.Pass({}));
  return copy;
}

}  // namespace smtp
