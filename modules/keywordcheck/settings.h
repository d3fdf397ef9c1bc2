// The switches and word lists of keyword checking, from the table `antispam`.
#pragma once

#include "modules/framework/module_context.h"
#include "outside/lexmatch/lexmatch.h"

namespace keywordcheck {

using WordList = com::Ptr<LexmatchExpression>;  // empty for a list without entries

struct Settings {
  com::Ptr<LexmatchScanner> scanner;
  bool checks_body = false;
  bool checks_subject = false;
  bool checks_display_name = false;  // with the subject's list, and only while the subject is checked
  bool whole_words = false;
  WordList body_list;
  WordList subject_list;
};

// What cannot be read stays as it was. False when the database itself failed; a missing table is an exception.
bool LoadConfig(framework::CModuleContext& context, Settings* settings);

}  // namespace keywordcheck
