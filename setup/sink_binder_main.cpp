// Binds one sink to its event of the SMTP service, or unbinds it. The console's page of the bindings runs it.
#include <cstdio>

#include "platform/system/product_key.h"
#include "setup/sink_bindings.h"

int main(int count, char** arguments) {
  const std::string_view option = count == 2 ? arguments[1] : "";
  const bool adds = option.starts_with('A');
  const std::string_view name = adds || option.starts_with('R') ? option.substr(1) : "";
  if (std::ranges::find(setup::kSinkNames, name) == std::end(setup::kSinkNames)) {
    std::fputs("usage: sinkbinder ANAME | RNAME     adds or removes the binding of a sink. The names:\n ", stderr);
    for (const char* known : setup::kSinkNames) std::fprintf(stderr, " %s", known);
    std::fputs("\n", stderr);
    return 2;
  }
  try {
    const std::u16string product_key = sys::ProductKey();
    if (product_key.empty()) throw std::runtime_error(sys::InstallationFolder() + " is no installation");
    (adds ? setup::AddSink : setup::RemoveSink)(product_key, name);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "sinkbinder: %s\n", error.what());
    return 1;
  }
}
