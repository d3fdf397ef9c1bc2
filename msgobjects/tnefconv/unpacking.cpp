/*
 * Finds the TNEF part of a mail and has the plug-in unpack it into a tree of items. CreateRootItem
 * wraps the data of such a part in the root that tnef2packitem works on; there TreeUnpacker keeps
 * a queue of messages still to be unpacked and running totals of files and bytes.
 * HeadersInPackitem separately copies header fields onto the root. Failures travel as _com_error,
 * while a status reported by the plug-in is also kept for the log's exit line.
 */
#include "msgobjects/tnefconv/unpacking.h"

#include <deque>

#include "msgobjects/tnefconv/item.h"
#include "msgobjects/tnefconv/log.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/system/per_installation.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefconv {

using mime::CMimeEntity;
using mime::CMimeMessage;
using mime::Entity;

namespace {

constexpr LONG kMostFiles = 1000;
constexpr LONG kDeepestLevel = 20;
constexpr LONG kTooDeep = 105;  // beside the plug-in's own errors

bool IsTnef(CMimeEntity& part) {
  // Either sign is enough, and case does not matter: an application/octet-stream part named
  // "WINMAIL.DAT" counts as well.
  return text::EqualNoCaseAscii(part.GetContentType(), "application/ms-tnef") ||
         text::EqualNoCaseAscii(part.GetFileName(), u"winmail.dat");
}

// The class may have lost its registration.
com::Ptr<IPackedFile> CreatePackitem() {
  HRESULT result = S_OK;
  com::Ptr<IPackedFile> item = com::Create<IPackedFile>(CLSID_PackedFile, &result);
  // Only a missing registration is repaired, and only once. Any other failure, or a failure of the
  // second attempt, reaches the Check below through the same result variable.
  if (result == REGDB_E_CLASSNOTREG) {
    Step("PACKITEM not registered.  Attempting to register it", "FAILED", [] {
      auto* const register_classes = sys::Module::Load("packitem.dll").Find<HRESULT()>("DllRegisterServer");
      // Find gives null when the export is missing; the system's last error then says why.
      com::Check(register_classes ? register_classes() : HRESULT_FROM_WIN32(sys::LastError()));
    });
    item = com::Create<IPackedFile>(CLSID_PackedFile, &result);
  }
  com::Check(result);
  return item;
}

// Unpacks a message and then, level by level, the messages inside it.
class TreeUnpacker {
 public:
  TreeUnpacker(IUnpackingPlugin& decoder, LONG byte_limit, bool reads_on)
      : decoder_(decoder), byte_limit_(byte_limit), reads_on_(reads_on) {}

  void Run(IPackedFile& root) {
    SetProperty(root, PACKITEM_PROP_LEVEL, LONG(0));
    // The queue makes the walk breadth-first: the root at level 0, then its messages at level 1,
    // and so on. The front is popped only after its children are taken, so the queue's reference
    // keeps the message alive while it is in use.
    for (messages_ = {&root}; !messages_.empty(); messages_.pop_front()) {
      Unpack(*messages_.front());
      TakeChildren(*messages_.front());
    }
  }
  LONG error() const { return error_; }

 private:
  void Unpack(IPackedFile& message) {
    Step("Setting up PACKITEM", "FAILED", [&] {
      // Limits and totals are set anew on each message, since each is unpacked by a call of its
      // own. The totals carry over what earlier messages yielded, so that the plug-in is told
      // about the whole tree and not just this branch.
      SetProperty(message, PACKITEM_PROP_BYTE_LIMIT, byte_limit_);
      SetProperty(message, PACKITEM_PROP_FILE_LIMIT, kMostFiles);
      SetProperty(message, PACKITEM_PROP_LEVEL_LIMIT, kDeepestLevel);
      SetProperty(message, PACKITEM_PROP_RESERVED, false);
      SetProperty(message, PACKITEM_PROP_STOP_ON_CORRUPTION, false);
      SetProperty(message, PACKITEM_PROP_READ_ON, reads_on_);
      SetProperty(message, PACKITEM_PROP_BYTE_COUNT, LONG(bytes_));
      SetProperty(message, PACKITEM_PROP_FILE_COUNT, files_);
    });
    Step("CTnefconvImpl::tnef2packitem::GetPackitem", "FAILED", [&] {
      com::Check(decoder_.GetPFI(&message));
      CheckStatus(message);
    });
  }

  void CheckStatus(IPackedFile& message) {
    // A message without an error property counts as having no error.
    const LONG status = NumberOf(message, PACKITEM_PROP_ERROR).value_or(PACKITEM_ERROR_NONE);
    const std::optional<LONG> result = NumberOf(message, PACKITEM_PROP_RAW_ERROR);
    // Corruption is only logged and the walk goes on with the children that were unpacked. A raw
    // error without a status is treated the same way; any other status ends the run.
    if (status == PACKITEM_ERROR_CORRUPT || (status == PACKITEM_ERROR_NONE && result)) {
      Log().Error("Warning corrupt tnef");
    } else if (status != PACKITEM_ERROR_NONE) {
      Log().Error("Error %d - aborting", status);
      const std::u16string text = TextOf(message, PACKITEM_PROP_ERROR_TEXT).value_or(u"");
      // The raw error, where there is one, adds the system's wording to the plug-in's own text.
      Fail(status, result ? text + u" " + sys::ErrorText(DWORD(*result)) : text);
    }
  }

  void TakeChildren(IPackedFile& message) {
    const LONG level = NumberOf(message, PACKITEM_PROP_LEVEL).value_or(0);
    for (const com::Ptr<IPackedFile>& child :
         Step("Getting enumeration of PACKITEM children", "FAILED", [&] { return ChildrenOf(message); })) {
      // The level is written on the child because it is read back from there when the child's turn
      // comes.
      SetProperty(*child, PACKITEM_PROP_LEVEL, level + 1);
      ++files_;
      com::Ptr<IStream> data;
      ULONGLONG size = 0;
      // A child without data still counts as a file, but adds no bytes.
      if (SUCCEEDED(child->GetData(data.Out()))) com::Check(com::SizeOf(data.get(), &size));
      bytes_ += DWORD(size);
      // Only packed messages are queued; ordinary attachments stay in the tree as they are. A
      // child without a type compares unequal and is not queued either.
      if (NumberOf(*child, PACKITEM_PROP_FILE_TYPE) == PACKITEM_TYPE_TNEF) messages_.push_back(child);
    }
    // Level 20 is still accepted. A message at level 21 has its children counted and then ends the
    // run.
    if (level <= kDeepestLevel) return;
    Log().Error("Exceeded maximum level of recursion");
    Fail(kTooDeep, u"Messages are nested too deeply.");
  }

  [[noreturn]] void Fail(LONG error, std::u16string_view reason) {
    // Stored before the throw, because the exception carries just E_FAIL and tnef2packitem reads
    // the specific code from error() when it logs the exit.
    error_ = error;
    throw _com_error(E_FAIL, std::u16string(reason));
  }

  IUnpackingPlugin& decoder_;
  const LONG byte_limit_;
  const bool reads_on_;
  std::deque<com::Ptr<IPackedFile>> messages_;
  LONG files_ = 0;
  DWORD bytes_ = 0;
  LONG error_ = PACKITEM_ERROR_NONE;
};

// The first conversion of a process sets it for all.
struct CommonLimit {
  std::once_flag once;
  LONG bytes = 0;
};

}  // namespace

CMimeEntity& FindTnefPart(CMimeMessage& message) {
  if (IsTnef(message)) return message;
  Log().Info("\"application/ms-tnef\" was not found. Checking other body parts");
  Log().Info("Current bodypart has %d children", message.GetChildren().size());
  // The mail itself was tried first; after it come its direct children, not parts nested deeper.
  // The first match wins.
  for (const Entity& part : message.GetChildren()) {
    if (IsTnef(*part)) return *part;
  }
  Log().Info("No 'application/ms-tnef' bodypart found");
  throw _com_error(E_INVALIDARG, u"The mail has no TNEF part.");
}

bool HasTnefPart(CMimeMessage& message) {
  // The same rule as in FindTnefPart, but the answer is a value instead of an exception, and
  // nothing is logged.
  return IsTnef(message) ||
         std::ranges::any_of(message.GetChildren(), [](const Entity& part) { return IsTnef(*part); });
}

com::Ptr<IPackedFile> CreateRootItem(CMimeEntity& tnef) {
  return Step("Creating PACKITEM", "FAILURE [0x%X]", [&] {
    com::Ptr<IStream> data;
    com::Check(tnef.GetData(&data));
    const com::Ptr<IPackedFile> root = CreatePackitem();
    com::Check(root->SetData(data.get()));
    // The root gets the same type by which TakeChildren recognizes the messages inside it.
    SetProperty(*root, PACKITEM_PROP_FILE_TYPE, LONG(PACKITEM_TYPE_TNEF));
    return root;
  });
}

void tnef2packitem(IUnpackingPlugin& decoder, IPackedFile& root, DWORD byte_limit, bool reads_on) {
  Log().Info("Starting CTnefconvImpl::tnef2packitem");
  static sys::PerInstallation<CommonLimit> common;
  CommonLimit& limit = *common;
  // Later calls keep the first limit whatever they pass: after a first call with 50 MiB, one with
  // 100 MiB still works with 50. call_once also makes threads that arrive at the same time wait
  // until the value is set.
  std::call_once(limit.once, [&] { limit.bytes = LONG(byte_limit); });
  TreeUnpacker unpacker(decoder, limit.bytes, reads_on);
  constexpr char kExit[] = "Exiting CTnefconvImpl::tnef2packitem (%d) [0x%X]";
  try {
    unpacker.Run(root);
    Log().Info(kExit, unpacker.error(), S_OK);
  } catch (const _com_error& error) {
    // Caught only to log the plug-in's code beside the HRESULT; the caller still gets the
    // exception.
    Log().Error(kExit, unpacker.error(), error.Error());
    throw;
  }
}

void HeadersInPackitem(IPackedFile& root, const CMimeMessage& message) {
  Log().Info("Starting CTnefconvImpl::HeadersInPackitem");
  constexpr struct {
    const char* field;
    PackedFileProperty property;
    const char* step;
  } kFields[] = {
      {"Subject", PACKITEM_PROP_SUBJECT, "Setting message subject to PACKITEM"},
      {"From", PACKITEM_PROP_FROM, "Setting message sender to PACKITEM"},
      {"To", PACKITEM_PROP_TO, "Setting message recipients to PACKITEM"},
      {"CC", PACKITEM_PROP_CC, "Setting message carbon copies to PACKITEM"},
      {"BCC", PACKITEM_PROP_BCC, "Setting message blind carbon copies to PACKITEM"},
      {"Message-ID", PACKITEM_PROP_MESSAGE_ID, "Setting Message-ID to PACKITEM"},
  };
  for (const auto& [name, property, step] : kFields) {
    mime::CHeaderField* const field = message.FindHeader(name);
    // A field that the mail lacks leaves its property unset, which differs from setting it to an
    // empty text.
    if (!field) continue;
    const bool is_coded = property != PACKITEM_PROP_MESSAGE_ID;
    // The Message-ID is an identifier, not prose, so its raw value is used; the other fields go
    // through GetValue.
    SetProperty(root, property, is_coded ? field->GetValue() : text::FromAnsi(field->GetRawValue()));
    LogOutcome(step, S_OK);
  }
}

}  // namespace tnefconv
