/*
 * Describes a node to the frame as raw bytes, one format at a time, and finds the way back from
 * such an object to its node. The constructor enters the object in the handle table, GetDataHere
 * gives out the handle under the private format, and NodeFromDataObject looks it up again.
 */
#include "console/framework/data_object.h"

#include <cstring>

#include "console/framework/snapin_ids.h"
#include "platform/com/handles.h"

namespace console {
namespace {

constexpr char kPrivateFormat[] = "{2479DB32-5276-11d2-94F5-00C04FB92EC2}";  // the object's id in the handle table

template <class Value>
std::string BytesOf(const Value& value) {
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

std::string BytesOf(const std::u16string& text) {
  // The terminating zero is included: two characters give 6 bytes.
  return std::string(reinterpret_cast<const char*>(text.c_str()), (text.size() + 1) * sizeof(char16_t));
}

}  // namespace

CSnapinDataObject::CSnapinDataObject(CSnapinNode& node) : node_(node), handle_(com::PutHandle(this)) {}

CSnapinDataObject::~CSnapinDataObject() {
  // Without this, a later lookup of the handle would yield a destroyed object.
  com::RemoveHandle(handle_);
}

HRESULT CSnapinDataObject::GetDataHere(std::string_view format, std::string* bytes) {
  if (format == kPrivateFormat)
    *bytes = BytesOf(handle_);
  else if (format == CCF_DISPLAY_NAME)
    *bytes = BytesOf(node_.GetDisplayName());
  else if (format == CCF_NODETYPE)
    *bytes = BytesOf(node_.GetNodeType());
  else if (format == CCF_SZNODETYPE)
    *bytes = BytesOf(sys::GuidText(node_.GetNodeType()));
  else if (format == CCF_SNAPIN_CLASSID)
    *bytes = BytesOf(CLSID_Snapin);
  else
    return DV_E_FORMATETC;
  return S_OK;
}

CSnapinNode* NodeFromDataObject(IDataObject* object) {
  std::string bytes;
  DWORD handle;
  // The size is checked before the copy, which fills exactly one DWORD.
  if (!object || FAILED(object->GetDataHere(kPrivateFormat, &bytes)) || bytes.size() != sizeof handle) return nullptr;
  std::memcpy(&handle, bytes.data(), sizeof handle);
  const auto* own = static_cast<CSnapinDataObject*>(com::GetHandle(handle));
  return own ? &own->node() : nullptr;
}

}  // namespace console
