// All filters that read what strangers write, in this process: a mail costs what they take, and nothing else.
#pragma once

#include "mta/mta.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/installation.h"
#include "tests/bench/hostile_shapes.h"

namespace suite_testing {

class Filters {
 public:
  Filters();
  ~Filters() { MTA_INTERFACE::MTA_Uninit(engine_); }
  Filters(const Filters&) = delete;
  Filters& operator=(const Filters&) = delete;

  Cost Scan(const Place& place, const std::string& text) const;

 private:
  const testing_support::TestInstallation installation_;
  testing_support::DnsServer names_;
  DWORD engine_ = 0;
};

}  // namespace suite_testing
