// The benchmark's work as GMime does it, to compare with.
#include <fcntl.h>
#include <gmime/gmime.h>

#include "mime/bench/libraries.h"

namespace mime_bench {
namespace {

// Gives back one reference to a GObject. Only what GMime hands over belongs in an Owned; parts and
// contents that are merely asked for stay with their message.
struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref>;

Owned<GMimeStream> Open(const std::string& path) {
  // Both public functions begin with Open, so the library is set up before anything else in it is
  // used.
  g_mime_init();
  GMimeStream* const stream = g_mime_stream_fs_open(path.c_str(), O_RDONLY, 0, nullptr);
  if (!stream) throw std::runtime_error("cannot open " + path);
  return Owned<GMimeStream>(stream);
}

Owned<GMimeMessage> Load(GMimeStream* stream) {
  // The parser goes at the end of this function, while the stream stays with the caller. Both
  // callers declare it before the message and so release it after.
  const Owned<GMimeParser> parser(g_mime_parser_new_with_stream(stream));
  return Owned<GMimeMessage>(g_mime_parser_construct_message(parser.get(), nullptr));
}

// Walks down the multiparts and decodes the content of each leaf.
void ReadBodies(GMimeObject* part) {
  if (GMIME_IS_MULTIPART(part)) {
    GMimeMultipart* const multipart = GMIME_MULTIPART(part);
    for (int i = 0; i < g_mime_multipart_get_count(multipart); ++i) ReadBodies(g_mime_multipart_get_part(multipart, i));
  } else if (GMIME_IS_PART(part)) {
    // Takes the decoded bytes and drops them: the work of decoding is done without the cost of
    // keeping the result.
    const Owned<GMimeStream> nowhere(g_mime_stream_null_new());
    g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), nowhere.get());
  }
}

// Our mails have CR LF, so GMime writes it as well.
GMimeFormatOptions* Format() {
  // Made at the first call and shared by all later ones, so callers must not free or change it.
  static GMimeFormatOptions* const format = [] {
    GMimeFormatOptions* options = g_mime_format_options_new();
    g_mime_format_options_set_newline_format(options, GMIME_NEWLINE_FORMAT_DOS);
    return options;
  }();
  return format;
}

// Writes a line for each part, indented by one space per level, such as a media type followed by
// "a.txt" 5 bytes and the hash. Comparing these texts compares the structure and the decoded
// bodies.
void DescribePart(GMimeObject* part, int depth, std::string& text) {
  GMimeContentType* const type = g_mime_object_get_content_type(part);
  // The string is allocated for the caller, so it has to go back through g_free.
  const std::unique_ptr<char, decltype(&g_free)> media_type(g_mime_content_type_get_mime_type(type), g_free);
  text += std::string(size_t(depth), ' ') + media_type.get();
  if (GMIME_IS_MULTIPART(part)) {
    text += '\n';
    GMimeMultipart* const multipart = GMIME_MULTIPART(part);
    for (int i = 0; i < g_mime_multipart_get_count(multipart); ++i) {
      DescribePart(g_mime_multipart_get_part(multipart, i), depth + 1, text);
    }
  } else if (GMIME_IS_PART(part)) {
    // Null for a part without a name, which is then described with an empty one.
    const char* const name = g_mime_part_get_filename(GMIME_PART(part));
    const Owned<GMimeStream> memory(g_mime_stream_mem_new());
    g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), memory.get());
    // The array belongs to the memory stream, so the view below must not outlive it. It carries a
    // length because a body may contain zero bytes.
    const GByteArray* const body = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory.get()));
    const std::string_view bytes(reinterpret_cast<const char*>(body->data), body->len);
    text += std::string(" \"") + (name ? name : "") + "\" " + std::to_string(bytes.size()) + " bytes, hash " +
            std::to_string(std::hash<std::string_view>()(bytes)) + '\n';
  }
}

}  // namespace

// Loads a mail, decodes all its bodies, replaces the subject and writes the whole to another file.
// The paths must differ, since opening the target empties it while the source is still open.
void RewriteWithGMime(const std::string& from, const std::string& to) {
  const Owned<GMimeStream> source = Open(from);
  const Owned<GMimeMessage> message = Load(source.get());
  ReadBodies(g_mime_message_get_mime_part(message.get()));
  g_mime_message_set_subject(message.get(), kSubject, nullptr);
  // Through the C library's buffer: GMime's own streams flush a file to the disk.
  const Owned<GMimeStream> target(g_mime_stream_file_open(to.c_str(), "wb", nullptr));
  // Flushing is checked too, because a buffered write may show its failure only then.
  if (!target || g_mime_object_write_to_stream(GMIME_OBJECT(message.get()), Format(), target.get()) < 0 ||
      g_mime_stream_flush(target.get()) < 0) {
    throw std::runtime_error("GMime cannot write " + to);
  }
}

Description Describe(const std::string& mail) {
  const Owned<GMimeStream> source = Open(mail);
  const Owned<GMimeMessage> message = Load(source.get());
  Description description;
  // A mail without a subject leaves the field as it was built.
  if (const char* subject = g_mime_message_get_subject(message.get())) description.subject = subject;
  DescribePart(g_mime_message_get_mime_part(message.get()), 0, description.parts);
  return description;
}

}  // namespace mime_bench
