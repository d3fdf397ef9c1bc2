/*
 * Finds out which action the arguments ask for. ParseCommandLine cuts them at each "-" or "/" and
 * compares the beginning of each piece with kWords, regardless of case; text before the first sign
 * is ignored. A dependency list goes through AddDependencies, and a name that is too long makes
 * the whole result kInvalid, without the action and names found so far.
 */
#include "pullsvc/command_line.h"

#include <ranges>

#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"

namespace pullsvc {
namespace {

constexpr char kSigns[] = "-/";
constexpr std::string_view kDependencies = "dependencies:";
constexpr size_t kLongestDependency = 199;
constexpr std::pair<std::string_view, CommandLine::Action> kWords[] = {
    {"install", CommandLine::kInstall},  {"service", CommandLine::kInstall},    {"deinstall", CommandLine::kRemove},
    {"uninstall", CommandLine::kRemove}, {"UnRegServer", CommandLine::kRemove}, {"reinstall", CommandLine::kReinstall},
};

bool AddDependencies(std::string_view list, std::vector<std::u16string>* names) {
  for (const auto item : std::views::split(list, ',')) {
    const std::u16string name = text::FromUtf8(text::Trim(std::string_view(item.begin(), item.end())));
    if (name.size() > kLongestDependency) return false;
    if (!name.empty()) names->push_back(name);
  }
  return true;
}

}  // namespace

CommandLine ParseCommandLine(std::string_view arguments) {
  CommandLine line;
  for (size_t sign; (sign = arguments.find_first_of(kSigns)) != arguments.npos;) {
    arguments.remove_prefix(sign + 1);
    const std::string_view option = arguments.substr(0, arguments.find_first_of(kSigns));
    if (text::StartsNoCaseAscii(option, kDependencies) &&
        !AddDependencies(option.substr(kDependencies.size()), &line.dependencies)) {
      return {CommandLine::kInvalid};
    }
    for (const auto& [word, action] : kWords) {
      if (!text::StartsNoCaseAscii(option, word)) continue;
      // "-install -service" stays kInstall, while "-install -uninstall" becomes kIncompatible, and
      // no later word changes that.
      line.action = line.action == CommandLine::kRun || line.action == action ? action : CommandLine::kIncompatible;
    }
  }
  return line;
}

}  // namespace pullsvc
