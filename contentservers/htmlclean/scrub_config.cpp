/*
 * Reads an XML file with libxml2 and adds what it says to a ScrubConfig. LoadScrubConfig takes the
 * file into memory, Document parses it and answers XPath queries with plain copies, and ReadConfig
 * turns these into patterns, rules and lists of allowed tags. Rules go by the order of an
 * element's attributes, not by their names. A missing element is thrown as MissingElement and
 * becomes an error code in LoadScrubConfig.
 */
#include "contentservers/htmlclean/scrub_config.h"

#include <libxml/parser.h>
#include <libxml/xpath.h>

#include <memory>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace htmlclean {
namespace {

using text::Regex;

constexpr DWORD kOfValues = Regex::kIgnoreCase | Regex::kDotMatchesLineBreaks;
// Unlike the patterns for values, those for the pre- and postprocessor heed case.
constexpr DWORD kOfTexts = Regex::kDotMatchesLineBreaks;

struct Attribute {
  std::u16string name;
  std::u16string value;
};
struct Element {
  std::u16string name;
  std::vector<Attribute> attributes;  // in the order of the file
};

std::u16string FromXml(const xmlChar* text) {
  return text::FromUtf8(text::View(reinterpret_cast<const char*>(text)));
}

// libxml2 keeps a namespace prefix apart from the name. They are joined again, so that the
// configuration can name a tag or attribute as it is written in HTML.
template <class Node>
std::u16string NameOf(const Node* node) {
  const std::u16string name = FromXml(node->name);
  return node->ns && node->ns->prefix ? FromXml(node->ns->prefix) + u":" + name : name;
}

Element ReadElement(xmlNode* node) {
  Element element = {NameOf(node), {}};
  for (xmlAttr* attribute = node->properties; attribute; attribute = attribute->next) {
    // The string is allocated by libxml2 and belongs to the caller, so it is freed once it has
    // been copied.
    xmlChar* const value = xmlNodeListGetString(node->doc, attribute->children, 1);
    element.attributes.push_back({NameOf(attribute), FromXml(value)});
    xmlFree(value);
  }
  return element;
}

// Other files than the one that is read stay closed.
void DeclareInternalEntity(void* context, const xmlChar* name, int type, const xmlChar* public_id,
                           const xmlChar* system_id, xmlChar* content) {
  if (type != XML_INTERNAL_GENERAL_ENTITY && type != XML_INTERNAL_PARAMETER_ENTITY) return;
  xmlSAX2EntityDecl(context, name, type, public_id, system_id, content);
}

struct MissingElement {};

Rule RuleOf(const Element& element, DWORD options) {
  if (element.attributes.size() < 2) throw MissingElement();
  const std::u16string& pattern = element.attributes[0].value;
  // An empty expression matches at every position and would put the replacement between all
  // characters. With kNeverEmpty such a rule does nothing.
  return {Pattern(pattern, pattern.empty() ? DWORD(Regex::kNeverEmpty) : options), element.attributes[1].value};
}

class Document {
 public:
  explicit Document(const std::string& content) : parser_(xmlNewParserCtxt(), xmlFreeParserCtxt) {
    // Has to be set before the parse below, which expands entities because of XML_PARSE_NOENT. A
    // reference can then bring in just what the file itself declares.
    parser_->sax->entityDecl = DeclareInternalEntity;
    document_.reset(xmlCtxtReadMemory(parser_.get(), content.data(), int(content.size()), nullptr, nullptr,
                                      XML_PARSE_NOENT | XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING));
  }

  bool is_loaded() const { return document_ != nullptr; }
  std::u16string Reason() const {
    const xmlError* const error = xmlCtxtGetLastError(parser_.get());
    // Messages of libxml2 end in a line break, hence the trimming.
    return error ? text::FromUtf8(text::Trim(text::View(error->message))) : std::u16string();
  }

  // The path must select elements, since ReadElement goes through their properties. A query that
  // fails gives an empty list, as one without matches does.
  std::vector<Element> Select(const char* path) const {
    const std::unique_ptr<xmlXPathContext, decltype(&xmlXPathFreeContext)> context(xmlXPathNewContext(document_.get()),
                                                                                   xmlXPathFreeContext);
    const std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)> found(
        xmlXPathEvalExpression(reinterpret_cast<const xmlChar*>(path), context.get()), xmlXPathFreeObject);
    std::vector<Element> elements;
    for (int i = 0; found && i < xmlXPathNodeSetGetLength(found->nodesetval); ++i) {
      elements.push_back(ReadElement(found->nodesetval->nodeTab[i]));
    }
    return elements;
  }

  // The first attribute of the first such element.
  std::u16string RequiredValue(const char* path) const {
    const std::vector<Element> elements = Select(path);
    if (elements.empty() || elements.front().attributes.empty()) throw MissingElement();
    return elements.front().attributes.front().value;
  }

 private:
  // Kept after the parse, because Reason reads the last error from it.
  std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser_;
  std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document_{nullptr, xmlFreeDoc};
};

void ReadCheckPatterns(const Document& document, ScrubConfig* config) {
  for (const Element& element : document.Select("//config1/lut/*")) {
    for (const Attribute& attribute : element.attributes) {
      // The element's name is the key, and the attribute's name isn't used. With several
      // attributes the last one counts.
      config->check_patterns.insert_or_assign(element.name, Pattern(attribute.value, kOfValues));
    }
  }
}

// Returns a line for each attribute that names no check pattern.
std::u16string ReadAllowed(const Document& document, ScrubConfig* config) {
  std::u16string errors;
  for (const Element& element : document.Select("//config1/allowed/*")) {
    auto& allowed = config->allowed[element.name];
    // A tag named again, here or in a later file, starts anew instead of adding to its earlier
    // attributes. The entry stays even when it ends up empty, which allows the tag without
    // attributes.
    allowed.clear();
    for (const Attribute& attribute : element.attributes) {
      if (config->check_patterns.contains(attribute.value)) {
        allowed[attribute.name] = attribute.value;
      } else {
        errors += u"attribute key not found in LUT: " + attribute.value + u"\n";
      }
    }
  }
  return errors;
}

void ReadTextRules(const Document& document, const char* path, std::vector<Rule>* rules) {
  for (const Element& element : document.Select(path)) {
    // An element with another number of attributes is passed over without an error. A css element
    // differs: with fewer than two it ends the loading, and further ones are ignored.
    if (element.attributes.size() == 2) rules->push_back(RuleOf(element, kOfTexts));
  }
}

std::u16string ReadConfig(const Document& document, ScrubConfig* config) {
  // An empty match would be a finding without length, and the scrubber's loop would never get past
  // it. Hence kNeverEmpty for this and the whitelist.
  config->ignore = Pattern(document.RequiredValue("//config1/ignoredata"), kOfValues | Regex::kNeverEmpty);
  config->whitelist = Pattern(document.RequiredValue("//config1/whitelist"), kOfValues | Regex::kNeverEmpty);
  for (const Element& element : document.Select("//config1/css")) {
    config->style_rules.push_back(RuleOf(element, kOfValues));
  }
  // Check patterns come before the allowed tags, which are looked up among them. Patterns from
  // files loaded earlier count as well.
  ReadCheckPatterns(document, config);
  std::u16string errors = ReadAllowed(document, config);
  ReadTextRules(document, "//config1/preprocessor", &config->preprocessor);
  ReadTextRules(document, "//config1/postprocessor", &config->postprocessor);
  return errors;
}

}  // namespace

Pattern::Pattern(std::u16string_view text, DWORD options) {
  try {
    regex_.emplace(text, options);
  } catch (const text::BadPattern& error) {
    // The error is kept for get to throw, so a bad expression doesn't stop the rest of the file
    // from being read.
    error_ = error.what();
  }
}

const Regex& Pattern::get() const {
  if (!regex_) throw text::BadPattern(error_);
  return *regex_;
}

HRESULT LoadScrubConfig(std::u16string_view path, ScrubConfig* config, std::u16string* error) {
  *error = u"Error loading configuration file";
  const std::optional<std::string> content = sys::ReadWholeFile(text::ToUtf8(path));
  if (!content) {
    *error = sys::ErrorText(sys::LastError());
    return E_FAIL;
  }
  const Document document(*content);
  if (!document.is_loaded()) {
    const std::u16string reason = document.Reason();
    // Without a reason from the parser the general text set at the start remains.
    if (!reason.empty()) *error = reason;
    return E_FAIL;
  }
  // Cleared before reading, so that a missing element leaves no text, and not the general one.
  error->clear();
  try {
    *error = ReadConfig(document, config);
  } catch (const MissingElement&) {
    return E_POINTER;
  }
  return error->empty() ? S_OK : E_NOTIMPL;
}

}  // namespace htmlclean
