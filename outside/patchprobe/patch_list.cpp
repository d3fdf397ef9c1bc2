/*
 * Reads an XML list of patches into records, all or nothing: the first flaw found raises E_FAIL
 * with a message that names it. ReadPatchList parses the text, checks the document's type and
 * root, and has ReadPatch turn each <patch> below the root into a record. Most values go into a
 * map under their element's name, while the build number and the product have members of their
 * own.
 */
#include "outside/patchprobe/patch_list.h"

#include <libxml/parser.h>

#include <charconv>
#include <memory>
#include <mutex>

#include "outside/patchprobe/patchprobe.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/text/format.h"

namespace patchprobe {
namespace {

constexpr struct {
  const char* name;
  bool is_needed;
} kTextFields[] = {{APC_FIELD_PATCHNAMEID, true},
                   {APC_FIELD_PATCHLINK, true},
                   {APC_FIELD_PATCHURL, false},
                   {APC_FIELD_KBLINK, false},
                   {APC_FIELD_INSTDESC, false}};

[[noreturn]] void Refuse(const std::string& flaw) {
  throw _com_error(E_FAIL, text::FromUtf8("The patch list " + flaw));
}

bool IsElement(const xmlNode& node, const char* name) {
  return node.type == XML_ELEMENT_NODE && xmlStrEqual(node.name, BAD_CAST name);
}

// Empty without such an element.
std::string TextOf(const xmlNode& patch, const char* name) {
  // Looks at direct children only, and the first one with the name counts, even if it is empty.
  for (const xmlNode* child = patch.children; child; child = child->next) {
    if (!IsElement(*child, name)) continue;
    // xmlNodeGetContent gives a copy that its caller has to free with xmlFree.
    const std::unique_ptr<xmlChar, xmlFreeFunc> content(xmlNodeGetContent(child), xmlFree);
    return std::string(text::Trim(text::View(reinterpret_cast<const char*>(content.get()))));
  }
  return {};
}

Patch ReadPatch(const xmlNode& node) {
  const auto require = [&](bool is_there, const char* name) {
    if (!is_there) Refuse(text::Format("has a patch without a proper <%s> at line %u", name, node.line));
  };
  Patch patch;
  for (const auto& [name, is_needed] : kTextFields) {
    const std::string value = TextOf(node, name);
    require(!is_needed || !value.empty(), name);
    // A field that isn't needed is stored too, as an empty text, so its name is in the map in any
    // case.
    patch.fields[name] = com::Variant(text::FromUtf8(value));
  }

  const std::optional<text::OleDate> date = text::ParseDate(text::FromUtf8(TextOf(node, APC_FIELD_PATCHCREATIONDATE)));
  require(date && *date >= 1, APC_FIELD_PATCHCREATIONDATE);  // less is a time without a day
  patch.fields[APC_FIELD_PATCHCREATIONDATE] = com::Variant(*date).As(VT_DATE);

  const std::string build = TextOf(node, "lastbuild");
  const auto [end, error] = std::from_chars(build.data(), build.data() + build.size(), patch.last_build);
  // The number must fill the whole text: "12a" stops at the "a", and an empty text gives an error.
  // Reading *end is allowed at the end as well, since a std::string has a zero there.
  require(error == std::errc() && *end == '\0', "lastbuild");
  // May be missing and is then empty.
  patch.product = TextOf(node, "product");
  return patch;
}

}  // namespace

std::vector<Patch> ReadPatchList(std::string_view xml) {
  static std::once_flag parser_is_ready;
  // libxml2 wants its global state set up before several threads parse; later callers wait until
  // that is done.
  std::call_once(parser_is_ready, xmlInitParser);
  constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(xmlNewParserCtxt(), xmlFreeParserCtxt);
  if (!parser) throw std::bad_alloc();
  // The first flaw ends the reading: libxml2 would copy a long comment once more for each pair of hyphens in it.
  parser->sax->serror = [](void* reader, xmlError* flaw) {
    // Warnings and errors that libxml2 can recover from don't stop the reading.
    if (flaw->level == XML_ERR_FATAL) xmlStopParser(static_cast<xmlParserCtxt*>(reader));
  };
  const std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> document(
      xmlCtxtReadMemory(parser.get(), xml.data(), int(xml.size()), nullptr, nullptr, kOptions), xmlFreeDoc);
  if (!document) Refuse("is not well-formed XML");
  // Entities are declared in a DOCTYPE, so without one TextOf meets none but those built into XML.
  if (document->intSubset) Refuse("has a DOCTYPE");
  // A well-formed document has a root element, so the pointer isn't null here.
  const xmlNode& root = *xmlDocGetRootElement(document.get());
  if (!IsElement(root, "patches")) Refuse("does not begin with <patches>");

  std::vector<Patch> patches;
  for (const xmlNode* node = root.children; node; node = node->next) {
    // Passes over white space, comments and other elements; a root without a patch gives an empty
    // list.
    if (IsElement(*node, "patch")) patches.push_back(ReadPatch(*node));
  }
  return patches;
}

}  // namespace patchprobe
