/*
 * Swaps the default log lines of a form for a second set and keeps those that a module chose. A
 * field counts as unchosen when its text equals the default, so a module that spells out the
 * default itself gets the replacement too.
 */
#include "modules/framework/module_form.h"

#include <algorithm>
#include <string_view>

namespace framework {
namespace {

// Compares characters, since equal literals need not share an address.
bool AreSame(std::u16string_view a, std::u16string_view b) {
  return a == b;
}

bool AreSame(const Lines& a, const Lines& b) {
  return std::ranges::equal(a, b, std::equal_to<std::u16string_view>());
}

}  // namespace

ModuleForm WithDashes(ModuleForm form) {
  const ModuleForm usual = {.log_name = "", .display_name = u""};
  // type_identity_t leaves T to be deduced from the member alone, which lets the same call take a
  // braced list or a single text.
  const auto offer = [&]<class T>(T ModuleForm::*place, std::type_identity_t<T> lines) {
    if (AreSame(form.*place, usual.*place)) form.*place = lines;
  };
  offer(&ModuleForm::start, {kShortDashes, u"%s Version: %s"});
  offer(&ModuleForm::started, {u"Initialization complete ...", kShortDashes});
  offer(&ModuleForm::end, {kShortDashes, u"Unloading %s module ..."});
  offer(&ModuleForm::ended, {kShortDashes});
  offer(&ModuleForm::database, u"Initializing db configuration ...");
  offer(&ModuleForm::registry, u"Initializing registry configuration ...");
  offer(&ModuleForm::message, {kDashes});
  offer(&ModuleForm::no_message_id, u">> Init Message [no msg id]");
  offer(&ModuleForm::message_ready, u"<< Message Initialization");
  offer(&ModuleForm::processing, u">> Message Processing Block");
  offer(&ModuleForm::processed, u"<< Message Processing Block");
  offer(&ModuleForm::informing, u"Informing ASE [%d]...");
  return form;
}

}  // namespace framework
