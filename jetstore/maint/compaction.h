// One compaction of a database file in its place, step by step, each with its lines in the log.
#pragma once

#include <atomic>
#include <string>

#include "common/context/module_context.h"
#include "platform/ado/ado.h"

namespace jetmaint {

class Compaction {
 public:
  Compaction(context::CModuleContext& log, std::u16string_view provider, std::u16string_view path);

  // The database as it was lies in ".bak" afterwards. A failure leaves the database and an older ".bak" as they were.
  HRESULT Run(std::atomic<bool>* abandoned);

 private:
  HRESULT RunSteps(std::atomic<bool>* abandoned);
  template <class Body>
  HRESULT Step(std::u16string_view name, Body body);
  HRESULT ComposeConnectionString();
  void DeleteCopy();

  context::CModuleContext& log_;
  const std::u16string provider_;
  const std::u16string path_;
  const std::string file_;
  const std::string copy_;
  std::u16string connection_string_;
};

}  // namespace jetmaint
