// Mail for a quarantine, without a scan host. Link quarantine_store and valuebag.
#pragma once

#include "outside/scanfw/bag_testing.h"
#include "outside/scanfw/quarantine.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace scanfw_testing {

inline void Quarantine(const std::string& subject, std::string_view content) {
  scanfw::Request request(Bag({}).get());
  request.recipients = {"bob@localhost"};
  request.subject = text::FromUtf8(subject);
  request.process_time = 46000;
  scanfw::PutIntoQuarantine(request, com::NewMemoryStream(content).get());
}

}  // namespace scanfw_testing
