// The object by which the frame names a node to the snap-in. It does not keep its node alive.
#pragma once

#include "console/framework/snapin_node.h"

namespace console {

class CSnapinDataObject final : public com::Object<IDataObject> {
 public:
  explicit CSnapinDataObject(CSnapinNode& node);
  ~CSnapinDataObject() override;

  HRESULT GetDataHere(std::string_view format, std::string* bytes) override;
  CSnapinNode& node() const { return node_; }

 private:
  CSnapinNode& node_;
  const DWORD handle_;
};

// Null without an object, and for one of another snap-in.
CSnapinNode* NodeFromDataObject(IDataObject* object);

}  // namespace console
