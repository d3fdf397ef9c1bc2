// Tells the administrator how updates end: each success if he wants that, and of the failures every so many.
#pragma once

#include "modules/framework/module_object.h"
#include "modules/scorvane/shared/au_profile.h"
#include "update/frame/notifier.h"

namespace engineupdate {

enum class Outcome { kNothingToTell, kSuccess, kFailedDownload, kFailedUpdate };

class Messenger {
 public:
  // Throws without the pickup submitter or the mails' texts.
  Messenger(framework::CModuleObject& module, const framework::OrvelQlDbConfig& database);

  void ReadConsecutiveFailureCount();
  void Tell(Outcome outcome, const scorvane::ProfileRow& profile);

 private:
  bool IsDue(Outcome outcome, const scorvane::ProfileRow& profile);
  void SubmitNotificationMail(const std::u16string& subject, const std::u16string& body) const;

  framework::CModuleObject& module_;
  const framework::CModuleLogger& log_;
  const framework::OrvelQlDbConfig& database_;
  const update::Notifier notifier_;
  LONG threshold_;
  ULONG failures_ = 0;  // since the task's start; a success does not undo them
};

}  // namespace engineupdate
