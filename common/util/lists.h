// Lists in a text, wildcards, and the switches of a command line. Results are non-zero when the thing is there.
#pragma once

#include "common/util/text_arg.h"

namespace util {

// The item at an index, from 0, of a text that is split at a separator. An empty text has no items.
int HlpGetToken(const TextArg& text, size_t index, char16_t separator, TextOut item);

// An item, from 1, of a comma-separated list. One in quotes may hold commas; the quotes and leading blanks are dropped.
int HlpGetListItem(const TextArg& list, size_t number, TextOut item);

// The same length, and each character of the pattern is "?" or the text's own.
int HlpMatchWildcard(const TextArg& text, const TextArg& pattern);

// A switch is "-name" or "/name" at the start of the text or after a blank, since paths are full of slashes. Its value
// follows a separator and ends at the next blank, or at the second of two quotes, which are dropped.
int HlpGetSwitch(const TextArg& text, const TextArg& name, TextOut value, bool ignore_case = false,
                 const TextArg& separator = ":");
int HlpGetSwitchNumber(const TextArg& text, const TextArg& name, DWORD& number, bool ignore_case = false,
                       const TextArg& separator = ":");
int HlpHasSwitch(const TextArg& text, const TextArg& name, bool ignore_case = false);

}  // namespace util
