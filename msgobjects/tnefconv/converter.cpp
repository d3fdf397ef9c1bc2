/*
 * Takes a mail through its conversion: it is loaded, its TNEF part is unpacked into a tree of
 * items, and a new mail is built from that tree, the old header and the parts that stood beside.
 * Convert goes the whole way, GetPackitem ends at the tree, and GetMime starts from one. These
 * three and SetMode hold in_use_ while they work, because they share the decoder and the builder,
 * whereas HasTnef takes no lock. Inside, failures travel as exceptions, and com::Guard turns them
 * into result codes at the border.
 */
#include "msgobjects/tnefconv/converter.h"

#include "msgobjects/tnefconv/copy.h"
#include "msgobjects/tnefconv/item.h"
#include "msgobjects/tnefconv/log.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/com/stream.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace tnefconv {
namespace {

void Rewind(IStream& stream) {
  com::Check(stream.Seek(0, STREAM_SEEK_SET, nullptr));
}

// The name of a mail's copies in the archive, without their endings; none while there is no archive.
std::string NewArchiveName(const Settings& settings) {
  // Archive returns early under the same condition, so a file name made from the empty one, such
  // as "-tnef.eml", is not used.
  if (settings.archive_folder.empty()) return {};
  return text::ToUtf8(sys::GuidText(sys::NewGuid()));
}

void SaveStreamToFile(IStream& stream, const std::string& path) {
  HRESULT result = S_OK;
  const auto file = com::Create<IStreamOnFile>(CLSID_StreamOnFile, &result);
  com::Check(result);
  com::Check(file->InitFile(text::FromUtf8(path).c_str(), FILE_APPEND_DATA, FILE_SHARE_WRITE, nullptr, CREATE_ALWAYS,
                            FILE_ATTRIBUTE_NORMAL, nullptr));
  // Starts at the beginning of the source and leaves it there again, so saving a copy does not
  // disturb a later reader of the stream.
  CopyStream(stream, *file.As<IStream>());
}

void Load(IStream& source, CMimeMessage& message) {
  ULONGLONG size = 0;
  com::SizeOf(&source, &size);
  Log().Info("Creating message and loading from source (size = %d)", size);
  // The caller may hand over the stream at any position, even at its end.
  Rewind(source);
  const HRESULT result = message.Load(&source);
  LogOutcome("Creating message and loading from source", result);
  com::Check(result);
}

// Damaged data out of which nothing came: after a success the plug-in leaves no result code.
void CheckForContent(IPackedFile& root) {
  // A result code beside at least one child is let through: the mail is then made from what could
  // be read.
  if (!NumberOf(root, PACKITEM_PROP_RAW_ERROR) || !ChildrenOf(root).empty()) return;
  throw _com_error(E_FAIL, u"The TNEF data is damaged and holds nothing that can be read.");
}

// Of the messages inside, too.
void CheckForAttachments(IPackedFile& message) {
  // One lost attachment ends the whole conversion, as the receiver could not tell that something
  // is missing. GetPackitem does not ask for this check and hands out the tree as it is.
  if (NumberOf(message, PACKITEM_PROP_LACKS_ATTACHMENT)) {
    throw _com_error(E_FAIL, u"The TNEF data is damaged, and an attachment would be lost.");
  }
  for (const com::Ptr<IPackedFile>& child : ChildrenOf(message)) CheckForAttachments(*child);
}

// Takes them out of the message, the last one first.
OtherParts TakePartsBeside(const CMimeEntity& tnef, CMimeMessage& message) {
  OtherParts others;
  // Backwards, because removing a part moves the later ones down while the lower indexes stay
  // right. With a text, the TNEF part and a file, the file goes at 2, the TNEF part is skipped at
  // 1, and the text goes at 0.
  for (size_t i = message.GetChildren().size(); i-- > 0;) {
    const Entity part = message.GetChildren()[i];
    if (part.get() == &tnef) continue;
    (part->GetFileName().empty() ? others.texts : others.files).push_back(part);
    message.RemoveBodyPart(i);
  }
  // The loop collected the parts from last to first, so this brings back the order of the mail.
  std::ranges::reverse(others.files);
  std::ranges::reverse(others.texts);
  return others;
}

// The header goes on to the new mail, but for the fields about the content.
void CopyHeaders(CMimeMessage& from, CMimeMessage& to) {
  // This changes `from`. Convert has found and unpacked the TNEF part by then, which matters where
  // the mail itself is that part: its type then stands in one of these fields.
  Step("Removing unwanted headers", "FAILED", [&] {
    for (const char* name : {"Content-type", "Content-class", "Content-transfer-encoding", "Content-disposition"}) {
      Log().Info("%s header %s", name, from.RemoveHeader(name) ? "removed" : "not found");
    }
  });
  Log().Info("Number of headers retrieved: %d", from.GetHeaders().size());
  Step("Adding previous headers to MIME Message", "FAILED", [&] {
    to.SetRawHeader("X-ORVEL-TNEFCONV", "1.2");
    // The raw value keeps encoded words as they are.
    for (const mime::Header& header : from.GetHeaders()) to.AddRawHeader(header->GetName(), header->GetRawValue());
  });
  to.SetRawHeader("Content-type", "multipart/mixed");
}

// The mail is written also when parts of it failed, so that the archive shows how far it came.
HRESULT WriteMime(const MimeBuilder& builder, IPackedFile& root, CMimeMessage& original, const OtherParts& others,
                  IStream& target) {
  const auto converted = com::Make<CMimeMessage>(builder.context);
  CopyHeaders(original, *converted);
  Log().Info("Converting from PACKITEM to MIME");
  // The result is kept and not thrown, so that saving goes on. If both steps fail, the caller gets
  // this earlier failure.
  const HRESULT built = builder.packitem2mimeEx(root, *converted, others);
  LogOutcome("Converting from PACKITEM to MIME", built);
  Rewind(target);
  const HRESULT saved = converted->Save(&target, false);
  return FAILED(built) ? built : saved;
}

// Tells the plug-in when its items are no longer needed for the mail.
struct CleanUp {
  IUnpackingPlugin& decoder;
  IPackedFile& root;
  // Runs also when a conversion throws. It holds mere references, so it must be declared after the
  // pointer to the root item, which then outlives it.
  ~CleanUp() { decoder.CleanPFI(&root); }
};

// Runs an operation and reports its end. By then everything that it held is free again: the log may need a file handle
// where too few of them were the reason.
template <class Run>
HRESULT Report(const char* operation, Run run) {
  // The error is logged in the catch block, after `run` has been left, and then thrown on to Guard
  // for the result code. Exceptions of other types reach Guard without this line in the log.
  return com::Guard([&] {
    try {
      run();
    } catch (const _com_error& error) {
      Log().Error("%s...FAILED [0x%X] %S", operation, error.Error(), com::ReasonOf(error));
      throw;
    }
    Log().Info("%s...SUCCESS", operation);
    return S_OK;
  });
}

}  // namespace

HRESULT CTnefconvImpl::SetMode(TCVMODE mode) {
  if (mode != TCVMODE_IIS && mode != TCVMODE_EXCHANGE) return E_INVALIDARG;
  // Waits for a running conversion, so the mode cannot change in the middle of a mail.
  const std::lock_guard hold(in_use_);
  builder_.mode = mode;
  return S_OK;
}

HRESULT CTnefconvImpl::Convert(IStream* source, IStream* target) {
  // Nothing to read and nowhere to write counts as done, while one stream without the other is an
  // error.
  if (!source && !target) return S_OK;
  if (!source || !target) return E_INVALIDARG;
  const std::lock_guard hold(in_use_);
  LogSeparator();
  Log().Info("Converting from TNEF to MIME%s", host_);
  return Report("Converting from TNEF to MIME", [&] {
    CheckLoaded();
    const std::string archive_name = NewArchiveName(settings_);
    // Before loading, so the archive has the mail even if it turns out to be unreadable.
    Archive("TNEF", *source, archive_name + "-tnef.eml");
    const auto original = com::Make<CMimeMessage>(builder_.context);
    Load(*source, *original);

    // A reference into `original`, which must live as long as it is used. TakePartsBeside
    // recognizes the part by this address and leaves it in place.
    CMimeEntity& tnef = FindTnefPart(*original);
    const com::Ptr<IPackedFile> root = CreateRootItem(tnef);
    const CleanUp clean_up{*decoder_, *root};
    tnef2packitem(*decoder_, *root, settings_.maximum_bytes);
    // Both checks come before WriteMime, so the target is still untouched when they fail.
    CheckForContent(*root);
    CheckForAttachments(*root);
    const HRESULT result = WriteMime(builder_, *root, *original, TakePartsBeside(tnef, *original), *target);
    // Before the result is checked, or a mail that failed in part would not reach the archive.
    Archive("MIME", *target, archive_name + "-MIME.eml");
    com::Check(result);
  });
}

HRESULT CTnefconvImpl::HasTnef(IStream* source) const {
  if (!source) return E_INVALIDARG;
  // Looking for the part takes the MIME context but not the decoder, so the load status counts
  // here only when the context is missing.
  if (!builder_.context) return load_status_;
  return com::Guard([&] {
    const auto message = com::Make<CMimeMessage>(builder_.context);
    Load(*source, *message);
    // S_FALSE is a success code too: callers have to compare with S_OK, as SUCCEEDED holds for
    // both answers.
    return HasTnefPart(*message) ? S_OK : S_FALSE;
  });
}

HRESULT CTnefconvImpl::GetPackitem(IStream* source, IPackedFile** root) {
  if (!source || !root) return E_POINTER;
  *root = nullptr;
  const std::lock_guard hold(in_use_);
  LogSeparator();
  Log().Info("Converting from TNEF to PACKITEM%s", host_);
  return Report("Converting from TNEF to PACKITEM", [&] {
    CheckLoaded();
    Archive("TNEF", *source, NewArchiveName(settings_) + "-tnef.eml");
    const auto message = com::Make<CMimeMessage>(builder_.context);
    Load(*source, *message);

    const com::Ptr<IPackedFile> item = CreateRootItem(FindTnefPart(*message));
    const CleanUp clean_up{*decoder_, *item};
    // Handed out before the unpacking, so the caller has the item even if that fails.
    com::Give(item.get(), root);
    tnef2packitem(*decoder_, *item, settings_.maximum_bytes, true);
    // GetMime gets nothing but the item, so what the new mail needs from the old header has to be
    // put there.
    HeadersInPackitem(*item, *message);
  });
}

HRESULT CTnefconvImpl::GetMime(IPackedFile* root, IStream* target) {
  if (!root || !target) return E_POINTER;
  const std::lock_guard hold(in_use_);
  LogSeparator();
  Log().Info("Converting from PACKITEM to MIME%s", host_);
  // Building needs no decoder, so there is no CheckLoaded here.
  return Report("Converting from PACKITEM to MIME", [&] { com::Check(builder_.buildmsgEx(*root, *target)); });
}

void CTnefconvImpl::CheckLoaded() const {
  if (SUCCEEDED(load_status_)) return;
  Log().Error("Conversion cannot be done because there was an error loading decoders. [0x%X]", load_status_);
  throw _com_error(load_status_);
}

// A copy that fails does not keep the mail from being converted.
void CTnefconvImpl::Archive(const char* kind, IStream& stream, const std::string& file) const {
  if (settings_.archive_folder.empty()) return;
  Log().Info("Debug archiving enabled");
  Log().Info("Saving %s message to file", kind);
  const std::string path = sys::JoinPath(settings_.archive_folder, file);
  sys::MakeFolder(settings_.archive_folder);
  // Turns an exception into a result, which ends as a warning in the log.
  const HRESULT result = com::Guard([&] {
    SaveStreamToFile(stream, path);
    return S_OK;
  });
  if (FAILED(result)) return Log().Warning("Saving %s message to file...FAILED", kind);
  Log().Info("Saving %s message to file...SUCCESS", kind);
  Log().Info("Name: %s", path);
}

}  // namespace tnefconv
