#include "mta/actions/action_config.h"

ActionConfig ReadActionConfig(_Recordset& row) {
  return {
      .actions = DWORD(row.Field(u"actionsflag").Number(0)),
      .save_folder = row.Field(u"movetofolder").Text(),
      .mailbox_folder = row.Field(u"movetoexchangefolder").Text(),
      .csv_file = row.Field(u"logfile").Text(),
      .forward_address = row.Field(u"forwardtoemail").Text(),
      .report_template = row.Field(u"fakendrtemplate").Text(),
      .tag = row.Field(u"tagtext").Text(),
      .is_tag_last = row.Field(u"tagpos").Number(0) != 0,
      .is_tag_in_fields = row.Field(u"tagxheader").Number(0) != 0,
  };
}
