// Hiding a mail's address fields under private names, and bringing them back.
#include <limits>

#include "msgobjects/msgtools/debug_log.h"
#include "msgobjects/msgtools/msgtools.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace {

using msgtools::Log;

constexpr std::u16string_view kPrivatePrefix = u"x-orvel-ql-";
constexpr std::u16string_view kFields[] = {u"Sender", u"From", u"To", u"CC"};

void MakeText(_Stream* stream) {
  stream->SetPosition(0);
  stream->SetType(ado::StreamType::kText);
  stream->SetCharset(u"us-ascii");
}

void Overwrite(_Stream* stream, LONG position, std::u16string_view text) {
  MakeText(stream);
  stream->SetPosition(position);
  stream->WriteText(text);
  stream->Flush();
}

// Where the first line of the header begins that starts with `start`, in lower case, but not with `exception`.
std::optional<LONG> FindLine(_Stream* stream, std::u16string_view start, std::u16string_view exception = {}) {
  MakeText(stream);
  for (;;) {
    const LONGLONG position = stream->Position();
    if (position > std::numeric_limits<LONG>::max()) return std::nullopt;
    const std::u16string line = text::ToLowerAscii(stream->ReadText());
    if (line.starts_with(start) && (exception.empty() || !line.starts_with(exception))) return LONG(position);
    if (line.empty()) return std::nullopt;
  }
}

// "x-orvel-ql-from:" for "From".
std::u16string HiddenStart(std::u16string_view name) {
  return std::u16string(kPrivatePrefix).append(text::ToLowerAscii(name)).append(u":");
}

void HideField(_Stream* stream, std::u16string_view name) {
  const std::u16string hidden = HiddenStart(name);
  const std::u16string start = hidden.substr(kPrivatePrefix.size());
  const std::u16string blank = start + std::u16string(kPrivatePrefix.size(), ' ');
  Log("hideEmailHeader...");
  Log("hiding[%S]", text::ToLowerAscii(name));
  if (const auto line = FindLine(stream, start, blank)) {
    Log("Shifting stream...");
    com::Check(stmPositiveShiftBy(stream, *line, LONG(kPrivatePrefix.size())));
    Log("Shifting stream...ok");
    Overwrite(stream, *line, hidden);
  }
  Log("hideEmailHeader...ok");
}

void RestoreField(_Stream* stream, std::u16string_view name) {
  const std::u16string hidden = HiddenStart(name);
  Log("unhideEmailHeader...");
  Log("unhiding[%S]", hidden.substr(0, hidden.size() - 1));
  if (const auto line = FindLine(stream, hidden)) {
    std::u16string restored(name);
    restored.append(u":").resize(hidden.size(), ' ');
    Overwrite(stream, *line, restored);
    com::Check(stmNegativeShiftBy(stream, *line + LONG(hidden.size()), LONG(kPrivatePrefix.size())));
  }
  Log("unhideEmailHeader...ok");
}

}  // namespace

HRESULT hideEmailHeaders(IMessage* message) {
  if (!message) return E_POINTER;
  return com::Guard([&] {
    Log("hideEmailHeaders...");
    const com::Ptr<_Stream> stream = message->GetStream();
    for (const std::u16string_view field : kFields) HideField(stream.get(), field);
    Log("hideEmailHeaders...ok");
    return E_NOTIMPL;
  });
}

HRESULT unhideEmailHeaders(IMessage* message) {
  if (!message) return E_POINTER;
  return com::Guard([&] {
    Log("unhideEmailHeaders...");
    message->SetMimeFormatted(true);
    Log("GetStream...");
    const com::Ptr<_Stream> stream = message->GetStream();
    for (const std::u16string_view field : kFields) RestoreField(stream.get(), field);
    Log("unhideEmailHeaders...ok");
    return E_NOTIMPL;
  });
}
