// An XML document whose elements hold either text or other elements. What fails throws a std::runtime_error.
#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string>
#include <vector>

namespace pullsvc {

// Valid as long as its document is.
class XmlElement {
 public:
  XmlElement(xmlNode* node, std::string path) : node_(node), path_(std::move(path)) {}

  const std::string& path() const { return path_; }  // "fetchwell/pop/enabled"
  std::string Text() const;                          // without the white space around it
  std::vector<XmlElement> Children(const std::string& name) const;
  XmlElement Child(const std::string& name) const;  // the first; a missing one is a failure

  XmlElement Add(const std::string& name, const std::string& text = {}) const;

 private:
  std::string PathOf(const std::string& name) const { return path_.empty() ? name : path_ + "/" + name; }

  xmlNode* node_;
  std::string path_;
};

class XmlDocument {
 public:
  XmlDocument();
  // Nothing but the file itself is read: no entity from elsewhere.
  explicit XmlDocument(const std::string& file);

  XmlElement Top() const;  // whose child is the root element
  std::string IndentedText() const;

 private:
  std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> document_;
};

}  // namespace pullsvc
