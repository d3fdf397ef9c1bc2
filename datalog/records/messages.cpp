// Mail, faxes, SMS messages and virus scans: a row for each recipient, and one for each attachment.
#include "datalog/records/record.h"

namespace datalog {
namespace {

constexpr char16_t kThreeItems[] = u"Second dimension can only have three items, Filename, Stream, Size.";

// The domain of a row is that of the other side.
enum class Direction { kInbound, kOutbound };

// The last @ counts: "a@b"@example.org gives example.org. Without any the domain is empty. The
// result points into the address, which must outlive it.
std::u16string_view DomainOf(std::u16string_view address) {
  const size_t at = address.rfind(u'@');  // a name in quotes may hold one, too
  return at == address.npos ? std::u16string_view() : address.substr(at + 1);
}

// Repeats the main values for each recipient; only mto and domains are set here. An inbound
// message to three recipients gives three rows with the domain of its sender, an outbound one
// three rows with the domain of each recipient.
void StoreMailRows(const Record& record, const Entries& to, Direction direction) {
  const std::u16string sender = Cut(com::View(record[u"From"].bstrVal));
  for (LONG i = 0; i < to.count(); ++i) {
    const std::u16string recipient = Cut(to.Text(i, 0, u"vtIndividualTo"));
    record.NewMainRow()
        .Set(u"mto", recipient)
        .Set(u"domains", DomainOf(direction == Direction::kInbound ? sender : recipient))
        .Store();
  }
}

void WriteMail(Record& record, Direction direction) {
  // No text for a wrong number of items means that the number is not checked here. Should the size
  // at item 1 be lacking, Entries::Item fails when the row is filled.
  const Entries attachments = record.Attachments(u"AttachCount", u"Attachments", 2, nullptr);
  const Entries to = record.List(u"To", u"To");
  record.Store([&] {
    StoreMailRows(record, to, direction);
    // Attachments are stored once for the message and not once for each recipient; the id of the
    // record ties them to all its rows.
    for (LONG i = 0; i < attachments.count(); ++i) {
      Row row = record.NewRow(u"_att");
      FillAttachment(row, attachments, i, 1);
      row.Store();
    }
  });
}

// Expects the layout Filename, Stream, Size. A stream that is not an array of bytes leaves the row
// without content, which is why the faxes check it beforehand.
void StoreAttachment(const Record& record, const Entries& attachments, LONG attachment) {
  Row row = record.NewRow(u"_att");
  FillAttachment(row, attachments, attachment, 2);
  FillAttachmentContent(record.log(), row, attachment, attachments.Item(attachment, 1, u"vtStream"));
  row.Store();
}

void WriteArchivedMail(Record& record, Direction direction) {
  const Entries attachments = record.Attachments(u"AttachCount", u"Attachments", 3, kThreeItems);
  const VARTYPE body = record[u"Body"].vt;
  // Tested before Store, because StoreBody takes anything but VT_NULL for an array of bytes.
  if (body != kBytes && body != VT_NULL) LogAndFail(record.log(), u"Body variable is of wrong type.");
  const Entries to = record.List(u"To", u"To");
  record.Store([&] {
    StoreMailRows(record, to, direction);
    for (LONG i = 0; i < attachments.count(); ++i) StoreAttachment(record, attachments, i);
    StoreBody(record);
  });
}

// The attachments of a fax must have their contents.
void StoreFaxAttachments(const Record& record, const Entries& attachments) {
  for (LONG i = 0; i < attachments.count(); ++i) {
    // The type is tested before the row is begun. The exception ends the work of Record::Store,
    // which makes the whole call fail, though attachments finished earlier stay.
    if (const VARTYPE type = attachments.Item(i, 1, u"vtStream").vt; type != kBytes) {
      record.log().Error(u"Stream data vt wrong. [%u]", type);
      throw _com_error(E_FAIL);
    }
    record.log().Info(u"Stream data vt ok.");
    StoreAttachment(record, attachments, i);
  }
}

// The text is cut before it is logged, so the log shows what the row will hold.
std::u16string RecipientAt(const Record& record, const Entries& recipients, LONG index) {
  std::u16string recipient = Cut(recipients.Text(index, 0, u"vtIndividualRecipient"));
  record.log().Info(u"%s Recipient [%s]", record.writer_name(), recipient);
  return recipient;
}

}  // namespace

void WriteReceivedMail(Record& record) {
  WriteMail(record, Direction::kInbound);
}
void WriteSentMail(Record& record) {
  WriteMail(record, Direction::kOutbound);
}
void WriteArchivedInbound(Record& record) {
  WriteArchivedMail(record, Direction::kInbound);
}
void WriteArchivedOutbound(Record& record) {
  WriteArchivedMail(record, Direction::kOutbound);
}

void WriteReceivedFax(Record& record) {
  const Entries attachments = record.Attachments(u"Attach_Count", u"Attachments", 3, kThreeItems);
  // The first name is that of the property, the second the one that messages in the log use.
  const Entries to = record.List(u"Routed_To", u"RoutedTo");
  record.Store([&] {
    // One main row for each destination, followed by the attachments once.
    for (LONG i = 0; i < to.count(); ++i) {
      record.NewMainRow().Set(u"routed_to", Cut(to.Text(i, 0, u"vtIndividualRoutedTo"))).Store();
    }
    StoreFaxAttachments(record, attachments);
  });
}

void WriteSentFax(Record& record) {
  const LONG transferred = record[u"Pages_Transferred"].lVal, total = record[u"Total_Pages"].lVal;
  // Equal numbers pass: 5 of 5 pages is a complete fax and 3 of 5 an interrupted one, but 6 of 5
  // is refused before anything is stored.
  if (transferred > total) {
    LogAndFail(record.log(), u"LogFaxOut failed since Pages Transferred [%i] > Total Pages [%i])", transferred, total);
  }
  const Entries attachments = record.Attachments(u"Attach_Count", u"Attachments", 3, kThreeItems);
  record.Store([&] {
    // Exactly one main row, as this record has no list of recipients to go through.
    record.NewMainRow().Store();
    StoreFaxAttachments(record, attachments);
  });
}

void WriteSms(Record& record) {
  const Entries to = record.List(u"Recipients", u"Recipients");
  record.Store([&] {
    // The list has one dimension, so the recipient is item 0 of its entry.
    for (LONG i = 0; i < to.count(); ++i) record.NewMainRow().Set(u"recipients", RecipientAt(record, to, i)).Store();
  });
}

void WriteScan(Record& record) {
  // Address and local flag come as a table, so that each recipient carries its own flag. Another
  // number of items fails before Store.
  const Entries to =
      record.Table(u"Recipients", u"Recipients", 2, u"Second dimension must have two items, Email Address, Local.");
  record.Store([&] {
    for (LONG i = 0; i < to.count(); ++i) {
      record.NewMainRow()
          .Set(u"recipient", RecipientAt(record, to, i))
          .Set(u"local", to.Item(i, 1, u"vtLocal"))
          .Store();
    }
  });
}

}  // namespace datalog
