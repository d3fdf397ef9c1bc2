// How the data store's methods answer: engine numbers as result codes, flags, and new objects.
#pragma once

#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/ese/ese.h"
#include "platform/system/error.h"

namespace jetstore {

// Engine failures become failure codes and engine warnings success codes, with 512 plus the number in the low half.
constexpr HRESULT HResultFromJetError(JET_ERR error) {
  if (error == JET_errSuccess) return S_OK;
  if (error == JET_errOutOfMemory) return E_OUTOFMEMORY;
  const DWORD magnitude = error < 0 ? -error : error;
  return HRESULT((error < 0 ? 0x80040000 : 0x00040000) | ((512 + magnitude) & 0xFFFF));
}

// Runs engine calls and answers with the number that they bring.
template <class Calls>
HRESULT Answer(Calls calls) {
  return com::Guard([&] { return HResultFromJetError(calls()); });
}

// Callers test a VARIANT_BOOL in the low half; the rest of the flag is theirs.
inline void WriteFlag(BOOL* flag, bool value) {
  const VARIANT_BOOL written = value ? VARIANT_TRUE : VARIANT_FALSE;
  std::memcpy(flag, &written, sizeof written);
}

// Puts a new object into an out parameter; null when it cannot be made.
template <class Class, class Interface, class... T>
HRESULT GiveNew(Interface** out, const T&... arguments) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return com::Guard([&] { return com::Give<Interface>(com::Make<Class>(arguments...).get(), out); });
}

}  // namespace jetstore
