// The narrow function keeps bytes of any charset as they are, in one pass: what is not closed reaches to the end.
#include "outside/tagstrip/tagstrip.h"

#include "outside/htmlreader/html_reader.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace {

class Page {
 public:
  using Text = std::string_view;

  explicit Page(Text rest) : rest_(rest) {}

  // The next piece of text, up to a tag or comment; nothing at the end.
  std::optional<Text> TakeText() {
    if (rest_.empty()) return std::nullopt;
    size_t size = rest_.find('<');
    while (size < rest_.size() && !OpensTag(rest_.substr(size))) size = rest_.find('<', size + 1);
    const Text text = Take(size);
    SkipTag();
    return text;
  }

 private:
  static bool OpensTag(Text text) {
    return text.size() > 1 && (text::IsLetter(text[1]) || text[1] == '/' || text[1] == '!' || text[1] == '?');
  }

  Text Take(size_t size) {
    const Text taken = rest_.substr(0, size);
    rest_.remove_prefix(taken.size());
    return taken;
  }
  void SkipBehind(std::string_view end) {
    const auto found = std::search(rest_.begin(), rest_.end(), end.begin(), end.end());
    Take(size_t(found - rest_.begin()));
    Take(end.size());
  }

  void SkipTag() {
    if (StartsWith("<!--")) return SkipBehind("-->");
    if (StartsWith("<!") || StartsWith("<?")) return SkipBehind(">");
    const bool is_script = StartsWith("<script") && EndsName(7), is_style = StartsWith("<style") && EndsName(6);
    SkipAttributes();
    if (is_script) SkipElement("</script");
    if (is_style) SkipElement("</style");
  }

  // Up to the ">" of the tag. One in a quoted value does not count.
  void SkipAttributes() {
    bool is_value = false;
    while (!rest_.empty()) {
      const char c = Take(1)[0];
      if (c == '>') return;
      if (is_value && (c == '"' || c == '\'')) Take(std::min(rest_.find(c), rest_.size()) + 1);
      is_value = c == '=' || (is_value && text::IsSpace(c));
    }
  }

  // The content of a script or style element, and its end tag.
  void SkipElement(std::string_view end) {
    while (!rest_.empty() && !(StartsWith(end) && EndsName(end.size()))) {
      Take(1);
      Take(std::min(rest_.find('<'), rest_.size()));
    }
    SkipAttributes();
  }

  bool StartsWith(std::string_view start) const {
    return rest_.size() >= start.size() && std::equal(start.begin(), start.end(), rest_.begin(),
                                                      [](char a, char b) { return a == text::ToLowerAscii(b); });
  }
  bool EndsName(size_t at) const {
    return at >= rest_.size() || text::IsSpace(rest_[at]) || rest_[at] == '/' || rest_[at] == '>';
  }

  Text rest_;
};

}  // namespace

HRESULT fnTagstrip(char* buffer, ULONG room, const char* html) {
  if (!buffer || !html || room == 0) return E_INVALIDARG;
  Page page(html);
  size_t size = 0;
  while (const auto text = page.TakeText()) size += text->copy(buffer + size, room - 1 - size);
  buffer[size] = 0;
  return S_OK;
}

HRESULT fnTagstripW(char16_t* buffer, ULONG room, const char16_t* html) {
  if (!buffer || !html || room == 0) return E_INVALIDARG;
  return com::Guard([&] {
    buffer[html::Read(html).text.copy(buffer, room - 1)] = 0;
    return S_OK;
  });
}
