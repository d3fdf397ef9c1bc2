/*
 * Parses XML with libxml2, runs XSLT 1.0 stylesheets on it with libxslt, and turns what either
 * reports into exceptions. The public operations pass through BeginCall before they use the
 * libraries: it readies them once and empties the thread's collected messages, which a later
 * failure throws. Parse errors go another way, to a handler on the parser itself that also knows
 * the line. Included stylesheets come through a loader of this code, so they are parsed with the
 * same options as the main one.
 */
#include "platform/xml/xslt.h"

#include <libxml/parser.h>
#include <libxml/uri.h>
#include <libxml/xpath.h>
#include <libxslt/documents.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/variables.h>
#include <libxslt/xsltutils.h>

#include <cstdarg>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace xml {
namespace {

// Without XML_PARSE_NOENT an entity reference stays a reference, and its file is not read.
// XML_PARSE_NOCDATA makes plain text of CDATA sections, and XML_PARSE_HUGE lifts the parser's
// built-in size limits.
constexpr int kParseOptions = XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_HUGE;

template <class T>
std::unique_ptr<T, void (*)(T*)> Own(T* object, void (*free)(T*)) {
  if (!object) throw std::bad_alloc();
  return {object, free};
}

std::string TakeText(xmlChar* text) {
  std::string copy(text::View(reinterpret_cast<const char*>(text)));
  xmlFree(text);
  return copy;
}

// What the libraries have said since this thread began its present call.
thread_local std::string complaints;

// Into the text of whoever called, by the thread's context in libxml2: where several libraries of a process hold this
// code, the XSLT library knows only one of their functions.
void Complain(void*, const char* format, ...) {
  char words[1000];
  va_list values;
  va_start(values, format);
  vsnprintf(words, sizeof words, format, values);
  va_end(values);
  // The cast relies on BeginCall having set this thread's context. A message is cut to 999 bytes
  // and added only while fewer than 1000 are held, so the text stays below 2000 however much the
  // libraries say.
  auto& heard = *static_cast<std::string*>(xmlGenericErrorContext);
  if (heard.size() < sizeof words) heard += words;
}

Error Complaints() {
  std::replace(complaints.begin(), complaints.end(), '\n', ' ');
  return Error(std::string(text::Trim(complaints)));
}

// `read` gets the parser. The first error is the one that tells what is wrong.
template <class Read>
xmlDoc* Parse(const std::string& name, Read read) {
  const auto parser = Own(xmlNewParserCtxt(), xmlFreeParserCtxt);
  std::optional<Error> first;
  parser->_private = &first;
  // The handler is a plain C function pointer and can capture nothing, so it finds `first` through
  // the parser's _private.
  parser->sax->serror = [](void* context, xmlErrorPtr error) {
    auto& first = *static_cast<std::optional<Error>*>(static_cast<xmlParserCtxt*>(context)->_private);
    if (!first && error->level >= XML_ERR_ERROR) {
      first.emplace(std::string(text::Trim(text::View(error->message))), error->line);
    }
  };
  xmlDoc* const document = read(parser.get());
  if (!document) throw Error(name + ": " + (first ? first->what() : "it is empty"), first ? first->line() : 0);
  return document;
}

// A stylesheet and those that it includes have to share their `names`.
xmlDoc* ParseFile(const std::string& path, xmlDict* names = nullptr) {
  sys::File file;
  if (!file.Open(path, {})) throw Error(path + ": " + text::ToUtf8(sys::ErrorText(sys::LastError())));
  // The address is the base for relative includes and has to be a valid URI: in "50% of #1" the #
  // would otherwise begin a fragment. LoadIncluded undoes the escaping.
  const std::string address = TakeText(xmlURIEscapeStr(BAD_CAST path.c_str(), BAD_CAST "/"));
  return Parse(path, [&](xmlParserCtxt* parser) {
    // The parser drops its own dictionary for a counted share of `names`. This has to come before
    // the reading, which enters names as it meets them; libxslt compares them by pointer.
    if (names && xmlDictReference(names) == 0) xmlDictFree(std::exchange(parser->dict, names));
    return xmlCtxtReadFd(parser, file.descriptor(), address.c_str(), nullptr, kParseOptions);
  });
}

// In place of the library's own loader, which follows entities and goes to the network.
xmlDoc* LoadIncluded(const xmlChar* address, xmlDict* names, int, void*, xsltLoadType) {
  // No exception may pass through the C code of libxslt. The reason joins the other messages, and
  // null tells the library that loading failed.
  try {
    return ParseFile(TakeText(BAD_CAST xmlURIUnescapeString(reinterpret_cast<const char*>(address), 0, nullptr)),
                     names);
  } catch (const std::exception& error) {
    Complain(nullptr, "%s\n", error.what());
    return nullptr;
  }
}

void BeginCall() {
  static std::once_flag once;
  std::call_once(once, [] {
    xmlInitParser();
    xsltInit();
    xsltSetLoaderFunc(LoadIncluded);
    xsltSetGenericErrorFunc(nullptr, Complain);
  });
  // libxml2 keeps its handler per thread, so this is set on each call and points to the calling
  // thread's own text.
  xmlSetGenericErrorFunc(&complaints, Complain);
  complaints.clear();
}

// These rights hold for a transformation only. Includes are loaded earlier, while the stylesheet
// is compiled, and so still work.
auto NoAccess() {
  auto rights = Own(xsltNewSecurityPrefs(), xsltFreeSecurityPrefs);
  for (const auto access : {XSLT_SECPREF_READ_FILE, XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY,
                            XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK}) {
    xsltSetSecurityPrefs(rights.get(), access, xsltSecurityForbid);
  }
  return rights;
}

std::string Serialize(xmlDoc* result, xsltStylesheet* stylesheet) {
  xmlChar* bytes = nullptr;
  int size = 0;
  if (xsltSaveResultToString(&bytes, &size, result, stylesheet) != 0) throw Complaints();
  const std::unique_ptr<xmlChar, xmlFreeFunc> owner(bytes, xmlFree);
  // The size counts, not a terminator, as an encoding such as UTF-16 has zero bytes within. An
  // empty result leaves `bytes` null and the size 0, which gives an empty string.
  return std::string(bytes, bytes + size);
}

}  // namespace

// Takes over the document, even a null one: Transform wraps its result first and tests it
// afterwards.
Document::Document(xmlDoc* document) : document_(document, xmlFreeDoc) {}

Document Document::FromFile(const std::string& path) {
  BeginCall();
  return Document(ParseFile(path));
}

Document Document::FromText(std::string_view utf8) {
  BeginCall();
  // libxml2 takes the length as an int. The encoding given below overrides one that the text
  // itself declares.
  if (utf8.size() > INT_MAX) throw Error("The document is too large.");
  return Document(Parse("The document", [&](xmlParserCtxt* parser) {
    return xmlCtxtReadMemory(parser, utf8.data(), int(utf8.size()), nullptr, "UTF-8", kParseOptions);
  }));
}

// The value is cast by XPath's own rules: a set of nodes gives the text of its first node, an
// empty set "", and a count its digits.
std::string Document::Evaluate(const char* expression) const {
  BeginCall();
  const auto context = Own(xmlXPathNewContext(document_.get()), xmlXPathFreeContext);
  xmlXPathObject* const value = xmlXPathEval(BAD_CAST expression, context.get());
  if (!value) throw Complaints();
  return TakeText(xmlXPathCastToString(Own(value, xmlXPathFreeObject).get()));
}

Stylesheet::Stylesheet(const std::string& path) : stylesheet_(nullptr, xsltFreeStylesheet) {
  Document source = Document::FromFile(path);
  stylesheet_.reset(xsltParseStylesheetDoc(source.document_.get()));
  if (!stylesheet_) throw Complaints();
  // Only a successful compilation takes over the document. After a failure `source` still owns and
  // frees it, so the release must not come before the check.
  std::ignore = source.document_.release();  // the stylesheet's from now on
}

std::string Stylesheet::Transform(const Document& document, const Parameters& parameters) const {
  BeginCall();
  // The context keeps a mere pointer to the rights. Declared first, they are destroyed after it.
  const auto rights = NoAccess();
  xmlDoc* const source = document.document_.get();
  const auto context = Own(xsltNewTransformContext(stylesheet_.get(), source), xsltFreeTransformContext);
  xsltSetCtxtSecurityPrefs(rights.get(), context.get());
  for (const auto& [name, value] : parameters) {
    // A quoted parameter is taken literally, so "1+1" arrives as these three characters and not as
    // 2.
    if (xsltQuoteOneUserParam(context.get(), BAD_CAST name.c_str(), BAD_CAST value.c_str()) != 0) throw Complaints();
  }
  const Document result(xsltApplyStylesheetUser(stylesheet_.get(), source, nullptr, nullptr, nullptr, context.get()));
  // A transformation that fails midway can still leave a result document, so the state has to be
  // checked as well.
  if (!result.document_ || context->state != XSLT_STATE_OK) throw Complaints();
  return Serialize(result.document_.get(), stylesheet_.get());
}

}  // namespace xml
