// Tests of a mail in the queue: its properties, its recipients and when its content counts.
#include <gmock/gmock.h>

#include "platform/com/error.h"
#include "platform/smtp/service/failure_report.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/system/registry.h"
#include "platform/testing/child.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace {

using smtp::Mail;
using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::FilesIn;

// What a read answers when the caller's buffer cannot hold the value.
constexpr HRESULT kTooShort = HRESULT(0x8007007A);

// Gives each test a folder of its own within a test installation. installation_ must stay declared
// before folder_, which is made from it.
class MailTest : public testing::Test {
 protected:
  // The mail that comes back is not saved yet: a test that wants it to last has to call Save.
  com::Ptr<Mail> Receive(std::string_view text, const smtp::Origin& origin = {.recipients = {"a@x", "b@x", "c@x"}}) {
    smtp::NewMail arriving(folder_);
    arriving.Write(text);
    return arriving.Finish(origin);
  }
  // The same mail, as it is after a restart.
  com::Ptr<Mail> Again(com::Ptr<Mail>* mail) {
    // The id is copied first, since Reset may destroy the mail. The old object has to go before
    // the new one reads the files, and with it goes whatever was not saved.
    const std::string id = (*mail)->id();
    mail->Reset();
    return *mail = com::Make<Mail>(folder_, id);
  }
  static std::string Text(Mail* mail, DWORD id) {
    char text[1000];
    const HRESULT result = mail->GetStringA(id, sizeof text, text);
    return result == S_OK ? text : result == STG_E_UNKNOWN ? "(absent)" : "(fault)";
  }
  static std::string ContentOf(Mail* mail) {
    DWORD size = 0, read = 0;
    EXPECT_EQ(mail->GetContentSize(&size, nullptr), S_OK);
    // Ten bytes more than the content should have, so that a read which goes too far would show.
    std::string content(size + 10, '\0');
    EXPECT_EQ(mail->ReadContent(0, DWORD(content.size()), &read, reinterpret_cast<BYTE*>(content.data()), nullptr),
              S_OK);
    content.resize(read);
    return content;
  }
  static void Write(Mail* mail, DWORD offset, const std::string& text) {
    DWORD written = 0;
    const auto* const data = reinterpret_cast<const BYTE*>(text.data());
    EXPECT_EQ(mail->WriteContent(offset, DWORD(text.size()), &written, data, nullptr), S_OK);
    EXPECT_EQ(written, text.size());
  }
  std::vector<std::string> Contents() const { return FilesIn(folder_, "*.eml"); }

  const testing_support::TestInstallation installation_;
  const std::string folder_ = installation_.folder() + "/temp";
};

TEST_F(MailTest, HasThePropertiesOfItsOrigin) {
  // The first Message-Id is written in another case and goes on in a second line. The other one
  // stands behind the empty line, so it belongs to the body and must not be taken.
  const std::string header = "Subject: x\r\nMessage-Id:\r\n  <1@example.org> \r\n\r\nMessage-ID: <2@example.org>\r\n";
  // The cases also show that 300 characters of a HELO name are cut to 255, that a missing sender
  // becomes <>, and that an empty Message-ID doesn't take its value from the next header.
  const struct {
    smtp::Origin origin;
    std::string text;
    std::vector<std::string> properties;  // sender, pickup file, address, HELO name, Message-ID
  } cases[] = {
      {{.sender = "ann@x", .client_address = "192.0.2.7", .helo_name = std::string(300, 'h')},
       header,
       {"ann@x", "(absent)", "192.0.2.7", std::string(255, 'h'), "<1@example.org>"}},
      {{.pickup_file = "a.eml"}, "\r\n", {"<>", "a.eml", "(absent)", "(absent)", "(absent)"}},
      {{.sender = "<>"}, "Message-ID:\r\nX: <3>\r\n", {"<>", "(absent)", "(absent)", "(absent)", "(absent)"}},
  };
  for (const auto& c : cases) {
    com::Ptr<Mail> mail = Receive(c.text, c.origin);
    mail->Save();
    Again(&mail);
    for (size_t i = 0; i < c.properties.size(); ++i) {
      // In the order of the expected properties above, as both are read with the same index.
      constexpr DWORD kIds[] = {0x1002, 0x1007, 0x1009, 0x100A, 0x1020};
      EXPECT_EQ(Text(mail.get(), kIds[i]), c.properties[i]);
    }
    DWORD number = 0, length = 0;
    ULONGLONG time = 0;
    EXPECT_EQ(mail->GetDWORD(0x1030, &number), STG_E_UNKNOWN);
    EXPECT_EQ(mail->GetProperty(0x1019, sizeof time, &length, reinterpret_cast<BYTE*>(&time)), S_OK);
    EXPECT_EQ(length, 8u);
  }
  DWORD number = 0;
  EXPECT_EQ(Receive("", {.is_report = true})->GetDWORD(0x1030, &number), S_OK);
  EXPECT_EQ(number, 4u);
}

TEST_F(MailTest, AReportCountsAsOneOfTheClientThatHasCausedIt) {
  smtp::NewMail text(folder_);
  const com::Ptr<smtp::Mail> mail =
      text.Finish({.sender = "ann@there", .recipients = {"bob@here"}, .client_address = "2001:db8:7:1::5"});
  // The report is made for a recipient that has failed. Without own networks its client is a
  // stranger, so the party is the /48 around the address, its first three groups.
  mail->record().recipients[0].failure = "550 No";
  const auto report = smtp::MakeFailureReport(folder_, *mail, {&mail->record().recipients[0]}, false);
  EXPECT_EQ(report->InQueue(smtp::Networks({})).party, "2001:db8:7::/48");
}

TEST_F(MailTest, TellsWhatAReaderNeedsToKnow) {
  com::Ptr<Mail> mail = Receive("");
  // Starts with 7 to prove that a property which is absent sets the length to 0.
  DWORD length = 7, number = 0;
  char16_t wide[6];
  char narrow[3];
  BYTE byte = 0;
  EXPECT_EQ(mail->GetProperty(0x20000000, 1, &length, &byte), STG_E_UNKNOWN);
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(mail->GetStringW(0x20000000, 6, wide), STG_E_UNKNOWN);
  EXPECT_EQ(mail->PutStringW(0x20000000, u"fünf!"), S_OK);
  EXPECT_EQ(mail->PutStringA(0x20000001, "two"), S_OK);
  // A null text is stored as an empty one: the property exists afterwards, and reading it gives
  // S_OK.
  EXPECT_EQ(mail->PutStringA(0x20000002, nullptr), S_OK);
  EXPECT_EQ(mail->PutBool(0x101E, 5), S_OK);
  mail->Save();
  Again(&mail);
  EXPECT_EQ(mail->GetProperty(0x20000000, 1, &length, &byte), kTooShort);
  // The full length is told even when the buffer is too short: five characters and the end, two
  // bytes each. For the same reason GetStringW fails with room for 5 and works with 6.
  EXPECT_EQ(length, 12u);
  EXPECT_EQ(mail->GetStringW(0x20000000, 5, wide), kTooShort);
  EXPECT_EQ(mail->GetStringW(0x20000000, 6, wide), S_OK);
  EXPECT_EQ(std::u16string(wide), u"fünf!");
  EXPECT_EQ(mail->GetStringA(0x20000001, 3, narrow), kTooShort);
  // A property keeps its kind, also after a restart, so a text cannot be read as a number.
  EXPECT_EQ(mail->GetDWORD(0x20000000, &number), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(mail->GetStringA(0x20000002, 3, narrow), S_OK);
  EXPECT_STREQ(narrow, "");
  EXPECT_EQ(mail->GetBool(0x101E, &number), S_OK);
  EXPECT_EQ(number, 1u);
}

TEST_F(MailTest, ContentCountsOnceItIsCommittedAndSaved) {
  com::Ptr<Mail> mail = Receive("one\ntwo\r\n");
  EXPECT_EQ(ContentOf(mail.get()), "one\r\ntwo\r\n");
  mail->Save();

  // Offset 5 is just behind "one" and its line end. The change is longer than what it covers and
  // makes the content grow to 17 bytes.
  Write(mail.get(), 5, "TWO and more");
  EXPECT_EQ(ContentOf(mail.get()), "one\r\nTWO and more");
  mail->DropUncommitted();
  EXPECT_EQ(ContentOf(mail.get()), "one\r\ntwo\r\n");

  // Writing at 5 after a cut to 3 leaves a gap, and the bytes 3 and 4 are read as zeros. The
  // expected string needs its length of 6 because of them.
  EXPECT_EQ(mail->SetContentSize(3, nullptr), S_OK);
  Write(mail.get(), 5, "!");
  EXPECT_EQ(mail->Commit(nullptr), S_OK);
  const std::string changed("one\0\0!", 6);
  Write(mail.get(), 0, "never committed");
  mail->DropUncommitted();
  EXPECT_EQ(ContentOf(mail.get()), changed);
  {
    // A second object reads only what the files hold. The change is committed but not saved, so
    // the mail as it was accepted still counts.
    com::Ptr<Mail> after_a_crash = com::Make<Mail>(folder_, mail->id());
    EXPECT_EQ(ContentOf(after_a_crash.get()), "one\r\ntwo\r\n");
  }
  mail->Save();
  EXPECT_THAT(Contents(), ElementsAre(changed));
  EXPECT_EQ(ContentOf(Again(&mail).get()), changed);

  // Committed but not saved again: once the object is gone, the folder holds just the content that
  // the saved record names.
  EXPECT_EQ(mail->SetContentSize(0, nullptr), S_OK);
  EXPECT_EQ(mail->Commit(nullptr), S_OK);
  mail.Reset();
  EXPECT_THAT(Contents(), ElementsAre(changed));
}

TEST_F(MailTest, LeavesNothingWhenItIsNotSavedOrRemoved) {
  // The result is dropped at once, and the file of the arriving mail has to go with it.
  Receive("x");
  EXPECT_THAT(FilesIn(folder_), IsEmpty());

  com::Ptr<Mail> mail = Receive(std::string(3000, 'x'));
  {
    const testing_support::FullDisk full(2000);
    EXPECT_THROW(Receive(std::string(3000, 'x')), _com_error);
  }
  EXPECT_EQ(FilesIn(folder_).size(), 1u);
  {
    const testing_support::FullDisk full(20);
    // A failed first save must leave the mail usable. The same object is saved below without
    // trouble, and its 3000 bytes are still there.
    EXPECT_THROW(mail->Save(), _com_error);
    BYTE data[30] = {};
    // Starts with 1 to show that a failed write sets the count to 0.
    DWORD written = 1;
    EXPECT_EQ(mail->WriteContent(0, sizeof data, &written, data, nullptr), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
    EXPECT_EQ(written, 0u);
  }
  mail->DropUncommitted();
  EXPECT_EQ(FilesIn(folder_).size(), 1u);

  mail->Save();
  EXPECT_EQ(FilesIn(folder_).size(), 1u);
  EXPECT_EQ(ContentOf(Again(&mail).get()), std::string(3000, 'x'));
  Write(mail.get(), 0, "changed");
  EXPECT_EQ(mail->Commit(nullptr), S_OK);
  mail->Save();
  // The mail as it was accepted, the record that was saved later, and the changed content. Remove
  // has to delete all three.
  EXPECT_EQ(FilesIn(folder_).size(), 3u);
  mail->Remove();
  mail.Reset();
  EXPECT_THAT(FilesIn(folder_), IsEmpty());
}

TEST_F(MailTest, ListsTakeWholeRecipients) {
  com::Ptr<Mail> mail = Receive("");
  const com::Ptr<IMailMsgRecipients> recipients = mail.As<IMailMsgRecipients>();
  const com::Ptr<IMailMsgRecipientsBase> base = recipients.As<IMailMsgRecipientsBase>();
  ASSERT_TRUE(base);
  // Marks the last recipient, c@x, so that the test can follow its property through the list and
  // the restart.
  EXPECT_EQ(recipients->PutDWORD(2, 0x200D, 0x0F000000), S_OK);
  EXPECT_EQ(recipients->PutDWORD(3, 0x200D, 1), E_INVALIDARG);
  // What would become another line of an envelope is no address.
  const char* const forged = "d@x\r\nx-receiver:eve@x";
  EXPECT_EQ(mail->PutStringA(0x1002, forged), E_INVALIDARG);
  EXPECT_EQ(mail->PutStringA(0x1002, "<>"), S_OK);

  com::Ptr<IMailMsgRecipientsAdd> list;
  DWORD index = 7, count = 0, flags = 0;
  ASSERT_EQ(recipients->AllocNewList(list.Out()), S_OK);
  // Recipient 2 goes in before recipient 0, so the order changes as well, and recipient 1 is left
  // out. The mail itself keeps its three until WriteList.
  EXPECT_EQ(list->AddPrimary(0, nullptr, nullptr, &index, recipients.get(), 2), S_OK);
  EXPECT_EQ(index, 0u);
  EXPECT_EQ(list->AddPrimary(0, nullptr, nullptr, &index, recipients.get(), 3), E_INVALIDARG);
  EXPECT_EQ(list->AddPrimary(0, nullptr, nullptr, &index, recipients.get(), 0), S_OK);
  EXPECT_EQ(index, 1u);
  EXPECT_EQ(recipients->Count(&count), S_OK);
  EXPECT_EQ(count, 3u);
  EXPECT_EQ(recipients->WriteList(list.get()), S_OK);
  mail->Save();

  const std::string id = mail->id();
  const com::Ptr<Mail> again = com::Make<Mail>(folder_, id);
  EXPECT_EQ(again->Count(&count), S_OK);
  ASSERT_EQ(count, 2u);
  char address[4];
  EXPECT_EQ(again->GetStringA(0, 0x2009, 4, address), S_OK);
  EXPECT_STREQ(address, "c@x");
  EXPECT_EQ(again->GetDWORD(0, 0x200D, &flags), S_OK);
  EXPECT_EQ(flags, 0x0F000000u);
  // The recipient that is second now never had this property: each one took its own along.
  EXPECT_EQ(again->GetDWORD(1, 0x200D, &flags), STG_E_UNKNOWN);

  // An empty list is valid and leaves the mail without recipients.
  ASSERT_EQ(recipients->AllocNewList(list.Out()), S_OK);
  EXPECT_EQ(recipients->WriteList(list.get()), S_OK);
  EXPECT_EQ(recipients->Count(&count), S_OK);
  EXPECT_EQ(count, 0u);
}

TEST_F(MailTest, ARangeHasTheSameIdsInEveryProcess) {
  constexpr GUID kRanges[] = {SclRange, sys::Guid("{91E6722C-CE2B-4781-A47A-23FEAAFF24F6}"),
                              sys::Guid("{929B5757-C78E-4A22-B0A9-0D62507D90BB}")};
  constexpr DWORD kGivenOut = 0x10001000;  // by an older version
  sys::RegKey older;
  older.Create(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform\\PropertyRanges");
  ASSERT_EQ(older.SetNumber(sys::GuidText(SclRange), kGivenOut), ERROR_SUCCESS);
  const auto ids = [&] {
    const com::Ptr<Mail> mail = Receive("");
    std::vector<DWORD> first(std::size(kRanges));
    for (size_t i = 0; i < first.size(); ++i) com::Check(mail->AllocPropIDRange(kRanges[i], 100, &first[i]));
    return first;
  };
  const auto write = [&](const char* file) {
    // The name is captured by value, because the parameter is gone by the time the child calls the
    // function.
    return [&, file] {
      std::string text;
      for (const DWORD id : ids()) text += std::to_string(id) + " ";
      return sys::ReplaceFile(installation_.folder() + "/" + file, text);
    };
  };
  {
    // Both processes ask for the ranges at the same time, and this one asks after them. All three
    // must get the same ids.
    testing_support::Child one(write("one")), two(write("two"));
    EXPECT_TRUE(one.Succeeds());
    EXPECT_TRUE(two.Succeeds());
  }
  std::string text;
  std::vector<DWORD> here = ids();
  EXPECT_EQ(here[0], kGivenOut);
  for (const DWORD id : here) text += std::to_string(id) + " ";
  EXPECT_EQ(FilesIn(installation_.folder(), "one"), std::vector<std::string>{text});
  EXPECT_EQ(FilesIn(installation_.folder(), "two"), std::vector<std::string>{text});
  // Sorted, because the order in which the ranges got their ids doesn't matter. Each caller asked
  // for 100 ids, so firsts that are 100 apart cannot overlap.
  std::sort(here.begin(), here.end());
  for (size_t i = 1; i < here.size(); ++i) EXPECT_GE(here[i] - here[i - 1], 100u);
}

TEST_F(MailTest, ARecordIsReadWholeOrNotAtAll) {
  com::Ptr<Mail> mail = Receive("x");
  // A percent sign, a line end and a character beyond ASCII: what would break a line or an escape
  // if it were written as it is.
  mail->PutStringW(0x20000000, u"%\n\x20AC");
  const std::string text = smtp::WriteMailRecord([&] {
    // A copy, so that the mail stays as it was. Each optional line of the format appears at least
    // once in the text, apart from the time tried.
    smtp::MailRecord record = mail->record();
    record.content = "a.eml";
    record.is_submitted = true;
    record.mailbox_folder = "Spam/Old mail";
    record.recipients[0].is_for_handler = true;
    record.recipients[0].last_answer = "451 % later";
    record.recipients[1].is_done = true;
    record.recipients[2].failure = "550 no";
    return record;
  }());
  const auto record = smtp::ReadMailRecord(text);
  ASSERT_TRUE(record);
  EXPECT_EQ(smtp::WriteMailRecord(*record), text);
  // Even a text that lacks just its last line end is refused.
  for (size_t size = 0; size < text.size(); ++size) EXPECT_FALSE(smtp::ReadMailRecord(text.substr(0, size))) << size;
  for (const char* line :
       {"property\n", "property 1\n", "property x y\n", "property 1 %4\n", "recipient later\n", "\n"}) {
    std::string broken = text;
    // The last 4 bytes are the closing line, so the bad line goes in before it, in a text that is
    // whole otherwise.
    EXPECT_FALSE(smtp::ReadMailRecord(broken.insert(broken.size() - 4, line))) << line;
  }
}

}  // namespace
