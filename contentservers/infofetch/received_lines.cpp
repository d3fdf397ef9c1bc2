#include "contentservers/infofetch/received_lines.h"

#include "platform/text/compare.h"

namespace infofetch {
namespace {

constexpr std::string_view kLineEnd = "\r\n";
constexpr std::string_view kHeaderEnd = "\r\n\r\n";
constexpr std::string_view kReceived = "\r\nreceived:";

// Reads up to the empty line, the first zero byte or the end of the message.
HRESULT ReadHeader(IStream* message, std::string* header) {
  message->Seek(0, STREAM_SEEK_SET, nullptr);
  char part[16384];
  while (true) {
    ULONG size = 0;
    const HRESULT result = message->Read(part, sizeof part, &size);
    if (FAILED(result)) return result;
    const std::string_view text(part, std::find(part, part + size, '\0') - part);
    const size_t searched = header->size() - std::min(header->size(), kHeaderEnd.size() - 1);
    header->append(text);
    const size_t end = header->find(kHeaderEnd, searched);
    if (end != header->npos) header->resize(end);
    if (end != header->npos || text.size() < sizeof part) return result;
  }
}

// Lines that begin with white space belong to the one before.
size_t FindLineEnd(std::string_view header, size_t at) {
  while ((at = header.find(kLineEnd, at)) != header.npos) {
    const size_t next = at + kLineEnd.size();
    if (next == header.size() || (header[next] != ' ' && header[next] != '\t')) return at;
    at = next;
  }
  return header.size();
}

}  // namespace

HRESULT ReadReceivedLines(IStream* message, std::vector<std::string>* lines) {
  std::string header;
  const HRESULT result = ReadHeader(message, &header);
  if (FAILED(result)) return result;
  header = text::ToLowerAscii("\r\n" + header);
  for (size_t at = 0; (at = header.find(kReceived, at)) != header.npos;) {
    const size_t start = at + kLineEnd.size();
    at = FindLineEnd(header, start);
    lines->push_back(header.substr(start, at - start));
  }
  return result;
}

}  // namespace infofetch
