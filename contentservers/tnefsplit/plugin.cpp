/*
 * Takes a mail as an item, checks what its caller asks for and hands the data to the TNEF or the
 * message file parser. GetPFI runs Unpack under a guard of its own and has ReportFailure write a
 * failure to the item instead of returning it. An Unpacking carries the item, the caller's choices
 * and what is left of the limits through all steps. The exported functions at the end make the
 * class available through COM.
 */
#include "contentservers/tnefsplit/plugin.h"

#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/lock_bytes.h"
#include "platform/com/activation.h"
#include "platform/com/storage/storage.h"
#include "platform/text/convert.h"

namespace tnefsplit {

// One of the caller's limits for all that is unpacked from a mail, and what is used up of it.
struct Limit {
  // Signed, as the item holds them; Unpack compares them before it takes the unsigned difference.
  LONG most;
  LONG used;
};

// What the caller has put on the item.
struct Request {
  LONG kind;
  Limit bytes;
  Limit files;
  bool stop_on_corruption;
};

namespace {

LONG ReadNumber(IPackedFile& item, PackedFileProperty id) {
  com::Variant value;
  com::Check(item.GetProp(id, value.Out()));
  return value.Number();
}

// Writes only the text and leaves the status at PACKITEM_ERROR_NONE, so that ReportFailure adds
// PACKITEM_ERROR_FAILED and the raw code.
[[noreturn]] void Refuse(IPackedFile& root, std::string_view reason, HRESULT error) {
  SetProperty(root, PACKITEM_PROP_ERROR_TEXT, text::FromUtf8(reason));
  throw _com_error(error);
}

}  // namespace

void SetStatus(IPackedFile& root, PackedFileError error, std::string_view text) {
  SetProperty(root, PACKITEM_PROP_ERROR, error);
  SetProperty(root, PACKITEM_PROP_ERROR_TEXT, text::FromUtf8(text));
}

void NoteLostAttachment(IPackedFile& root) {
  com::Check(root.SetProp(PACKITEM_PROP_LACKS_ATTACHMENT, com::Variant(true)));
}

HRESULT CTnefsplit::GetPFI(IPackedFile* root) {
  return com::Guard([&] {
    Log(kCsvLogInfo, ">> CTnefsplit::GetPFI()");
    if (!root) {
      Log(kCsvLogError, "FAILED: Unable to process PACKITEM, GetPFI() returning %0#010X", E_POINTER);
      return E_POINTER;
    }
    Unpacking item{root};
    // The inner guard turns exceptions into a code that can be written to the item. The outer one
    // is for failures outside of it, such as an item that does not take the report.
    const HRESULT result = com::Guard([&] {
      Unpack(item);
      return S_OK;
    });
    if (FAILED(result)) ReportFailure(item, result);
    Log(kCsvLogInfo, "<< CTnefsplit::GetPFI() = %0#010X", S_OK);
    return S_OK;
  });
}

void CTnefsplit::Unpack(Unpacking& item) {
  IPackedFile& root = *item.root;
  // Has to come first: ReportFailure goes by the status and would otherwise take one from an
  // earlier run for its own.
  SetProperty(root, PACKITEM_PROP_ERROR, PACKITEM_ERROR_NONE);
  const Request request = ReadRequest(root);
  item.stop_on_corruption = request.stop_on_corruption;
  com::Variant reads_on;
  // This property is optional, unlike those in ReadRequest: if it cannot be read, the answer is
  // no.
  item.reads_on = root.GetProp(PACKITEM_PROP_READ_ON, reads_on.Out()) == S_OK && reads_on.Number() == VARIANT_TRUE;

  com::Ptr<IStream> data;
  const HRESULT result = root.GetData(data.Out());
  if (FAILED(result)) {
    Log(kCsvLogError, "FAILED: PACKITEM->GetData() = %0#010X", result);
    Refuse(root, "FAILED: PACKITEM->GetData()", result);
  }
  if (request.kind != PACKITEM_TYPE_TNEF && request.kind != PACKITEM_TYPE_MSG) {
    Log(kCsvLogError, "FAILED: Unsupported file type(%d)", request.kind);
    Refuse(root, "FAILED: Unsupported file type.", E_UNEXPECTED);
  }

  // A limit that is just used up passes here and matters only when CheckLimits sees something to
  // unpack. These returns are no failures, so the status stays as set and no raw error is added.
  if (request.bytes.most < request.bytes.used) {
    Log(kCsvLogError, "Max Bytes limit already exceeded.(%0#010X<%0#010X)", request.bytes.most, request.bytes.used);
    return SetStatus(root, PACKITEM_ERROR_BYTE_LIMIT, "Max Bytes limit already exceeded.");
  }
  if (request.files.most < request.files.used) {
    Log(kCsvLogError, "File count limit already exceeded.(%0#010X<%0#010X)", request.files.most, request.files.used);
    return SetStatus(root, PACKITEM_ERROR_FILE_LIMIT, "File count limit already exceeded.");
  }
  // Most is not below used here, so the unsigned difference is right even where a LONG would
  // overflow: 2147483647 less -1 gives 2147483648.
  item.bytes_left = DWORD(request.bytes.most) - DWORD(request.bytes.used);
  item.files_left = DWORD(request.files.most) - DWORD(request.files.used);
  Log(kCsvLogInfo, "Max Bytes limit: %0#010X", item.bytes_left);
  Log(kCsvLogInfo, "Max Files limit: %0#010X", item.files_left);
  Log(kCsvLogInfo, "Stop On Corruption: %s", item.stop_on_corruption ? "yes" : "no");
  SetProperty(root, PACKITEM_PROP_UNPACKED_BY, plugin_id_);

  if (request.kind == PACKITEM_TYPE_TNEF) return HrTNEF2Parse(item, data);
  com::Ptr<IStorage> storage;
  // The wrapper gives the storage code access by offset to the item's stream.
  com::Check(StgOpenStorageOnILockBytes(com::Make<CLockBytesOnStream>(data).get(), storage.Out()));
  UnpackMsg(item, *storage);
}

// All of these have to be there. If one cannot be read, the item is refused with E_FAIL, whatever
// the first code was.
Request CTnefsplit::ReadRequest(IPackedFile& root) {
  try {
    Request request;
    request.kind = ReadNumber(root, PACKITEM_PROP_FILE_TYPE);
    request.bytes.most = ReadNumber(root, PACKITEM_PROP_BYTE_LIMIT);
    request.bytes.used = ReadNumber(root, PACKITEM_PROP_BYTE_COUNT);
    request.files.most = ReadNumber(root, PACKITEM_PROP_FILE_LIMIT);
    request.files.used = ReadNumber(root, PACKITEM_PROP_FILE_COUNT);
    // VARIANT_TRUE is -1, so a plain 1 counts as no.
    request.stop_on_corruption = ReadNumber(root, PACKITEM_PROP_STOP_ON_CORRUPTION) == VARIANT_TRUE;
    return request;
  } catch (const _com_error&) {
    constexpr char kReason[] = "FAILED: PACKITEM->GetProp() for basic PACKITEM props";
    Log(kCsvLogError, kReason);
    Refuse(root, kReason, E_FAIL);
  }
}

// A caller who goes on after damage sees no error, only that there is a result code.
void CTnefsplit::ReportFailure(const Unpacking& item, HRESULT error) {
  IPackedFile& root = *item.root;
  Log(kCsvLogError, "FAILED: While procesing PACKITEM, Raw error code: %0#010X", error);
  // Without a status the failure was unforeseen and becomes PACKITEM_ERROR_FAILED with its code.
  // One that was set before the throw, such as a limit from CheckLimits, stays as it is; only
  // corruption is cleared, for a caller who goes on.
  const LONG status = ReadNumber(root, PACKITEM_PROP_ERROR);
  if (status == PACKITEM_ERROR_NONE) {
    SetProperty(root, PACKITEM_PROP_ERROR, PACKITEM_ERROR_FAILED);
    SetProperty(root, PACKITEM_PROP_RAW_ERROR, error);
  } else if (status == PACKITEM_ERROR_CORRUPT && !item.stop_on_corruption) {
    SetStatus(root, PACKITEM_ERROR_NONE, "");
    SetProperty(root, PACKITEM_PROP_RAW_ERROR, S_OK);
  }
}

// Only checks: the item is const here, so whoever adds the body or attachment has to count it.
// With 100 bytes and no files left, a size of 50 fails for the files and one of 200 for the bytes,
// which go first.
void CTnefsplit::CheckLimits(const Unpacking& item, ULONGLONG size) {
  const bool fits = size <= item.bytes_left;
  if (fits && item.files_left > 0) return;
  const std::string reason =
      text::Format("Max %s would be exceeded with this attachment/body.", fits ? "Files" : "Bytes");
  Log(kCsvLogError, "FAILED: %s", reason);
  SetStatus(*item.root, fits ? PACKITEM_ERROR_FILE_LIMIT : PACKITEM_ERROR_BYTE_LIMIT, reason);
  // Thrown after the status is set, which keeps ReportFailure from replacing it.
  throw BadItem();
}

}  // namespace tnefsplit

namespace {

// Creation, registration and removal all work from this table, so a class has to be entered only
// here.
const com::ClassEntry kClasses[] = {{CLSID_Tnefsplit, u"Tnefsplit Class", u"tnefsplit.Tnefsplit.1",
                                     u"tnefsplit.Tnefsplit", com::CreateUnknown<tnefsplit::CTnefsplit>,
                                     u"{4EEB41EF-AA22-448A-BC6F-230B833D0C22}"}};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"tnefsplit.dll");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(kClasses);
  return S_OK;
}

extern "C" PLATFORM_API HRESULT DllCanUnloadNow() {
  return S_FALSE;  // libraries stay loaded
}
