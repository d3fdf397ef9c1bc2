/*
 * Answers which traits an element has, from word lists that are turned into a hash table while the
 * program is compiled. Each list gives one trait to its elements, and an element in several lists
 * gets all of theirs: td ends up with kSpecial, kScope, kHasOwnRules and kBoundsFormatting. Find
 * serves both to fill the table and to look something up.
 */
#include "outside/htmlreader/elements.h"

#include <array>

namespace html {
namespace {

constexpr struct {
  Trait trait;
  // One blank parts the names. Where a list goes on in the next literal, the blank before the
  // closing quote is needed, or two names become one.
  const char* elements;
} kGroups[] = {
    {kVoid, "area base basefont bgsound br col embed frame hr image img input keygen link meta param source track wbr"},
    {kFormatting, "a b big code em font i nobr s small strike strong tt u"},
    {kSpecial,
     "address applet area article aside base basefont bgsound blockquote body br button caption center col colgroup dd "
     "details dir div dl dt embed fieldset figcaption figure footer form frame frameset h1 h2 h3 h4 h5 h6 head header "
     "hgroup hr html iframe img input keygen li link listing main marquee menu meta nav noembed noframes noscript "
     "object ol p param plaintext pre script section select source style summary table tbody td template textarea "
     "tfoot th thead title tr track ul wbr xmp"},
    {kScope, "applet caption html marquee object table td template th"},
    {kEndsParagraph,
     "address article aside blockquote center dd details dialog dir div dl dt fieldset figcaption figure footer form "
     "h1 "
     "h2 h3 h4 h5 h6 header hgroup hr li listing main menu nav ol p plaintext pre section summary table ul xmp"},
    {kHeading, "h1 h2 h3 h4 h5 h6"},
    {kTablePart, "table tbody tfoot thead tr"},
    {kLine,
     "address article aside blockquote caption center dd details dialog dir div dl dt fieldset figcaption figure "
     "footer "
     "form h1 h2 h3 h4 h5 h6 header hgroup hr legend li listing main menu nav ol option p plaintext pre section "
     "summary "
     "table textarea ul xmp"},
    {kPreformatted, "listing plaintext pre textarea xmp"},
    {kNeverShown, "datalist rp template"},
    {kHasOwnRules,
     "body button caption col colgroup dd dt form frameset head html li math optgroup option rb rp rt rtc svg table "
     "tbody "
     "td tfoot th thead tr"},
    {kBoundsFormatting, "applet caption marquee object td template th"},
    {kLimitsTags, "optgroup option select template"},
    {kLeavesForeign,
     "b big blockquote body br center code dd div dl dt em embed h1 h2 h3 h4 h5 h6 head hr i img li listing menu meta "
     "nobr ol p pre ruby s small span strong strike sub sup table tt u ul var"},
};

struct Element {
  Name name;
  std::uint32_t traits = 0;
};
// This makes 512 places. At least one must stay empty, or Find would never stop for a name that is
// in no list.
constexpr int kBits = 9;
using Table = std::array<Element, (1 << kBits)>;

constexpr size_t PlaceOf(Name name) {
  return name.code() * 0x9E3779B97F4A7C15 >> (64 - kBits);
}

template <class Elements>
constexpr auto& Find(Elements& elements, Name name) {
  // Walks from the name's own place to the name or to the first empty place, and from the last
  // place on to the first. While the table is filled, that empty place takes the new name; later
  // it means an unknown element.
  size_t place = PlaceOf(name);
  while (elements[place].name != Name() && elements[place].name != name) place = (place + 1) % elements.size();
  return elements[place];
}

constexpr Table kElements = [] {
  Table elements;
  for (const auto& group : kGroups) {
    for (const char* at = group.elements; *at;) {
      Name name;
      while (*at && *at != ' ') name.Append(char16_t(*at++));
      if (*at) ++at;
      Element& element = Find(elements, name);
      element.name = name;
      element.traits |= group.trait;
    }
  }
  return elements;
}();

}  // namespace

// The search for an unknown element ends at an empty place, whose traits are 0.
std::uint32_t TraitsOf(Name element) {
  return Find(kElements, element).traits;
}

}  // namespace html
