// A producer queries the logging database for a report, and writes its data as a temporary XML file.
#pragma once

#include <optional>

#include "reports/config_readers.h"
#include "reports/records.h"

namespace reports {

struct Request {
  Selection selection;
  LONGLONG limit_level;
  UINT limit_on;

  bool Exceeds(UINT column, LONGLONG value) const {
    return column == limit_on && limit_level > 0 && value > limit_level;
  }
};

// Its path; nothing when there is nothing to report. Failures are raised.
using XmlFile = std::optional<std::string>;

// What the report object lends to its producers.
struct Services {
  const CHelper& helper;
  CGeneralDB& config;
  CDomainsDB& domains;

  bool NamesExcludedUser(const Selection& selection) const {
    if (selection.filter.empty()) return false;
    config.OpenDB();
    return config.IsExcludedUser(text::Address(CHelper::UnescapeQuotes(selection.filter)));
  }
};

class Producer {
 public:
  Producer(const Producer&) = delete;
  Producer& operator=(const Producer&) = delete;

 protected:
  Producer(const char16_t* name, const Services& services) : services_(services), name_(name) {
    services_.helper.Info(u"%s::%s() -> [%u]", name_, name_, this);
    services_.helper.Info(u"%s::m_pCConfigDB -> [%u]", name_, &services_.config);
    services_.helper.Info(u"%s::m_pCDomainsDB -> [%u]", name_, &services_.domains);
  }
  ~Producer() { services_.helper.Info(u"%s::~%s() -> [%u]", name_, name_, this); }

  const Services services_;

 private:
  const char16_t* const name_;
};

}  // namespace reports
