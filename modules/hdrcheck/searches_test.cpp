// The searches in a body, beside the regular expressions whose matches they have to give.
#include "modules/hdrcheck/searches.h"

#include <gmock/gmock.h>

#include <random>

#include "platform/text/convert.h"
#include "platform/text/regex.h"

namespace {

using hdrcheck::Links;

// These flags give the expressions the meaning that the searches are written for: any case, and a
// dot that matches line breaks too.
const text::Regex Compile(std::u16string_view pattern) {
  return text::Regex(pattern, text::Regex::kIgnoreCase | text::Regex::kDotMatchesLineBreaks);
}

// The place of a view in a text, or that of nothing.
std::pair<size_t, size_t> Place(std::string_view text, std::string_view part) {
  // `part` has to be a view into `text` itself, as the place is the distance between their
  // pointers.
  return {size_t(part.data() - text.data()), part.size()};
}
std::pair<size_t, size_t> Place(const text::RegexGroup& group) {
  return {group.begin, group.end - group.begin};
}
// No real view has this size, so an empty match at the very beginning is not taken for none.
constexpr std::pair<size_t, size_t> kNowhere = {0, ~size_t()};

// The groups that took part, match after match.
std::vector<std::pair<size_t, size_t>> Matches(const text::Regex& regex, const std::u16string& text) {
  std::vector<std::pair<size_t, size_t>> places;
  text::RegexMatch match;
  // Goes on behind the whole match, including the character that ended the link. Each of the
  // expressions takes at least that one, so the loop moves on with every match.
  for (size_t from = 0; regex.Search(text, &match, from); from = match[0].end) {
    for (size_t i = 1; i < match.size(); ++i) {
      // The expression for addresses has two groups, of which one takes part in a match; the other
      // has no place to compare.
      if (match[i].matched()) places.push_back(Place(match[i]));
    }
  }
  return places;
}

std::vector<std::pair<size_t, size_t>> Places(std::string_view text, const Links& links) {
  std::vector<std::pair<size_t, size_t>> places;
  for (const std::string_view link : links) places.push_back(Place(text, link));
  return places;
}

// Texts of the pieces that matter, so that every second one has a match.
class Texts {
 public:
  explicit Texts(std::vector<std::string_view> pieces) : pieces_(std::move(pieces)) {}

  std::string Next() {
    std::string text;
    // From 0 to 11 pieces, so the empty text comes up as well.
    for (size_t count = random_() % 12; count > 0; --count) text += pieces_[random_() % pieces_.size()];
    return text;
  }

 private:
  // A fixed seed, so that a text that fails comes again in the next run.
  std::mt19937 random_{1};
  const std::vector<std::string_view> pieces_;
};

constexpr int kTexts = 100'000;

TEST(Searches, FindTheLinksOfTheExpressions) {
  const struct {
    // The search that stands in for the expression next to it.
    Links (*find)(std::string_view);
    text::Regex regex;
  } searches[] = {
      {hdrcheck::FindAddresses, Compile(uR"((www\..*?)(?:\n|\s|["'>])|(?:https?:)(.*?)(?:\n|\s|["'>]))")},
      {hdrcheck::FindWebLinks, Compile(uR"(href(?:\n|\s)*=(?:\n+|\s+)*["']?https?:/+(.*?)(?:\n|\s|["'>]))")},
      {hdrcheck::FindLinksWithoutScheme, Compile(uR"(href(?:\n|\s)*=(?:\n|\s)*(?![:#/]|\w+:)(.*?)(?:\n|\s|["'>]))")},
  };
  // Single characters and halves of words next to longer pieces such as "href='http:/": the short
  // ones make near misses, the long ones make whole links likely enough. "\xE9" is a letter
  // outside ASCII.
  Texts texts({"www.",
               "WwW",
               ".",
               "http",
               "Https",
               "s",
               ":",
               "/",
               "//",
               "href",
               "HREF",
               "=",
               " ",
               "\n",
               "\t",
               "\"",
               "'",
               ">",
               "#",
               "a",
               "x_1",
               "\xE9",
               "href='http:/",
               "href= ",
               "://",
               "Href\n=\r\nhttps"});
  size_t found[std::size(searches)] = {};
  for (int i = 0; i < kTexts; ++i) {
    const std::string text = texts.Next();
    for (size_t k = 0; k < std::size(searches); ++k) {
      const auto places = Places(text, searches[k].find(text));
      // Places are compared and not just texts, so the same link found elsewhere is a failure.
      // This needs a wide text with one unit for each byte.
      ASSERT_EQ(places, Matches(searches[k].regex, text::NarrowToWide(text))) << text;
      found[k] += places.size();
    }
  }
  // At least 2,001 links for each search. Otherwise both sides could agree all the time by finding
  // nothing.
  EXPECT_THAT(found, testing::Each(testing::Gt(kTexts / 50))) << "no good texts";
}

TEST(Searches, FindThePictureOfTheExpression) {
  // The two halves are one expression, so that the regex itself decides which begins first. Group
  // 1 is a picture and group 2 a background.
  const text::Regex regex = Compile(
      uR"x(<\s*(?:img|image).*?src *=(?:3D)*[ "']*(.*?http.*?(?:\.png|\.gif|\.jpg|\.jpeg)\s*)["'><]|)x"
      uR"x(<(?:body|table|td|th)[^><]*?background\s*[:=][ '"]*(.*?http.*?(?:\.png|\.gif|\.jpg|\.jpeg)).*?["'><])x");
  // ".jp" and a "<" alone are near misses, "=3d3D" repeats what may be repeated, and the last two
  // pieces are whole finds.
  Texts texts({"<img",
               "<\nIMAGE",
               "<",
               ">",
               " src",
               "src =",
               "SRC=3D",
               "=3d3D",
               "=",
               " ",
               "\"",
               "'",
               "http",
               "HTTP:",
               ".png",
               ".Gif\n",
               ".jpeg",
               ".jp",
               "<td",
               "<body",
               "<TH ",
               "background=",
               "BackGround",
               " : ",
               "\n",
               "x",
               "<img src='http.png'",
               "<td background='http.png'"});
  int found = 0;
  for (int i = 0; i < kTexts; ++i) {
    const std::string text = texts.Next();
    text::RegexMatch match;
    // Both start as "nothing found", so a find on one side alone makes them differ.
    auto expected = std::pair(kNowhere, false), actual = expected;
    if (regex.Search(text::NarrowToWide(text), &match)) {
      // Without the first group, the match came from the second half.
      const bool is_background = !match[1].matched();
      expected = {Place(match[is_background ? 2 : 1]), is_background};
    }
    if (const auto image = hdrcheck::FindRemoteImage(text)) {
      actual = {Place(text, image->address), image->is_background};
      ++found;
    }
    ASSERT_EQ(actual, expected) << text;
  }
  // More than 10,000 of the texts have to hold a picture, so that the comparison means something.
  EXPECT_GT(found, kTexts / 10);
}

TEST(Searches, FindTheBodyOfTheExpression) {
  const text::Regex regex = Compile(u"<body.*?>(.*)</body>");
  // "</body" lacks its bracket and only counts when chance puts ">" behind it. With several
  // endings in a text, the greedy group shows whether the last one is taken.
  Texts texts({"<body", "<BODY", ">", "</body>", "</BODY>", "</body", "<", "x", "\n"});
  for (int i = 0; i < kTexts; ++i) {
    const std::string text = texts.Next();
    text::RegexMatch match;
    const auto expected = regex.Search(text::NarrowToWide(text), &match) ? Place(match[1]) : kNowhere;
    const auto body = hdrcheck::FindBody(text);
    // An empty body has a place and the size 0, and so differs from no body at all.
    ASSERT_EQ(body ? Place(text, *body) : kNowhere, expected) << text;
  }
}

}  // namespace
