// The base of the pages that say when a task fetches a filter's data, and that fetch them at once.
#pragma once

#include "console/common/hyper_link.h"
#include "console/framework/config_page.h"

namespace console {

class UpdateSchedulePage : public ConfigPage {
 protected:
  static constexpr column::Limits kMinutes = {5, 30, 596};
  static constexpr int kHelpOnServers = 22905;

  // `profile` is the id of the task's row in au_profiles, `source_help` the help on where its data come from.
  UpdateSchedulePage(int dialog_id, const LogTexts& log_texts, std::u16string_view profile, column::Limits interval,
                     int source_help = kHelpOnServers);

  // It goes by what is stored, whatever the page shows.
  virtual void OnBtDownloadNow() = 0;

 private:
  void UpdateControls() final;

  CHyperLink help_link_;
};

std::u16string ProfileQuery(std::u16string_view profile);

}  // namespace console
