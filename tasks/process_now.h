// How another process asks a training task for a pass at once. It opens the task's sys::NamedEvent, which fails while
// the task does not run, and sets it. The event stays set until the pass has ended. Whoever asks the IMAP task first
// leaves the server's settings in a sys::NamedArea.
#pragma once

#include "platform/text/types.h"

namespace training {

constexpr char16_t kStoreTaskEvent[] = u"{749CE9D9-1CD1-4668-B992-80A3970AE35C}_PF_PROCESSNOW";
constexpr char16_t kImapTaskEvent[] = u"{D19EA02D-04DC-414f-BF9B-D2458EF882BE}_PF_PROCESSNOW";
constexpr char16_t kImapSettingsArea[] = u"{B1F9815A-E957-41dc-B78F-A1DB82888FF1}_CONFIGURATION";

// The texts are ANSI, and filled up with zeros.
struct ImapSettingsArea {
  static constexpr DWORD kFresh = 0;  // the task has not taken them yet
  static constexpr DWORD kNothingNew = 0xCDCDCDCD;

  DWORD revision;
  char server[250];
  char user[250];
  char password[250];  // in the clear; the task wipes it
  WORD port;
  DWORD use_ssl;
};
static_assert(sizeof(ImapSettingsArea) == 760);

}  // namespace training
