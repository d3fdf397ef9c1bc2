/*
 * Takes a document through the scanner and builds the scrubbed one piece by piece. Scrubbing::Run
 * asks for the next finding, copies the text before it, and then passes, drops or rebuilds the
 * finding, while done_ marks how far the input is dealt with. Three more fields follow how a
 * reader would see the output so far: inside a text element, a declaration or an unfinished tag.
 * CScrubber puts the preprocessor and postprocessor around this for text, but not for streams, and
 * turns exceptions from expressions into E_ABORT.
 */
#include "contentservers/htmlclean/scrubber.h"

#include <algorithm>

#include "contentservers/htmlclean/log.h"
#include "contentservers/htmlclean/rewriting.h"
#include "contentservers/htmlclean/tag_ends.h"
#include "contentservers/htmlclean/tag_filter.h"
#include "platform/system/error.h"
#include "platform/text/compare.h"

namespace htmlclean {
namespace {

using View = std::u16string_view;

// Elements whose content readers take for text: a comment in it isn't one.
constexpr View kTextElements[] = {u"title",  u"textarea", u"style",    u"xmp",
                                  u"iframe", u"noembed",  u"noframes", u"noscript"};

// One document on its way through the scanner.
class Scrubbing {
 public:
  Scrubbing(View html, Form form, const ScrubConfig& config, std::u16string* clean)
      : html_(html), form_(form), config_(config), clean_(clean), scanner_(html, form, config), tag_ends_(html) {}

  void Run() {
    while (done_ < html_.size()) {
      const Finding finding = scanner_.Next(done_);
      CopyUntil(finding.begin);
      switch (finding.kind) {
        case Finding::kNothing:
          break;
        case Finding::kPassing:
          Pass(finding);
          break;
        case Finding::kStyleSheet:
          FilterStyleSheetAt(finding);
          break;
        case Finding::kIgnored:
          Replace(finding.end, {});
          break;
        case Finding::kTag:
          FilterTagAt(finding);
          break;
      }
    }
  }

  void CopyUntil(size_t end) {
    const View text = html_.substr(done_, end - done_);
    const size_t last_end = text.rfind('>');
    // Without a ">" the position is npos, and adding 1 wraps it to 0, so that the whole piece is
    // looked at.
    const View behind = text.substr(last_end + 1);
    // The state carries over from piece to piece: it lasts while no ">" is copied, and begins when
    // a piece leaves one of these openings unclosed.
    in_declaration_ = (in_declaration_ && last_end == View::npos) || behind.find(u"<?") != View::npos ||
                      behind.find(u"</") != View::npos;
    clean_->append(text);
    done_ = end;
  }

 private:
  // Where readers see no comment, what looks like one is text, and so is what it holds.
  void Pass(const Finding& finding) {
    const bool is_comment = form_ == Form::kText && html_[finding.begin] == '<';
    const bool is_text = is_comment && (in_declaration_ || !text_element_.empty());
    // Copying just the four characters of the opening lets the scanner find tags inside. In "<?a
    // <!-- > <x>-->" the first piece sets in_declaration_, so the x is found and dropped.
    CopyUntil(is_text ? finding.begin + 4 : finding.end);
  }

  void Replace(size_t end, View replacement) {
    // What follows must not become the name of a tag.
    if (replacement.empty() && (clean_->ends_with('<') || clean_->ends_with(u"</"))) *clean_ += ' ';
    clean_->append(replacement);
    // Dropping something writes no ">", so a declaration that was open still is.
    in_declaration_ = in_declaration_ && replacement.empty();
    done_ = end;
  }

  // Behind an open tag no reader would see it, and a quote in it could close that tag.
  void FilterStyleSheetAt(const Finding& finding) {
    const View element = html_.substr(finding.begin, finding.end - finding.begin);
    Replace(finding.end, is_behind_open_tag_ ? std::u16string() : FilterStyleSheet(element, config_));
  }

  void FilterTagAt(const Finding& finding) {
    size_t name_end = finding.end;
    while (name_end < html_.size() && (text::IsLetter(html_[name_end]) || html_[name_end] == '!')) ++name_end;
    size_t end = tag_ends_.Find(name_end);
    if (end == View::npos) {
      // The search goes on behind the name, or it would find this same tag again. If readers also
      // see no end, the tag is copied as it stands up to the next finding; otherwise it ends at
      // the first ">".
      const size_t next = scanner_.Next(name_end).begin;
      if (tag_ends_.IsOpenForReaders(finding.begin, next)) {
        is_behind_open_tag_ = true;
        return CopyUntil(next);
      }
      end = html_.find('>', name_end) + 1;
    }
    const FilteredTag tag = FilterTag(html_.substr(finding.begin, end - finding.begin), form_, config_);
    // A tag that was dropped isn't seen by readers and must not open or close a text element.
    if (!tag.text.empty()) NoticeTextElement(tag.name);
    Replace(end, tag.text);
  }

  void NoticeTextElement(const std::u16string& tag) {
    if (text_element_.empty()) {
      if (std::ranges::find(kTextElements, tag) != std::end(kTextElements)) text_element_ = tag;
    } else if (tag == u"/" + text_element_) {
      text_element_.clear();
    }
  }

  const View html_;
  const Form form_;
  const ScrubConfig& config_;
  std::u16string* const clean_;
  Scanner scanner_;
  TagEnds tag_ends_;
  size_t done_ = 0;
  std::u16string text_element_;  // that is open
  bool in_declaration_ = false;  // like "<?xml", which ends at any ">"
  bool is_behind_open_tag_ = false;
};

}  // namespace

HRESULT CScrubber::LoadConfig(View path) {
  std::u16string error;
  const HRESULT result = LoadScrubConfig(path, &config_, &error);
  if (FAILED(result)) last_error_ = error;
  return result;
}

HRESULT CScrubber::scrub(Form form, View html, std::u16string* clean) const {
  if (form == Form::kStream) return Run(form, html, clean);
  try {
    // Fails at once for a bad expression, before anything is appended.
    config_.ignore.get();
    std::u16string scrubbed;
    // The preprocessed string is a temporary that lives until Run returns, and the views in
    // Scrubbing point into it.
    const HRESULT result = Run(form, ApplyRules(config_.preprocessor, std::u16string(html)), &scrubbed);
    // Also reached when Run has failed, as it catches its own exceptions. The caller must
    // therefore heed the result, not just the text.
    clean->append(ApplyRules(config_.postprocessor, std::move(scrubbed)));
    return result;
  } catch (const std::runtime_error& error) {
    LogError("[scrub] boost::bad_pattern exception 0x%X <%s>", E_ABORT, error.what());
    return E_ABORT;
  }
}

// After a failure the rest stands there as it is.
HRESULT CScrubber::Run(Form form, View html, std::u16string* clean) const {
  clean->reserve(clean->size() + html.size());
  // Stands outside the try block so that the handler can go on from done_ and copy each remaining
  // character once.
  Scrubbing scrubbing(html, form, config_, clean);
  try {
    scrubbing.Run();
    return S_OK;
  } catch (const std::runtime_error& error) {
    if (form == Form::kText) {
      LogError("[scrub] boost::bad_pattern exception 0x%X <%s>", E_ABORT, error.what());
    } else {
      LogError("[scrub] boost::bad_pattern exception <%s>", error.what());
    }
    scrubbing.CopyUntil(html.size());
    return E_ABORT;
  }
}

}  // namespace htmlclean
