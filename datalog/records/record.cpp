/*
 * Turns the properties of a bag into rows of the cache, and the same rows into SQL text for the
 * transaction. The constructor of Record reads and checks the properties and forms the values that
 * main rows share. A writer then fetches its lists, which checks their shape, and passes Store a
 * callback that makes and stores the rows. Store sets the id and the cache that new rows depend
 * on, so rows can be made only inside that callback. A Row that is not stored is cancelled when it
 * is destroyed.
 */
#include "datalog/records/record.h"

#include <charconv>

#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/text/escape.h"

namespace datalog {
namespace {

// In the SQL of a file.
std::string Literal(const VARIANT& value) {
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return "NULL";
    case VT_BSTR:
      // Quotes are doubled, so that O'Neil becomes 'O''Neil' and does not end the literal early.
      return "'" + text::Doubled(text::ToUtf8(com::View(value.bstrVal)), "'") + "'";
    case VT_R4:
    case VT_R8:
    case VT_CY:
    case VT_DATE: {
      // The shortest digits that give the same double again, with a point in any locale; 32
      // characters are enough for every double.
      char digits[32];
      return {digits, std::to_chars(digits, std::end(digits), com::Variant(value).As(VT_R8).dblVal).ptr};
    }
    default:
      return std::to_string(com::Variant(value).As(VT_I8).llVal);
  }
}

}  // namespace

// A limit of 500 leaves 500 characters alone and cuts 501 to 499. It must be at least 1, as limit
// - 1 would wrap around. Embedded zeros are replaced, because code that takes the text for a C
// string would stop there.
std::u16string Cut(std::u16string_view text, size_t limit) {
  std::u16string cut(text.size() > limit ? text.substr(0, limit - 1) : text);
  std::ranges::replace(cut, u'\0', u'\uFFFD');
  return cut;
}

// -1 without the array or the dimension.
LONG Entries::UpperBound(UINT dimension) const {
  LONG bound = -1;
  return array_ && SUCCEEDED(SafeArrayGetUBound(array_, dimension, &bound)) ? bound : -1;
}

const VARIANT& Entries::Item(LONG entry, LONG item, const char16_t* what) const {
  const auto starts_at_zero = [](const SAFEARRAYBOUND& bound) { return bound.lLbound == 0; };
  // The first dimension varies fastest in the data of a SAFEARRAY: with 3 entries, item 2 of entry
  // 1 is at 2 * 3 + 1 = 7. Callers must keep the entry below count(), as entry 3 of item 0 would
  // be taken for item 1 of entry 0.
  const size_t index = size_t(item) * size_t(count()) + size_t(entry);
  const SAFEARRAYBOUND* const bounds = array_->rgsabound;
  // The formula holds only for lower bounds of zero. The comparison with the number of elements
  // catches items that the array does not have.
  if (!std::all_of(bounds, bounds + array_->cDims, starts_at_zero) || index >= com::ElementCount(array_)) Miss(what);
  return static_cast<const VARIANT*>(array_->pvData)[index];
}

std::u16string_view Entries::Text(LONG entry, LONG item, const char16_t* what) const {
  const VARIANT& value = Item(entry, item, what);
  if (value.vt != VT_BSTR) Miss(what);
  // Points into the array, so it is valid only as long as the record keeps its values.
  return com::View(value.bstrVal);
}

// Does not return; Item and Text read the value right after their checks and rely on it.
void Entries::Miss(const char16_t* what) const {
  log_.Error(u"Failed to get %s.", what);
  throw _com_error(E_FAIL);
}

Row::Row(Cache& cache, const std::u16string& table, double id, const Values& values)
    : transaction_(cache.transaction()), rows_(cache.RowsOf(table)), table_(text::ToUtf8(table)) {
  rows_.AddNew();
  // The destructor does not run for an object whose constructor throws, so the row just begun must
  // be cancelled here.
  try {
    Set(u"id", com::Variant(id));
    for (const auto& [column, value] : values) Set(column, value);
  } catch (...) {
    rows_.CancelUpdate();
    throw;
  }
}

Row::~Row() {
  // Runs after a successful Store as well, and otherwise drops the row that was begun.
  rows_.CancelUpdate();
}

// Both lists grow together, so that each value keeps the place of its column: id 7 and type 1 give
// "id,type" and "7,1". Column names enter the SQL as they are, without quotes.
Row& Row::Set(const char16_t* column, const VARIANT& value) {
  rows_.Field(column).SetValue(value);
  columns_.append(columns_.empty() ? "" : ",").append(text::ToUtf8(column));
  values_.append(values_.empty() ? "" : ",").append(Literal(value));
  return *this;
}

// May be called again for the same column to add the next piece. Bytes do not enter the SQL text;
// the flag tells Store so.
Row& Row::Append(const char16_t* column, std::string_view bytes) {
  rows_.Field(column).AppendChunk(bytes);
  has_bytes_ = true;
  return *this;
}

void Row::Store() {
  rows_.Update();
  // Comes after Update, so a row that the cache refuses is not announced to the transaction. A row
  // with bytes passes an empty text, since its INSERT would lack them.
  transaction_.AddRow(has_bytes_ ? "" : "INSERT INTO " + table_ + "(" + columns_ + ") VALUES (" + values_ + ")");
}

Record::Record(LogEngine& engine, const Writer& writer, LONG kind, IDatalogPropertyBag& bag)
    : engine_(engine), writer_(writer), kind_(kind) {
  Read(bag);
  FormMainValues();
}

void Record::Read(IDatalogPropertyBag& bag) {
  std::u16string name = PropertyOf(writer_.group, u"");
  const size_t group_size = name.size();
  values_.reserve(writer_.properties.size());
  for (const Property& property : writer_.properties) {
    // The part up to the group stays in place and only the end is exchanged, which spares a new
    // string for each property.
    name.replace(group_size, name.npos, property.name);
    // The slot is made before the bag is asked, so value i belongs to property i even if an
    // optional one is absent.
    com::Variant& value = values_.emplace_back();
    if (SUCCEEDED(bag.Read(name.c_str(), &value, nullptr))) continue;
    if (property.use != Property::kOptional) throw _com_error(E_FAIL, u"The record lacks the property " + name + u".");
    log().Info(u"Optional ORVEL_DATALOG_%s_%s not specified.", writer_.group, property.name);
    value = NullValue();
  }
}

void Record::CheckType(const Property& property, const VARIANT& value) const {
  // A date outside the range that can be converted shows as month 0.
  if (property.use == Property::kDate && (value.vt != VT_DATE || text::FromOleDate(value.date).month == 0)) {
    LogAndFail(log(), u"Failed in %s while converting Date to UDate.", writer_.name);
  }
  const bool is_text = property.use == Property::kText || property.use == Property::kSubject;
  // No conversion is tried: a count must be VT_I4 exactly, so a VT_I2 is refused. Uses not named
  // in this method pass with any type.
  if ((is_text && value.vt != VT_BSTR) || (property.use == Property::kCount && value.vt != VT_I4)) {
    LogAndFail(log(), u"Failed in %s, %s is of wrong type. [%u]", writer_.name, property.name, value.vt);
  }
}

void Record::FormMainValues() {
  // One more than there are values, because a subject fills two columns.
  main_values_.reserve(values_.size() + 1);
  for (size_t i = 0; i < values_.size(); ++i) {
    const Property& property = writer_.properties[i];
    const com::Variant& value = values_[i];
    CheckType(property, value);
    // Without a column the property has been checked and can still be looked up by name, but main
    // rows do not receive it.
    if (!property.column) continue;
    const auto add_text = [&](const char16_t* column, const std::u16string& text) {
      main_values_.emplace_back(column, com::Variant(text));
    };
    switch (property.use) {
      case Property::kSubject:
        add_text(u"clean_subject", Cut(MakeCleanSubject(engine_.tags(), com::View(value.bstrVal))));
        // The subject is stored twice: cleaned of tags above, and as it came below.
        [[fallthrough]];
      case Property::kText:
        add_text(property.column, Cut(com::View(value.bstrVal)));
        break;
      case Property::kLongText:
        // Without a limit nothing is cut off; only embedded zeros are replaced.
        add_text(property.column, Cut(value.Text(), std::u16string::npos));
        break;
      default:
        main_values_.emplace_back(property.column, value);
    }
  }
}

const com::Variant& Record::operator[](std::u16string_view name) const {
  const auto is_it = [&](const Property& property) { return name == property.name; };
  // An unknown name gives an index equal to the number of values, for which at() throws.
  return values_.at(size_t(std::ranges::find_if(writer_.properties, is_it) - writer_.properties.begin()));
}

Entries Record::Shaped(const char16_t* property, const char16_t* what, UINT dimensions) const {
  const com::Variant& value = (*this)[property];
  // The type is compared whole, so an array of anything but VARIANTs is refused; Entries::Item
  // reads the data as VARIANTs without asking again.
  if (value.vt != (VT_ARRAY | VT_VARIANT) || !value.parray || SafeArrayGetDim(value.parray) != dimensions) {
    LogAndFail(log(), dimensions == 1 ? u"%s failed on GetUBound %s." : u"%s failed on GetDim %s.", writer_.name, what);
  }
  return Entries(log(), value.parray);
}

Entries Record::List(const char16_t* property, const char16_t* what) const {
  return Shaped(property, what, 1);
}

Entries Record::Table(const char16_t* property, const char16_t* what, LONG items,
                      const char16_t* if_other_items) const {
  const Entries entries = Shaped(property, what, 2);
  if (entries.items() != items) LogAndFail(log(), if_other_items);
  return entries;
}

Entries Record::Attachments(const char16_t* count_property, const char16_t* property, LONG items,
                            const char16_t* if_other_items) const {
  const LONG count = (*this)[count_property].lVal;
  // Without attachments the array is not looked at, so it may be null or of any type.
  if (count < 1) return Entries(log());
  if ((*this)[property].vt == VT_NULL) {
    LogAndFail(log(), u"_vtAttachCount is [%d] but _vtAttachments.vt is equal to VT_NULL [%u]", count, VT_NULL);
  }
  const Entries entries = Shaped(property, u"Attach", 2);
  // The count and the array come as separate properties and must agree: a count of 2 with 3
  // entries fails.
  if (entries.count() != count) {
    LogAndFail(log(), u"(lUpperBoundAttach + 1) [%d] != _vtAttachCount [%d]", entries.count(), count);
  }
  if (if_other_items && entries.items() != items) LogAndFail(log(), if_other_items);
  return entries;
}

// Returns only if the record was stored. The callback may run twice, so it must be able to start
// again from the beginning and must not change what it captures.
void Record::Store(const std::function<void()>& write) {
  // Held over both attempts, so the second one uses the same access and the same id.
  LogEngine::Access access(engine_);
  try {
    id_ = access.MakeRecordId();
    try {
      StoreTogether(&access, write);
    } catch (const _com_error& error) {
      if (!IsMalformed(error)) throw;
      log().LogComError(error);
      // The damaged cache has to be left before the second attempt. If that fails too, the error
      // goes to the outer handlers and there is no third.
      access.LeaveCache();
      StoreTogether(&access, write);
    }
  } catch (const _com_error& error) {
    log().LogComError(error);
    LogAndFail(log(), u"COM exception in between critical sections.");
  } catch (...) {
    LogAndFail(log(), u"Unknown exception in between critical sections.");
  }
}

// A transfer sees all rows or none. After a failure those that were finished stay, but for a damaged cache.
void Record::StoreTogether(LogEngine::Access* access, const std::function<void()>& write) {
  // Fetched anew for each attempt, since the cache of the first may have been left in between.
  cache_ = &access->BeginRecord();
  std::exception_ptr failure;
  try {
    write();
  } catch (const _com_error& error) {
    // Skips the commit below, so that Store can repeat the whole record elsewhere.
    if (IsMalformed(error)) throw;
    failure = std::current_exception();
  } catch (...) {
    failure = std::current_exception();
  }
  if (!failure) return access->EndRecord();
  // The result is ignored on purpose, so that the caller learns of the first failure and not of
  // one in the commit.
  com::Guard([&] { return access->Commit(), S_OK; });  // after a full disk SQLite may have rolled back already
  std::rethrow_exception(failure);
}

Row Record::NewRow(std::u16string_view table_suffix) const {
  return Row(*cache_, std::u16string(writer_.table).append(table_suffix), id_);
}

// The shared values are set first; the writer adds the columns that differ from row to row.
Row Record::NewMainRow() const {
  return Row(*cache_, writer_.table, id_, main_values_);
}

// The item with the size depends on the layout: 1 for Filename, Size and 2 where a stream lies
// between them. The attachments are numbered from 0 in attid.
void FillAttachment(Row& row, const Entries& attachments, LONG attachment, LONG size_item) {
  row.Set(u"filename", Cut(attachments.Text(attachment, 0, u"vtFilename")))
      .Set(u"attsize", attachments.Item(attachment, size_item, u"vtFilesize"))
      .Set(u"attid", attachment);
}

void FillAttachmentContent(const CDatalogLogContext& log, Row& row, LONG attachment, const VARIANT& content) {
  // The row then stays without attdata and is stored through its SQL text like any other.
  if (content.vt != kBytes) return;
  log.Info(u"Attachment [%i]", attachment);
  log.Info(u"Attachment size [%u]", BytesIn(content).size());
  row.Append(u"attdata", BytesIn(content));
}

void StoreBody(const Record& record) {
  record.log().Info(u"Body section");
  const com::Variant& body = record[u"Body"];
  // A message without a body gets no row in this table, rather than an empty one.
  if (body.vt == VT_NULL) return;
  record.log().Info(u"Body size [%u]", BytesIn(body).size());
  record.NewRow(u"_bodies").Append(u"body", BytesIn(body)).Set(u"type", record[u"BodyType"]).Store();
}

}  // namespace datalog
