// Tests of the text and the addresses that are read out of HTML, hostile pages included.
#include "outside/htmlreader/html_reader.h"

#include <gtest/gtest.h>

#include "platform/testing/measure.h"
#include "platform/text/convert.h"

namespace html {
namespace {

using namespace std::string_view_literals;
using Links = std::vector<std::u16string>;

// The page is read whole and unit by unit, which must give the same.
Content Checked(std::u16string_view page) {
  Content pieces;
  std::u16string text;
  // Hands over one UTF-16 unit per call, so that tags, references, comments and surrogate pairs
  // are cut at whatever place they can be. Being generic, it takes both the bool function that
  // ReadStyles passes and the lambda below, which returns nothing.
  const auto read = [&](const auto& take) {
    for (const char16_t& unit : page) take({&unit, 1});
  };
  // ReadStyles has gone through the page before the reader is built, since arguments are evaluated
  // first. A sheet at the foot of the page therefore already counts when the first unit is read.
  // With kCollect the links can be compared with those that Read gives.
  Reader reader(&pieces, ReadStyles(read), Reader::Links::kCollect);
  read([&](std::u16string_view unit) {
    reader.Read(unit);
    // Emptying the text after each unit makes the reader rely on itself: whether a line has begun
    // or a blank is pending can't be looked up in what it wrote before. The other fields are left
    // to grow.
    text += std::exchange(pieces.text, {});
  });
  // Has to follow the last unit, as only then is it known that a piece that has begun won't go on,
  // such as the "<" that ends "1 < 2 <3 <" and is text.
  reader.Finish();
  // What is left in `pieces.text` by now came from Finish, so the text moved out earlier belongs
  // in front of it.
  pieces.text.insert(0, text);
  Content whole = Read(page);
  // EXPECT lets the other fields be compared after a difference; ASSERT would not even compile in
  // a function that returns a value.
  EXPECT_EQ(pieces.text, whole.text);
  EXPECT_EQ(pieces.hidden, whole.hidden);
  EXPECT_EQ(pieces.links, whole.links);
  EXPECT_EQ(pieces.base, whole.base);
  return whole;
}

// Line ends are part of what is expected. In the second case the first blank is dropped, as a line
// starts there, and the CR, LF, tab and blank before "two" become one blank. The nested divs end
// the line only once, since Layout::StartLine does nothing at the start of a line, and their ends
// add the one after "four".
TEST(HtmlReader, GivesWhatAReaderSees) {
  const struct {
    std::u16string_view page;
    // References are resolved here. "&#0000000000000000066c" gives "Bc", as 66 is the code of B
    // and the c ends the digits without a semicolon. "&copy2002" gives the sign and the number,
    // because that old name needs no semicolon, while "&euro" without one stays as written.
    std::u16string_view text;
  } kCases[] = {
      {u"ch<b>ea</b>p <unknown-element>pi<!-- x -->lls", u"cheap pills"},
      {u" One\r\n\t two <P>Three</P> <div><div>four</div></div>", u"One two\r\nThree\r\nfour\r\n"},
      {u"a<br>b<br/><br>c<blockquote>d<blockquotes>e", u"a\r\nb\r\n\r\nc\r\nde"},
      {u"<table><tr><td>a<td>b</td></tr><tr><th>c</table>d", u"a b\r\nc\r\nd"},
      {u"<pre>a\r\n  b</pre>c  d", u"a\r\n  b\r\nc d"},
      {u"ch</div></pre>eap</p>x", u"cheap\r\nx"},
      // What is no text, and what only seems so.
      {u"<head><title>T</title><style>p > a {}</STYLE ></head>a<script>'</b></scripts><</script>b", u"ab"},
      {u"a<!-->b<!--->c<!-- > -- --->d<!-- --!>e<!--!>-->f<!---!>-->g<!DOCTYPE x>h<?xml?>i</ x>j<!->k", u"abcdefghijk"},
      {u"a<img alt=\"x > y\" src = '>'>b<p title=it's '>c<i =\">d", u"ab\r\ncd"},
      {u"1 < 2 <3 <", u"1 < 2 <3 <"},
      {u"1 </", u"1 </"},
      {u"a<!-- open", u"a"},
      {u"a<style>open", u"a"},
      {u"a<img src=\"open>b", u"a"},
      // Elements with another kind of text. Those that end themselves do so in SVG and MathML alone.
      {u"<style/><!--</style>a<noembed><!--</noembed>b<noframes><!--</noframes>c<iframe><!--</iframe>d<xmp><!--</xmp>e"
       u"<textarea><!--&amp;</textarea>f<title><!--</title>g",
       u"abcd\r\n<!--\r\ne\r\n<!--&\r\nfg"},
      {u"a<script><!--<script></script>--></script>b<script><!--<script></script>x--></script>c<plaintext><b>&amp;",
       u"abc\r\n<b>&amp;"},
      {u"<svg><style><p>a</p><svg><title/><style></svg>b<math><mi><b>c</b><style><!--</style></math>d", u"a\r\nbcd"},
      {u"<svg><text>a<![CDATA[<i>]]]></text></svg>b<![CDATA[<i>]]>", u"a<i>]b]]>"},
      {u"<select><style><option>a</select><noscript>b</noscript>", u"a\r\nb"},
      {u"<bdo dir=rtl>paehc</bdo> <i style='direction:rtl;unicode-bidi:bidi-override'>sllip</i> <bdo>now",
       u"\u202Epaehc\u202C \u202Esllip\u202C now"},
      // References.
      {u"&lt;b&gt;&eacute;&euro;&period;&#8364;&#x1F600;&#X41&#0000000000000000066c", u"<b>é€.€😀ABc"},
      {u"&#128;&#0;&#xD800;&#99999999999999999999;", u"€\uFFFD\uFFFD\uFFFD"},
      {u"&Copf;&hopf;eap &fjlig;ord &NotEqualTilde;", u"ℂ𝕙eap fjord ≂̸"},
      {u"&copy2002 &notit; &euro &amp;amp; &amp", u"©2002 ¬it; &euro &amp; &"},
      {u"AT&T & &; &#; &#xg &unknown; &", u"AT&T & &; &#; &#xg &unknown; &"},
  };
  for (const auto& c : kCases) {
    // Names the page in each failure below it, also in those reported from within Checked, which
    // would otherwise not tell which case they belong to.
    SCOPED_TRACE(text::ToUtf8(c.page));
    EXPECT_EQ(text::ToUtf8(Checked(c.page).text), text::ToUtf8(c.text));
  }
}

// A line with something unseen in it goes to `hidden` whole, its seen letters included, so that a
// word shows up both ways: "cheap" in the text and "chxeap" in `hidden`. A line without such a
// part stays out, as "now" does in the first case. Each line in `hidden` has its end, even where
// the page stops within it.
TEST(HtmlReader, TellsWhatPeopleDontSee) {
  // Several cases turn on which declaration wins. With two important rules in the sheet, the first
  // p shows, as display:block!important beats the plain display:none of its own style, while its
  // own black beats the sheet's plain white. The second stays hidden, as its own display:block
  // isn't important. The third shows, as its own style is important too and beats the sheet.
  const struct {
    std::u16string_view page;
    // Alternative texts, values of inputs, the content that style rules add and the pages within
    // srcdoc or data addresses don't appear here in these cases, but in `hidden` alone.
    std::u16string_view text;
    // Also holds a line whose gaps can be read in two ways, with the other reading. Beside a
    // picture or a margin the text joins the words to "Buycheappills" and this has "Buy cheap
    // pills"; between table cells the text has "ch eap pills" and this "cheappills".
    std::u16string_view hidden;
  } kCases[] = {
      {u"Buy ch<b hidden>x</b>eap pills<br>now", u"Buy cheap pills\r\nnow", u"Buy chxeap pills\r\n"},
      {u"Buy ch<br style='display:none'>eap pills", u"Buy cheap pills", u"Buy ch eap pills\r\n"},
      {u"<div>ch<i style='color:red; DISPLAY : none!important'>x<i>y</i></i>eap</div>now", u"cheap\r\nnow",
       u"chxyeap\r\n"},
      {u"ch<span style=\"font-size:0px\">x</span>eap", u"cheap", u"chxeap\r\n"},
      {u"free<div hidden>x<p>y</div> money", u"free money", u"x\r\ny\r\n"},
      {u"<span hidden>x</span>cheap", u"cheap", u"xcheap\r\n"},
      {u"ch<b hidden>x</b>ea<b hidden>y</b>p", u"cheap", u"chxeayp\r\n"},
      {u"<div style='display:none'>Hello</div><p>Hi <b>Bob</b></p>", u"Hi Bob\r\n", u"Hello\r\n"},
      // What some mail programs show.
      {u"ch<b hidden>x</b><img alt='Buy &amp; go' src=a>eap<input value=now>", u"cheap",
       u"chx eap\r\nBuy & go\r\nnow\r\n"},
      {u"a<!--[if gte mso 9]><p>x<b hidden>y</b>-<![endif]-->b<!--[if !mso]><!-->c<!--<![endif]--><!--[if mso]>-->d",
       u"abcd", u"x-\r\nxy-\r\n"},
      // What only seems hidden.
      {u"ch<b hidden style=display:inline>ea</b>p", u"cheap", u""},
      {u"ch<b style='display:none;display:inline'>ea</b>p", u"cheap", u""},
      {u"ch<b style='font-size:0.9em'>ea</b>p", u"cheap", u""},
      {u"ch<img hidden>eap", u"cheap", u""},
      // Where it ends.
      {u"<p hidden>x<p>ch<b hidden>y</b>eap", u"cheap", u"x\r\nchyeap\r\n"},
      {u"<ul><li hidden>x<li>ch<b hidden>y</b>eap</ul>", u"cheap\r\n", u"x\r\nchyeap\r\n"},
      {u"<div><span hidden>x</div>ch<b hidden>y</b>eap", u"cheap", u"x\r\nchyeap\r\n"},
      {u"<p><b hidden>x</p>y<p>z</b>a", u"a", u"x\r\ny\r\nza\r\n"},
      {u"<div hidden><table><tr><td></div>x</table>y</div>a", u"a", u"x\r\ny\r\n"},
      {u"<table hidden>a<tr>b<td>x</table>", u"ab", u"abx\r\n"},
      // By its style.
      {u"<div style='font-size:0'>x<p style='font-size:12px'>a</p><p style='font:0/0 a'>y", u"a\r\n", u"x\r\ny\r\n"},
      {u"<p style=visibility:hidden>x<b style=visibility:visible>a</b></p><p style=opacity:0>y", u"a\r\n",
       u"xa\r\ny\r\n"},
      {u"<p style='max-height:0px;overflow:hidden'>x</p><p style='max-height:0'>a", u"a", u"x\r\n"},
      {u"<p style='dis\\70lay:/**/none'>x<p style='content:\"; display:none\"'>a", u"a", u"x\r\n"},
      {u"<p style='display:none!important;display:block'>x<p style='display:none;display:none nonsense'>y", u"",
       u"x\r\ny\r\n"},
      {u"<font color=white>x</font><p style='color:#FEFEFE'>y<a href=a>a</a><i style='background:red'>b", u"ab",
       u"x\r\nyab\r\n"},
      {u"<body bgcolor=#000><font color=white>a</font><font color='rgb(0, 9, 0)'>x<table background=y><td>b", u"a\r\nb",
       u"ax\r\n"},
      {u"<p style='text-indent:-9999px'>x<p style='left:-999px;position:absolute'>y<p "
       u"style='left:-9px;position:fixed'>a",
       u"a", u"x\r\ny\r\n"},
      // What may be one word or two.
      {u"Get <table><td>ch<td>eap<td>pills<tr><td>Name<td>Price</table>", u"Get\r\nch eap pills\r\nName Price\r\n",
       u"cheappills\r\n"},
      {u"Buy <i style=float:left>ch</i> <div style=float:left>eap&nbsp;</div><table align=left><td>pills</table>",
       u"Buy ch eap  pills", u"Buy cheap  pills\r\n"},
      {u"<span>Buy</span><img src=a>cheap<span style='margin:0 4px'>pills</span>", u"Buycheappills",
       u"Buy cheap pills\r\n"},
      {u"<style>.a:before{content:'cheap'} .a::after{ content : \"pills\"; color:red} .b{content:attr(x)}</style>a",
       u"a", u"cheap pills\r\n"},
      {u"<style>.a{--b:'cheap'} .c:before{content:attr(x) 'pi' \"lls\"}</style>a<b x=now></b>"
       u"<li style='list-style-type:\"or never\"'>b",
       u"a\r\nb", u"cheap pills\r\nnow\r\nor never\r\n"},
      {u"a<iframe srcdoc='<b>cheap</b><iframe srcdoc=pills></iframe>'></iframe>", u"a", u"cheap\r\npills\r\n"},
      {u"a<iframe src='data:text/html;charset=x;base64,PGI+Y2jDqWFwPC9iPg=='></iframe><img "
       u"src=data:image/png;base64,eHg=>"
       u"<object data=' data:,%3cp>pi%00lls<img src=\"data:image/svg+xml,<text>now\">'>",
       u"a", u"chéap\r\npills\r\nnow\r\n"},
      {u"<iframe src='&#1; d&#9;ata: text/html;base64 ,PGI+Y2jD%0AqWFwPC9iPg=='></iframe><iframe src='data:,pills'>",
       u"", u"chéap\r\npills\r\n"},
      {u"<details>x<summary>a</summary><p>y</details><details open>b", u"a\r\nb", u"x\r\ny\r\n"},
      {u"ch<div style='display:inline'>ea</div>p", u"cheap", u""},
      // By a style sheet.
      {u"<style>.a, td.b {display:none} @media print {i {display:none}} @media screen {#c {display:none}}</style>"
       u"<p class='z a'>x</p><i>a</i><b id=c>y</b><i class=a style='display:inline'>b",
       u"ab", u"x\r\nayb\r\n"},
      {u"<style media=print>p{display:none}</style><style>@media handheld {p{display:none}} "
       u"@media print, only screen and (min-width:600px) {i{display:none}}</style><p>a<i>x",
       u"a", u"ax\r\n"},
      {u"<style>*{color:#333} .a{background:#333;color:#fff} .b{color:#fff}</style><p class=a>a</p><p class=b>x",
       u"a\r\n", u"x\r\n"},
      {u"<style>.a{background:red} i:hover{background:red}</style><p class=a style=color:#fff>a<p style=color:#fff>x"
       u"<i>y",
       u"a\r\n", u"xy\r\n"},
      {u"<style>.a{display:block!important;color:#fff} .b{display:none!important}</style>"
       u"<p class=a style='display:none;color:#000'>a<p class=b style='display:block'>x"
       u"<p class=b style='display:block!important'>b",
       u"a\r\nb", u"x\r\n"},
      {u"<style>p{opacity:0} b{max-height:0;overflow:hidden} i{font-size:0;color:#fff} "
       u"s{text-indent:-999px}</style>"
       u"<p style=opacity:1>a<b style=max-height:none>b</b><i style='font-size:1em;color:inherit'>c</i>"
       u"<s style=text-indent:0>d",
       u"abcd", u""},
      {u"<table bgcolor=teal><td style='background:teal;color:white'>a<td style='background:none;color:white'>b",
       u"a b", u"ab\r\n"},
      // By its place, or by several of its marks.
      {u"<style>div .x, p > i, i:nth-child(2n), [title], b[lang^='d'], .a.b, u + s, em:not(.c) {display:none}</style>"
       u"<i>a</i><i>1</i><div>b<u class=x>2</u></div><p>c<b><i>d</i></b><i>3</i><b title>4</b><b lang=de>5</b>"
       u"<b lang=en>e</b><u class=a>f</u><u class='b a'>6</u><s>7</s><em>8</em><em class=c>g</em>",
       u"a\r\nb\r\ncdefg", u"a1\r\nb2\r\ncd345ef678g\r\n"},
      {u"<style>p div {display:none} div #a {display:none} #a {display:inline} i i {display:none} .c {display:inline}"
       u"</style><body class=q><p><div>a</div><div><b id=a>1</b></div><i><i class=c>b</i><i "
       u"style='display:inline'>c</i>",
       u"a\r\nbc", u"1\r\n"},
      {u"<style>html body.c{background:#111} .x:link, :root .y{display:none}</style><body class=c>"
       u"<p class=x style=color:#fff>a<a class=x>1</a><b class=y>2",
       u"a", u"a12\r\n"},
      {u"<div class=a><style>div .b {display:none} body > i {display:none}</style><b class=b>1</b>a</div><i>2</i>b",
       u"a\r\nb", u"1a\r\n2b\r\n"},
      // In blocks within blocks, as far as they hold.
      {u"<style><!-- .a{display:none} --> @media screen{ @media all{.b{display:none}}}"
       u"@layer x{.c{display:none} .d{display:none}} @supports (x:y){p{display:none}} p{display:block}"
       u"@media not print{.e{display:none}} @media (max-width:9999px){.f{display:none}}"
       u"@media (max-width:1280px), (max-width:48.5em){p{display:none}}"
       u"</style><p class=a>1<p class=b>2<p class=c>c<b class=d>4</b><p class=e>5<p class=f>6",
       u"c\r\n", u"1\r\n2\r\nc4\r\n5\r\n6\r\n"},
      {u"<style>div{color:red; .a, &.b{display:none} @media all{i{display:none}}} p{b{} @media all{display:none}}"
       u".c:before{content:\"}\"} .c{display:none</style><b class=c>3</b><div>b<b class=a>1</b><i>2</i></div>"
       u"<div class=b>4</div><p>5",
       u"b\r\n", u"}\r\n3\r\nb12\r\n4\r\n5\r\n"},
      {u"<style>.a\\:b, .c\\{{display:none} .d:before{content:'\\24\\'1'} .\\31{display:none}</style><b class='x "
       u"a:b'>1</b>"
       u"<b class=c{>2</b><b class=1>3</b>",
       u"", u"$'1\r\n123\r\n"},
      {u"<style>.a{display:none} .c{.a{display:block}} i{background:url(it's)} .b{display:none}</style>"
       u"<b class=a>1</b><b class=b>2</b>a",
       u"a", u"1\r\n2a\r\n"},
      // What browsers don't understand.
      {u"<style>.a, :q{display:none} .1{display:none} .b, {display:none} .c !{display:none}</style>"
       u"<p class=a>a<p class=1>b<p class=b>c<p class=c>d<p style=font-size:0x>e<p style='opacity:0 0'>f",
       u"a\r\nb\r\nc\r\nd\r\ne\r\nf", u""},
      {u"<style type=a>p{display:none}</style><style "
       u"media='}{'>p{display:none}</style><template><style>p{display:none}</style></template><p>a",
       u"a", u""},
      // What only a whole page tells hides nothing.
      {u"<style>.a:last-child, p:hover, p::before, b:nth-of-type(2), p:has(img), .b:not(:last-child)"
       u"{display:none} .c{display:none} .c:only-child{display:block}</style><p>a<i class='a b'>b</i><i class=c>1",
       u"ab", u"ab1\r\n"},
      // By what it is not, and by a box that is ticked.
      {u"<style>p:not(.a, .b, :hover), .c:not(:focus), :checked ~ b, :is(.d, .e){display:none}</style><p "
       u"class=a>a<p "
       u"class=b>b<p>1<p "
       u"class='a c'>2</p><input><b>c</b><p class=a>d<input checked><b>3</b><i class=e>4",
       u"a\r\nb\r\nc\r\nd", u"1\r\n2\r\nd34\r\n"},
      // Wherever the style sheet stands.
      {u"<p class=a>1</p>a<style>.a{display:none}</style><div>b<p>2</p></div><style media=screen>div p{display:none}",
       u"a\r\nb\r\n", u"1\r\n2\r\n"},
      {u"<p class=a>1</p>a<style a=</style>.a{display:none}", u"a", u"1\r\n"},
      {u"<p>a</p><!--<style>p{display:none}</style>--><title><style>p{display:none}</style></title>", u"a\r\n", u""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(text::ToUtf8(c.page));
    // One reading serves both comparisons, and Checked has by then compared it with the reading
    // unit by unit.
    const Content content = Checked(c.page);
    EXPECT_EQ(text::ToUtf8(content.text), text::ToUtf8(c.text));
    EXPECT_EQ(text::ToUtf8(content.hidden), text::ToUtf8(c.hidden));
  }
}

// The text of an element that is in another one.
TEST(HtmlReader, JudgesStylesAsPeopleSeeThem) {
  // Some cases stand close to a limit on either side of it. On the white page #eee is unseen and
  // #ddd is seen, 17 and 34 steps of 255 from white in each channel, so the limit for greys lies
  // between them. A letter-spacing of -1em takes back 16 pixels per letter and hides the text,
  // -1px does not.
  const struct {
    // Both end up in single quotes, so neither may contain one; a double quote is possible, as in
    // the background that is never closed properly. Sizes build on one another: from 16 pixels,
    // .5em around and 20% within give 1.6, which nobody reads, while 1px around and 20em within
    // give 20.
    std::u16string_view around, style;
    // Places and clips are judged by what is left of the box. A left of -9999px with a margin of
    // 400px still leaves it 9,599 pixels outside. A clip with four times 9px has no area, but 0,
    // 60, 200 and 0 leave a box 60 wide and 200 high.
    bool is_seen;
  } kCases[] = {
      {u"", u"font-size:3px", false},
      {u"font-size:.5em", u"font-size:20%", false},
      {u"font-size:1px", u"font-size:20em", true},
      {u"font-size:0", u"font:caption", true},
      {u"", u"letter-spacing:-1em", false},
      {u"", u"letter-spacing:-1px", true},
      {u"letter-spacing:-1em", u"letter-spacing:normal", true},
      {u"", u"color:#eee", false},
      {u"", u"color:#ddd", true},
      {u"", u"color:#00000000", false},
      {u"", u"color:hsl(60,10%,99%)", false},
      {u"", u"color:hsl(0,100%,50%)", true},
      {u"", u"color:rgb(0 0 0 / 1%)", false},
      {u"", u"color:aliceblue", false},
      {u"", u"color:white;background-image:url(a);background-color:white", true},
      {u"", u"-webkit-text-fill-color:white;color:black", false},
      {u"", u"color:white;-webkit-text-fill-color:x", false},
      {u"", u"color:white;text-shadow:0 0 0 white", false},
      {u"", u"display:none;display:inline flex", true},
      {u"", u"background:url(a\"b);display:none", false},
      {u"", u"x:(};display:none", true},
      {u"visibility:hidden", u"visibility:initial", true},
      {u"", u"opacity:5%", false},
      {u"", u"transform:rotate(3deg) scale(0)", false},
      {u"", u"transform:scale(-1,1)", true},
      {u"", u"position:absolute;left:-50%;transform:translate(-50%,-50%)", true},
      {u"", u"transform:translate(0,-999px)", false},
      {u"", u"clip-path:inset(50%)", false},
      {u"", u"clip:rect(0px,60px,200px,0px)", true},
      {u"", u"clip:rect(auto,auto,auto,auto)", true},
      {u"", u"clip:rect(9px 9px 9px 9px)", false},
      {u"", u"margin:9999px 0 0", false},
      {u"", u"margin:20px 20px 20px -50%", true},
      {u"", u"position:absolute;left:-9999px;margin-left:400px", false},
      // What a box of no height cuts off, if it is one.
      {u"height:2px;overflow:auto", u"", false},
      {u"max-height:0;overflow:hidden;padding:0 20px", u"", false},
      {u"height:0;overflow:hidden;display:inline", u"", true},
      {u"height:0;overflow:hidden;display:table-cell", u"", true},
      {u"height:0;overflow:hidden", u"position:absolute", true},
      {u"height:0;overflow:hidden;position:relative", u"position:absolute", false},
  };
  for (const auto& [around, style, is_seen] : kCases) {
    // Neither element is closed, so the letter stands in both to the end of the page, and the
    // inner style is applied on top of what the outer one hands down.
    const std::u16string page =
        u"<div style='" + std::u16string(around) + u"'><p style='" + std::u16string(style) + u"'>a";
    // The single letter is all the text there is, and blocks at the start of a line add no line
    // end. So the text is empty exactly when the letter isn't seen.
    EXPECT_EQ(!Checked(page).text.empty(), is_seen) << text::ToUtf8(page);
  }
  // Behind a background picture no colour is known, so white letters on it count as seen. The
  // button brings a size and colours of its own and takes neither the zero size nor the white from
  // the paragraph around it.
  EXPECT_EQ(Checked(u"<body background=a><font color=white>a<p style=color:white;font-size:0><button>b").text,
            u"a\r\nb");
  // White letters in a textarea or select are unseen, as these have a white ground of their own.
  // The button gives up its own colours: without a background the navy behind it counts, and the
  // inherited white shows on that.
  EXPECT_EQ(Checked(u"<textarea style=color:white>x</textarea><select style=color:white><option>y</select>"
                    u"<p style=background:navy;color:white><button style=background:none;color:inherit>a")
                .text,
            u"a");
}

TEST(HtmlReader, CollectsAddresses) {
  const struct {
    // In the first case the blanks around the address and the line break within it fall away, so
    // that its two halves become one address. A slash parts the name of a tag from its attributes
    // just as a blank does.
    std::u16string_view page;
    // Listed in the order of the page. In an attribute "&copy=1&copyx" stays as written, because
    // "=" or a letter follows the name without a semicolon; in a text the same name is resolved.
    // End tags, comments, scripts and empty values give no address, but a tag that the end of the
    // page cuts off does.
    Links links;
  } kCases[] = {
      {u"<A title=x HREF = ' http://a.example/\r\nb '><img/src=c.gif><form action=\"d\"><td background=e>",
       {u"http://a.example/b", u"c.gif", u"d", u"e"}},
      {u"<a href=\"&#104;ttp&colon;//x/?a&amp;b&copy=1&copyx\">", {u"http://x/?a&b&copy=1&copyx"}},
      {u"<a href=''><a href><a data-href=x></a href=x><!-- <a href=x> --><script><a href=x></script>", {}},
      {u"<a href=\"http://cut.exa", {u"http://cut.exa"}},
  };
  std::u16string long_tag = u"<p style=color:red";
  // Puts 5,000 attributes between the two styles of one tag. The first style counts and the second
  // doesn't, however far apart they are, so the text stays seen; the address behind them all must
  // still be found.
  for (int i = 0; i < 5000; ++i) long_tag += u" a";
  const Content content = Checked(long_tag + u" style=display:none href=x>a");
  EXPECT_EQ(content.links, Links{u"x"});
  EXPECT_EQ(content.text, u"a");
  for (const auto& c : kCases) EXPECT_EQ(Checked(c.page).links, c.links) << text::ToUtf8(c.page);
  // A base without an address doesn't count, and of those with one the first wins, so "c" changes
  // nothing.
  EXPECT_EQ(Checked(u"<base target=x><a href=a><base href='http://b/'><base href=c>").base, u"http://b/");
}

TEST(HtmlReader, ReadsALongPageInAnAddressToItsEnd) {
  // The first letter of "data:" is written as a reference, 100 being the code of d, so the kind of
  // address shows only once that is resolved. As it holds a page, its 300,000 letters can't be
  // skipped: the word looked for stands behind them.
  const std::u16string page = u"<embed src='&#100;ata:text/html," + std::u16string(300'000, u'x') + u" cheap'>";
  EXPECT_TRUE(Checked(page).hidden.ends_with(u" cheap\r\n"));
}

// The counterpart to the long page above: the data of a picture, a comment and a script give no
// text, so the reader must drop them as they come instead of gathering them until they end.
TEST(HtmlReader, WhatNobodyReadsTakesNoMemory) {
  const std::u16string block(16 * 1024, u'x');
  for (const std::u16string_view start : {u"<img src='data:image/png;base64,", u"<!-- ", u"<script>"}) {
    Content content;
    Reader reader(&content, {});
    reader.Read(start);
    // Called after the start is read and the block is built, so that only what the loop adds is
    // measured.
    testing_support::ForgetPeakMemory();
    const long before = testing_support::PeakMemory();
    // Passes 4,000 times 16,384 units, about 65 million or 131 MB, through a single piece that
    // doesn't end. Gathering them would go far beyond the limit below.
    for (int i = 0; i < 4000; ++i) reader.Read(block);
    EXPECT_LT(testing_support::PeakMemory() - before, 10'000) << text::ToUtf8(start);
    // Ends each of the three starts: the quote and the bracket close the picture's tag, the dashes
    // the comment, the end tag the script. What doesn't fit the start at hand may remain as text
    // before the "a", hence only the end of the text is compared.
    reader.Read(u"'>--></script>a");
    reader.Finish();
    EXPECT_TRUE(content.text.ends_with(u'a'));
  }
  // Leaving out a long value must not lose what follows in the same tag: the alternative text
  // behind 100,000 letters is still found.
  EXPECT_EQ(Checked(u"<img src='data:image/png," + std::u16string(100'000, u'x') + u"' alt=b>a").hidden, u"b\r\n");
}

TEST(HtmlReader, HidesTextHoweverManyRulesThereAre) {
  std::u16string page = u"<style>";
  // None of these 500 rules fits an element below, as no b there stands in an i. They only come
  // before the one that does hide something.
  for (int i = 0; i < 500; ++i) page += u"i b{color:red}";
  // The last rule hides 1 by its class within a p, 2 as an i within a p, and 3 as a u within the
  // class c. The b stands in a u as well, but its paragraph lacks that class, so it stays.
  EXPECT_EQ(
      Checked(page + u"p .a, p i, .c u{display:none}</style><p>a<b class=a>1</b><i>2</i><u>b</u><p class=c><u>3").text,
      u"ab\r\n");
}

TEST(HtmlReader, WhatCostsTooMuchCountsAsSeen) {
  std::u16string page = u"<p>";
  // The colours all differ and no font is closed, so none of the 60 can stand for another and all
  // of them remain to be continued in later paragraphs.
  for (int i = 0; i < 60; ++i) page += text::FromUtf8("<font color=" + std::to_string(100'000 + i) + ">");
  // Each paragraph ends with the fonts in it, and its successor has to begin them again: 60 times
  // 10,000 makes 600,000 elements from a page of some 80,000 letters.
  for (int i = 0; i < 10'000; ++i) page += u"<p>x</p>";
  // After that much work the i shows although it is marked as hidden: text that can't be judged at
  // a fair cost is given as seen, never lost. The cell outside a table still begins a new line,
  // and the comment still leaves nothing.
  EXPECT_TRUE(Read(page + u"<i hidden>cheap</i><p>pills<td>now<!--x-->").text.ends_with(u"cheap\r\npills\r\nnow"));
}

// A reader that looks back or ahead for each of these pieces would not end within the test's time.
TEST(HtmlReader, HostilePagesHideNothingAndEnd) {
  std::u16string classes, questions;
  for (int i = 0; i < 500'000; ++i) classes += u"c ";
  for (int i = 0; i < 5000; ++i) questions += text::FromUtf8("[a~" + std::to_string(i) + "~=]{color:red}");
  // A p ends the one before it, but an open b goes on in the next. With the piece "x<p>" the b is
  // therefore begun 500,000 times, each time with its 500,000 classes; comparing them anew each
  // time would take 250 billion steps.
  const std::u16string begins_anew = u"<style>.c{color:red}</style><p><b class='" + classes + u"'>";
  // Leaves the value in double quotes open, so that all the pieces fall into it: 500,000 times
  // five units make one attribute of 2.5 million.
  const std::u16string is_asked_much = u"<style>" + questions + u"</style><p a=\"";
  const struct {
    // Empty unless a case gives it, for pieces that do their harm from the start of a page. The
    // views point into the strings above, which therefore have to be declared before the table and
    // outlive it.
    std::u16string_view piece, start = u"";
  } kCases[] = {{u"<b>"},
                {u"<div>"},
                {u"</i>"},
                {u"<"},
                {u"&"},
                {u"&#1"},
                {u"<a b='c' "},
                {u"<!-- - "},
                {u"&#32;", u"<a href=\"data:"},
                {u"b{}color:red;", u"<style>a,a,a,a,a,a,a,a,a,a,a,a,a,a,a,a,a,a,a,a{"},
                {u"b{", u"<style>"},
                {u"x<p>", begins_anew},
                {u"word ", is_asked_much}};
  for (const auto& [piece, start] : kCases) {
    std::u16string page(start);
    for (int i = 0; i < 500'000; ++i) page += piece;
    // Closes whatever the pieces left open: a quoted value, a tag, a comment or a style sheet. The
    // word behind it is split by a script and has its a as a reference, 97, so it comes out whole
    // only if the reader is back in ordinary text. What stands before it differs from case to case
    // and isn't compared.
    EXPECT_TRUE(Read(page + u"\"> --></style>ch<script>x</script>e&#97;p").text.ends_with(u"cheap"))
        << text::ToUtf8(piece);
  }
}

}  // namespace
}  // namespace html
