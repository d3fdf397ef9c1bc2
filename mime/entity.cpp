/*
 * Keeps header fields as raw text with a decoded copy made on demand, and edits the tree of
 * entities that own them. What the Content-Type field says is held in the entity: ParseContentType
 * fills the media type, charset and boundary together, and the getters call it while no media type
 * is known. Code that rewrites the field itself must therefore bring these members up to date too.
 * Children are shared through counted pointers but point back to their parent with a plain one, so
 * detaching a child includes clearing that pointer.
 */
#include "mime/entity.h"

#include "mime/parameters.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"

namespace mime {
namespace {

constexpr std::string_view kContentType = "Content-Type";
constexpr std::string_view kTransferEncoding = "Content-Transfer-Encoding";

// OtherBoundaries stops as soon as it has found this many, which bounds the work on a field with a
// long list of them.
constexpr size_t kMostBoundaries = 4;

// Between an encoded word and any other text stands a blank. Between two such words it doesn't show.
void AppendApart(std::string_view added, std::string* value) {
  // Either side can be the encoded word: "=?..?=" before "a", or "a" before "=?..?=", needs the
  // blank.
  const bool is_word_beside = value->ends_with("?=") || added.starts_with("=?");
  if (is_word_beside && !value->empty() && !added.empty() && *value->rbegin() != ' ' && added[0] != ' ') *value += ' ';
  value->append(added);
}

// Of a text that is named as one. No delimiter line holds a line break.
std::string BoundaryIn(std::string_view text) {
  // Without a line break the search gives npos and the whole text stays; "ab\r\nc" gives "ab".
  return std::string(text.substr(0, text.find_first_of("\r\n")));
}

}  // namespace

// Decodes at the first call and keeps the result. The reference points into that copy, which
// SetRawValue frees.
const std::u16string& CHeaderField::GetValue() {
  if (!decoded_) {
    decoded_ = std::make_unique<const std::u16string>(CUtils::DecodeHeaderValue(GetRawValue(), encoding_));
  }
  return *decoded_;
}

void CHeaderField::SetRawValue(std::string_view raw) {
  // Compared before the text is replaced. The flag stays set once it is, even when the old value
  // is put back later.
  is_changed_ |= raw != GetRawValue();
  // The 2 skips the ": " behind the name: in "Subject: a" the value starts at 7 + 2 = 9.
  text_.replace(name_size_ + 2, text_.npos, raw);
  decoded_.reset();
}

// Where something is put before or behind the old value, as a mark into a subject, that stays as it was written: mail
// programs differ on what odd words and raw 8-bit text mean.
void CHeaderField::SetValue(std::u16string_view value) {
  // The whole value newly encoded is the fallback, used unless the splice below proves to read the
  // same.
  std::string raw = CUtils::EncodeHeaderValue(value, splits_words_);
  const std::u16string& old = GetValue();
  // An empty text would be found at 0 in any value, so an empty old value is ruled out here.
  const size_t place = old.empty() ? value.npos : value.find(old);
  if (place != value.npos) {
    std::string longer = CUtils::EncodeHeaderValue(value.substr(0, place), splits_words_);
    AppendApart(GetRawValue(), &longer);
    AppendApart(CUtils::EncodeHeaderValue(value.substr(place + old.size()), splits_words_), &longer);
    // The blank that AppendApart sets can show. With old "a" and new "[ü] a", the splice decodes
    // with two blanks before the "a", so the whole value is encoded as one word instead.
    if (CUtils::DecodeHeaderValue(longer, encoding_) == value) raw = std::move(longer);
  }
  SetRawValue(raw);
  // Has to follow SetRawValue, which drops the decoded copy. GetValue then returns the value as it
  // was given, without decoding.
  decoded_ = std::make_unique<const std::u16string>(value);
}

bool CHeaderField::IsContentField() const {
  return text::StartsNoCaseAscii(GetName(), "content-");
}

CMimeEntity::~CMimeEntity() {
  // A child that someone else still holds outlives this entity, so its parent pointer is cleared
  // before the reference is given up.
  for (; !children_.empty(); children_.pop_back()) children_.back()->parent_ = nullptr;
}

// The list shares the fields, so they stay usable after they are removed from the entity.
// FindHeader and FindLastHeader lend a plain pointer instead.
std::vector<Header> CMimeEntity::GetHeader(std::string_view name) const {
  std::vector<Header> found;
  for (const Header& header : headers_) {
    if (header->IsNamed(name)) found.push_back(header);
  }
  return found;
}

CHeaderField* CMimeEntity::FindHeader(std::string_view name) const {
  for (const Header& header : headers_) {
    if (header->IsNamed(name)) return header.get();
  }
  return nullptr;
}

CHeaderField* CMimeEntity::FindLastHeader(std::string_view name) const {
  // The index is tested before it is lowered: three fields give 2, 1, 0, and an empty list doesn't
  // enter the loop.
  for (size_t i = headers_.size(); i-- > 0;) {
    if (headers_[i]->IsNamed(name)) return headers_[i].get();
  }
  return nullptr;
}

void CMimeEntity::AddHeader(std::string_view name, std::u16string_view value) {
  // The field starts with an empty raw value, so SetValue finds no old text to keep and encodes
  // all of the new one.
  AddRawHeader(name, {});
  headers_.back()->SetValue(value);
}

void CMimeEntity::AddRawHeader(std::string_view name, std::string_view raw_value) {
  headers_.push_back(com::Make<CHeaderField>(*context_, name, raw_value));
}

// An existing field keeps its place in the order, and later ones of the same name stay as they
// are.
void CMimeEntity::SetHeader(std::string_view name, std::u16string_view value) {
  if (CHeaderField* header = FindHeader(name)) {
    header->SetValue(value);
  } else {
    AddHeader(name, value);
  }
}

void CMimeEntity::SetRawHeader(std::string_view name, std::string_view raw_value) {
  if (CHeaderField* header = FindHeader(name)) {
    header->SetRawValue(raw_value);
  } else {
    AddRawHeader(name, raw_value);
  }
}

bool CMimeEntity::RemoveHeader(std::string_view name) {
  const auto header = std::find_if(headers_.begin(), headers_.end(), [&](const Header& h) { return h->IsNamed(name); });
  if (header == headers_.end()) return false;
  headers_.erase(header);
  return true;
}

void CMimeEntity::RemoveHeaders(std::string_view name) {
  std::erase_if(headers_, [&](const Header& header) { return header->IsNamed(name); });
}

bool CMimeEntity::IsMultipart() {
  if (media_type_.empty()) ParseContentType();
  return multipart_;
}

std::string CMimeEntity::GetContentType() {
  if (media_type_.empty()) ParseContentType();
  // The default isn't stored. The media type stays empty, so a Content-Type field added later is
  // still noticed.
  return media_type_.empty() ? "text/plain" : media_type_;
}

// A long field is not read anew each time to find none there.
const std::string& CMimeEntity::GetCharset() {
  const CHeaderField* const type = charset_.empty() ? FindHeader(kContentType) : nullptr;
  // With a media type known and the field unchanged, the field was read before and named no
  // charset.
  if (type && (media_type_.empty() || type->is_changed())) ParseContentType();
  return charset_;
}

const std::u16string& CMimeEntity::GetFileName() {
  static const std::u16string kNone;
  if (IsMultipart()) return kNone;
  if (!file_name_) {
    // Set before the lookup, so that an empty result is kept as well. Later changes to the fields
    // don't alter the name; MoveContentToChild resets it.
    file_name_ = std::make_unique<std::u16string>();
    if (const CHeaderField* disposition = FindHeader("content-disposition")) {
      *file_name_ = context_->GetHeaderParameter(disposition->GetRawValue(), "filename");
    }
    const CHeaderField* type = FindHeader(kContentType);
    if (file_name_->empty() && type) *file_name_ = context_->GetHeaderParameter(type->GetRawValue(), "name");
  }
  return *file_name_;
}

TransferEncoding CMimeEntity::GetTransferEncoding() const {
  const CHeaderField* field = FindHeader(kTransferEncoding);
  if (!field) return TransferEncoding::kNone;
  // The parser's guess counts as long as the field is as it was loaded. Once someone changes it,
  // its own text decides.
  return guessed_encoding_ && !field->is_changed() ? *guessed_encoding_ : ParseTransferEncoding(field->GetRawValue());
}

void CMimeEntity::ParseContentType() {
  // All is cleared first, so that the early return below leaves nothing from an earlier field.
  media_type_.clear();
  charset_.clear();
  boundary_.clear();
  multipart_ = false;
  has_one_boundary_ = false;

  const CHeaderField* type = FindHeader(kContentType);
  if (!type || type->GetRawValue().empty()) return;
  media_type_ = MediaTypeIn(type->GetRawValue());
  multipart_ = text::StartsNoCaseAscii(media_type_, "multipart/");
  if (multipart_) {
    std::vector<Parameter> boundaries = ParametersNamed("boundary", type->GetRawValue());
    has_one_boundary_ = boundaries.size() == 1;
    if (!boundaries.empty()) boundary_ = BoundaryIn(boundaries.front().text);
  } else if (text::StartsNoCaseAscii(media_type_, "text/")) {
    const std::vector<Parameter> charsets = ParametersNamed("charset", type->GetRawValue());
    // The charset ends at the first blank, tab or comma: "x y" gives "x".
    if (!charsets.empty()) charset_ = charsets.front().text.substr(0, charsets.front().text.find_first_of(" \t,"));
  }
}

// Gathers other readings of the boundary from all Content-Type fields, not just the first. Each
// parameter is read three ways: trimmed, as a single word, and with encoded words decoded. Empty
// ones, repeats and boundary_ itself are left out.
std::vector<std::string> CMimeEntity::OtherBoundaries() const {
  std::vector<std::string> boundaries;
  for (const Header& type : GetHeader(kContentType)) {
    for (const Parameter& named : ParametersNamed("boundary", type->GetRawValue())) {
      std::string_view rest = named.text;
      const std::string word(TakeWord(&rest));
      const std::string decoded = text::ToUtf8(CUtils::DecodeHeaderValue(named.text));
      for (const std::string& boundary : {BoundaryIn(text::Trim(named.text)), word, BoundaryIn(decoded)}) {
        const bool is_new = boundary != boundary_ && std::ranges::find(boundaries, boundary) == boundaries.end();
        if (!boundary.empty() && is_new) boundaries.push_back(boundary);
        if (boundaries.size() == kMostBoundaries) return boundaries;
      }
    }
  }
  return boundaries;
}

void CMimeEntity::TreatAsText() {
  // Goes through all fields, as a second Content-Type could name a multipart as well.
  for (const Header& header : headers_) {
    const bool is_type = header->IsNamed(kContentType);
    if (is_type && text::StartsNoCaseAscii(MediaTypeIn(header->GetRawValue()), "multipart/"))
      header->SetRawValue("text/plain");
  }
  // The stored media type and multipart flag still describe the old field until this runs.
  ParseContentType();
}

void CMimeEntity::EnsureBoundary() {
  if (!boundary_.empty()) return;
  const std::string boundary = MakeBoundary();
  const std::string parameter = "; boundary=\"" + boundary + "\"";
  if (CHeaderField* type = FindHeader(kContentType)) {
    // The parameter goes behind the existing value, so the media type and its other parameters
    // stay.
    type->SetRawValue(std::string(type->GetRawValue()) + parameter);
  } else {
    AddRawHeader(kContentType, "multipart/mixed" + parameter);
  }
  boundary_ = boundary;
}

HRESULT CMimeEntity::GetData(com::Ptr<IStream>* stream) {
  if (!stream) return E_POINTER;
  // Cleared before the first other return, so the caller holds no old stream after S_FALSE or a
  // failed seek.
  stream->Reset();
  if (IsMultipart()) return S_FALSE;
  MakeBody();
  const HRESULT result = body_->Seek(0, STREAM_SEEK_SET, nullptr);
  // The caller gets the body itself, not a copy: what it writes there is the entity's body, and
  // all holders share one position.
  if (SUCCEEDED(result)) *stream = body_;
  return result;
}

CStreamOnFile* CMimeEntity::MakeBody() {
  if (!body_) body_ = com::Make<CStreamOnFile>(*context_);
  return body_.get();
}

void CMimeEntity::ForgetOrigin() {
  header_origin_.reset();
  content_origin_.reset();
  for (const Entity& child : children_) child->ForgetOrigin();
}

// Goes one level down: fields of grandchildren aren't among them.
std::vector<Header> CMimeEntity::FieldsOfContent() const {
  std::vector<Header> fields;
  for (const Header& header : headers_) {
    if (header->IsContentField()) fields.push_back(header);
  }
  for (const Entity& child : children_) fields.insert(fields.end(), child->headers_.begin(), child->headers_.end());
  return fields;
}

Entity CMimeEntity::AddBodyPart(std::string_view media_type) {
  if (!IsMultipart()) return nullptr;
  auto part = com::Make<CMimeEntity>(context_, this);
  part->AddRawHeader(kContentType, media_type.empty() ? "text/plain" : media_type);
  children_.push_back(part);
  return part;
}

// Doesn't take the part out of a former parent's list; that has to be done before.
void CMimeEntity::AddBodyPart(const Entity& removed) {
  removed->ForgetOrigin();  // which may lie in another mail
  removed->parent_ = this;
  children_.push_back(removed);
}

bool CMimeEntity::RemoveBodyPart(size_t index) {
  if (index >= children_.size()) return false;
  // Comes before the erase, which may release the last reference to the child.
  children_[index]->parent_ = nullptr;
  children_.erase(children_.begin() + ptrdiff_t(index));
  return true;
}

bool CMimeEntity::RemoveBodyPart(const CMimeEntity* child) {
  const auto place =
      std::find_if(children_.begin(), children_.end(), [&](const Entity& e) { return e.get() == child; });
  // A child that isn't found gives the index children_.size(), which the other overload refuses
  // with false.
  return RemoveBodyPart(size_t(place - children_.begin()));
}

Entity CMimeEntity::AddAttachment(std::string_view media_type, std::u16string_view file_name, bool is_inline) {
  // An entity that is multipart/mixed already takes the new part directly, so several attachments
  // don't nest.
  if (!IsMultipart() || !text::EqualNoCaseAscii(GetContentType(), "multipart/mixed")) MoveContentToChild();

  auto part = com::Make<CMimeEntity>(context_, this);
  std::string type(media_type);
  if (!file_name.empty()) {
    const std::string name = CUtils::EncodeFileName(file_name);
    part->AddRawHeader("Content-Disposition", (is_inline ? "inline" : "attachment") + ("; filename=\"" + name + "\""));
    type += "; name=\"" + name + "\"";
  }
  // Without a media type the part gets no Content-Type field, and the name stands in
  // Content-Disposition alone.
  if (!media_type.empty()) part->AddRawHeader(kContentType, type);
  children_.push_back(part);
  return part;
}

void CMimeEntity::MoveContentToChild() {
  auto part = com::Make<CMimeEntity>(context_, this);
  part->multipart_ = multipart_;
  part->boundary_ = boundary_;
  part->media_type_ = media_type_;
  // The guess goes along with the Content-Transfer-Encoding field it belongs to; the new multipart
  // must not keep it.
  part->guessed_encoding_ = std::exchange(guessed_encoding_, std::nullopt);
  part->body_ = std::move(body_);
  part->content_origin_ = std::move(content_origin_);
  part->children_ = std::move(children_);
  // These children still point to this entity, which is now their grandparent.
  for (const Entity& child : part->children_) child->parent_ = part.get();

  // Fields that stay come first and "moved" is the range of Content fields behind them. Both keep
  // their order, on which the lookup of the first field of a name relies.
  const auto moved =
      std::ranges::stable_partition(headers_, [](const Header& field) { return !field->IsContentField(); });
  part->headers_.assign(moved.begin(), moved.end());
  headers_.erase(moved.begin(), moved.end());

  children_ = {part};
  boundary_ = MakeBoundary();
  media_type_ = "multipart/mixed";
  multipart_ = true;
  charset_.clear();
  file_name_.reset();
  // Added after the old Content fields have left, or it would move into the child with them.
  AddRawHeader(kContentType, "multipart/mixed; boundary=\"" + boundary_ + "\"");
}

// A multipart doesn't count by a name of its own, but by any leaf below it that has one.
bool CMimeEntity::HasNamedPart() {
  if (!IsMultipart()) return !GetFileName().empty();
  return std::any_of(children_.begin(), children_.end(), [](const Entity& child) { return child->HasNamedPart(); });
}

}  // namespace mime
