// The producer of the two reports on spam. Without a verdict there is nothing to report, whatever mail there was.
#pragma once

#include "reports/producer.h"

namespace reports {

class CProdQLAS : public Producer {
 public:
  explicit CProdQLAS(const Services& services) : Producer(u"CProdQLAS", services) {}

  XmlFile DailySpam(const Request& request) const;
  XmlFile RulesReport(const Request& request) const;
};

}  // namespace reports
