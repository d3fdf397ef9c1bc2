// Changes the paths that stand in a database file, or in the registry's. Link `relocation`.
#pragma once

#include <functional>
#include <string>

namespace ado {

enum class Lasting { kYes, kNo };  // whether the file has to survive a crash

// Every text that holds `folder` is replaced by what `rewrite` makes of it, all or none. Throws sqlite::Error.
void RewritePaths(const std::string& file, const std::string& folder,
                  const std::function<std::string(std::string)>& rewrite, Lasting lasting = Lasting::kYes);

}  // namespace ado
