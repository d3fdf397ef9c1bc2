/*
 * Hands downloaded mails to the SMTP service and picks the local addresses out of a header.
 * Put2PickupDir saves the mail as a temporary file in the work folder; Submit opens that as a
 * stream and passes it on through COM with an envelope of sender and recipients. A step that fails
 * throws, and Put2PickupDir turns this into a line in the debug log and the result false. The
 * object keeps a reference to the scheme, which must outlive it, and a constant path, so its
 * methods change no member.
 */
#include "pullsvc/virtual_smtp.h"

#include "msgobjects/valuebag/valuebag.h"
#include "outside/rillset/rillset.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/pickup.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/mail_address.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/lookups.h"

namespace pullsvc {
namespace {

constexpr char kPlace[] = "CVirtualSMTP::Put2PickupDir()";

void Tell(const std::string& what) {
  DebugLog(kAlways, kPlace + (" - " + what));
}

// Carries the finished log line from the step that failed to Put2PickupDir, which catches it.
struct FailedStep {
  std::string line;
};

// Stricter than FAILED(): a success code other than S_OK, such as S_FALSE, throws as well.
void Require(HRESULT result, const std::string& otherwise) {
  if (result != S_OK) throw FailedStep{text::Format("%s: %S", otherwise, sys::ErrorText(result))};
}

class CAutoDeleteFile {
 public:
  explicit CAutoDeleteFile(std::string path) : path_(std::move(path)) {}
  ~CAutoDeleteFile() {
    // A file that is not there is no failure: saving may have failed before it was made.
    if (sys::DeleteFile(path_) || !sys::FileExists(path_)) return;
    DebugLog(kAlways, "CAutoDeleteFile::~CAutoDeleteFile() - failed to delete file");
  }
  const std::string& path() const { return path_; }

 private:
  const std::string path_;
};

template <class Interface>
com::Ptr<Interface> Create(const CLSID& id, const std::string& name) {
  HRESULT result;
  com::Ptr<Interface> object = com::Create<Interface>(id, &result);
  Require(result, "failed CoCreateInstance(" + name + ")");
  return object;
}

struct Property {
  const char* constant;
  const char16_t* name;
  com::Variant value;
};

com::Ptr<IPropertyBag> HolderOf(std::vector<Property> properties) {
  com::Ptr<IPropertyBag> holder;
  Require(CreatePropertyHolder(holder.Out()), "failed CreatePropertyHolder()");
  for (Property& property : properties) {
    Require(holder->Write(property.name, &property.value),
            text::Format("Failed IPropertyBag::Write(%s)", property.constant));
  }
  return holder;
}

com::Variant RecipientlistToSafearray(const std::set<text::Address>& recipients) {
  com::Variant list;
  list.parray = SafeArrayCreateVector(VT_BSTR, 0, ULONG(recipients.size()));
  // The type is set only after this check, so the variant never claims to hold an array that could
  // not be made. From then on the array belongs to the variant and goes with it if a later step
  // throws.
  Require(list.parray ? S_OK : E_OUTOFMEMORY, "Failed creating receiver list");
  list.vt = VT_ARRAY | VT_BSTR;
  LONG index = 0;
  for (const text::Address& recipient : recipients) {
    const com::Variant address(recipient.text());
    // SafeArrayPutElement stores a copy of the string, so the address may end with this pass of
    // the loop.
    Require(SafeArrayPutElement(list.parray, &index, address.bstrVal), "Failed creating receiver list");
    ++index;
  }
  return list;
}

// The pickup folder takes no longer ones, and a mail with one would never leave the provider.
bool IsUsable(const text::Address& address) {
  return address.IsMailbox() && smtp::IsAddress(address.utf8());
}

// Tried in this order: the mail's own sender if the pickup folder takes it, then an empty sender
// for a mail that may lack one, and only then the substitute. The substitute is not checked here.
std::u16string SenderOf(const COrvelMessage& message, const std::string& substitute) {
  const text::Address sender = text::SenderIn(text::FromAnsi(message.sender()));
  if (IsUsable(sender)) return sender.text();
  if (message.may_lack_sender()) return u"";
  Tell("invalid sender, using alternate address as sender");
  return text::FromUtf8(substitute);
}

com::Ptr<IStream> OpenStream(const std::string& path) {
  const auto file = Create<IStreamOnFile>(CLSID_StreamOnFile, "CLSID_StreamOnFile");
  // The share mode 0 keeps others from opening the file while the stream exists. OPEN_EXISTING
  // makes a missing file an error instead of creating an empty mail.
  Require(file->InitFile(text::FromUtf8(path).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING,
                         FILE_ATTRIBUTE_NORMAL, nullptr),
          "failed IStreamOnFile::InitFile()");
  const com::Ptr<IStream> stream = file.As<IStream>();
  Require(stream ? S_OK : E_NOINTERFACE, "failed QueryInterface(IStream)");
  return stream;
}

}  // namespace

CVirtualSMTP::CVirtualSMTP(const CScheme& scheme)
    : scheme_(scheme), work_folder_(sys::JoinPath(scheme.temp_folder(), "fetchwell")) {}

std::optional<LocalDomains> CVirtualSMTP::GetLocalDomains() {
  try {
    const com::Ptr<_Recordset> records = OpenConfigRecords(u"domain_list");
    for (; !records->Eof(); records->MoveNext()) {
      DebugLogF(kInDebugMode, "Domain extracted from mdb: %S", records->Field(u"entry").Text());
    }
    LocalDomains domains;
    domains.Read(records);
    if (domains.empty()) DebugLog(kAlways, "CVirtualSMTP::GetLocalDomains: can not move to first record");
    return domains;
  } catch (const _com_error& error) {
    DebugLogF(kAlways, "CVirtualSMTP::GetLocalDomains: can not read the table domain_list: %S", error.Description());
    // Kept apart from an empty set, because LocalAddressesIn takes an empty set to mean that every
    // usable address is local.
    return std::nullopt;
  }
}

std::vector<text::Address> CVirtualSMTP::LocalAddressesIn(std::string_view list, const LocalDomains& domains) {
  std::vector<text::Address> addresses = text::AddressesIn(text::FromAnsi(list));
  std::erase_if(addresses, [&](const text::Address& found) {
    return !IsUsable(found) || (!domains.empty() && !domains.Has(found));
  });
  return addresses;
}

bool CVirtualSMTP::Put2PickupDir(const COrvelMessage& message, const std::string& substitute_sender) const {
  try {
    if (!sys::FolderExists(work_folder_)) {
      Tell("fetchwell temp directory does not exist, creating...");
      // Another thread may make the folder between the check and this call. MakeFolder then fails
      // although the folder is there, hence the second look.
      if (!sys::MakeFolder(work_folder_) && !sys::FolderExists(work_folder_)) {
        throw FailedStep{"Failed to create fetchwell temp directory"};
      }
    }
    // Made before the mail is saved, so that a half-written file is removed too. It outlives the
    // call of Submit, whose stream is released by the time the file is deleted.
    const CAutoDeleteFile file(sys::JoinPath(work_folder_, "Fet" + smtp::NewFileName() + ".tmp"));
    if (!message.Save(file.path())) throw FailedStep{"failed to save temp mail file"};
    Submit(file.path(), message, substitute_sender);
    return true;
  } catch (const FailedStep& step) {
    Tell(step.line);
  } catch (...) {
    LogException(kPlace);
  }
  return false;
}

void CVirtualSMTP::Submit(const std::string& file, const COrvelMessage& message,
                          const std::string& substitute_sender) const {
  const com::Ptr<IStream> stream = OpenStream(file);
  const auto submitter = Create<IPickupSubmitter>(CLSID_PickupSubmitter, "CLSID_PickupSubmitter");
  const com::Ptr<IPropertyBag> settings =
      HolderOf({{"PSM_PROP_CONFIG_REG_ROOT", PSM_PROP_CONFIG_REG_ROOT, com::Variant(scheme_.registry_root())}});
  // Init tells the submitter under which registry root the configuration lies, so it comes before
  // the submission.
  Require(submitter->Init(settings.get()), "Failed Failed IPickupSubmitter::Init()");

  const com::Variant no(LONG(0));
  const com::Ptr<IPropertyBag> envelope = HolderOf({
      {"PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR", PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR, no},
      {"PSM_PROP_RECIPIENTS_SENDER", PSM_PROP_RECIPIENTS_SENDER, com::Variant(SenderOf(message, substitute_sender))},
      {"PSM_PROP_RECIPIENTS_RECEIVERS", PSM_PROP_RECIPIENTS_RECEIVERS, RecipientlistToSafearray(message.recipients())},
      {"PSM_PROP_STREAMS_STREAM_TYPE", PSM_PROP_STREAMS_STREAM_TYPE, no},
      {"PSM_PROP_OPERATIONS_ADD_SKIP_QL", PSM_PROP_OPERATIONS_ADD_SKIP_QL, no},  // the filters are to see it
  });
  const HRESULT result = submitter->SubmitPickupStreamEx(envelope.get(), stream.get());
  // Here any success code will do, not just S_OK, so Require is called only for a real failure, to
  // throw with its text.
  if (FAILED(result)) Require(result, "Failed IPickupSubmitter::SubmitPickupStreamEx()");
}

// Deletes every file in the folder, also one that Put2PickupDir is using at the moment, so it
// belongs before the first mail. When the search gives no value, there is nothing to do.
void CVirtualSMTP::EmptyWorkFolder() const {
  for (const sys::FoundFile& file : sys::FindFiles(work_folder_, "*").value_or(std::vector<sys::FoundFile>())) {
    sys::DeleteFile(sys::JoinPath(work_folder_, file.name));
  }
}

}  // namespace pullsvc
