/*
 * Turns the number of a page into the place of its help, and lists the pages of the help for its
 * table of contents. Both tables are constants handed out as spans, so callers may keep the views
 * and their texts for the whole run. A topic's place may carry a heading; the file of a page has
 * none.
 */
#include "console/view/help_topics.h"

namespace view {
namespace {

// The first entry must stay in front, since HelpPlace falls back to it. The order of the rest
// doesn't matter to the look-up, but of two entries with one number the first would win. Numbers
// may share a place, as 1320 and 22905 do.
constexpr HelpTopic kTopics[] = {
    {0, "console.md"},
    {1010, "reports.md#digests"},
    {1020, "logging.md#choosing-the-database"},
    {1021, "reports.md#clearing-old-records-away"},
    {1022, "reports.md"},
    {1050, "scoring.md"},
    {22903, "scoring.md#options"},
    {1060, "reputation.md#anti-phishing"},
    {1080, "lists.md#whitelist-and-blacklist"},
    {1090, "reputation.md#dns-block-lists"},
    {1110, "reputation.md#spf"},
    {1120, "greylisting.md"},
    {1130, "header-checks.md"},
    {1140, "keywords.md"},
    {1150, "bayesian.md"},
    {1170, "lists.md#new-senders"},
    {1190, "actions.md"},
    {1200, "actions.md#global-actions"},
    {22001, "actions.md#the-log-file"},
    {22002, "header-checks.md#languages"},
    {1210, "quarantine.md"},
    {1220, "disclaimers.md"},
    {1230, "console.md#what-other-programs-do"},
    {1240, "mailing-lists.md"},
    {1270, "console.md#what-other-programs-do"},
    {1280, "serving.md#your-domains"},
    {1290, "console.md#the-first-steps"},
    {1300, "reputation.md#before-you-switch-one-on"},
    {1310, "mail-server.md#or-behind-a-server-that-meets-the-senders"},
    {1320, "updates.md#switching-them-on"},
    {22904, "updates.md#scoring-rules"},
    {22905, "updates.md#switching-them-on"},
    {22902, "training.md#switching-it-on"},
    {1340, "serving.md#when-no-mail-is-scanned"},
    {1350, "robot.md"},
    {20201, "recipients.md"},
    {20202, "reputation.md#url-block-lists"},
    {20203, "lists.md"},
    {20204, "updates.md#checking-for-a-new-build"},
    {22301, "lists.md#learnt-addresses"},
    {22302, "lists.md#the-keyword-whitelist"},
    {22304, "lists.md#the-ip-whitelist"},
    {20205, "updates.md#patches"},
    {23200, "directory.md#the-own-list"},
    {20206, "console.md#the-order-of-the-filters"},
    {23801, "disclaimers.md#tags"},
    {23802, "disclaimers.md#exclusions"},
    {24100, "quarantine.md#a-web-site-for-the-quarantine"},
};

// This order is that of the sidebar and of the search through further pages. `file` must be the
// bare name, without folder or heading, because the help window compares it with the last part of
// the path that it shows.
constexpr HelpPage kPages[] = {
    {"console.md", "The console", "quillon"},
    {"serving.md", "Serving mail", "mail"},
    {"mail-server.md", "Your mail server", "server"},
    {"pop3.md", "Fetching mail", "import"},
    {"directory.md", "Your users", "group"},
    {"actions.md", "Actions", "anti-spam"},
    {"quarantine.md", "Quarantine", "quarantine"},
    {"lists.md", "Allow and block lists", "whitelist"},
    {"reputation.md", "Reputation checks", "spf"},
    {"header-checks.md", "Header checks", "header-check"},
    {"keywords.md", "Keyword checking", "keywords"},
    {"scoring.md", "Scoring", "scoring"},
    {"bayesian.md", "Bayesian filter", "bayesian"},
    {"recipients.md", "Recipient check", "recipients"},
    {"greylisting.md", "Greylisting", "greylisting"},
    {"training.md", "Training folders", "folder"},
    {"robot.md", "Robot", "auto-reply"},
    {"disclaimers.md", "Disclaimers", "disclaimer"},
    {"mailing-lists.md", "Mailing lists", "mailing-list"},
    {"logging.md", "Logging", "database"},
    {"reports.md", "Reports and digests", "reporting"},
    {"updates.md", "Updates", "update"},
    {"servers.md", "Several servers", "network"},
    {"performance.md", "Speed and size", "server"},
    {"installation.md", "The installation", "folder"},
};

}  // namespace

std::span<const HelpTopic> HelpTopics() {
  return kTopics;
}

std::span<const HelpPage> HelpPages() {
  return kPages;
}

// Searches from the front and never gives null: 1170 gives "lists.md#new-senders", while 5 isn't
// found and gets the place of the first entry, "console.md".
const char* HelpPlace(int number) {
  const auto topic = std::ranges::find(kTopics, number, &HelpTopic::number);
  return (topic == std::end(kTopics) ? kTopics : topic)->place;
}

}  // namespace view
