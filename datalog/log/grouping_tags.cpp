#include "datalog/log/grouping_tags.h"

#include <libxml/parser.h>
#include <libxml/xpath.h>

#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

constexpr int kMostTags = 64;

template <class T, class Free>
std::unique_ptr<T, Free> Own(T* object, Free free) {
  return {object, free};
}

std::u16string Wide(const xmlChar* utf8) {
  return text::FromUtf8(text::View(reinterpret_cast<const char*>(utf8)));
}

std::u16string TextOf(xmlNode* node) {
  const std::u16string text = Wide(Own(xmlNodeGetContent(node), xmlFree).get());
  return xmlNodeGetSpacePreserve(node) == 1 ? text : std::u16string(text::Trim(text));
}

std::u16string MarkupOf(xmlNode* node) {
  const auto buffer = Own(xmlBufferCreate(), xmlBufferFree);
  xmlNodeDump(buffer.get(), node->doc, node, 0, 0);
  return Wide(xmlBufferContent(buffer.get()));
}

}  // namespace

// Without the options for it, the parser opens no other file.
std::optional<GroupingTags> LoadGroupingTags(const CDatalogLogContext& log, const std::string& path) {
  log.Info(u"Loading grouping tags...");
  const std::optional<std::string> content = sys::ReadWholeFile(path);
  if (!content) return log.Error(u"At line [%u] -> [%s]", 0, sys::ErrorText(sys::LastError())), std::nullopt;
  xmlInitParser();
  const auto parser = Own(xmlNewParserCtxt(), xmlFreeParserCtxt);
  const auto document = Own(xmlCtxtReadMemory(parser.get(), content->data(), int(content->size()), nullptr, nullptr,
                                              XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING),
                            xmlFreeDoc);
  if (!document) {
    const xmlError* const error = xmlCtxtGetLastError(parser.get());
    log.Error(u"At line [%u] -> [%s]", error ? error->line : 0,
              text::FromUtf8(text::Trim(text::View(error ? error->message : nullptr))));
    return std::nullopt;
  }

  const auto search = Own(xmlXPathNewContext(document.get()), xmlXPathFreeContext);
  const auto found = Own(xmlXPathEvalExpression(BAD_CAST "//TAGS/*", search.get()), xmlXPathFreeObject);
  GroupingTags tags;
  for (int i = 0; found && i < std::min(xmlXPathNodeSetGetLength(found->nodesetval), kMostTags); ++i) {
    xmlNode* const node = found->nodesetval->nodeTab[i];
    tags.push_back(TextOf(node));
    log.Info(u"Node [%u]\t[%s]\t[%s]\t[%s]", i, Wide(node->name), MarkupOf(node), tags.back());
  }
  log.Info(u"Communications grouping tags loaded successfully.");
  return tags;
}

std::u16string MakeCleanSubject(const GroupingTags& tags, std::u16string_view subject) {
  const std::u16string lower = text::ToLowerAscii(subject);
  size_t start = 0;
  for (const std::u16string& tag : tags) {
    if (const size_t at = lower.rfind(tag); at != lower.npos) start = std::max(start, at + tag.size());
  }
  return lower.substr(start);
}

}  // namespace datalog
