/*
 * Parses a mail with GMime and renders its structure or one header field as plain text that a test
 * can compare. Both public functions parse the mail anew and own the resulting message while they
 * work; the parts, names and headers taken from it are borrowed, so results are copied into
 * strings before it is released.
 */
#include "msgobjects/tnefconv/testing/read_mail.h"

#include <gmime/gmime.h>

#include <memory>

namespace tnefconv_testing {
namespace {

struct Unref {
  // Drops one reference. It suits the GMime objects here, which are GObjects; unique_ptr does not
  // call it for null.
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref>;

std::string Text(const char* text) {
  // GMime returns null for text that is absent, and a std::string must not be built from null.
  return text ? text : "";
}

Owned<GMimeMessage> Parse(const std::string& mail) {
  g_mime_init();
  const Owned<GMimeStream> stream(g_mime_stream_mem_new_with_buffer(mail.data(), mail.size()));
  const Owned<GMimeParser> parser(g_mime_parser_new_with_stream(stream.get()));
  // The result is null when no message can be constructed, which DescribeMail reports as "no
  // mail".
  return Owned<GMimeMessage>(g_mime_parser_construct_message(parser.get(), nullptr));
}

std::string BytesOf(GMimePart* part) {
  const Owned<GMimeStream> memory(g_mime_stream_mem_new());
  // Writing through the data wrapper undoes the transfer encoding, so a base64 attachment comes
  // out as its original bytes.
  g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(part), memory.get());
  const GByteArray* const bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory.get()));
  // The array belongs to the memory stream, so the bytes are copied before the stream is released.
  // The explicit length keeps zero bytes inside a file.
  return {reinterpret_cast<const char*>(bytes->data), bytes->len};
}

std::string TextOf(GMimeTextPart* part) {
  // GMime allocates this text for the caller, so it is freed with g_free rather than unreferenced.
  const std::unique_ptr<char, decltype(&g_free)> text(g_mime_text_part_get_text(part), g_free);
  return Text(text.get());
}

std::string Describe(GMimeObject* part) {
  std::string text = g_mime_content_type_get_media_subtype(g_mime_object_get_content_type(part));
  // Containers and embedded messages recurse and return early, because the casts to GMimePart
  // further down hold only for leaves.
  if (GMIME_IS_MULTIPART(part)) {
    GMimeMultipart* const multipart = GMIME_MULTIPART(part);
    text += '[';
    for (int i = 0; i < g_mime_multipart_get_count(multipart); ++i) {
      text += (i > 0 ? ", " : "") + Describe(g_mime_multipart_get_part(multipart, i));
    }
    return text + ']';
  }
  if (GMIME_IS_MESSAGE_PART(part)) {
    GMimeMessage* const message = g_mime_message_part_get_message(GMIME_MESSAGE_PART(part));
    return text + ' ' + Text(g_mime_message_get_subject(message)) + ": " +
           Describe(g_mime_message_get_mime_part(message));
  }
  if (const char* const name = g_mime_part_get_filename(GMIME_PART(part))) text += std::string(" ") + name;
  if (const char* const id = g_mime_part_get_content_id(GMIME_PART(part))) text += std::string(" <") + id + '>';
  return text + " \"" + (GMIME_IS_TEXT_PART(part) ? TextOf(GMIME_TEXT_PART(part)) : BytesOf(GMIME_PART(part))) + '"';
}

}  // namespace

std::string DescribeMail(const std::string& mail) {
  const Owned<GMimeMessage> message = Parse(mail);
  return message ? Describe(g_mime_message_get_mime_part(message.get())) : "no mail";
}

std::string FieldOf(const std::string& mail, const char* name) {
  const Owned<GMimeMessage> message = Parse(mail);
  GMimeHeader* const header =
      g_mime_header_list_get_header(g_mime_object_get_header_list(GMIME_OBJECT(message.get())), name);
  // A missing field gives a null header and so an empty string.
  return header ? Text(g_mime_header_get_value(header)) : "";
}

}  // namespace tnefconv_testing
