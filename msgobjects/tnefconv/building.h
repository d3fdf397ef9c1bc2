// From a tree of packed items to a MIME mail.
#pragma once

#include <optional>

#include "mime/message.h"
#include "msgobjects/tnefconv/tnefconv.h"
#include "outside/textconverters/textconverters.h"

namespace tnefconv {

using mime::CMimeEntity;
using mime::CMimeMessage;
using mime::Entity;

// What stood beside the TNEF part of a mail.
struct OtherParts {
  std::vector<Entity> files;
  std::vector<Entity> texts;  // all without a file name
};

class MimeBuilder {
 public:
  TCVMODE mode = TCVMODE_IIS;
  bool generates_text = false;                     // for mails that have only an HTML body
  com::Ptr<ITextConvertersProxy> text_converters;  // may be absent
  mime::Context context;

  // Both go on after an attachment that fails, and return the first failure.

  // Makes the parts of `top` from the item's children.
  HRESULT packitem2mimeEx(IPackedFile& item, CMimeEntity& top, const OtherParts& others = {}) const;
  // Writes a whole mail with the item's subject, sender and recipients at the stream's position.
  HRESULT buildmsgEx(IPackedFile& item, IStream& target) const;

 private:
  // A child of an item on its way into the mail.
  struct Part {
    com::Ptr<IPackedFile> item;
    com::Ptr<IStream> body = {};  // null for an attachment
    std::string media_type = {};  // of the body
    bool is_inline = false;       // an attachment that the HTML body refers to
  };
  // What parts are put into. Each may be the one before.
  struct Containers {
    CMimeEntity& top;
    CMimeEntity& related;      // the HTML body and what it refers to
    CMimeEntity& alternative;  // the forms of the text
  };

  std::vector<Part> Classify(IPackedFile& item) const;
  Part ClassifyChild(const com::Ptr<IPackedFile>& item) const;
  com::Ptr<IStream> HtmlOf(IPackedFile& rtf) const;
  bool IsTextMissing(const std::vector<Part>& parts) const;
  static Containers MakeContainers(const std::vector<Part>& parts, bool is_text_missing, CMimeEntity& top);

  void AddBody(const Part& part, std::optional<LONG> code_page, bool is_text_missing, CMimeEntity& parent) const;
  void AddTextOf(IStream& html, const std::string& charset, CMimeEntity& parent, CMimeEntity& text) const;

  bool IsInlineAttachment(IPackedFile& item) const;
  void AddAttachment(IPackedFile& item, const Containers& containers) const;
};

// For both kinds of parts: a new one, its body, and the id that the item may have.
CMimeEntity& NewPart(CMimeEntity& parent, std::string_view media_type);
com::Ptr<IStream> BodyOf(CMimeEntity& part);
void AddPartId(IPackedFile& item, CMimeEntity& part);

}  // namespace tnefconv
