/*
 * Drives the plug-in through its COM interfaces as a host would and copies the outcome into plain
 * structures. PluginInstallation registers the libraries and writes the settings, so it has to
 * exist before NewPlugin or NewItem create anything. Unpack wraps the data in an item with its
 * limits, hands it to the plug-in and then reads the status and the children back from that same
 * item. Unexpected COM failures go through com::Check, whereas the verdict on the data is returned
 * as a status.
 */
#include "contentservers/tnefsplit/testing/unpack.h"

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace outlook {
namespace {

// Any result other than S_OK, success codes included, counts as a property that is not there.
std::u16string TextOf(IPackedFile& item, PackedFileProperty id) {
  com::Variant value;
  return item.GetProp(id, value.Out()) == S_OK ? value.Text() : std::u16string();
}

std::optional<LONG> NumberOf(IPackedFile& item, PackedFileProperty id) {
  com::Variant value;
  return item.GetProp(id, value.Out()) == S_OK ? std::optional(value.Number()) : std::nullopt;
}

// The stream is fetched even with keep_data off, so a child without one is noticed in either case.
Child ReadChild(IPackedFile& item, bool keep_data) {
  Child child;
  child.name = TextOf(item, PACKITEM_PROP_FILE_NAME);
  child.content_type = TextOf(item, PACKITEM_PROP_CONTENT_TYPE);
  child.content_id = TextOf(item, PACKITEM_PROP_CONTENT_ID);
  child.path = TextOf(item, PACKITEM_PROP_TEMPORARY_FILE);
  child.kind = NumberOf(item, PACKITEM_PROP_FILE_TYPE).value_or(0);
  // Stays without a value when the property is missing, so tests can tell that from an explicit
  // false.
  if (const auto hidden = NumberOf(item, PACKITEM_PROP_ATTACHMENT_HIDDEN)) child.hidden = *hidden != 0;
  child.flags = NumberOf(item, PACKITEM_PROP_ATTACHMENT_FLAGS);
  com::Ptr<IStream> data;
  com::Check(item.GetData(data.Out()));
  // From where the stream stands, as the next unpacking reads it.
  char piece[4096];
  // Starts at 1 to get into the loop; a read that brings 0 bytes ends it.
  for (ULONG read = 1; keep_data && read > 0;) {
    com::Check(data->Read(piece, sizeof piece, &read));
    child.data.append(piece, read);
  }
  return child;
}

}  // namespace

std::u16string Unpacked::Text(PackedFileProperty id) const {
  return TextOf(*root, id);
}

std::optional<LONG> Unpacked::Number(PackedFileProperty id) const {
  return NumberOf(*root, id);
}

// The member installation_ is complete before this body runs, so the registrations and registry
// values are made after it.
PluginInstallation::PluginInstallation() {
  for (const char* library : {"packitem.dll", "rillset.dll", "tnefsplit.dll"}) {
    com::Check(sys::Module::Load(library).Find<HRESULT()>("DllRegisterServer")());
  }
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  // The plug-in's Init looks for this value below the product key and makes its own folder inside
  // the one named here.
  key.SetText(kTempPathValue, text::FromUtf8(sys::TempFolder()));
  key.SetText(u"LogDir", text::FromUtf8(sys::LogFolder()));
}

// Has to match the name that CTnefsplit::ConfiguredTempFolder appends, which is spelled without
// the second "i".
std::string PluginInstallation::temp_folder() const {
  return sys::JoinPath(sys::TempFolder(), "tnefsplt");
}

com::Ptr<IUnpackingPlugin2> PluginInstallation::NewPlugin() const {
  const auto plugin = com::Create<IUnpackingPlugin2>(CLSID_Tnefsplit);
  // Init can fail without leaving a usable plug-in, so the check comes before the pointer is
  // handed out.
  com::Check(plugin->Init());
  return plugin;
}

// Limits come from the request and both counters start at 0. The stream is passed on without
// rewinding, so its current position matters.
com::Ptr<IPackedFile> NewItem(const com::Ptr<IStream>& data, const Request& request) {
  const auto item = com::Create<IPackedFile>(CLSID_PackedFile);
  const auto set = [&](PackedFileProperty id, const com::Variant& value) { com::Check(item->SetProp(id, value)); };
  set(PACKITEM_PROP_FILE_TYPE, com::Variant(request.kind));
  set(PACKITEM_PROP_BYTE_LIMIT, com::Variant(request.byte_limit));
  set(PACKITEM_PROP_BYTE_COUNT, com::Variant(0));
  set(PACKITEM_PROP_FILE_LIMIT, com::Variant(request.file_limit));
  set(PACKITEM_PROP_FILE_COUNT, com::Variant(0));
  set(PACKITEM_PROP_STOP_ON_CORRUPTION, com::Variant(request.stop_on_corruption));
  set(PACKITEM_PROP_READ_ON, com::Variant(request.reads_on));
  com::Check(item->SetData(data.get()));
  return item;
}

Unpacked Unpack(IUnpackingPlugin& plugin, const com::Ptr<IStream>& data, const Request& request, bool keep_data) {
  Unpacked unpacked;
  unpacked.root = NewItem(data, request);
  // This checks that the call itself worked; what the plug-in thought of the data is in the item's
  // properties.
  com::Check(plugin.GetPFI(unpacked.root.get()));
  // The -1 stands for a plug-in that set no status at all.
  unpacked.status = unpacked.Number(PACKITEM_PROP_ERROR).value_or(-1);
  unpacked.status_text = unpacked.Text(PACKITEM_PROP_ERROR_TEXT);
  unpacked.raw_error = unpacked.Number(PACKITEM_PROP_RAW_ERROR);
  com::Ptr<IPackedFileEnum> children;
  com::Check(unpacked.root->GetFileEnum(children.Out()));
  com::Ptr<IPackedFile> child;
  while (children->Next(1, child.Out(), nullptr) == S_OK) unpacked.children.push_back(ReadChild(*child, keep_data));
  return unpacked;
}

// Wraps the bytes in a memory stream and reads the children's content too, as that is the default.
Unpacked Unpack(IUnpackingPlugin& plugin, std::string_view data, const Request& request) {
  return Unpack(plugin, com::NewMemoryStream(data), request);
}

}  // namespace outlook
