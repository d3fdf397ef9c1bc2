// The text of a mail on its way in, piece by piece.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace smtp {

// Gives every lone LF its CR, so that no other server ends a line where this one doesn't.
class LineEnds {
 public:
  std::string Complete(std::string_view piece);

 private:
  bool is_after_cr_ = false;
};

// What the service has to know of a header.
class HeaderReader {
 public:
  void Read(std::string_view piece);

  const std::string& message_id() const { return message_id_; }  // as it stands there; empty without one
  DWORD received_fields() const { return received_fields_; }
  bool is_fetched() const { return is_fetched_; }

 private:
  void EndLine();

  static constexpr size_t kMostOfLine = 1024;  // more is of no interest

  bool is_in_header_ = true;
  bool is_message_id_ = false;  // the field that a next line may continue
  std::string line_;
  std::string message_id_;
  DWORD received_fields_ = 0;
  bool is_fetched_ = false;
};

}  // namespace smtp
