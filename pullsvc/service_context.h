// What the parts of the running service share. Nothing in it changes once the first round has begun.
#pragma once

#include "platform/system/wait.h"
#include "pullsvc/down_conf.h"
#include "pullsvc/monitor_logger.h"
#include "pullsvc/scheme.h"
#include "pullsvc/virtual_smtp.h"

namespace pullsvc {

struct ServiceContext {
  explicit ServiceContext(const CScheme& scheme) : scheme(scheme), monitor(scheme, configuration), smtp(scheme) {}

  const CScheme& scheme;
  CDownConf configuration;
  const CPOP3DownLogger monitor;
  const CVirtualSMTP smtp;
  sys::Event stop{true};  // part of every wait
};

}  // namespace pullsvc
