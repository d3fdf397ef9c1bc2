/*
 * Lets libgsf read from an ILockBytes through a GObject type derived from its input. g_object_new
 * runs Start, NewLockBytesInput fills in source and size, and the library then calls Duplicate,
 * Read, Seek and Finish through the class that StartClass sets up. An input and its duplicates
 * share one LockBytesSource and so draw on the same limits.
 */
#include "platform/com/storage/lock_bytes_input.h"

#include <gsf/gsf-input-impl.h>

namespace com {
namespace {

// The library makes and destroys these as C structures.
struct Input {
  // Has to come first, so that a pointer to the base is also one to the whole.
  GsfInput base;
  std::shared_ptr<LockBytesSource>* source;
  std::string* buffer;  // for reads that bring none
};
struct InputClass {
  GsfInputClass base;
};

Input* Of(void* object) {
  return static_cast<Input*>(object);
}

void Start(GTypeInstance* instance, gpointer) {
  Of(instance)->source = new std::shared_ptr<LockBytesSource>;
  Of(instance)->buffer = new std::string;
}

void Finish(GObject* object) {
  delete Of(object)->source;
  delete Of(object)->buffer;
  G_OBJECT_CLASS(g_type_class_peek(GSF_INPUT_TYPE))->finalize(object);
}

GsfInput* Duplicate(GsfInput* input, GError**) {
  return NewLockBytesInput(*Of(input)->source, ULONGLONG(gsf_input_size(input)));
}

bool ReadAt(LockBytesSource& source, ULONGLONG offset, guint8* data, size_t size) {
  // A read refused for its limits leaves `failure` alone, which tells the two apart. It counts as
  // one read, however many calls the bytes need.
  if (source.reads_left == 0 || source.bytes_left < size) return false;
  --source.reads_left;
  source.bytes_left -= size;
  while (size > 0) {
    ULONG read = 0;
    const HRESULT result = source.bytes->ReadAt(offset, data, ULONG(std::min<size_t>(size, 1 << 30)), &read);
    if (FAILED(result)) source.failure = result;
    if (FAILED(result) || read == 0) return false;
    offset += read;
    data += read;
    size -= read;
  }
  return true;
}

// The library moves the offset after a read.
const guint8* Read(GsfInput* input, size_t size, guint8* data) {
  if (!data) {
    std::string& buffer = *Of(input)->buffer;
    // The buffer only grows, and the next read that brings none overwrites it.
    if (buffer.size() < size) buffer.resize(size);
    data = reinterpret_cast<guint8*>(buffer.data());
  }
  return ReadAt(**Of(input)->source, ULONGLONG(input->cur_offset), data, size) ? data : nullptr;
}

// Each read names its place.
gboolean Seek(GsfInput*, gsf_off_t, GSeekType) {
  // FALSE means success in this library.
  return FALSE;
}

void StartClass(gpointer type, gpointer) {
  GSF_INPUT_CLASS(type)->Dup = Duplicate;
  GSF_INPUT_CLASS(type)->Read = Read;
  GSF_INPUT_CLASS(type)->Seek = Seek;
  G_OBJECT_CLASS(type)->finalize = Finish;
}

GType InputType() {
  // Registered on the first call and kept, since a type name can be registered once.
  static const GType type = g_type_register_static_simple(GSF_INPUT_TYPE, "QuillonLockBytesInput", sizeof(InputClass),
                                                          StartClass, sizeof(Input), Start, GTypeFlags(0));
  return type;
}

}  // namespace

GsfInput* NewLockBytesInput(std::shared_ptr<LockBytesSource> source, ULONGLONG size) {
  auto* const input = static_cast<GsfInput*>(g_object_new(InputType(), nullptr));
  *Of(input)->source = std::move(source);
  gsf_input_set_size(input, gsf_off_t(size));
  return input;
}

}  // namespace com
