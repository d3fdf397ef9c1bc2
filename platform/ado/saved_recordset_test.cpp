// Tests of record sets that are saved to a file and opened from it.
#include "platform/ado/saved_recordset.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using testing::ElementsAre;

// The root element is left open, so that each test adds its own rows and the closing tag. The type
// column is declared i4, which the test of values that do not fit relies on.
const std::string kSchema = R"(<xml xmlns:s='uuid:BDC6E3F0-6DA3-11d1-A2A3-00AA00C14882'
  xmlns:dt='uuid:C2F41010-65B3-11d1-A29F-00AA00C14882' xmlns:rs='urn:schemas-microsoft-com:rowset'
  xmlns:z='#RowsetSchema'>
<s:Schema id='RowsetSchema'><s:ElementType name='row' content='eltOnly'>
  <s:AttributeType name='entry' rs:number='1'><s:datatype dt:type='uuid'/></s:AttributeType>
  <s:AttributeType name='type' rs:number='2'><s:datatype dt:type='i4'/></s:AttributeType>
</s:ElementType></s:Schema>)";

class SavedRecordset : public testing::Test {
 protected:
  com::Ptr<_Recordset> Open(const std::string& content) const {
    sys::ReplaceFile(path_, content);
    return ado::OpenSavedRecordset(path_);
  }
  // Gives each record as entry/type, with nothing in the place of a missing value, as in "bob/".
  // It moves the current record to the end and needs at least one record, since MoveFirst raises
  // on an empty set.
  static std::vector<std::u16string> Lines(const com::Ptr<_Recordset>& records) {
    std::vector<std::u16string> lines;
    for (records->MoveFirst(); !records->Eof(); records->MoveNext()) {
      lines.push_back(records->Field(u"entry").Text() + u"/" + records->Field(u"type").Text());
    }
    return lines;
  }

  // Declared before path_, whose initialiser asks it for the folder: members are built in this
  // order.
  testing_support::TestInstallation installation_;
  const std::string path_ = installation_.folder() + "/saved.xml";
};

TEST_F(SavedRecordset, ValuesOfEveryTypeSurvive) {
  const std::string database = installation_.folder() + "/test.mdb";
  ado::CreateDatabase(database);
  const com::Ptr<_Connection> connection = ado::NewConnection();
  connection->Open(u"Data Source=" + text::FromUtf8(database));
  connection->ExecuteNative("CREATE TABLE t (id LONG, a TEXT, b SHORT, c YESNO, d DOUBLE, e DATETIME, f TEXT)");
  // An XML parser turns raw line breaks and tabs in an attribute into spaces, so these survive
  // only when written as character references. The emoji takes a surrogate pair in UTF-16.
  const std::u16string odd = u" o'neil \"<&>\"\r\n\tЖ中\U0001F600 ";
  ado::NewCommand(connection, u"INSERT INTO t VALUES (NULL, ?, -7, 1, 0.1, 46382.5, ?)")
      ->Execute({com::Variant(odd), com::Variant(u"a\x01z\uFFFF")});
  const com::Ptr<_Recordset> original = connection->Execute(u"SELECT * FROM t");
  ado::SaveRecordset(original, path_);
  // 46382.5 counts days from 30 December 1899, the half being noon, hence 2026-12-26T12:00:00.
  EXPECT_THAT(*sys::ReadWholeFile(path_), testing::HasSubstr(R"(b="-7" c="True" d="0.1" e="2026-12-26T12:00:00")"));

  const com::Ptr<_Recordset> saved = ado::OpenSavedRecordset(path_);
  // Column f is left out, as its forbidden characters change on the way. The id is NULL, so the
  // lack of a value has to survive too.
  for (const char16_t* name : {u"id", u"a", u"b", u"c", u"d", u"e"}) {
    EXPECT_EQ(saved->Field(name).Value().vt, original->Field(name).Value().vt);
    EXPECT_EQ(saved->Field(name).Text(), original->Field(name).Text());
  }
  EXPECT_EQ(saved->Field(u"f").Text(), u"a\uFFFDz\uFFFD");
}

TEST_F(SavedRecordset, IsChangedAndSavedOverItsOwnFile) {
  const com::Ptr<_Recordset> records = Open(kSchema + "<rs:data/></xml>");
  EXPECT_THROW(records->MoveFirst(), _com_error);
  for (const char16_t* entry : {u"ann", u"bob", u"eve"}) {
    records->AddNew();
    records->Field(u"entry").SetValue(com::Variant(entry));
  }
  records->MoveFirst();
  records->Delete();
  // The search has to ignore case: 'EVE' must reach the record stored as eve, or the 4 would not
  // land there.
  records->Find(u"entry='EVE'");
  records->Field(u"type").SetValue(com::Variant(u"4"));
  ado::SaveRecordset(records, path_);
  EXPECT_THAT(Lines(ado::OpenSavedRecordset(path_)), ElementsAre(u"bob/", u"eve/4"));
  EXPECT_THROW(records->Requery(), _com_error);
}

TEST_F(SavedRecordset, PendingChangesCount) {
  // Attributes that are no columns, here other and rs:type, are passed over. An update takes the
  // new type 3 and keeps the entry of its original row, a deleted row is gone, and inserted rows
  // count like plain ones.
  EXPECT_THAT(Lines(Open(kSchema + R"(<rs:data><z:row entry='plain' type='1' other='x' rs:type='9'/>
    <rs:update><rs:original><z:row entry='changed' type='2'/></rs:original><z:row type='3'/></rs:update>
    <rs:delete><z:row entry='deleted' type='4'/></rs:delete>
    <rs:insert><z:row entry='a &amp; b'></z:row><z:row entry='added' type='5'/></rs:insert></rs:data></xml>)")),
              ElementsAre(u"plain/1", u"changed/3", u"a & b/", u"added/5"));
}

TEST_F(SavedRecordset, AValueThatDoesNotFitFailsAlone) {
  // 4294967296 is 2 to the power of 32, too large for an i4. The others are no whole number at
  // all.
  for (const std::string value : {"x", "1.5", "", "4294967296", "1 OR 1"}) {
    // Opened, saved and opened again without reading the type, so an unfitting value must pass
    // through saving and fail only when it is asked for.
    ado::SaveRecordset(Open(kSchema + "<rs:data><z:row entry='ann' type='" + value + "'/></rs:data></xml>"), path_);
    const com::Ptr<_Recordset> records = ado::OpenSavedRecordset(path_);
    EXPECT_EQ(records->Field(u"entry").Text(), u"ann");
    EXPECT_THROW(records->Field(u"type").Value(), _com_error) << value;
  }
}

TEST_F(SavedRecordset, OtherFilesAreRefusedInSilence) {
  const std::string whole = kSchema + "<rs:data><z:row entry='ann'/></rs:data></xml>";
  // One row with 400,000 different attributes, a0 to a399999: refused for its size, not for its
  // form.
  std::string crowded = kSchema + "<rs:data><z:row";
  for (int i = 0; i < 400'000; ++i) crowded += " a" + std::to_string(i) + "=''";
  // Among these are a file without rs:data, one cut inside its closing tag, one with a second
  // root, one that declares an external entity, and one with bytes that its declared charset does
  // not have.
  const std::string files[] = {
      "",
      crowded + "/></rs:data></xml>",
      "ann@example.org\n",
      "<list><entry>ann</entry></list>",
      "<xml/>",
      kSchema + "</xml>",
      whole.substr(0, whole.size() - 3),
      whole + "<xml/>",
      "<!DOCTYPE xml [<!ENTITY a SYSTEM '/etc/passwd'>]>" + whole,
      "<?xml version='1.0' encoding='shift_jis'?>" + kSchema + "\xFF\xFF\x81</xml>",
  };
  // Refusal is to show in the error code alone, so whatever is printed while parsing fails the
  // test.
  testing::internal::CaptureStderr();
  for (const std::string& file : files) {
    EXPECT_EQ(com::Guard([&] { return Open(file), S_OK; }), ado::kNotASavedRecordset) << file;
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_EQ(com::Guard([&] { return ado::OpenSavedRecordset(path_ + "x"), S_OK; }),
            HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND));
}

}  // namespace
