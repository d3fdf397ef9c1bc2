// The data of a report on conversations without its mails, which are by far the most of them: a year's would take
// gigabytes as one tree. Some at a time are transformed when their place in the output comes.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"
#include "platform/xml/xslt.h"

namespace reports {

class RowsApart {
 public:
  explicit RowsApart(const std::string& xml_path);

  // In place of its elements THREAD, an ADDRESS has one THREADS with their number. Its text is to stand where they
  // belong.
  xml::Document DocumentWithoutMails() const;

  // `transform` gets an element ROW, and in it the ADDRESS with some of its threads.
  void PutMailsInto(std::string_view output, const std::function<std::string(const xml::Document& row)>& transform,
                    const std::function<void(std::string_view piece)>& write) const;

 private:
  struct Row {
    ULONGLONG begin;
    std::vector<ULONGLONG> parts;  // where each begins, and where the last one ends
  };
  std::string Read(ULONGLONG begin, ULONGLONG end) const;

  const std::string path_;
  const std::string mark_;  // in front of a row's number; no mail can know it
  std::string rest_;
  std::vector<Row> rows_;
};

}  // namespace reports
