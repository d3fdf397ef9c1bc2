/*
 * Reads and builds XML through libxml2, with elements that know their path so that an error can
 * name the node. An XmlDocument owns the whole tree, parsed from a file or begun empty, and Top
 * gives the element from which Child, Children and Add lead down. Elements hold bare pointers into
 * that tree and free nothing.
 */
#include "pullsvc/xml_element.h"

#include <libxml/parser.h>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace pullsvc {
namespace {

constexpr char kCannotLoad[] = "Unable to load XML document into the parser";

const xmlChar* ToXml(const std::string& text) {
  return reinterpret_cast<const xmlChar*>(text.c_str());
}

// Takes over a string that libxml2 has allocated and frees it with the library's own function,
// also when the copy throws. Null becomes an empty string.
std::string Take(xmlChar* text) {
  const std::unique_ptr<xmlChar, xmlFreeFunc> owner(text, xmlFree);
  return text ? reinterpret_cast<const char*>(text) : "";
}

// The parser's own words are not passed on: they quote the file, which holds passwords.
xmlDoc* Load(const std::string& file) {
  const std::optional<std::string> content = sys::ReadWholeFile(file);
  if (!content) throw std::runtime_error(text::Format("%s: %S", kCannotLoad, sys::ErrorText(sys::LastError())));
  // libxml2 keeps the last error of the thread; without the reset, the line number below could
  // come from an earlier document.
  xmlResetLastError();
  // No option asks for entities to be substituted or an external DTD to be loaded, and
  // XML_PARSE_NONET bars the network.
  xmlDoc* const document = xmlReadMemory(content->data(), int(content->size()), nullptr, nullptr,
                                         XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
  if (document) return document;
  const xmlError* const error = xmlGetLastError();
  throw std::runtime_error(text::Format("%s: no well-formed XML up to line %d", kCannotLoad, error ? error->line : 1));
}

}  // namespace

std::string XmlElement::Text() const {
  return std::string(text::Trim(Take(xmlNodeGetContent(node_))));
}

std::vector<XmlElement> XmlElement::Children(const std::string& name) const {
  std::vector<XmlElement> children;
  for (xmlNode* child = xmlFirstElementChild(node_); child; child = xmlNextElementSibling(child)) {
    if (xmlStrEqual(child->name, ToXml(name))) children.emplace_back(child, PathOf(name));
  }
  return children;
}

XmlElement XmlElement::Child(const std::string& name) const {
  const std::vector<XmlElement> children = Children(name);
  if (children.empty()) throw std::runtime_error("Missing node '" + PathOf(name) + "'");
  return children.front();
}

XmlElement XmlElement::Add(const std::string& name, const std::string& text) const {
  // Unlike xmlNewChild, xmlNewTextChild escapes the text, so a login such as a&b needs no
  // preparation. Null in place of empty text makes an element without a text node.
  xmlNode* const child = xmlNewTextChild(node_, nullptr, ToXml(name), text.empty() ? nullptr : ToXml(text));
  if (!child) throw std::bad_alloc();
  return {child, PathOf(name)};
}

XmlDocument::XmlDocument() : document_(xmlNewDoc(ToXml("1.0")), xmlFreeDoc) {}

XmlDocument::XmlDocument(const std::string& file) : document_(Load(file), xmlFreeDoc) {}

// libxml2 lets a document stand in for a node.
XmlElement XmlDocument::Top() const {
  return {reinterpret_cast<xmlNode*>(document_.get()), ""};
}

std::string XmlDocument::IndentedText() const {
  xmlChar* text = nullptr;
  int size = 0;
  xmlDocDumpFormatMemory(document_.get(), &text, &size, true);
  if (!text) throw std::bad_alloc();
  return Take(text);
}

}  // namespace pullsvc
