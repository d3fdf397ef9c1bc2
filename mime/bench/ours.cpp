// The benchmark's work through our own MIME objects.
#include "mime/bench/libraries.h"
#include "mime/mimeobj/mimeobj.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace mime_bench {
namespace {

using com::Check;
using com::Ptr;

// The initializer of a local static runs on the first call only, so one context serves all mails
// of the process.
DWORD TheContext() {
  static const DWORD context = [] {
    DWORD id = 0;
    Check(InitA(sys::TempFolder().c_str(), &id));
    return id;
  }();
  return context;
}

void ReadBodies(const Ptr<IMimeEntity>& entity) {
  Ptr<IMimeEntityCollection> children;
  Check(entity->get_Children(children.Out()));
  LONG count = 0;
  Check(children->get_Length(&count));
  for (LONG i = 0; i < count; ++i) {
    Ptr<IMimeEntity> child;
    Check(children->get_Item(i, child.Out()));
    ReadBodies(child);
  }
  Ptr<IUnknown> data;
  // S_FALSE is a success code, so Check lets it through; here it means that there is no body to
  // read.
  if (Check(entity->GetData(data.Out())) == S_FALSE) return;
  const Ptr<IStream> stream = data.As<IStream>();
  // Shared by all levels of the recursion, which would otherwise each take 64 KB of stack. The
  // bytes are thrown away.
  static char buffer[64 * 1024];
  ULONG read = 0;
  do {
    Check(stream->Read(buffer, sizeof buffer, &read));
  } while (read > 0);
}

}  // namespace

void RewriteWithOurs(const std::string& from, const std::string& to) {
  Ptr<IStream> source, target;
  Check(com::OpenFileStream(from, {}, &source));
  Ptr<IMimeMessage> message;
  Check(CreateMimeMessage(TheContext(), message.Out()));
  Check(message->Load(source.get()));
  const Ptr<IMimeEntity> root = message.As<IMimeEntity>();
  ReadBodies(root);
  Check(root->SetHeader("Subject", text::FromUtf8(kSubject).c_str()));
  // The check of the generated mails writes each one to the same name, so an existing file has to
  // be replaced.
  Check(com::OpenFileStream(to, {.disposition = sys::Disposition::kCreateAlways, .write = true}, &target));
  Check(message->Save(target.get(), VARIANT_FALSE));
}

}  // namespace mime_bench
