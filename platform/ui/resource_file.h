// A file inside a resource library, which exports a table of them as `quillon_resources`.
#pragma once

namespace ui {

struct ResourceFile {
  const char* path;  // null ends the table
  const char* begin;
  const char* end;
};

}  // namespace ui
