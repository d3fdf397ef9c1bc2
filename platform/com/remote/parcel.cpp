// The parcel in which the values of a call go to another process.
#include "platform/com/remote_class.h"

namespace com {

void Parcel::AddNumber(ULONGLONG number) {
  bytes_.append(reinterpret_cast<const char*>(&number), sizeof number);
}

void Parcel::AddBytes(std::string_view bytes) {
  AddNumber(bytes.size());
  bytes_.append(bytes);
}

ULONGLONG Parcel::TakeNumber() {
  ULONGLONG number = 0;
  if (bytes_.size() - taken_ < sizeof number) throw _com_error(E_UNEXPECTED);
  bytes_.copy(reinterpret_cast<char*>(&number), sizeof number, taken_);
  taken_ += sizeof number;
  return number;
}

std::string_view Parcel::TakeBytes() {
  const ULONGLONG size = TakeNumber();
  if (bytes_.size() - taken_ < size) throw _com_error(E_UNEXPECTED);
  const std::string_view bytes(bytes_.data() + taken_, size);
  taken_ += size;
  return bytes;
}

std::u16string Parcel::TakeText() {
  const std::string_view bytes = TakeBytes();
  std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
  bytes.copy(reinterpret_cast<char*>(text.data()), text.size() * sizeof(char16_t));
  return text;
}

GUID Parcel::TakeGuid() {
  GUID id;
  TakeBytes().copy(reinterpret_cast<char*>(&id), sizeof id);
  return id;
}

void Argument<BSTR>::Send(BSTR text, OutgoingCall* call) {
  call->arguments.AddNumber(text != nullptr);
  call->arguments.AddText(View(text));
}

Argument<BSTR>::Argument(IncomingCall* call) {
  const bool is_given = call->arguments.TakeNumber() != 0;
  const std::u16string text = call->arguments.TakeText();
  if (is_given) text_ = Bstr(text);
}

}  // namespace com
