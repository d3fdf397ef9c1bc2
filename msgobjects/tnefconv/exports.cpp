// The exported classes: each hands its calls on to a converter object of its own.
#include "msgobjects/tnefconv/converter.h"

namespace tnefconv {

CTnefconv::CTnefconv() : converter_(std::make_unique<CTnefconvImpl>()) {}
CTnefconv::~CTnefconv() = default;

HRESULT CTnefconv::Convert(IStream* mail, IStream* converted) {
  return converter_->Convert(mail, converted);
}

HRESULT CTnefconv::HasTnef(IStream* mail) {
  return converter_->HasTnef(mail);
}

HRESULT CTnefconv2::SetMode(TCVMODE mode) {
  return converter_->SetMode(mode);
}

}  // namespace tnefconv

namespace tnef2packitem {

CTnef2Packitem::CTnef2Packitem() : converter_(std::make_unique<tnefconv::CTnefconvImpl>()) {}
CTnef2Packitem::~CTnef2Packitem() = default;

HRESULT CTnef2Packitem::GetPackitem(IStream* mail, IPackedFile** root) {
  return converter_->GetPackitem(mail, root);
}

HRESULT CTnef2Packitem::GetMime(IPackedFile* root, IStream* mail) {
  return converter_->GetMime(root, mail);
}

}  // namespace tnef2packitem
