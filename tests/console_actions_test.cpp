// Rows of the table "a setting changes the next mail": keywords, header checks and languages, and each of the actions.
#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"
#include "tests/console_steps.h"

namespace suite_testing {
namespace {

using namespace ui::user;
using testing::HasSubstr;
using testing_support::FilesIn;

constexpr char kKeywords[] = "Anti-spam/Filters/Keyword checking", kHeaders[] = "Anti-spam/Filters/Header checks";

// Makes a step that adds "lottery" on the given page. The answer to the entry dialog is set before
// the click, because the click is what opens the dialog.
Step AddKeyword(int page_id) {
  return [=](Scene& scene) {
    scene.host_.ExpectEntry(4032, 1015, u"lottery");
    Click(scene.OpenPage(kKeywords, page_id).Button(1120));
  };
}

// Of the three lines, the last is the one that hits "A cheap loan": it has "loan" and lacks
// "library". The file and the box must be expected before the click that starts the import.
void ImportCondition(Scene& scene) {
  const std::string file = scene.folder() + "/keywords.txt";
  sys::ReplaceFile(file, "abc\n\"free money\"\nloan AND NOT library\n");
  scene.host_.ExpectFile({{file}});
  scene.host_.ExpectBox(146);
  Click(scene.OpenPage(kKeywords, 218).Button(1259));
}

// The dialogs are nested: the button on the page opens the list, whose own button asks for the
// entry. So the entry is expected inside the handler of the list.
void SpareBob(Scene& scene) {
  scene.host_.ExpectDialog(1049, [&](ui::Dialog& list) {
    scene.host_.ExpectEntry(10022, 216, u"bob@localhost");
    Click(list.Button(1120));
    Click(list.Button(ui::kOk));
  });
  Click(scene.OpenPage(kHeaders, 10046).Button(1082));
}

void BlockCyrillic(Scene& scene) {
  ui::Page& page = scene.OpenPage(kHeaders, 10034);
  Click(page.Button(1011));
  // Typing the name goes to its row in the list, and the space key then ticks it.
  Type(page.Rows(1012), u"Cyrillic");
  Key(page.Rows(1012), ui::KeyCode::kSpace);
}

// Only the charset points to a language here. It must be defined above the table, which copies it
// while the objects of this file are set up in order.
const Letter kInCyrillic = {.fields = "Content-Type: text/plain; charset=koi8-r\r\n"};

// The same mail is judged twice: after prepare it must meet before, and after change it must meet
// after. Most rows go from clean to tagged. Two go the other way, with a prepare step that makes
// the filter hit first: SpareBob adds an exception, and box 1014 turns the ticked language from
// blocked into allowed. Where From holds a display name, sender gives the bare address.
const Change kFilterChanges[] = {
    {.name = "AKeywordOfTheText",
     .change = AddKeyword(218),
     .mail = {.body = "Our Lottery\r\n"},
     .before = Clean,
     .after = Tagged},
    {.name = "AConditionOfTheText",
     .change = ImportCondition,
     .mail = {.body = "A cheap loan\r\n"},
     .before = Clean,
     .after = Tagged},
    {.name = "AKeywordWithinAWord",
     .prepare = AddKeyword(4028),
     .change = Tick(kKeywords, 218, {1019}),
     .mail = {.subject = "Superlottery"},
     .before = Clean,
     .after = Tagged},
    {.name = "AKeywordOfTheSubject",
     .change = AddKeyword(4028),
     .mail = {.subject = "Our lottery"},
     .before = Clean,
     .after = Tagged},
    {.name = "AKeywordInTheSendersName",
     .prepare = AddKeyword(4028),
     .change = Tick(kKeywords, 4028, {1529}),
     .mail = {.from = "The lottery <ann@example.com>", .sender = "ann@example.com"},
     .before = Clean,
     .after = Tagged},
    {.name = "APictureFromTheWeb",
     .change = Tick(kHeaders, 10024, {1080}),
     .mail = {.fields = "Content-Type: text/html\r\n", .body = "<img src=\"http://example.com/a.png\">\r\n"},
     .before = Clean,
     .after = Tagged},
    {.name = "DigitsInTheSender",
     .change = Tick(kHeaders, 10046, {1020}),
     .mail = {.from = "ann123456@example.com"},
     .before = Clean,
     .after = Tagged},
    {.name = "ARecipientWhoMayStandInTheSubject",
     .prepare = Tick(kHeaders, 10046, {1079}),
     .change = SpareBob,
     .mail = {.subject = "For Bob"},
     .before = Tagged,
     .after = Clean},
    {.name = "ABlockedLanguage", .change = BlockCyrillic, .mail = kInCyrillic, .before = Clean, .after = Tagged},
    {.name = "TheOnlyAllowedLanguage",
     .prepare = BlockCyrillic,
     .change = Tick(kHeaders, 10034, {1014}),
     .mail = kInCyrillic,
     .before = Tagged,
     .after = Clean},
};
// The name of a row becomes part of the test's name, so it must be unique in its table and consist
// of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Content, ConsoleChangeTest, testing::ValuesIn(kFilterChanges),
                         testing::PrintToStringParamName());

// The actions are those of keyword checking, which tags this mail at first.
Change Action(
    const char* name, Step change, Fate after, Step prepare = [](Scene&) {}) {
  // The keyword is added before the extra prepare step, so the first mail is tagged in every row
  // made here. It stands in the body, which leaves the subject free for the rows that check where
  // the tag goes.
  return {name, Both(AddKeyword(218), prepare), change, {.body = "Our lottery\r\n"}, Tagged, after};
}

Step Choose(std::vector<int> buttons) {
  return Tick(kKeywords, 6769, std::move(buttons));
}

void ChooseJunk(Scene& scene) {
  scene.host_.ExpectBox(504);
  Choose({1099, 1146})(scene);
}

void ChooseMailboxFolder(Scene& scene) {
  scene.host_.ExpectEntry(1219, 4005, u"Suspect");
  Choose({1099, 1103, 1091})(scene);
}

// The place is the entry of the combo box: 0 puts the tag before the subject, 1 behind it, and 2
// into a header field.
Step ChooseTag(int place) {
  return [=](Scene& scene) {
    scene.host_.ExpectDialog(1220, [=](ui::Dialog& dialog) {
      Type(dialog.Edit(1098), u"Odd");
      // The Choose above hides the one for combo boxes, so that one needs its full name.
      ui::user::Choose(dialog.Combo(1477), place);
      Click(dialog.Button(ui::kOk));
    });
    Choose({1090})(scene);
  };
}

// Ticks a box and fills its field. A text that begins with a slash is a path below the folder "out".
Step Fill(const char* node, int page_id, int check, int edit, std::string text) {
  return [=](Scene& scene) {
    // The folder of a scene is known only when the step runs, so the path is put together here and
    // not in the table.
    const std::string out = scene.folder() + "/out";
    sys::MakeFolder(out);
    ui::Page& page = scene.OpenPage(node, page_id);
    Click(page.Button(check));
    // "/spam.txt" becomes the file spam.txt in "out" and "/" the folder itself, while
    // "boss@localhost" is typed as it is.
    Type(page.Edit(edit), text::FromUtf8(text.starts_with('/') ? out + text : text));
  };
}

std::string Mailbox(const char* folder) {
  return smtp::MailboxFolder("bob@localhost") + "/" + folder;
}

// Waits until exactly one file fits the pattern and holds the text. Two files do not meet it, even
// if one of them is right.
void ExpectFile(Scene& scene, const std::string& folder, const char* pattern, const std::string& text) {
  const auto has_text = [&] { return testing::Value(FilesIn(folder, pattern), testing::ElementsAre(HasSubstr(text))); };
  EXPECT_TRUE(scene.Within(has_text)) << text << " is not in " << folder << "\n" << scene.service().Output();
}

// The server tells when it has done with the mail, which the recipient's inbox has not got.
Fate KeptFromInbox(
    const char* told, Fate check = [](Scene&, const Letter&) {}) {
  // The letter is sent here, so the check passed in must only look for its traces and not send it
  // again. WaitFor comes first, as the traces are there once the server has done with the mail.
  // Clean gets a new letter, since the one just sent is not to arrive.
  return [=](Scene& scene, const Letter& letter) {
    EXPECT_THAT(scene.Send(letter), testing::StartsWith("250"));
    scene.WaitFor(told);
    check(scene, letter);
    Clean(scene, {});
  };
}

// The id tells this letter from others in the folder. The lambda keeps the bare pointer, so the
// folder must be a literal or live as long.
Fate InMailboxFolder(const char* folder) {
  return [=](Scene& scene, const Letter& letter) { ExpectFile(scene, Mailbox(folder), "*", letter.id); };
}

void Saved(Scene& scene, const Letter& letter) {
  ExpectFile(scene, scene.folder() + "/out", "*.eml", letter.id);
}

void Forwarded(Scene& scene, const Letter& letter) {
  EXPECT_THAT(scene.Receive("boss@localhost"), HasSubstr(letter.id));
}

void Logged(Scene& scene, const Letter& letter) {
  ExpectFile(scene, scene.folder() + "/out", "spam.txt", '"' + letter.from + "\",\"" + letter.to + '"');
}

// Run without arguments, the tool prints what is in quarantine, where the letter is found by its
// subject.
void Quarantined(Scene& scene, const Letter& letter) {
  EXPECT_THAT(scene.Run({"quillon-quarantine"}), HasSubstr(letter.subject));
}

// Runs the first, then the second. When the pair stands alone as a fate, the first has to be one
// that sends the letter, such as Tagged or Clean, because Forwarded, Logged and Saved only look
// for what it left.
Fate All(Fate first, Fate second) {
  return [=](Scene& scene, const Letter& letter) { first(scene, letter), second(scene, letter); };
}

constexpr char kSettings[] = "Anti-spam/Anti-spam settings";
// Both boxes are on one page and write below "out", where Saved and Logged look. Like kInCyrillic,
// it has to be defined before the table that copies it.
const Step kGlobalCopyAndLog =
    Both(Fill(kSettings, 10052, 4004, 4005, "/"), Fill(kSettings, 10052, 1002, 1034, "/spam.txt"));

// Rows made by Action start from a tagged mail and differ in what becomes of the second one. Since
// Saved wants a single file with the id of that second letter, a copy of the first mail would fail
// GlobalCopyAndLog. The global rows also choose a mailbox folder, so the mail is moved and copied
// or forwarded as well.
const Change kActionChanges[] = {
    Action("Delete", Choose({1052}), KeptFromInbox("deleted")),
    Action("Quarantine", Choose({1054}), KeptFromInbox("quarantine", Quarantined)),
    Action("Junk", ChooseJunk, KeptFromInbox("junk", InMailboxFolder(".Junk/new"))),
    Action("MailboxFolder", ChooseMailboxFolder, KeptFromInbox("moved", InMailboxFolder(".Suspect/new"))),
    Action("Inbox", Choose({1098, 1099}), Clean),
    Action("SaveToAFolder", Fill(kKeywords, 6769, 4004, 4005, "/"), KeptFromInbox("saved", Saved)),
    Action("Forward", Fill(kKeywords, 6769, 1045, 4007, "boss@localhost"), KeptFromInbox("forwarded", Forwarded)),
    Action("ForwardAndDeliver", Both(Fill(kKeywords, 6769, 1045, 4007, "boss@localhost"), Choose({1099})),
           All(Tagged, Forwarded)),
    Action("TagBeforeTheSubject", ChooseTag(0), ArrivesWith("Subject: [Odd] - Our meeting\r\n")),
    Action("TagBehindTheSubject", ChooseTag(1), ArrivesWith("Subject: Our meeting - [Odd]\r\n")),
    Action("TagInAHeaderField", ChooseTag(2), ArrivesWith("\nX-ORVELQL-SPAM: Odd\r\n")),
    Action("BlockReport", Choose({1098, 1100}), ArrivesWith("Subject: Our meeting - Found the keyword(s) lottery")),
    Action("LogFile", Fill(kKeywords, 10026, 1002, 1034, "/spam.txt"), All(Tagged, Logged)),
    // The first mail, which is only tagged, leaves neither a copy nor a line.
    Action("GlobalCopyAndLog", ChooseMailboxFolder, KeptFromInbox("moved", All(Saved, Logged)), kGlobalCopyAndLog),
    Action("GlobalForward", Both(Fill(kSettings, 10052, 1045, 4007, "boss@localhost"), ChooseMailboxFolder),
           KeptFromInbox("moved", Forwarded)),
    {.name = "TheWhitelistsLogFile",
     .prepare =
         [](Scene& scene) {
           // This row does without Action, as no keyword is involved: the mail is clean both
           // times, and the line in the log is all that the change adds.
           scene.Configure(u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('ann@example.com', 5)");
         },
     .change = Fill("Anti-spam/Whitelists", 1191, 1237, 1241, "/spam.txt"),
     .before = Clean,
     .after = All(Clean, Logged)},
};
// The tests are those of ConsoleChangeTest again, and the prefix "Actions" keeps them apart from
// the rows under "Content".
INSTANTIATE_TEST_SUITE_P(Actions, ConsoleChangeTest, testing::ValuesIn(kActionChanges),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing
