// XSLT 1.0: files or text in, bytes out.
//
//   const xml::Stylesheet page("page.xsl");
//   const std::string html = page.Transform(xml::Document::FromFile("data.xml"), {{"sortby", "date"}});
//
// Nothing is fetched from the network or through an entity. A stylesheet may include others; it reads no further
// document and writes none.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct _xmlDoc;
struct _xsltStylesheet;

namespace xml {

class Error : public std::runtime_error {
 public:
  explicit Error(const std::string& reason, int line = 0) : runtime_error(reason), line_(line) {}
  int line() const { return line_; }  // of a parse error, else 0

 private:
  int line_;
};

class Document {
 public:
  static Document FromFile(const std::string& path);
  static Document FromText(std::string_view utf8);

  // The text that an XPath expression gives.
  std::string Evaluate(const char* expression) const;

 private:
  friend class Stylesheet;
  explicit Document(_xmlDoc* document);

  std::unique_ptr<_xmlDoc, void (*)(_xmlDoc*)> document_;
};

// Names and values. A value is a string, never an expression.
using Parameters = std::vector<std::pair<std::string, std::string>>;

class Stylesheet {
 public:
  explicit Stylesheet(const std::string& path);

  // In the encoding that the stylesheet asks for.
  std::string Transform(const Document& document, const Parameters& parameters = {}) const;

 private:
  std::unique_ptr<_xsltStylesheet, void (*)(_xsltStylesheet*)> stylesheet_;
};

}  // namespace xml
