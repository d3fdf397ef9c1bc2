// One pass over the page, as a browser reads it: what is not closed reaches to the end.
#include "outside/tagstrip/tagstrip.h"

#include "platform/system/error.h"
#include "platform/text/compare.h"

namespace {

template <class Char>
class Page {
 public:
  using Text = std::basic_string_view<Char>;

  explicit Page(Text rest) : rest_(rest) {}

  // The next piece of text, up to a tag or comment; nothing at the end.
  std::optional<Text> TakeText() {
    if (rest_.empty()) return std::nullopt;
    size_t size = rest_.find(Char('<'));
    while (size < rest_.size() && !OpensTag(rest_.substr(size))) size = rest_.find(Char('<'), size + 1);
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
      const Char c = Take(1)[0];
      if (c == '>') return;
      if (is_value && (c == '"' || c == '\'')) Take(std::min(rest_.find(c), rest_.size()) + 1);
      is_value = c == '=' || (is_value && text::IsSpace(c));
    }
  }

  // The content of a script or style element, and its end tag.
  void SkipElement(std::string_view end) {
    while (!rest_.empty() && !(StartsWith(end) && EndsName(end.size()))) {
      Take(1);
      Take(std::min(rest_.find(Char('<')), rest_.size()));
    }
    SkipAttributes();
  }

  bool StartsWith(std::string_view start) const {
    return rest_.size() >= start.size() && std::equal(start.begin(), start.end(), rest_.begin(),
                                                      [](char a, Char b) { return Char(a) == text::ToLowerAscii(b); });
  }
  bool EndsName(size_t at) const {
    return at >= rest_.size() || text::IsSpace(rest_[at]) || rest_[at] == '/' || rest_[at] == '>';
  }

  Text rest_;
};

template <class Char>
HRESULT Strip(Char* buffer, size_t room, const Char* html) {
  if (!buffer || !html || room == 0) return E_INVALIDARG;
  Page<Char> page(html);
  size_t size = 0;
  while (const auto text = page.TakeText()) size += text->copy(buffer + size, room - 1 - size);
  buffer[size] = 0;
  return S_OK;
}

}  // namespace

HRESULT fnTagstrip(char* buffer, ULONG room, const char* html) {
  return Strip(buffer, room, html);
}
