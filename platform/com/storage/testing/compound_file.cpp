/*
 * Turns a tree of CompoundFolder into the bytes of a compound file, which libgsf writes into
 * memory. WriteFolder walks the tree and closes a child once its content is written; closing the
 * outermost one completes the file, so the bytes are fetched after that. A failed write or close
 * throws.
 */
#include "platform/com/storage/testing/compound_file.h"

#include <gsf/gsf-outfile-msole.h>
#include <gsf/gsf-outfile.h>
#include <gsf/gsf-output-memory.h>

#include <stdexcept>

namespace testing_support {
namespace {

void Check(bool done) {
  if (!done) throw std::runtime_error("The compound file cannot be written.");
}

void Close(GsfOutput* output) {
  Check(gsf_output_close(output));
  g_object_unref(output);
}

void WriteFolder(const CompoundFolder& folder, GsfOutfile* to) {
  for (const auto& [name, content] : folder.streams) {
    GsfOutput* const stream = gsf_outfile_new_child(to, name.c_str(), FALSE);
    Check(gsf_output_write(stream, content.size(), reinterpret_cast<const guint8*>(content.data())));
    Close(stream);
  }
  for (const auto& [name, inner] : folder.folders) {
    GsfOutput* const child = gsf_outfile_new_child(to, name.c_str(), TRUE);
    WriteFolder(inner, GSF_OUTFILE(child));
    Close(child);
  }
}

}  // namespace

std::string WriteCompoundFile(const CompoundFolder& root, unsigned sector_size) {
  GsfOutput* const memory = gsf_output_memory_new();
  // Small sectors of 64 bytes are what CompoundReader accepts, 1 << 6.
  GsfOutfile* const file = gsf_outfile_msole_new_full(memory, sector_size, 64);
  WriteFolder(root, file);
  Close(GSF_OUTPUT(file));
  const auto* const bytes = reinterpret_cast<const char*>(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory)));
  // Copied before the unref, which frees the memory behind `bytes`.
  std::string content(bytes, gsf_output_size(memory));
  g_object_unref(memory);
  return content;
}

}  // namespace testing_support
