// A message of the mail archive: its addresses, its own row, its header, its attachments and its body, in this order.
#include "datalog/records/record.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

// Cut shortens what is too long to one character less than the limit: a thread index of 600
// characters keeps 499, one of 500 stays whole.
constexpr size_t kLongestThreadIndex = 500;
constexpr size_t kLongestHeaders = 65530;
constexpr size_t kPieceSize = 1 << 20;
constexpr LONG kTo = 1, kCc = 2;  // types of address
constexpr LONG kPathItem = 4;

// A message without addresses gives an empty list, so no address rows are written.
Entries AddressesOf(const Record& record) {
  if (record[u"Emails"].vt == VT_NULL) return Entries(record.log());
  return record.Table(u"Emails", u"Emails", 3,
                      u"Second dimension must have three items, Email Address, Type, IsLocal.");
}

Entries AttachmentsOf(const Record& record) {
  const LONG count = record[u"AttachCount"].lVal;
  // Attachments wins when both properties are there. A count below 1 also takes this way, because
  // the check of the list then ends before it looks at the array.
  if (count < 1 || record[u"Attachments"].vt != VT_NULL) {
    return record.Attachments(u"AttachCount", u"Attachments", 4,
                              u"Second dimension must have four items, Filename, Stream, Size, Compressed.");
  }
  if (record[u"Attachments2"].vt == VT_NULL) {
    LogAndFail(record.log(), u"_vtAttachCount is [%d] but Attachments is equal to VT_NULL", count);
  }
  record.log().Info(u"Using new ORVEL_DATALOG_ARC_Attachments2 property.");
  // The fifth item is what allows an attachment to come from a file.
  return record.Attachments(u"AttachCount", u"Attachments2", 5,
                            u"Second dimension must have five items, Filename, Stream, Size, Compressed, File Path.");
}

// Returns the recipients, each with a blank behind it.
std::u16string StoreAddresses(const Record& record, const Entries& addresses) {
  record.log().Info(u"Recipients section");
  std::u16string recipients;
  for (LONG i = 0; i < addresses.count(); ++i) {
    const std::u16string address = Cut(addresses.Text(i, 0, u"vtEmail"));
    record.log().Info(u"LogArchiver Recipient [%s]", address);
    const LONG type = com::Variant(addresses.Item(i, 1, u"vtType")).Number();
    // Addresses of other types get their row below, but do not show in the text of recipients.
    if (type == kTo || type == kCc) recipients += address + u' ';
    record.NewRow(u"_add")
        .Set(u"email", address)
        .Set(u"type", type)
        .Set(u"islocal", addresses.Item(i, 2, u"vtIsLocal"))
        .Store();
  }
  return recipients;
}

void StoreMessage(const Record& record, const std::u16string& recipients) {
  record.log().Info(u"_bsRecipients [%s]", recipients);
  record.log().Info(u"Arc table section");
  record.NewMainRow()
      .Set(u"thread_index", Cut(com::View(record[u"ThreadIndex"].bstrVal), kLongestThreadIndex))
      .Set(u"recipients", recipients)
      .Store();
  record.log().Info(u"Headers section");
  record.NewRow(u"_headers")
      .Set(u"internet_headers", Cut(record[u"InternetHeaders"].As(VT_BSTR).Text(), kLongestHeaders))
      .Store();
}

void FillFromFile(const CDatalogLogContext& log, Row& row, std::u16string_view path) {
  log.Info(u"LogArchiver FilePath [%s]", path);
  if (path.empty()) {
    log.Error(u"Neither attachment stream nor file path was provided.");
    throw _com_error(E_FAIL);
  }
  // Must be called directly after the operation it judges, since it reads the last system error
  // only when that has failed.
  const auto check = [&](bool is_done) {
    if (!is_done) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()), u"Cannot read " + std::u16string(path) + u".");
  };
  sys::File file;
  check(file.Open(text::ToUtf8(path), {}));
  const std::optional<ULONGLONG> size = file.Size();
  check(size.has_value());
  // Rounded up: 2,500,000 bytes make 3 pieces, exactly 1,048,576 make 1, and an empty file makes
  // none, so that nothing is appended.
  const ULONGLONG pieces = (*size + kPieceSize - 1) / kPieceSize;
  log.Info(u"Source stream size [%i].", *size);
  log.Info(u"Number of 1MB chunks [%i].", pieces);
  std::string piece(kPieceSize, '\0');
  for (ULONGLONG number = 1; number <= pieces; ++number) {
    log.Info(u"Reading 1MB binary chunk [%i] of [%i] from attachment stream...", number, pieces);
    const std::optional<size_t> read = file.Read(piece.data(), piece.size());
    check(read.has_value());
    log.Info(u"1MB binary chunk read successfully.");
    log.Info(u"Actual chunk size [%u]", *read);
    // Only the bytes really read are passed on, as the last piece is mostly shorter than the
    // buffer: 402,848 bytes in the example of 2,500,000.
    row.Append(u"attdata", {piece.data(), *read});
    log.Info(u"Chunk appended successfully.");
  }
}

void StoreAttachments(const Record& record, const Entries& attachments) {
  record.log().Info(u"Attachments section");
  for (LONG i = 0; i < attachments.count(); ++i) {
    record.log().Info(u"LogArchiver Filename [%s]", Cut(attachments.Text(i, 0, u"vtFilename")));
    // If anything below throws, the destructor of the row cancels it, so no attachment is stored
    // with half of its content.
    Row row = record.NewRow(u"_att");
    FillAttachment(row, attachments, i, 2);
    row.Set(u"compressed", attachments.Item(i, 3, u"vtCompressed"));
    const VARIANT& content = attachments.Item(i, 1, u"vtStream");
    // Only the table of five items has a path. In the table of four, an attachment without a
    // stream gets a row without content.
    if (content.vt == VT_NULL && attachments.items() > kPathItem) {
      FillFromFile(record.log(), row, attachments.Text(i, kPathItem, u"vtFilePath"));
    } else {
      FillAttachmentContent(record.log(), row, i, content);
    }
    row.Store();
  }
}

}  // namespace

void WriteArchive(Record& record) {
  // Both lists and the type of the body are checked before Store, so a malformed record fails
  // before any row is begun.
  const Entries addresses = AddressesOf(record);
  const Entries attachments = AttachmentsOf(record);
  const VARTYPE body = record[u"Body"].vt;
  if (body != kBytes && body != VT_NULL) LogAndFail(record.log(), u"Body variable is of wrong type. [%i]", body);
  record.Store([&] {
    record.log().Info(u"ID [%.0f]", record.id());
    // The address rows have to come first, because storing them yields the text of recipients that
    // the main row needs. That text is cut again, since many short addresses can add up to a long
    // one.
    StoreMessage(record, Cut(StoreAddresses(record, addresses)));
    StoreAttachments(record, attachments);
    StoreBody(record);
  });
}

}  // namespace datalog
