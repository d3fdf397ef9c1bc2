// The message model: a tree of entities, each with its header fields and either children or one body.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mime/body_stream.h"
#include "mime/counted.h"
#include "mime/decoders.h"
#include "mime/origin.h"
#include "mime/utils.h"

namespace mime {

// One header field. Names compare with A to Z folded. Fields and entities are shared: one that was taken out of the
// tree stays usable for whoever still holds it.
class CHeaderField : public Counted<CHeaderField> {
 public:
  CHeaderField(const CUtils& context, std::string_view name, std::string_view raw_value)
      : name_size_(name.size()), splits_words_(context.splits_words()) {
    text_.reserve(name.size() + 2 + raw_value.size());
    text_.append(name).append(": ").append(raw_value);
  }

  std::string_view GetName() const { return std::string_view(text_).substr(0, name_size_); }
  std::string_view GetRawValue() const { return std::string_view(text_).substr(name_size_ + 2); }
  const std::u16string& GetValue();  // decoded; valid until the field changes
  void SetRawValue(std::string_view raw);
  void SetValue(std::u16string_view value);

  bool is_changed() const { return is_changed_; }  // since it was loaded

  bool IsNamed(std::string_view name) const {
    return name.size() == name_size_ && text::EqualNoCaseAscii(GetName(), name);
  }
  bool IsContentField() const;  // the name begins with "Content-"

  // The field as it stands in a mail, folded, without its last line break.
  void Write(CLazyStreamWriter& writer) const;

 private:
  friend class Parser;

  const DWORD name_size_;
  const bool splits_words_;
  bool is_changed_ = false;
  DWORD encoding_ = text::kAnsiText;  // of raw 8-bit text
  std::string text_;                  // "Name: raw value"
  // What an endless field has behind the value that its readers get. It is written with every value.
  com::Ptr<IStream> excess_;
  std::unique_ptr<const std::u16string> decoded_;
};

class CMimeEntity;
using Header = com::Ptr<CHeaderField>;
using Entity = com::Ptr<CMimeEntity>;

class CMimeEntity : public Counted<CMimeEntity> {
 public:
  explicit CMimeEntity(Context context, CMimeEntity* parent = nullptr)
      : context_(std::move(context)), parent_(parent) {}
  virtual ~CMimeEntity();

  // Header fields, in order. The operations for one field take the first of that name.
  const std::vector<Header>& GetHeaders() const { return headers_; }
  std::vector<Header> GetHeader(std::string_view name) const;
  CHeaderField* FindHeader(std::string_view name) const;
  CHeaderField* FindLastHeader(std::string_view name) const;
  void AddHeader(std::string_view name, std::u16string_view value);
  void AddRawHeader(std::string_view name, std::string_view raw_value);
  void SetHeader(std::string_view name, std::u16string_view value);
  void SetRawHeader(std::string_view name, std::string_view raw_value);
  bool RemoveHeader(std::string_view name);
  void RemoveHeaders(std::string_view name);  // all of that name

  bool IsMultipart();
  std::string GetContentType();     // "text/plain" when no field names one
  const std::string& GetCharset();  // may be empty
  const std::string& GetBoundary() const { return boundary_; }
  const std::u16string& GetFileName();  // may be empty; looked up once
  TransferEncoding GetTransferEncoding() const;

  // The decoded body, rewound. S_FALSE for a multipart entity; a leaf without a body gets an empty one.
  HRESULT GetData(com::Ptr<IStream>* stream);

  ULONGLONG GetSizeInMail() const { return content_origin_ ? content_origin_->size : 0; }

  CMimeEntity* GetParent() const { return parent_; }
  const std::vector<Entity>& GetChildren() const { return children_; }
  Entity AddBodyPart(std::string_view media_type);  // null when the entity is not multipart
  void AddBodyPart(const Entity& removed);          // with all below it, from wherever it was
  bool RemoveBodyPart(size_t index);
  bool RemoveBodyPart(const CMimeEntity* child);

  // Adds a part for the caller to fill through GetData. What is not multipart/mixed becomes the first part of a new
  // multipart/mixed.
  Entity AddAttachment(std::string_view media_type, std::u16string_view file_name, bool is_inline);
  bool HasNamedPart();

 protected:
  const CUtils& context() const { return *context_; }

 private:
  friend class Parser;
  friend class MimeWriter;
  friend class ChangeWriter;
  friend struct ParseResult ParseMessage(CMimeEntity& root, IStream* stream);

  void ParseContentType();
  std::vector<std::string> OtherBoundaries() const;  // that some programs read
  void TreatAsText();                                // gives up a multipart that has no usable boundary
  void EnsureBoundary();                             // before it is written
  void MoveContentToChild();
  CStreamOnFile* MakeBody();
  void ForgetOrigin();
  std::vector<Header> FieldsOfContent() const;  // its own Content fields, and all of its children

  Context context_;
  CMimeEntity* parent_;
  std::vector<Header> headers_;
  std::vector<Entity> children_;
  com::Ptr<CStreamOnFile> body_;

  // Null for what was not loaded.
  std::unique_ptr<HeaderOrigin> header_origin_;
  std::unique_ptr<ContentOrigin> content_origin_;

  // What the parser has found out, where programs differ on what the field says.
  std::optional<TransferEncoding> guessed_encoding_;

  // What the first Content-Type field says; read anew as long as the media type is empty.
  bool multipart_ = false;
  bool has_one_boundary_ = false;
  std::string media_type_;
  std::string charset_;
  std::string boundary_;
  std::unique_ptr<std::u16string> file_name_;
};

// The text that a boundary of ours consists of; new each time.
std::string MakeBoundary();

}  // namespace mime
