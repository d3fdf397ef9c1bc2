#include "contentservers/infofetch/received_lines.h"

#include "platform/text/compare.h"
#include "platform/text/starts.h"

namespace infofetch {
namespace {

constexpr std::string_view kLineEnd = "\r\n";
constexpr std::string_view kReceived = "received:";
constexpr size_t kPart = 16384;

// Takes a header line by line and keeps what belongs to Received lines. A long line comes in several pieces.
class Collector {
 public:
  void Add(std::string_view piece, bool ends_line) {
    const bool is_folded = piece.starts_with(' ') || piece.starts_with('\t');
    if (at_line_start_ && !is_folded) {
      keeps_ = text::StartsNoCaseAscii(piece, kReceived);
    }
    if (keeps_) lines_ += text::ToLowerAscii(piece);
    if (keeps_ && ends_line) lines_ += kLineEnd;
    at_line_start_ = ends_line;
  }
  bool at_line_start() const { return at_line_start_; }
  std::string Take() { return std::move(lines_); }

 private:
  std::string lines_;
  bool at_line_start_ = true;
  bool keeps_ = false;
};

// Adds the whole lines and takes them from the text. False when the last one is the empty line behind the header.
bool AddLines(std::string* text, Collector* lines) {
  const std::string_view view = *text;
  size_t start = 0;
  for (size_t end; (end = view.find(kLineEnd, start)) != view.npos; start = end + kLineEnd.size()) {
    if (end == start && lines->at_line_start()) return false;
    lines->Add(view.substr(start, end - start), true);
  }
  // The last byte may begin a line end.
  if (view.size() - start > kPart) {
    lines->Add(view.substr(start, view.size() - start - 1), false);
    start = view.size() - 1;
  }
  text->erase(0, start);
  return true;
}

}  // namespace

HRESULT ReadReceivedLines(IStream* message, std::string* lines) {
  message->Seek(0, STREAM_SEEK_SET, nullptr);
  Collector received;
  std::string text;  // what is read and not added yet
  HRESULT result;
  while (true) {
    char part[kPart];
    ULONG size = 0;
    result = message->Read(part, sizeof part, &size);
    if (FAILED(result)) return result;
    const char* const end = part + strnlen(part, size);
    text.append(part, end - part);
    if (!AddLines(&text, &received)) break;
    if (end != part + kPart) {
      received.Add(text, true);
      break;
    }
  }
  *lines = received.Take();
  return result;
}

std::string_view TakeReceivedLine(std::string_view* lines) {
  size_t end = 0;
  do {
    end = lines->find(kLineEnd, end) + kLineEnd.size();
  } while (end < lines->size() && ((*lines)[end] == ' ' || (*lines)[end] == '\t'));
  const std::string_view line = lines->substr(0, end - kLineEnd.size());
  lines->remove_prefix(end);
  return line;
}

}  // namespace infofetch
