#include "platform/smtp/mail_file.h"

#include <memory>

#include "platform/com/error.h"
#include "platform/com/last_error.h"
#include "platform/system/bare_guid.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

constexpr ULONG kPiece = 64 * 1024;

}  // namespace

std::string NewFileName() {
  return text::ToUtf8(sys::BareGuidText(sys::NewGuid()));
}

void ReadInPieces(IStream* message, const std::function<void(std::string_view piece)>& use) {
  com::Check(message->Seek(0, STREAM_SEEK_SET, nullptr));
  const auto piece = std::make_unique_for_overwrite<char[]>(kPiece);
  for (;;) {
    ULONG size = 0;
    com::Check(message->Read(piece.get(), kPiece, &size));
    if (size == 0) return;
    use({piece.get(), size});
  }
}

HRESULT MailFile::Write(const std::string& folder, DWORD mode, std::string_view head, IStream* message) {
  if (!message) return E_POINTER;
  return com::Guard([&] {
    if (!file_.Open(folder, mode) || !file_.file().Write(head)) return com::LastResult();
    ReadInPieces(message, [&](std::string_view piece) {
      if (!file_.file().Write(piece)) throw _com_error(com::LastResult());
    });
    return S_OK;
  });
}

HRESULT MailFile::TakePlace(const std::string& path, bool replace) {
  return file_.TakePlace(path, replace) ? S_OK : com::LastResult();
}

HRESULT MailFile::TakePlaceUnflushed(const std::string& path) {
  return file_.TakePlaceUnflushed(path) ? S_OK : com::LastResult();
}

}  // namespace smtp
