#include "platform/smtp/mail_file.h"

#include "platform/com/error.h"
#include "platform/system/guid.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

constexpr ULONG kPiece = 64 * 1024;

HRESULT LastResult() {
  return HRESULT_FROM_WIN32(sys::LastError());
}

}  // namespace

std::string NewFileName() {
  return text::ToUtf8(sys::GuidText(sys::NewGuid())).substr(1, 36);
}

HRESULT MailFile::Write(const std::string& folder, DWORD mode, std::string_view head, IStream* message) {
  if (!message) return E_POINTER;
  return com::Guard([&] {
    if (!file_.Open(folder, mode) || !file_.file().Write(head)) return LastResult();
    com::Check(message->Seek(0, STREAM_SEEK_SET, nullptr));
    std::string piece(kPiece, '\0');
    for (;;) {
      ULONG size = 0;
      com::Check(message->Read(piece.data(), kPiece, &size));
      if (size == 0) return S_OK;
      if (!file_.file().Write(piece.data(), size)) return LastResult();
    }
  });
}

HRESULT MailFile::TakePlace(const std::string& path, bool replace) {
  return file_.TakePlace(path, replace) ? S_OK : LastResult();
}

}  // namespace smtp
