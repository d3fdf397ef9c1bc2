// The producers of the eight reports on received and sent mail.
#pragma once

#include "reports/producer.h"

namespace reports {

// Declares who answers the traffic reports: one producer sets both directions side by side, and
// two thin subclasses share a one-way base, differing only in the name and the Direction they hand
// to it. The values 0 and 1 also index the mail tables, layouts and volume pairs, so their order
// must stay.
enum Direction { kIn, kOut };

// Both directions side by side.
class CProdQL : public Producer {
 public:
  explicit CProdQL(const Services& services) : Producer(u"CProdQL", services) {}

  XmlFile DailyUsageStats(const Request& request) const;
  XmlFile UserUsageStats(const Request& request) const;
  XmlFile DomainUsageStats(const Request& request) const;
  XmlFile Communications(const Request& request) const;
};

class OneWayProducer : public Producer {
 public:
  XmlFile UserUsageStats(const Request& request) const;
  XmlFile Communications(const Request& request) const;

 protected:
  // Protected, so that a one-way producer is made only through a subclass that fixes its
  // direction.
  OneWayProducer(const char16_t* name, const Services& services, Direction direction)
      : Producer(name, services), direction_(direction) {}

 private:
  const Direction direction_;
};

class CProdQLIN : public OneWayProducer {
 public:
  explicit CProdQLIN(const Services& services) : OneWayProducer(u"CProdQLIN", services, kIn) {}
};

class CProdQLOUT : public OneWayProducer {
 public:
  explicit CProdQLOUT(const Services& services) : OneWayProducer(u"CProdQLOUT", services, kOut) {}
};

}  // namespace reports
