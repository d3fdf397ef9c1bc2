// The charsets and code pages that mail uses, and their conversion by ICU. Where ICU has a narrow converter of the
// standard and a wide one of the code page, the wide one serves: real mail relies on it.
//
// They are those of the web's Encoding standard, by its labels, and the old code pages that keep ASCII as it is. ICU
// knows many more, but browsers and mail programs don't: these show a text under such a name as it stands.
#include "platform/text/charset.h"

#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>

#include "platform/text/characters.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/converter.h"
#include "platform/text/starts.h"

namespace text {
namespace {

struct Entry {
  std::string_view name;
  DWORD family;
  DWORD encoding;
  const char* converter;  // as ICU itself calls it
};

// The first entry of a converter is the one that its other names mean.
constexpr Entry kCharsets[] = {
    {"utf-8", 1200, 65001, "UTF-8"},
    {"us-ascii", 1252, 20127, "US-ASCII"},
    {"iso-8859-1", 1252, 28591, "ISO-8859-1"},
    {"iso-8859-2", 1250, 28592, "ibm-912_P100-1995"},
    {"iso-8859-3", 1254, 28593, "ibm-913_P100-2000"},
    {"iso-8859-4", 1257, 28594, "ibm-914_P100-1995"},
    {"iso-8859-5", 1251, 28595, "ibm-915_P100-1995"},
    {"iso-8859-6", 1256, 28596, "ibm-1089_P100-1995"},
    {"iso-8859-7", 1253, 28597, "ibm-9005_X110-2007"},
    {"iso-8859-8", 1255, 28598, "ibm-5012_P100-1999"},
    {"iso-8859-8-i", 1255, 38598, "ibm-5012_P100-1999"},
    {"iso-8859-9", 1254, 28599, "ibm-920_P100-1995"},
    {"iso-8859-10", 1252, 28600, "iso-8859_10-1998"},
    {"iso-8859-13", 1257, 28603, "ibm-921_P100-1995"},
    {"iso-8859-14", 1252, 28604, "iso-8859_14-1998"},
    {"iso-8859-15", 1252, 28605, "ibm-923_P100-1998"},
    {"windows-874", 874, 874, "windows-874-2000"},
    {"windows-1250", 1250, 1250, "ibm-5346_P100-1998"},
    {"windows-1251", 1251, 1251, "ibm-5347_P100-1998"},
    {"windows-1252", 1252, 1252, "ibm-5348_P100-1997"},
    {"windows-1253", 1253, 1253, "ibm-5349_P100-1998"},
    {"windows-1254", 1254, 1254, "ibm-5350_P100-1998"},
    {"windows-1255", 1255, 1255, "ibm-9447_P100-2002"},
    {"windows-1256", 1256, 1256, "ibm-9448_X100-2005"},
    {"windows-1257", 1257, 1257, "ibm-9449_P100-2002"},
    {"windows-1258", 1258, 1258, "ibm-5354_P100-1998"},
    {"koi8-r", 1251, 20866, "ibm-878_P100-1996"},
    {"koi8-u", 1251, 21866, "ibm-1168_P100-2002"},
    {"shift_jis", 932, 932, "ibm-943_P15A-2003"},
    {"iso-2022-jp", 932, 50220, "ISO_2022,locale=ja,version=0"},
    {"iso-2022-jp", 932, 50221, "ISO_2022,locale=ja,version=0"},
    {"iso-2022-jp", 932, 50222, "ISO_2022,locale=ja,version=0"},
    {"euc-jp", 932, 51932, "euc-jp-2007"},
    {"gb2312", 936, 936, "windows-936-2000"},
    {"gb18030", 936, 54936, "gb18030"},
    {"hz-gb-2312", 936, 52936, "HZ"},
    {"ks_c_5601-1987", 949, 949, "windows-949-2000"},
    {"euc-kr", 949, 51949, "windows-949-2000"},
    {"iso-2022-kr", 949, 50225, "ISO_2022,locale=ko,version=0"},
    {"big5", 950, 950, "windows-950-2000"},
    {"big5-hkscs", 950, 951, "ibm-1375_P100-2008"},
    {"utf-7", 1200, 65000, "UTF-7"},
    {"utf-16", 1200, 1200, "UTF-16LE"},
    {"utf-16be", 1200, 1201, "UTF-16BE"},
    {"ibm437", 1252, 437, "ibm-437_P100-1995"},
    {"dos-720", 1256, 720, "ibm-720_P100-1997"},
    {"ibm737", 1253, 737, "ibm-737_P100-1997"},
    {"ibm775", 1257, 775, "ibm-775_P100-1996"},
    {"ibm850", 1252, 850, "ibm-850_P100-1995"},
    {"ibm852", 1250, 852, "ibm-852_P100-1995"},
    {"ibm855", 1251, 855, "ibm-855_P100-1995"},
    {"ibm857", 1254, 857, "ibm-857_P100-1995"},
    {"ibm00858", 1252, 858, "ibm-858_P100-1997"},
    {"ibm860", 1252, 860, "ibm-860_P100-1995"},
    {"ibm861", 1252, 861, "ibm-861_P100-1995"},
    {"dos-862", 1255, 862, "ibm-862_P100-1995"},
    {"ibm863", 1252, 863, "ibm-863_P100-1995"},
    {"ibm864", 1256, 864, "ibm-864_X110-1999"},
    {"ibm865", 1252, 865, "ibm-865_P100-1995"},
    {"cp866", 1251, 866, "ibm-866_P100-1995"},
    {"ibm869", 1253, 869, "ibm-869_P100-1995"},
    {"macintosh", 1252, 10000, "macos-0_2-10.2"},
    {"x-mac-greek", 1253, 10006, "macos-6_2-10.4"},
    {"x-mac-cyrillic", 1251, 10007, "macos-7_3-10.2"},
    {"x-mac-ce", 1250, 10029, "macos-29-10.2"},
    {"x-mac-turkish", 1254, 10081, "macos-35-10.2"},
};

// Other names of these charsets: converters of ICU without an entry of their own, and what only browsers know.
constexpr struct {
  std::string_view name, charset;
} kOtherNames[] = {
    {"ibm-1383_P110-1999", "gb2312"},
    {"ibm-5478_P100-1995", "gb2312"},
    {"ibm-949_P110-1999", "ks_c_5601-1987"},
    {"ibm-970_P110_P110-2006_U2", "euc-kr"},
    {"ISO_2022,locale=ja,version=1", "iso-2022-jp"},
    {"ISO_2022,locale=ja,version=2", "iso-2022-jp"},
    {"iso-8859_11-2001", "windows-874"},
    {"UTF-16", "utf-16"},
    {"unicodefeff", "utf-16"},
    {"unicodefffe", "utf-16be"},
    {"csiso88596e", "iso-8859-6"},
    {"csiso88596i", "iso-8859-6"},
    {"csiso88598e", "iso-8859-8"},
    {"visual", "iso-8859-8"},
    {"csiso88598i", "iso-8859-8-i"},
    {"logical", "iso-8859-8-i"},
    {"koi", "koi8-r"},
    {"koi8-ru", "koi8-u"},
    {"dos-874", "windows-874"},
    {"cn-big5", "big5"},
    {"x-mac-ukrainian", "x-mac-cyrillic"},
};

// Western Europe, Central Europe, Baltic, Greek, Cyrillic, Turkic, Japanese, Korean, Traditional and Simplified
// Chinese, Thai, Hebrew, Arabic, Vietnamese, Indic, Georgian, Armenian. The first has languages with another OEM code
// page; the last three have none at all, which reads 0 and 1.
constexpr LanguageGroup kLanguageGroups[] = {
    {1, 1252, 850},  {1, 1252, 437},  {2, 1250, 852},   {3, 1257, 775}, {4, 1253, 737}, {5, 1251, 866},
    {6, 1254, 857},  {7, 932, 932},   {8, 949, 949},    {9, 950, 950},  {10, 936, 936}, {11, 874, 874},
    {12, 1255, 862}, {13, 1256, 720}, {14, 1258, 1258}, {15, 0, 1},     {16, 0, 1},     {17, 0, 1},
};

constexpr DWORD kUnicodeFamily = 1200;
constexpr DWORD kUtf16 = 1200, kUtf16Big = 1201, kUtf7 = 65000, kHz = 52936, kIso2022Kr = 50225;

const Entry* FindByName(std::string_view name) {
  for (const auto& other : kOtherNames) {
    if (EqualNoCaseAscii(name, other.name)) name = other.charset;
  }
  for (const Entry& entry : kCharsets) {
    if (EqualNoCaseAscii(name, entry.name)) return &entry;
  }
  return nullptr;
}

const Entry* Find(std::string_view name) {
  const Entry* const own = FindByName(name);
  if (own || name.empty()) return own;  // for ICU, no name means its own default
  UErrorCode error = U_ZERO_ERROR;
  const char* const converter = ucnv_getAlias(std::string(name).c_str(), 0, &error);
  if (U_FAILURE(error) || !converter) return nullptr;
  for (const Entry& entry : kCharsets) {
    if (std::string_view(converter) == entry.converter) return &entry;
  }
  return FindByName(converter);
}

const Entry* FindByEncoding(DWORD code_page) {
  for (const Entry& entry : kCharsets) {
    if (entry.encoding == code_page) return &entry;
  }
  return nullptr;
}

// Malformed input becomes U+FFFD. A character torn off at the end leaves nothing; neither does a change of the
// character set with no text behind it, as where two texts were joined.
void ReplaceMalformed(const void*, UConverterToUnicodeArgs* args, const char*, int32_t, UConverterCallbackReason reason,
                      UErrorCode* error) {
  if (reason > UCNV_IRREGULAR) return;
  const bool shows_nothing =
      *error == U_TRUNCATED_CHAR_FOUND || (*error == U_ILLEGAL_ESCAPE_SEQUENCE && reason == UCNV_IRREGULAR);
  *error = U_ZERO_ERROR;
  const UChar replacement = kReplacement;
  if (!shows_nothing) ucnv_cbToUWriteUChars(args, &replacement, 1, 0, error);
}

// The calling thread's converter for a code page, kept for its next text. Null for an unknown page.
UConverter* ConverterFor(DWORD code_page) {
  thread_local std::map<DWORD, icu::LocalUConverterPointer> converters;
  const auto known = converters.find(code_page);
  if (known != converters.end()) return known->second.getAlias();
  icu::LocalUConverterPointer converter = OpenConverter(code_page);
  return converter.isValid() ? converters.emplace(code_page, std::move(converter)).first->second.getAlias() : nullptr;
}

// Where ASCII characters can mean others, many a program takes them as they are. So the text tells.
bool CanBe(DWORD encoding, std::string_view text) {
  constexpr size_t kLeast = 8;  // a few characters in UTF-16 may look like ASCII
  if (encoding == kUtf16 || encoding == kUtf16Big) {
    const auto is_plain = [](char c) { return (c >= ' ' && c <= '~') || IsSpace(c); };
    return text.size() < kLeast || 4 * size_t(std::ranges::count_if(text, is_plain)) < 3 * text.size();
  }
  if (encoding != kUtf7 && encoding != kHz && encoding != kIso2022Kr) return true;
  const std::u16string decoded = Decode(encoding, text).value();
  const auto others = std::ranges::count_if(decoded, [](char16_t unit) { return unit >= 0x80; });
  return 10 * std::ranges::count(decoded, kReplacement) <= others;
}

std::optional<DWORD> EncodingOfMark(std::string_view start) {
  if (start.starts_with("\xEF\xBB\xBF")) return kUtf8;
  if (start.starts_with("\xFF\xFE")) return kUtf16;
  return start.starts_with("\xFE\xFF") ? std::optional(kUtf16Big) : std::nullopt;
}

// Whose quotes and dashes many a sender means.
DWORD WiderOf(DWORD encoding) {
  constexpr std::pair<DWORD, DWORD> kWider[] = {{28591, 1252}, {28599, 1254}};
  const auto* const wider = std::ranges::find(kWider, encoding, &std::pair<DWORD, DWORD>::first);
  return wider == std::end(kWider) ? encoding : wider->second;
}

// Runs a conversion into a text of the likely size, and once more when that was too small.
template <class Char, class Run>
std::optional<std::basic_string<Char>> Collect(size_t likely_size, Run run) {
  if (likely_size > INT32_MAX) return std::nullopt;  // ICU counts in 32 bits
  std::basic_string<Char> result(likely_size, Char());
  while (true) {
    UErrorCode error = U_ZERO_ERROR;
    const size_t size = run(result.data(), static_cast<int32_t>(result.size()), &error);
    const bool fits = size <= result.size();
    result.resize(size);
    if (fits) return U_SUCCESS(error) ? std::optional(std::move(result)) : std::nullopt;
  }
}

}  // namespace

icu::LocalUConverterPointer OpenConverter(DWORD code_page) {
  const Entry* const entry = FindByEncoding(code_page);
  if (!entry) return icu::LocalUConverterPointer();
  UErrorCode error = U_ZERO_ERROR;
  icu::LocalUConverterPointer converter(ucnv_open(entry->converter, &error));
  ucnv_setToUCallBack(converter.getAlias(), ReplaceMalformed, nullptr, nullptr, nullptr, &error);
  if (entry->family != kUnicodeFamily) ucnv_setSubstString(converter.getAlias(), u"?", 1, &error);
  if (U_FAILURE(error)) converter.adoptInstead(nullptr);
  return converter;
}

std::optional<Charset> FindCharset(std::string_view name) {
  const Entry* entry = Find(name);
  if (!entry) {
    while (StartsNoCaseAscii(name, "x-")) name.remove_prefix(2);
    entry = Find(name);
  }
  return entry ? std::optional(Charset{std::string(entry->name), entry->family, entry->encoding}) : std::nullopt;
}

std::optional<Charset> CharsetInPage(std::string_view page) {
  constexpr size_t kHead = 1024;  // where a page has to name it
  constexpr std::string_view kName = "charset=";
  const std::string head = ToLowerAscii(page.substr(0, kHead));
  const size_t name = head.find(kName, head.find("<meta"));
  const size_t begin = name == head.npos ? head.npos : head.find_first_not_of("\"' ", name + kName.size());
  if (begin == head.npos) return std::nullopt;
  const std::optional<Charset> own = FindCharset(head.substr(begin, head.find_first_of("\"' ;/>", begin) - begin));
  return TellsEncoding(own) && own->family != kUnicodeFamily ? own : std::nullopt;
}

DWORD WithByteOrder(DWORD encoding, std::string_view start) {
  constexpr size_t kEnough = 1024;
  if (encoding != kUtf16 || start.starts_with("\xFF\xFE")) return encoding;
  if (start.starts_with("\xFE\xFF")) return kUtf16Big;
  ptrdiff_t high_first = 0;  // how many more units have their zero in front
  for (size_t i = 0; i + 1 < std::min(start.size(), kEnough); i += 2) high_first += !start[i] - !start[i + 1];
  return high_first > 0 ? kUtf16Big : kUtf16;
}

std::optional<DWORD> EncodingOfText(std::string_view label, bool is_page, std::string_view start) {
  const auto encoding_of = [&](const std::optional<Charset>& charset) {
    return TellsEncoding(charset) && CanBe(charset->encoding, start)
               ? std::optional(WithByteOrder(WiderOf(charset->encoding), start))
               : std::nullopt;
  };
  if (const std::optional<DWORD> marked = EncodingOfMark(start); marked && CanBe(*marked, start)) return marked;
  const std::optional<DWORD> named = encoding_of(FindCharset(label));
  return named || !is_page ? named : encoding_of(CharsetInPage(start));
}

std::optional<std::string> CharsetOfCodePage(DWORD code_page) {
  const Entry* const entry = FindByEncoding(code_page);
  return entry ? std::optional<std::string>(entry->name) : std::nullopt;
}

std::optional<std::u16string> Decode(DWORD code_page, std::string_view bytes) {
  if (code_page == kUtf8) return FromUtf8(bytes.substr(0, bytes.size() - TornBytes(kUtf8, bytes)));
  UConverter* converter = ConverterFor(code_page);
  if (!converter) return std::nullopt;
  return Collect<char16_t>(bytes.size(), [&](char16_t* out, int32_t room, UErrorCode* error) {
    return ucnv_toUChars(converter, out, room, bytes.data(), static_cast<int32_t>(bytes.size()), error);
  });
}

std::optional<std::string> Encode(DWORD code_page, std::u16string_view text) {
  if (code_page == kUtf8) return ToUtf8(text);
  UConverter* converter = ConverterFor(code_page);
  if (!converter) return std::nullopt;
  return Collect<char>(text.size() * 2, [&](char* out, int32_t room, UErrorCode* error) {
    return ucnv_fromUChars(converter, out, room, text.data(), static_cast<int32_t>(text.size()), error);
  });
}

std::span<const LanguageGroup> LanguageGroups() {
  return kLanguageGroups;
}

}  // namespace text
