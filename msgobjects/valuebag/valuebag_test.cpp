// What a bag does with its values, and the bytes in which it travels.

#include <thread>

#include "msgobjects/valuebag/bag_testing.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

using namespace valuebag_testing;
using namespace std::string_literals;

TEST(PropertyHolder, ConvertsToTheTypeAskedFor) {
  const auto bag = NewBag();
  Put(bag, u"number", Variant(5));
  Put(bag, u"text", Variant(u"no number"));

  // The type of this VARIANT is the question: an empty text asks for VT_BSTR, and the number 5
  // comes back as "5".
  Variant value(u"");
  EXPECT_EQ(bag->Read(u"number", &value, nullptr), S_OK);
  EXPECT_EQ(value.Text(), u"5");
  EXPECT_EQ(value.vt, VT_BSTR);
  value = Variant(1);
  EXPECT_EQ(bag->Read(u"text", &value, nullptr), DISP_E_TYPEMISMATCH);
  // A failed conversion clears what the caller passed in, here the 1. A name that is not found, as
  // below, leaves the caller's 7 alone.
  EXPECT_EQ(value.vt, VT_EMPTY);
  value = Variant(7);
  // Upper and lower case make different names.
  EXPECT_EQ(bag->Read(u"Number", &value, nullptr), E_INVALIDARG);
  EXPECT_EQ(value.Number(), 7);
  EXPECT_EQ(bag->Read(nullptr, &value, nullptr), E_POINTER);
  EXPECT_EQ(bag->Read(u"number", nullptr, nullptr), E_POINTER);
}

TEST(PropertyHolder, KnowsWhetherItChanged) {
  const auto bag = NewBag();
  const auto persist = bag.As<IPersistStream>();
  // Removing a name that is not there changes nothing, so the bag does not become dirty.
  EXPECT_EQ(bag->Write(u"a", nullptr), S_FALSE);
  EXPECT_EQ(persist->IsDirty(), S_FALSE);
  Put(bag, u"a", Variant(1));
  EXPECT_EQ(persist->IsDirty(), S_OK);
  ULONGLONG size = 0;
  EXPECT_EQ(persist->GetSizeMax(&size), S_OK);
  // GetSizeMax and Saved both run a save that leaves the flag alone, which the next check
  // confirms.
  EXPECT_EQ(size, Saved(bag).size());
  EXPECT_EQ(persist->IsDirty(), S_OK);
  EXPECT_EQ(persist->Save(com::NewMemoryStream().get(), true), S_OK);
  EXPECT_EQ(persist->IsDirty(), S_FALSE);
  EXPECT_EQ(bag->Write(u"a", nullptr), S_OK);
  EXPECT_EQ(persist->IsDirty(), S_OK);
}

TEST(PropertyHolder, AnswersForItsThreeInterfacesOnly) {
  const auto bag = NewBag();
  const auto properties = bag.As<IEnumProperties>();
  ASSERT_TRUE(properties);
  // The COM rule of identity: whichever interface is asked, IUnknown is the same pointer.
  EXPECT_EQ(properties.As<IUnknown>(), bag.As<IUnknown>());
  EXPECT_FALSE(bag.As<IPersist>());
  EXPECT_FALSE(bag.As<IPersistStreamInit>());
}

std::vector<std::u16string> Names(const Ptr<IPropertyBag>& bag, const char16_t* prefix, ULONG size = 100) {
  std::vector<std::u16string> names;
  const auto properties = bag.As<IEnumProperties>();
  // Reset clears the prefix, so it has to come before SetPrefix. The loop below uses up the one
  // enumeration of the bag. `size` may be at most 100, the length of the buffer.
  properties->Reset();
  if (prefix) properties->SetPrefix(prefix);
  char16_t name[100];
  while (properties->Next(name, size, nullptr) == S_OK) names.push_back(name);
  return names;
}

TEST(PropertyHolder, EnumeratesInOrder) {
  using List = std::vector<std::u16string>;
  const auto bag = NewBag();
  for (const char16_t* name : {u"y", u"x.b", u"x.a", u"\uFFFD", u"\U0001F600", u"abcdef"})
    Put(bag, name, Variant(name));
  // Code units decide and not code points: U+1F600 begins with 0xD83D and so comes before U+FFFD.
  EXPECT_EQ(Names(bag, nullptr), (List{u"abcdef", u"x.a", u"x.b", u"y", u"\U0001F600", u"\uFFFD"}));
  EXPECT_EQ(Names(bag, u"x."), (List{u"a", u"b"}));
  EXPECT_EQ(Names(bag, u"x.c"), List{});
  // Three characters with the final zero leave room for two, so "def" is cut to "de".
  EXPECT_EQ(Names(bag, u"abc", 3), List{u"de"});

  const auto properties = bag.As<IEnumProperties>();
  Variant value;
  properties->Reset();
  EXPECT_EQ(properties->Next(nullptr, 0, &value), S_OK);
  EXPECT_EQ(value.Text(), u"abcdef");
  // The enumeration has stored the name "x.a" and goes on with the first name that is not below
  // it, now "x.b".
  bag->Write(u"x.a", nullptr);  // the next one
  EXPECT_EQ(properties->Next(nullptr, 0, &value), S_OK);
  EXPECT_EQ(value.Text(), u"x.b");
  // Four zero bytes are a bag with a count of 0. The enumeration still waits at "y" and finds
  // nothing.
  LoadFrom(bag, "\0\0\0\0"s);
  EXPECT_EQ(properties->Next(nullptr, 0, &value), S_FALSE);
}

TEST(PropertyHolder, CopiesAreApart) {
  const auto bag = NewBag();
  Put(bag, u"a", Variant(1));
  Ptr<IPropertyBag> copy;
  ASSERT_EQ(CopyPropertyHolder(bag.get(), copy.Out()), S_OK);
  // The source is dirty at this point, but its copy starts clean and with no enumeration begun.
  EXPECT_EQ(copy.As<IPersistStream>()->IsDirty(), S_FALSE);
  EXPECT_EQ(copy.As<IEnumProperties>()->Next(nullptr, 0, nullptr), S_FALSE);
  Put(bag, u"a", Variant(2));
  EXPECT_EQ(Get(copy, u"a").Number(), 1);
  EXPECT_EQ(CopyPropertyHolder(com::NewMemoryStream().get(), copy.Out()), E_NOINTERFACE);
}

// A value that uses the bag while it is being released.
class CLastWord final : public com::Object<IErrorLog> {
 public:
  // The bag is kept as a bare pointer: a counted one would form a ring with the bag that holds
  // this object, and neither would be freed.
  CLastWord(IPropertyBag* bag, bool* heard) : bag_(bag), heard_(heard) {}
  ~CLastWord() override {
    // Another thread gets through only when the lock is free.
    std::thread([this] { *heard_ = Get(bag_, u"other").Number() == 3; }).join();
  }
  HRESULT AddError(const char16_t*, void*) override { return S_OK; }

 private:
  IPropertyBag* bag_;
  bool* heard_;
};

TEST(PropertyHolder, ReleasesValuesWithoutItsLock) {
  const auto bag = NewBag();
  Put(bag, u"other", Variant(3));
  for (const bool replace : {true, false}) {
    bool heard = false;
    // After this statement the bag alone holds the object, so replacing or removing the entry
    // destroys it and sets `heard` before the call returns. Were the lock still held, the join in
    // the destructor would not end, and the test would hang instead of failing.
    Put(bag, u"object", Variant(com::Make<CLastWord>(bag.get(), &heard).get()));
    if (replace)
      Put(bag, u"object", Variant(1));
    else
      bag->Write(u"object", nullptr);
    EXPECT_TRUE(heard);
  }
}

struct SavedCase {
  const char* what;
  std::vector<std::pair<const char16_t*, Variant>> entries;
  std::string bytes;
};

TEST(SavedBag, HasTheAgreedBytes) {
  // Escapes without an x are octal: \10 is 8, VT_BSTR, and \13 is 11, VT_BOOL. In the second row
  // \6 is the length of "ab" with its final zero, \3 is VT_I4 and \5 the value.
  const SavedCase kCases[] = {
      {"nothing", {}, "\0\0\0\0"s},
      {"a number", {{u"ab", Variant(5)}}, "\1\0\0\0\6\0\0\0a\0b\0\0\0\3\0\5\0\0\0"s},
      {"an empty name and a null text", {{u"", Bits(VT_BSTR, 0)}}, "\1\0\0\0\2\0\0\0\0\0\10\0\0\0\0\0"s},
      {"an empty text", {{u"", Variant(u"")}}, "\1\0\0\0\2\0\0\0\0\0\10\0\2\0\0\0\0\0"s},
      {"bytes",
       {{u"", com::BytesToVariant("xyz")}},
       "\1\0\0\0\2\0\0\0\0\0\x11\x20\3\0\0\0\1\0\0\0\3\0\0\0\0\0\0\0xyz"s},
      {"names in order",
       {{u"aa", Variant(true)}, {u"a", Variant(true)}, {u"B", Variant(true)}},
       "\3\0\0\0\4\0\0\0B\0\0\0\13\0\xFF\xFF\4\0\0\0a\0\0\0\13\0\xFF\xFF\6\0\0\0a\0a\0\0\0\13\0\xFF\xFF"s},
      {"no objects and no arrays of other types",
       {{u"1", Variant(NewBag().get())}, {u"2", ArrayOf<float>(VT_R4, {1})}, {u"", Variant(5)}},
       "\1\0\0\0\2\0\0\0\0\0\3\0\5\0\0\0"s},
      {"an empty value as a text", {{u"", Variant()}}, "\1\0\0\0\2\0\0\0\0\0\0\0\2\0\0\0\0\0"s},
  };
  for (const SavedCase& row : kCases) {
    SCOPED_TRACE(row.what);
    const auto bag = NewBag();
    for (const auto& [name, value] : row.entries) Put(bag, name, value);
    EXPECT_EQ(Saved(bag), row.bytes);
  }
}

TEST(SavedBag, RefusesWhatHasNoForm) {
  std::string bytes;
  const auto bag = NewBag();
  // VT_NULL has no bytes of its own and cannot be converted to a text, so the save as a whole
  // fails.
  Put(bag, u"null", Bits(VT_NULL, 0));
  EXPECT_EQ(SaveTo(bag, &bytes), DISP_E_TYPEMISMATCH);

  const SAFEARRAYBOUND bounds[4] = {{1, 0}, {1, 0}, {1, 0}, {1, 0}};
  Variant array;
  array.parray = SafeArrayCreate(VT_I4, 4, bounds);
  array.vt = VT_ARRAY | VT_I4;
  // Takes the place of the VT_NULL entry, which would otherwise still spoil the save. VT_I4 is an
  // element type that IsSaved lets through; the four dimensions stop it in SaveArray.
  Put(bag, u"null", array);
  EXPECT_EQ(SaveTo(bag, &bytes), E_UNEXPECTED);
}

TEST(SavedBag, StandsAnywhereInAStream) {
  const auto bag = NewBag();
  Put(bag, u"a", Variant(1));
  const auto stream = com::NewMemoryStream("before ................................ after");
  // 7 is the length of "before ", so the bag starts in the middle of other content.
  stream->Seek(7, STREAM_SEEK_SET, nullptr);
  ASSERT_EQ(bag.As<IPersistStream>()->Save(stream.get(), false), S_OK);
  stream->Seek(7, STREAM_SEEK_SET, nullptr);
  const auto loaded = NewBag();
  ASSERT_EQ(loaded.As<IPersistStream>()->Load(stream.get()), S_OK);
  EXPECT_EQ(Get(loaded, u"a").Number(), 1);
  ULONGLONG position = 0;
  stream->Seek(0, STREAM_SEEK_CUR, &position);
  // The bag has 18 bytes: the count 4, the name 4 + 4, the type 2 and the value 4. Load therefore
  // stops at 25 and takes nothing of what follows.
  EXPECT_EQ(position, 7 + Saved(bag).size());
}

TEST(SavedBag, ReachesAnotherProcessWhole) {
  testing_support::TestInstallation installation;
  const std::string path = sys::JoinPath(installation.folder(), "bag");
  // The child process builds its own bag and saves it, so nothing but the file links it to the one
  // loaded below.
  testing_support::Child saver([&] {
    Ptr<IStream> stream;
    com::OpenFileStream(path, {.disposition = sys::Disposition::kCreateNew, .write = true}, &stream);
    return BagOfEverything().As<IPersistStream>()->Save(stream.get(), true) == S_OK;
  });
  ASSERT_TRUE(saver.Succeeds());

  Ptr<IStream> stream;
  ASSERT_EQ(com::OpenFileStream(path, {}, &stream), S_OK);
  const auto loaded = NewBag();
  ASSERT_EQ(loaded.As<IPersistStream>()->Load(stream.get()), S_OK);
  const auto expected = BagOfEverything();
  EXPECT_EQ(Names(loaded, nullptr), Names(expected, nullptr));
  EXPECT_EQ(Saved(loaded), Saved(expected));

  // What the bytes alone would not show.
  EXPECT_EQ(Get(loaded, u"text").Text(), u"a\0\u20AC"s);
  // The lengths 0 and 2 in the stream keep the null text and the empty one apart.
  EXPECT_EQ(Get(loaded, u"text/null").bstrVal, nullptr);
  EXPECT_NE(Get(loaded, u"text/empty").bstrVal, nullptr);
  const Variant cube = Get(loaded, u"array/cube");
  // The first index runs fastest: with the lower bounds -1, 5 and 0 the offset is 1 + 1 * 2 + 0 =
  // 3, and BagOfEverything gave each element its offset as its value.
  const LONG indices[] = {0, 6, 0};
  LONG element = 0;
  EXPECT_EQ(SafeArrayGetElement(cube.parray, indices, &element), S_OK);
  EXPECT_EQ(element, 3);
}

}  // namespace
