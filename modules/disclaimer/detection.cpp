/*
 * Decides whether a body already carries a disclaimer by looking for its words one after another
 * instead of the whole string, so that other line breaks or quote marks in between do no harm.
 * Each word is searched for from the place of the one before. The distances between them are added
 * up, and their mean must stay under a limit.
 */
#include "modules/disclaimer/detection.h"

#include "modules/disclaimer/log.h"
#include "platform/text/compare.h"

namespace disclaimer {
namespace {

constexpr size_t kShortestDisclaimer = 100;
constexpr size_t kLongestWord = 25;  // longer ones, such as links, are often rewritten or broken
constexpr size_t kFreeGaps = 250;    // of no width; they count in the mean
constexpr float kMeanGapLimit = 35;
constexpr size_t kNowhere = std::u16string_view::npos;

bool IsWhite(char16_t c) {
  constexpr std::u16string_view kWide = u"\x85\xA0\x1680\x180E\x2028\x2029\x202F\x205F\x3000";
  return c < 0x80 ? text::IsSpace(c) : (c >= 0x2000 && c <= 0x200A) || kWide.find(c) != kNowhere;
}

struct Word {
  std::u16string_view text;  // empty at the end
  size_t end;
};

Word NextWord(std::u16string_view text, size_t start) {
  if (start >= text.size()) return {{}, start};
  const auto begin = std::find_if_not(text.begin() + start, text.end(), IsWhite);
  const auto end = std::find_if(begin, text.end(), IsWhite);
  return {{begin, end}, size_t(end - text.begin())};
}

size_t FindWordInBody(size_t start, std::u16string_view body, std::u16string_view word) {
  // Blanks at the end of the disclaimer give an empty last word, which counts as found.
  if (word.empty()) return start + 1;
  // A long word is not compared: whatever word comes next in the body stands for it.
  if (word.size() > kLongestWord) return NextWord(body, start).end;
  for (size_t at = start; (at = body.find(word, at)) != kNowhere; at += word.size()) {
    if (at == 0 || IsWhite(body[at - 1]) || (at + 1 < body.size() && IsWhite(body[at + 1]))) return at;
  }
  return kNowhere;
}

bool HasWordsCloseTogether(std::u16string_view disclaimer, std::u16string_view body) {
  Word word = NextWord(disclaimer, 0);
  size_t place = FindWordInBody(0, body, word.text);
  DWORD sum = 0;
  size_t gaps = kFreeGaps;
  for (; place != kNowhere && word.end + 1 < disclaimer.size(); ++gaps) {
    const size_t previous_end = place + word.text.size();
    word = NextWord(disclaimer, word.end + 1);
    place = FindWordInBody(place, body, word.text);
    sum += DWORD(place - previous_end);
  }
  // With 51 words there are 50 gaps and the 250 free ones, so the distances together must stay
  // below 300 * 35 = 10500 characters.
  return place != kNowhere && float(sum) / float(gaps) < kMeanGapLimit;
}

}  // namespace

bool detectDisclaimer(std::u16string_view disclaimer, std::u16string_view body) {
  const Log log;
  log.Info(u"detectDisclaimer(),Detecting plain text disclaimer");
  if (body.size() < disclaimer.size()) {
    log.Info(u"detectDisclaimer(),Plain text disclaimer not detected - Body shorter than disclaimer.");
    return false;
  }
  // Ten words would pass even when spread over some 9000 characters, (9 + 250) * 35, so finding a
  // few common words proves little.
  if (disclaimer.size() < kShortestDisclaimer) {
    log.Info(u"detectDisclaimer(),Plain text disclaimer cannot be detected - Disclaimer too short.");
    return false;
  }
  const bool is_there = HasWordsCloseTogether(disclaimer, body);
  log.Info(u"detectDisclaimer(),Plain Text disclaimer %s", is_there ? u"detected" : u"not detected");
  return is_there;
}

}  // namespace disclaimer
