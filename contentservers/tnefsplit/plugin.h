// The plug-in's one class. What it does with an item stands in a file for each subject:
//
//   plugin.cpp       the item's properties, its limits, and the report of what came of it
//   settings.cpp     Init, Deinit and the settings
//   tnef_parser.cpp  TNEF streams, and tnef_attachment.cpp their attachments
//   msg_reader.cpp   message files
//   children.cpp     the child items that both bring
//
// A step that fails raises an exception: a BadItem when the item is at fault, a _com_error for trouble on this machine.
#pragma once

#include "contentservers/csvlog/csvlog.h"
#include "contentservers/tnefsplit/child_items.h"
#include "contentservers/tnefsplit/message_properties.h"
#include "contentservers/tnefsplit/source.h"
#include "contentservers/tnefsplit/tnefsplit.h"
#include "platform/com/error.h"
#include "platform/com/storage/storage.h"

namespace tnefsplit {

struct Attribute;
struct MsgHeader;
struct Request;

// An item that is being unpacked, and what may still come out of it.
struct Unpacking {
  com::Ptr<IPackedFile> root;
  DWORD bytes_left = 0;
  DWORD files_left = 0;
  bool stop_on_corruption = false;
  bool reads_on = false;  // past wrong checksums, attributes with flaws, and a last one that was cut off
};

// Where something lies in a source; nowhere at position 0.
struct Extent {
  ULONGLONG position = 0;
  DWORD length = 0;
};

// What the attributes of one attachment bring.
struct CollectedAttachment {
  Extent properties;
  Extent data;
  Extent title;
};

// What the attributes so far have brought and is still to be unpacked.
struct Collected {
  std::optional<CollectedAttachment> attachment;
  Extent body;
  bool has_text = false;  // made from RTF, which makes the body superfluous
};

// A message whose properties are being read.
struct Message {
  explicit Message(IPackedFile& root) : properties(root) {}

  MessageProperties properties;
  com::Ptr<IStream> rtf;  // waits until the code page is known
  Extent rtf_extent;
  bool has_text = false;  // made from the RTF
};

class CTnefsplit final : public com::Object<IUnpackingPlugin2> {
 public:
  ~CTnefsplit() override { Deinit(); }

  HRESULT Init() override;
  HRESULT Deinit() override;
  HRESULT GetPFI(IPackedFile* item) override;
  HRESULT CleanPFI(IPackedFile*) override { return S_OK; }
  HRESULT SetRegKey(BSTR key) override;

 private:
  void* FindOther(const IID& id) override {
    return id == IUnpackingPlugin::kId ? static_cast<IUnpackingPlugin*>(this) : nullptr;
  }

  HRESULT CheckRunnelReg();
  HRESULT InitSettings();
  bool ReadProductKey();
  std::string ConfiguredTempFolder();

  void Unpack(Unpacking& item);
  Request ReadRequest(IPackedFile& root);
  void ReportFailure(const Unpacking& item, HRESULT error);

  void HrTNEF2Parse(Unpacking& item, const com::Ptr<IStream>& stream);
  void ReadTNEFHeader(Unpacking& item, Source& source);
  void Parse_TNEFAttribs(Unpacking& item, Source& source);
  std::optional<Attribute> NextSoundAttribute(Unpacking& item, Source& source, Collected& collected);
  void TakeWhatIsSound(Unpacking& item, Source& source, const Attribute& attribute, Collected& collected);
  void TakeAttribute(Unpacking& item, Source& source, const Attribute& attribute, Collected& collected);
  void TakeBody(Unpacking& item, Source& source, const Collected& collected);
  void ReadList(Source& source, const Attribute& attribute, const std::function<void()>& read);
  void TakeSubject(Unpacking& item, Source& source, DWORD length);
  void Parse_MAPIPropValues(Unpacking& item, Source& source, Collected& collected);
  void Parse_RecipTableValues(Unpacking& item, Source& source);
  void Parse_AttachmentValues(Unpacking& item, Source& source, const CollectedAttachment& attachment);

  void UnpackMsg(Unpacking& item, IStorage& storage);
  MsgHeader ReadMsgProperties(Unpacking& item, IStorage& message);
  void ReadMsgRecipients(Unpacking& item, IStorage& message, DWORD count);
  void ReadMsgAttachments(Unpacking& item, IStorage& message, DWORD count);
  void ReadMsgAttachment(Unpacking& item, IStorage& message, const std::u16string& name);

  // Fails, with the item's status set, when a child of this size would go beyond the limits.
  void CheckLimits(const Unpacking& item, ULONGLONG size);
  com::Ptr<IPackedFile> AddChild(Unpacking& item, Source& source, ULONGLONG length, const ChildFacts& facts);
  void EmitRtfBodies(Unpacking& item, Message& message);  // when there is RTF that waits
  void AddWideText(Unpacking& item, Source text);
  bool AddTextOfRtf(Unpacking& item, IStream& compressed, DWORD code_page);
  com::Ptr<IPackedFile> AddBody(Unpacking& item, const com::Ptr<IStream>& body, std::u16string_view content_type);
  com::Ptr<IStream> Convert(const Unpacking& item, HRESULT opened, IStream* body);
  void Parse_BodyValue(Unpacking& item, Source& source, DWORD length);
  void SkipAttachment(const Unpacking& item, const char* reason);

  template <class... T>
  void Log(int level, const char* format, const T&... values) const {
    if (log_) CsvLogWrite(log_, level, format, values...);
  }
  // The format takes the result code of the step: of every one, or of a failure only.
  template <class Step>
  void LogResult(const char* format, Step step) const {
    LogFailure(kCsvLogInfo, format, step);
    Log(kCsvLogInfo, format, S_OK);
  }
  template <class Step>
  auto LogFailure(int level, const char* format, Step step) const {
    try {
      return step();
    } catch (const _com_error& error) {
      Log(level, format, error.Error());
      throw;
    }
  }

  std::u16string product_key_;
  std::string temp_folder_;
  std::u16string plugin_id_;
  CCsvFileLog* log_ = nullptr;
};

void SetStatus(IPackedFile& root, PackedFileError error, std::string_view text);
void NoteLostAttachment(IPackedFile& root);

}  // namespace tnefsplit
