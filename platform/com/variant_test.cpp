// Tests of how variants are converted and copied.
#include "platform/com/variant.h"

#include <gtest/gtest.h>

#include "platform/com/error.h"
#include "platform/com/interfaces.h"
#include "platform/com/safearray.h"
#include "platform/text/convert.h"

namespace {

using com::Variant;

// The value goes in as 64 bits, and a narrower type reads the low bytes of it. So Whole(VT_I2,
// 0xFFFF) is the 16-bit number -1, and Whole(VT_UI8, -1) is the largest unsigned one.
Variant Whole(VARTYPE type, LONGLONG value) {
  Variant result;
  result.llVal = value;
  result.vt = type;
  return result;
}

// A VT_DATE is stored as a double too, counting days: 46382.378472222219 is day 46382 at 9:05 in
// the morning, and 0.5 is noon without a day.
Variant Real(VARTYPE type, double value) {
  Variant result;
  if (type == VT_R4)
    result.fltVal = float(value);
  else
    result.dblVal = value;
  result.vt = type;
  return result;
}

// The number is high * 2^64 + low, divided by ten to the power of the scale: Decimal(true, 0, 150,
// 2) is -1.5.
Variant Decimal(bool negative, ULONG high, ULONGLONG low, BYTE scale) {
  Variant result;
  result.decVal = {0, scale, BYTE(negative ? 0x80 : 0), high, low};
  // The type must come last, because decVal lies over the whole variant and its reserved first
  // word takes the place of vt.
  result.vt = VT_DECIMAL;
  return result;
}

// A readable form of any value, for comparing and for messages.
std::string Show(const VARIANT& value) {
  const std::string type = std::to_string(value.vt) + ":";
  char real[40];
  switch (value.vt) {
    case VT_BSTR:
      return type + "\"" + text::ToUtf8(com::View(value.bstrVal)) + "\"";
    case VT_R4:
      // Nine digits tell any two floats apart, as seventeen do for doubles below, so that equal
      // texts mean equal numbers.
      std::snprintf(real, sizeof real, "%.9g", value.fltVal);
      return type + real;
    case VT_R8:
    case VT_DATE:
      std::snprintf(real, sizeof real, "%.17g", value.dblVal);
      return type + real;
    case VT_DECIMAL:
      // Sign, high part, low part and scale stay apart, so that 1.5 and 1.50 show differently:
      // 0:15/1 and 0:150/2.
      return type + (value.decVal.sign ? "-" : "") + std::to_string(value.decVal.Hi32) + ":" +
             std::to_string(value.decVal.Lo64) + "/" + std::to_string(value.decVal.scale);
    default:
      break;
  }
  // Starts as zero since the copy fills just the bytes that the type has. Negative numbers of
  // narrow types therefore show without their sign: -1 as VT_I2 gives "2:65535". Rows that expect
  // one build the text with Show as well, so that both sides agree.
  LONGLONG whole = 0;
  std::memcpy(&whole, &value.llVal, com::SizeOfType(value.vt));
  return type + std::to_string(whole);
}

// Gives words to the two failures that the table expects; another code appears as its number and
// so can be read in the failure message.
std::string ShowResult(HRESULT result) {
  return result == DISP_E_OVERFLOW ? "overflow" : result == DISP_E_TYPEMISMATCH ? "mismatch" : std::to_string(result);
}

struct Case {
  Variant from;
  VARTYPE type;
  std::string expected;  // as Show and ShowResult give it
};

TEST(VariantChangeType, ConvertsLikeATable) {
  // Stands for a value that was understood but does not fit: "99999999999" is a number, yet too
  // large for VT_I4.
  const std::string kOverflow = "overflow";
  // Stands for a value that has no meaning in the new type, such as "12a" as a number, or null as
  // anything tried here.
  const std::string kMismatch = "mismatch";
  // Currency counts ten-thousandths: 12.34565 becomes 123456.5 and rounds to the even 123456,
  // while 922337203685478 times 10000 exceeds 64 bits. Rounding comes before the range check, so
  // -0.5 fits VT_UI1 as 0 but 255.5 becomes 256 and does not. A decimal has 96 bits, hence the
  // limit at 2^96 - 1, and at most 28 places, which leaves 12 of -1.25e-27. A true boolean is -1
  // and fills all bits of VT_UI4, whereas the text "-1" overflows there.
  const Case kCases[] = {
      // whole numbers
      {Whole(VT_INT, 0xFFFFFFFF), VT_I2, Show(Whole(VT_I2, 0xFFFF))},
      {Whole(VT_I4, 70000), VT_I2, kOverflow},
      {Whole(VT_I2, 0xFFFF), VT_UI4, kOverflow},
      {Whole(VT_UI8, -1), VT_I8, kOverflow},
      {Whole(VT_UI8, -1), VT_BSTR, "8:\"18446744073709551615\""},
      {Whole(VT_I8, std::numeric_limits<LONGLONG>::min()), VT_BSTR, "8:\"-9223372036854775808\""},
      {Whole(VT_I1, 0x80), VT_I4, Show(Whole(VT_I4, 0xFFFFFF80))},
      // reals round half to even
      {Real(VT_R8, 2.5), VT_I4, "3:2"},
      {Real(VT_R8, 3.5), VT_I4, "3:4"},
      {Real(VT_R8, -0.5), VT_UI1, "17:0"},
      {Real(VT_R8, 255.5), VT_UI1, kOverflow},
      {Real(VT_R8, 9223372036854775808.0), VT_I8, kOverflow},
      {Real(VT_R8, std::numeric_limits<double>::quiet_NaN()), VT_I4, kOverflow},
      {Real(VT_R8, 1e300), VT_R4, kOverflow},
      // currency and decimal
      {Real(VT_R8, 12.34565), VT_CY, "6:123456"},
      {Whole(VT_CY, 123450), VT_BSTR, "8:\"12.345\""},
      {Whole(VT_CY, -5), VT_BSTR, "8:\"-0.0005\""},
      {Whole(VT_CY, 25000), VT_I4, "3:2"},
      {Whole(VT_I8, 922337203685478), VT_CY, kOverflow},
      {Variant(u"-79228162514264337593543950335"), VT_DECIMAL, "14:-4294967295:18446744073709551615/0"},
      {Variant(u"79228162514264337593543950336"), VT_DECIMAL, kOverflow},
      {Real(VT_R8, 0.1), VT_DECIMAL, "14:0:1/1"},
      {Real(VT_R4, -1.25e-27), VT_DECIMAL, "14:-0:12/28"},
      {Real(VT_R8, 1e28), VT_DECIMAL, "14:542101086:4477988020393345024/0"},
      {Decimal(true, 0, 150, 2), VT_BSTR, "8:\"-1.5\""},
      {Decimal(false, 0, 1, 28), VT_R8, Show(Real(VT_R8, 1e-28))},
      // texts as people write them
      {Variant(u" -1,234.50 "), VT_R8, "5:-1234.5"},
      {Variant(u"$1,000"), VT_I4, "3:1000"},
      {Variant(u"($2.5)"), VT_CY, "6:-25000"},
      {Variant(u"7-"), VT_I2, Show(Whole(VT_I2, 0xFFF9))},
      {Variant(u"1.5E+3"), VT_I4, "3:1500"},
      {Variant(u".5"), VT_R8, "5:0.5"},
      {Variant(u"0.1"), VT_R8, Show(Real(VT_R8, 0.1))},
      {Variant(u"9007199254740993"), VT_I8, "20:9007199254740993"},
      {Variant(u"99999999999"), VT_I4, kOverflow},
      {Variant(u"1e999"), VT_R8, kOverflow},
      {Variant(std::u16string(400, u'9')), VT_R8, kOverflow},
      {Variant(u"-1"), VT_UI4, kOverflow},
      {Variant(u""), VT_I4, kMismatch},
      {Variant(u"12a"), VT_I4, kMismatch},
      {Variant(u"1.2.3"), VT_R8, kMismatch},
      {Variant(u"1e"), VT_R8, kMismatch},
      {Variant(u"--1"), VT_I4, kMismatch},
      {Variant(u"(1"), VT_I4, kMismatch},
      // numbers as text
      {Real(VT_R8, 1e20), VT_BSTR, "8:\"1E+20\""},
      {Real(VT_R8, 0.1 + 0.2), VT_BSTR, "8:\"0.3\""},
      {Real(VT_R8, 1.0 / 3), VT_BSTR, "8:\"0.333333333333333\""},
      {Real(VT_R8, -0.0), VT_BSTR, "8:\"0\""},
      {Real(VT_R4, 0.1f), VT_BSTR, "8:\"0.1\""},
      {Real(VT_R4, 654322.25f), VT_BSTR, "8:\"654322.2\""},
      // booleans
      {Variant(true), VT_BSTR, "8:\"-1\""},
      {Variant(false), VT_BSTR, "8:\"0\""},
      {Variant(true), VT_UI4, Show(Whole(VT_UI4, 0xFFFFFFFF))},
      {Variant(true), VT_I4, Show(Whole(VT_I4, -1))},
      {Variant(u"true"), VT_BOOL, Show(Variant(true))},
      {Variant(u"0"), VT_BOOL, Show(Variant(false))},
      {Variant(u"yes"), VT_BOOL, kMismatch},
      {Real(VT_R8, 0.25), VT_BOOL, Show(Variant(true))},
      // nothing
      {Variant(), VT_BSTR, "8:\"\""},
      {Variant(), VT_I4, "3:0"},
      {Whole(VT_NULL, 0), VT_BSTR, kMismatch},
      {Whole(VT_NULL, 0), VT_I4, kMismatch},
      {Whole(VT_ERROR, 5), VT_I4, kMismatch},
      {com::BytesToVariant("abc"), VT_BSTR, kMismatch},
      {Variant(1), VT_ARRAY | VT_UI1, kMismatch},
      // dates
      {Real(VT_DATE, 46382.378472222219), VT_BSTR, "8:\"12/26/2026 9:05:00 AM\""},
      {Real(VT_DATE, 46382), VT_BSTR, "8:\"12/26/2026\""},
      {Real(VT_DATE, 0.5), VT_BSTR, "8:\"12:00:00 PM\""},
      {Variant(u"12/26/2026"), VT_DATE, "7:46382"},
      {Variant(u"no date"), VT_DATE, kMismatch},
      {Real(VT_DATE, 46382), VT_I4, "3:46382"},
      {Real(VT_R8, 1e9), VT_DATE, kOverflow},
  };
  for (const Case& row : kCases) {
    SCOPED_TRACE(Show(row.from) + " to " + std::to_string(row.type));
    // Begins with a text of its own, so that a success has something to replace and a failure has
    // something to leave alone.
    Variant to(u"replaced");
    const HRESULT result = VariantChangeType(&to, &row.from, 0, row.type);
    EXPECT_EQ(SUCCEEDED(result) ? Show(to) : ShowResult(result), row.expected);
    if (FAILED(result)) {
      EXPECT_EQ(to.Text(), u"replaced");
    }

    // Source and target are one variant here, so the conversion must finish reading before it
    // clears. The outcome has to equal that of the separate target, and after a failure the source
    // must be intact.
    Variant same = row.from;
    EXPECT_EQ(VariantChangeType(&same, &same, 0, row.type), result);
    EXPECT_EQ(Show(same), Show(SUCCEEDED(result) ? to : row.from));
  }
}

// Counts its living instances through a pointer, which lets a test see when the last reference is
// released. The counter must outlive the object.
class CThing final : public com::Object<IErrorLog> {
 public:
  explicit CThing(int* alive) : alive_(alive) { ++*alive_; }
  ~CThing() override { --*alive_; }
  HRESULT AddError(const char16_t*, void*) override { return S_OK; }

 private:
  int* alive_;
};

TEST(Variant, CopiesAreTheirOwn) {
  // The explicit length carries the text past its embedded zero, where a plain literal would end
  // after "a".
  Variant text(std::u16string_view(u"a\0b", 3));
  Variant copy = text;
  text.bstrVal[0] = u'x';
  EXPECT_EQ(copy.Text(), std::u16string(u"a\0b", 3));

  Variant null_text;
  null_text.vt = VT_BSTR;
  // A null BSTR stays null when copied, distinct from an empty text, which has a buffer.
  EXPECT_EQ(Variant(null_text).bstrVal, nullptr);
  EXPECT_NE(Variant(u"").bstrVal, nullptr);

  Variant empty;  // carries a number behind its type
  empty.llVal = 1;
  EXPECT_EQ(Variant(empty).llVal, 1);

  int alive = 0;
  {
    // The pointer that Make returns is gone at the end of this line, so the variant has to hold a
    // reference of its own. Emptying one of the two variants below must then leave the object
    // alive for the other.
    Variant object(com::Make<CThing>(&alive).get());
    Variant other = object;
    object = Variant();
    EXPECT_EQ(alive, 1);
    EXPECT_TRUE(other.Object<IErrorLog>());
    EXPECT_FALSE(other.Object<IStream>());
  }
  EXPECT_EQ(alive, 0);

  Variant unknown;
  unknown.vt = 99;
  // An unknown type is refused before the target is cleared, so text keeps its string. The
  // constructor has no result to return and throws instead.
  EXPECT_EQ(VariantCopy(&text, &unknown), DISP_E_BADVARTYPE);
  EXPECT_EQ(text.vt, VT_BSTR);
  EXPECT_THROW(Variant{unknown}, _com_error);
}

TEST(Variant, ReferencesAreResolved) {
  LONG number = 5;
  Variant reference;
  reference.vt = VT_BYREF | VT_I4;
  reference.byref = &number;
  Variant outer;
  outer.vt = VT_BYREF | VT_VARIANT;
  outer.pvarVal = &reference;

  Variant value;
  // Follows outer to reference to number and takes the value found there, which is why the later
  // change to 6 does not reach it. The conversion below reads through the reference again and does
  // see 6.
  ASSERT_EQ(VariantCopyInd(&value, &outer), S_OK);
  number = 6;
  EXPECT_EQ(Show(value), "3:5");
  ASSERT_EQ(VariantChangeType(&value, &reference, 0, VT_BSTR), S_OK);
  EXPECT_EQ(value.Text(), u"6");

  // A reference to itself has no value at its end; the copy must report that rather than follow it
  // forever.
  outer.pvarVal = &outer;
  EXPECT_EQ(VariantCopyInd(&value, &outer), E_INVALIDARG);
}

TEST(ComError, HasAMessage) {
  // Codes from 0x80040200 upwards are numbered from that base, so 0x80040205 is number 5. The next
  // code has no known text and is shown in hexadecimal.
  EXPECT_EQ(_com_error(HRESULT(0x80040205)).ErrorMessage(), u"IDispatch error #5");
  EXPECT_EQ(_com_error(HRESULT(0x80990001)).ErrorMessage(), u"Unknown error 0x80990001");
  try {
    // Using an empty pointer throws before any call is made; FAIL is reached if it does not.
    com::Ptr<IStream>()->Revert();
    FAIL();
  } catch (const _com_error& error) {
    EXPECT_EQ(error.Error(), E_POINTER);
    EXPECT_NE(error.ErrorMessage(), u"");
  }
}

}  // namespace
