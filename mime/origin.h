// Where the pieces of a loaded mail stood in its stream, so that those which nobody changes can be copied from there.
// Every stretch consists of whole lines: the break in front of a delimiter line counts to what it ends.
#pragma once

#include <string>
#include <vector>

#include "mime/decoders.h"

namespace mime {

class CHeaderField;
class CMimeEntity;

struct Stretch {
  static constexpr ULONGLONG kStreamEnd = ULONGLONG(-1);

  ULONGLONG begin = 0;
  ULONGLONG end = 0;
};

// What lies between the fields are lines that the parser did not understand, or did not keep apart.
struct HeaderOrigin {
  struct Field {
    com::Ptr<CHeaderField> field;
    Stretch lines;
  };

  Stretch lines;                    // with the empty one
  ULONGLONG first_field_place = 0;  // behind a line that a mailbox file has put in front of the mail
  bool has_empty_line = false;
  std::vector<Field> fields;
};

struct ContentOrigin {
  struct Part {
    com::Ptr<CMimeEntity> entity;
    Stretch delimiter;
  };

  Stretch lines;
  ULONGLONG size = 0;      // without the break in front of a delimiter
  bool ends_part = false;  // its last break is that of a delimiter
  TransferEncoding encoding = TransferEncoding::kNone;

  // Of a multipart.
  std::string boundary;
  std::vector<Part> parts;
  ULONGLONG parts_end = 0;

  // Of a plain text that became a multipart because uuencoded files stand in it: what the parser made of it.
  std::vector<com::Ptr<CMimeEntity>> made_parts;
  std::vector<com::Ptr<CHeaderField>> made_fields;
};

}  // namespace mime
