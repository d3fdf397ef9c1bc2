// Hands the pieces of a page to those who know what they mean.
#include "outside/htmlreader/html_reader.h"

#include <algorithm>

#include "outside/htmlreader/data_address.h"
#include "outside/htmlreader/reference.h"
#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

// Where a link leads stands at its start. A picture may be one of megabytes ("data:").
constexpr size_t kLongestLink = 32'000;
constexpr size_t kEnoughOfAddress = 2 * kLongestLink;  // as it is written
constexpr size_t kLongestBase = 2083;                  // it may stand in front of each link

constexpr Name kAddresses[] = {"href", "src", "action", "formaction", "xlink:href", "data", "poster", "background"};
constexpr Text kForSome = u"<!--[";  // <!--[if mso]>...<![endif]-->

// Browsers drop white space in front of it, and line breaks in it.
std::u16string AddressIn(Text written) {
  std::u16string address(std::ranges::find_if(written, [](char16_t c) { return c > ' '; }), written.end());
  std::erase_if(address, [](char16_t c) { return c == '\t' || c == '\r' || c == '\n'; });
  return address;
}

// The sign keeps the two kinds apart: the class "a b" gives ".a" and ".b", the id "a" gives "#a".
void AddMarks(char16_t sign, Text names, Marks* marks) {
  while (!(names = text::Trim(names)).empty()) {
    Name mark;
    mark.Append(sign);
    const auto end = std::ranges::find_if(names, IsBlank);
    for (const char16_t c : Text(names.begin(), end)) mark.Append(c);
    marks->push_back(mark);
    names = {end, names.end()};
  }
}

// Where the last tag of a <style> begins. What the block's end cuts off may be one.
size_t LastStyle(Text block) {
  constexpr Text kName = u"style";
  for (auto at = block.rbegin(); (at = std::find(at, block.rend(), u'<')) != block.rend(); ++at) {
    const Text tag(at.base(), block.end());
    // The comparison runs the other way round: "style" must begin with what stands behind "<" or
    // "</", five characters at most. So "ab</st" gives 2, and a lone "<" at the end of the block
    // counts, too.
    if (text::StartsNoCaseAscii(kName, tag.substr(tag.starts_with(u'/'), kName.size())))
      return block.size() - tag.size() - 1;
  }
  return block.npos;
}

Content ReadWhole(Text page, Reader::Links links, Steps* steps = nullptr) {
  const Blocks blocks = [page](const auto& take) { take(page); };
  Content content;
  // The styles are read in a pass of their own before this one, since rules may stand behind the
  // elements they are for. For links alone that pass is left out.
  Reader reader(&content, links == Reader::Links::kAlone ? StyleSheet() : ReadStyles(blocks, steps), links, steps);
  reader.Read(page);
  reader.Finish();
  return content;
}

}  // namespace

Content Read(std::u16string_view page) {
  return ReadWhole(page, Reader::Links::kCollect);
}

Content ReadLinks(std::u16string_view page) {
  return ReadWhole(page, Reader::Links::kAlone);
}

// Goes over the blocks twice, so page must give the same ones again. The first time it only looks
// for the last style tag, and without one nothing is parsed. The second time it reads pieces up to
// that tag and, if an element is open there, on to its end.
StyleSheet ReadStyles(const Blocks& page, Steps* steps) {
  constexpr size_t kSlice = 4096;
  StyleSheet found;
  size_t size = 0, end = 0;
  page([&](Text block) {
    if (const size_t last = LastStyle(block); last != block.npos) end = size + last + 1;
    size += block.size();
    return true;
  });
  if (end == 0) return found;
  Content none;
  Reader reader(&none, {}, Reader::Links::kAlone, steps);
  reader.found_ = &found;
  size = 0;
  page([&](Text block) {
    while (!block.empty()) {
      // What is in rest_ and left_out_ has been handed in but not yet read as a piece, so size
      // less both is how far the reader really is.
      if (size >= end + reader.rest_.size() + reader.left_out_ && !reader.pieces_.is_in_element()) return false;
      // Up to end, a slice takes all that the block has. Behind it, slices have 4096 characters,
      // so that the stop above is tried again soon. The inner min keeps the difference from going
      // below zero.
      const Text slice = block.substr(0, std::max(end - std::min(end, size), kSlice));
      reader.Read(slice);
      size += slice.size();
      block.remove_prefix(slice.size());
    }
    return true;
  });
  reader.Finish();  // one that is not closed counts, too
  return found;
}

// A reader for a page within another draws on the steps of the outer one, so that nesting brings
// no new ones.
Reader::Reader(Content* content, StyleSheet sheet, Links links, Steps* steps)
    : content_(*content),
      links_(links),
      sheet_(std::move(sheet)),
      steps_(steps ? *steps : own_steps_),
      tree_(sheet_, &steps_),
      seen_(content) {}

// A piece that has begun is not tried anew for each block.
void Reader::Read(std::u16string_view block) {
  if (!rest_.empty()) {
    rest_ += block;
    if (rest_.size() < enough_) return;
    block = rest_;
  }
  Keep(ReadPieces(block, false));
  // The piece is tried again only at twice its size, so that the characters that are read over and
  // over stay a small multiple of its length.
  enough_ = 2 * rest_.size();
}

// Whatever the size of a picture, comment or script, it takes no memory: its middle is left out.
void Reader::Keep(Text begun) {
  constexpr size_t kLongestEnd = 10;  // "</noframes", of which the rest may follow
  // This must come first: begun and the attributes of the tag may point into rest_, which the next
  // line overwrites.
  const size_t read = ReadSizeOf(begun);
  rest_ = begun;
  if (rest_.size() <= read + kLongestEnd) return;
  const size_t size = rest_.size() - read - kLongestEnd;
  // One "x" stands for the middle and keeps its two sides from meeting. Of 1000 characters of
  // which 10 are read, 980 become one: 21 stay, and left_out_ grows by 979.
  rest_.replace(read, size, 1, u'x');
  left_out_ += size - 1;
}

// How much of it anybody reads, from its beginning.
size_t Reader::ReadSizeOf(Text begun) {
  constexpr size_t kBeginning = 10;  // tells what it is
  // When no steps are left, ReadPiece hands on unseen text as well, so it is then kept whole.
  if (pieces_.begun() == Piece::kUnseen && steps_.are_left()) {
    // In a script, a comment may hide its end.
    const bool is_read = pieces_.is_in_element() ? begun.find(u"<!--") != begun.npos : begun.starts_with(kForSome);
    return is_read ? begun.size() : kBeginning;
  }
  if (pieces_.begun() != Piece::kTag || pieces_.tag().attributes.empty()) return begun.size();
  const Attribute& last = pieces_.tag().attributes.back();
  // Only a value that reaches the end of what is there is still growing, and its middle may go
  // once the link is settled.
  const bool is_read = last.written.end() != begun.end() || !IsEnoughOf(last);
  return is_read ? begun.size() : size_t(last.written.begin() - begun.begin()) + kEnoughOfAddress;
}

// Whether nobody asks how its value goes on.
bool Reader::IsEnoughOf(const Attribute& attribute) {
  constexpr size_t kLongestReference = 40;  // may be cut off
  const auto& [name, written] = attribute;
  if (written.size() <= kEnoughOfAddress || !IsOneOf(name, kAddresses) || sheet_.AsksFor(name)) return false;
  const Text beginning = written.substr(0, kEnoughOfAddress);
  const std::u16string address = AddressIn(WithoutReferences(beginning, Place::kAddress, &value_));
  // A page in the address is needed to its end. Otherwise more than 32,040 characters will do: the
  // link takes 32,000, and the other 40 make up for a reference that is cut off.
  return !HoldsPage(address) && text::Trim(address).size() > kLongestLink + kLongestReference;
}

void Reader::Finish() {
  ReadPieces(rest_, true);
  seen_.Finish();
}

// What is left begins a piece.
std::u16string_view Reader::ReadPieces(Text page, bool is_last) {
  seen_.GoOn();
  while (true) {
    const size_t size = page.size();
    // The tree is asked anew for each piece, as the tag before may have begun or ended SVG or
    // MathML.
    const Piece piece = pieces_.Take(page, tree_.is_in_foreign(), is_last);
    if (piece == Piece::kNone) break;
    const size_t taken = size - page.size() + std::exchange(left_out_, 0);
    // What Keep left out counts as well. A reader on borrowed steps adds none and only spends
    // them.
    if (&steps_ == &own_steps_) steps_.AddFor(taken);
    ReadPiece(piece);
  }
  seen_.Pause();
  return page;
}

void Reader::ReadPiece(Piece piece) {
  const Text text = pieces_.text();
  if (piece == Piece::kTag) return ReadTag(pieces_.tag());
  if (piece == Piece::kText) {
    if (wants_text()) seen_.Add(text, tree_.LookOfText());
    return;
  }
  if (piece == Piece::kStyle) ReadStyleSheet(text);
  if (piece == Piece::kComment) ReadComment(text);
  if (!steps_.are_left()) Hide(text);  // it may be seen
}

void Reader::ReadStyleSheet(Text rules) {
  if (!found_)
    Hide(WrittenBy(PlainStyle(rules)));
  else if (are_rules_read_ && !tree_.IsInTemplate())
    found_->Read(rules, &steps_);
}

void Reader::ReadComment(Text comment) {
  if (found_ || !comment.starts_with(kForSome)) return;
  comment.remove_prefix(kForSome.size());
  const size_t start = comment.find(u"]>");
  const Text condition = comment.substr(0, start);
  // "if gte mso 9" passes; a "!" turns the condition round, so "if !mso" does not.
  if (start == comment.npos || condition.find(u"mso") == condition.npos || condition.find(u'!') != condition.npos)
    return;
  ReadPageWithin(comment.substr(start + 2));
}

// Not all mail programs show it.
void Reader::ReadPageWithin(Text page) {
  constexpr size_t kSteps = 20;  // for each character that is read once more
  // A page of 1000 characters costs 20,000 steps. When they are not to be had, it goes to the
  // hidden text as it is written, tags and all.
  if (!steps_.Take(page.size() * kSteps)) return Hide(page);
  Content shown = ReadWhole(page, links_, &steps_);
  // The links join those of the outer page, but the base of the page within is not taken over.
  std::ranges::move(shown.links, std::back_inserter(content_.links));
  Hide(shown.text);
  Hide(shown.hidden);
}

void Reader::Hide(Text line) {
  if (wants_text()) seen_.AddElsewhere(line);
}

void Reader::ReadTag(const Tag& tag) {
  // A tag may come in several parts. element_ and the flags gather what they say from the first
  // part to the last, and only then does the tree get it.
  if (tag.begins) {
    element_ = {.name = tag.name};
    if (tag.name == "a") element_.said.hints.SayColor(Style::kColor, kLinkColor);
    has_style_ = false;
    are_rules_read_ = true;
  }
  if (!tag.is_end) ReadAttributes(tag);
  if (!tag.ends) return;
  element_.closes_itself = tag.closes_itself;
  // The tree comes first, since its answer decides whether pieces_ is told of a new element; an
  // end tag never begins one.
  const bool is_html = tag.is_end ? (tree_.End(tag.name), false) : tree_.Start(element_);
  if (is_html) pieces_.BeginElement();
  if (!wants_text()) return;
  const Tree::Borders borders = tree_.TakeBorders();
  if (tag.name == "br" && borders.seen != Tree::Border::kGap)
    seen_.BreakLine(tree_.LookOfText().is_displayed);
  else
    seen_.Part(borders);
}

void Reader::ReadAttributes(const Tag& tag) {
  // These alone matter in the pass for styles: media and type decide whether rules count, and the
  // others set holds_html and is_styled_font, which the tree is given with the element.
  static constexpr Name kForStyles[] = {"media", "type", "encoding", "face", "size", "color"};
  for (const Attribute& attribute : tag.attributes) {
    if (found_ && !IsOneOf(attribute.name, kForStyles)) continue;
    const Text value = WithoutReferences(attribute.written, Place::kAddress, &value_);
    if (sheet_.AsksFor(attribute.name)) sheet_.AddMarks(attribute.name, value, &steps_, &element_.said.marks);
    if (attribute.name != "style") {
      ReadAttribute(tag.name, attribute.name, value);
    } else if (wants_text() && !std::exchange(has_style_, true)) {
      const KnownStyles::Entry& known = styles_.Read(value);
      element_.said.style = known.style;
      if (!known.text.empty()) Hide(known.text);
    }
  }
}

void Reader::ReadAttribute(Name tag, Name attribute, Text value) {
  auto& [hints, style, marks] = element_.said;
  const auto is = [&](std::u16string_view word) { return text::EqualNoCaseAscii(value, word); };
  // This stands before the return below, as background is one of the addresses, too.
  if (attribute == "background") hints.Say(Style::kPicture, true);
  if (IsOneOf(attribute, kAddresses)) return ReadAddress(tag, value);
  switch (attribute.code()) {
    case Name("srcdoc").code():
      return tag == "iframe" ? ReadPageWithin(value) : void();
    case Name("media").code():
      // With "&=", media and type can each rule the sheet out, in whatever order they stand.
      are_rules_read_ &= tag != "style" || IsForScreens(PlainStyle(value));
      return;
    case Name("type").code():
      are_rules_read_ &= tag != "style" || value.empty() || is(u"text/css");
      return;
    case Name("encoding").code():
      element_.holds_html = is(u"text/html") || is(u"application/xhtml+xml");
      return;
    case Name("open").code():
      element_.is_open = true;
      return;
    case Name("hidden").code():
      // The value is not asked: even hidden="false" hides.
      return hints.Say(Style::kDisplayed, false);
    case Name("dir").code():
      return hints.Say(Style::kToLeft, is(u"rtl"));
    case Name("align").code():
      return tag == "table" ? hints.Say(Style::kBeside, is(u"left") || is(u"right")) : void();
    case Name("face").code():
    case Name("size").code():
    case Name("color").code():
      // In HTML a font element with one of these three ends the SVG or MathML around it and a
      // plain one does not, so the list of kLeavesForeign cannot name it.
      element_.is_styled_font |= tag == "font";
      if (tag == "font" && attribute == "color") hints.SayColor(Style::kColor, ReadColor(value));
      return;
    case Name("text").code():
      return tag == "body" ? hints.SayColor(Style::kColor, ReadColor(value)) : void();
    case Name("bgcolor").code():
      if (tag == "body" || TraitsOf(tag) & (kTablePart | kScope)) hints.SayColor(Style::kBackground, ReadColor(value));
      return;
    case Name("class").code():
    case Name("id").code():
      return sheet_.is_empty() ? void() : AddMarks(attribute == "id" ? u'#' : u'.', value, &marks);
    case Name("alt").code():
    case Name("label").code():
    case Name("placeholder").code():
      return Hide(value);
    default:
      if (sheet_.shows_attributes() || (attribute == "value" && tag == "input")) Hide(value);
  }
}

void Reader::ReadAddress(Name tag, Text written) {
  const std::u16string address = AddressIn(written);
  // This comes before links_ is asked, since the page within may have text to keep even where
  // links are skipped.
  if (HoldsPage(address)) ReadPageWithin(HeldPage(address));
  const Text link = text::Trim(address).substr(0, kLongestLink);
  if (links_ == Links::kSkip || link.empty()) return;
  content_.links.emplace_back(link);
  if (tag == "base" && content_.base.empty() && link.size() <= kLongestBase) content_.base = link;
}

}  // namespace html
