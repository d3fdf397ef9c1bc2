// The first page of the header checks: the sender's address, the recipients, pictures from the web, and the structure.
#include "console/framework/config_page.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadAntispam2Record (0x%X)",
                                .save_failed = u"Error SaveAntispam2Record (0x%X)"};

class CPageAntiSpam2 final : public ConfigPage {
 public:
  CPageAntiSpam2() : ConfigPage(10024, kLogTexts) {
    // The two numbers differ in their lower limit. For maxrecipcount a 0 is below the lowest value
    // of 1 and is refused with message 243; remoteimage_bytecount names no lowest value and no
    // message, so it is left to the defaults of column::Number.
    Bind(u"SELECT * FROM antispam2",
         {column::Tick(kEmptyFrom, u"checkemptyfrom"), column::Tick(kMalformedFrom, u"checkemailformat"),
          column::Tick(kStructure, u"checkstructure"), column::Tick(kManyRecipients, u"checkrecipcount"),
          column::Number(kMostRecipients, u"maxrecipcount", {.lowest = 1, .refusal = kBadCount}),
          column::Tick(kOtherRecipient, u"checkvalidto"), column::Tick(kRemoteImage, u"enable_remoteimage"),
          column::Number(kLongestText, u"remoteimage_bytecount")});
  }

 private:
  enum {
    kEmptyFrom = 1016,
    kMalformedFrom = 1018,
    kManyRecipients = 1017,
    kMostRecipients = 1021,
    kOtherRecipient = 1019,
    kRemoteImage = 1080,
    kLongestText = 1022,
    kStructure = 1023,
  };
  enum { kBadCount = 243 };

  // Each number can be edited only while its own check is ticked. The state is taken from the
  // ticks on the page and not from the table, so it follows a click before anything is saved.
  void UpdateControls() override {
    Edit(kMostRecipients).Enable(Button(kManyRecipients).checked());
    Edit(kLongestText).Enable(Button(kRemoteImage).checked());
  }
};

const PagePlace kPlace(SheetId::kHeaderCheck, 1, MakePage<CPageAntiSpam2>);

}  // namespace
}  // namespace console
