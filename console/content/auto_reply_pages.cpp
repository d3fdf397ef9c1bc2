// Auto-replies, which another program sends: their switch, and the page of one reply.
#include "console/common/file_prompts.h"
#include "console/common/placeholder_dialogs.h"
#include "console/common/text_file.h"
#include "console/common/validation.h"
#include "console/framework/item_folder.h"
#include "console/framework/list_page.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr LogTexts kSwitchLogTexts = {.load_failed = u"Error loading the auto-reply switch (0x%X)",
                                      .save_failed = u"Error saving the auto-reply switch (0x%X)"};
constexpr LogTexts kReplyLogTexts = {.load_failed = u"(CPageReply::LoadRule()) DB Error (0x%X)",
                                     .save_failed = u"(CPageReply::SaveRule()) DB Error (0x%X)"};

class CPageReplyNode final : public ConfigPage {
 public:
  CPageReplyNode() : ConfigPage(102, kSwitchLogTexts) {
    Bind(u"SELECT * FROM autoreplies_settings", {column::Tick(1005, u"enabled")});
  }
};

// Looks at the first two characters alone: both must be slashes, of either kind and also mixed, as
// in \\server\share. A path with a drive letter does not count.
bool IsNetworkPath(std::u16string_view path) {
  return path.size() >= 2 && path.substr(0, 2).find_first_not_of(u"/\\") == path.npos;
}

// The page of one reply, whose id picks the row in autoreplies. Bind ties the controls to columns
// and Validate guards what they hold. The buttons change controls or an outside file, so nothing
// they do reaches the row by itself.
class CPageReply final : public ListPage {
 public:
  explicit CPageReply(const ItemNode& reply) : ListPage(213, kReplyLogTexts) {
    Bind(text::Format(u"SELECT * FROM autoreplies WHERE id = %ld", reply.id()),
         {column::Trimmed(kRecipient, u"recipient"), column::Tick(kOnlyWithSubject, u"include_subject"),
          column::Text(kSubject, u"subject"), column::Trimmed(kFrom, u"auto_reply_from"),
          column::Text(kReplySubject, u"auto_reply_subject"), column::Text(kText, u"auto_reply_text"),
          column::Tick(kQuotesMail, u"include_email_sent"), column::Tick(kHasTrackingNumber, u"include_tracking_no"),
          FilesColumn()});
    BindRemove(kFiles, kRemoveFiles);
    OnClick(kAddFile, [this] { OnAddFile(); });
    OnClick(kLoadText, [this] { OnLoadText(); });
    OnClick(kSaveText, [this] { OnSaveText(); });
    OnClick(kPlaceholder, [this] { InsertPlaceholder(Edit(kText), CPlaceholderDlg().Pick()); });
    // Ticking leads the person to the subject, which Validate then demands; unticking moves
    // nothing.
    OnClick(kOnlyWithSubject, [this] {
      if (!Button(kOnlyWithSubject).checked()) return;
      Edit(kSubject).Focus();
      Edit(kSubject).SelectAll();
    });
  }

 private:
  enum { kRecipient = 1179, kOnlyWithSubject = 1180, kSubject = 1009, kFrom = 1229, kReplySubject = 1194 };
  enum { kText = 216, kPlaceholder = 1181, kLoadText = 1103, kSaveText = 1029 };
  enum { kQuotesMail = 1182, kHasTrackingNumber = 1020, kFiles = 1014, kAddFile = 1120, kRemoveFiles = 1121 };
  enum { kNoAddress = 128, kAllFiles = 141, kOnTheNetwork = 244, kImportTitle = 356, kAttachTitle = 358 };
  enum { kNoSubject = 376, kHasSemicolon = 525, kLoadFailed = 23820, kSaveFailed = 23821 };

  // Each path is followed by a semicolon.
  Column FilesColumn() {
    // Both functions work on files_, which holds the paths between loading and saving.
    const auto show = [this](ui::Dialog&, ado::Field& field) {
      const std::u16string stored = field.Text();
      std::vector<std::u16string> paths;
      // Only what a semicolon ends is taken: "a;;b;" gives a and b, the empty piece between them
      // is skipped, and text behind the last semicolon would not be read. The writer below
      // therefore ends each path with one, the last included.
      for (size_t start = 0, end; (end = stored.find(u';', start)) != stored.npos; start = end + 1)
        if (end > start) paths.push_back(stored.substr(start, end - start));
      // Without this a second load would add its paths to those of the first.
      files_.Clear();
      files_.AddAll(std::move(paths));
    };
    const auto value = [this](ui::Dialog&, ado::Field&) {
      std::u16string stored;
      files_.ForEach([&](const std::u16string& path) { stored += path + u';'; });
      return com::Variant(stored);
    };
    return {u"auto_reply_attach", show, value};
  }

  void UpdateControls() override { Edit(kSubject).Enable(Button(kOnlyWithSubject).checked()); }

  bool Validate() override {
    // An empty field is no valid address either, so both have to be filled in.
    for (const int edit : {kRecipient, kFrom})
      if (!IsValidEmailAddressW(Edit(edit).text())) return Refuse(kNoAddress, edit);
    return !Button(kOnlyWithSubject).checked() || !Edit(kSubject).text().empty() || Refuse(kNoSubject, kSubject);
  }

  static FileKind AnyFile() { return {{{ui::Text(kAllFiles), u"*"}}, "txt"}; }

  static std::optional<ui::FileChoice> ChooseFile(int title) {
    return ui::host().ChooseFile({.title = ui::Text(title), .filters = AnyFile().filters});
  }

  void OnAddFile() {
    const std::optional<ui::FileChoice> file = ChooseFile(kAttachTitle);
    if (!file) return;
    const std::u16string path = text::FromUtf8(file->path);
    if (IsNetworkPath(path)) return ui::Warn(kOnTheNetwork);
    // The column is split at semicolons: C:\a;b.txt would come back as the two rows C:\a and
    // b.txt.
    if (path.find(u';') != path.npos) return ui::Warn(kHasSemicolon);
    AddRowUnlessShown(files_, path, path);
  }

  void OnLoadText() {
    const std::optional<ui::FileChoice> file = ChooseFile(kImportTitle);
    if (!file) return;
    std::u16string lines;
    const auto load = [&] {
      if (!LoadTextFile(file->path, &lines)) RaiseLastError();
    };
    // The field is changed only after a complete load; a failure leaves its text alone.
    if (!Attempt(u"Error loading the text of an auto-reply (0x%X)", kLoadFailed, load)) return;
    // A file with a, CR LF, b arrives as a, CR LF, b, CR LF, and the cut restores it. An empty
    // file arrives as a lone CR LF and becomes an empty text.
    if (lines.ends_with(u"\r\n")) lines.resize(lines.size() - 2);  // one more than the file has
    Edit(kText).SetText(std::move(lines));
    Edit(kText).Focus();
  }

  void OnSaveText() {
    const std::optional<std::string> path = PromptSaveFileName(AnyFile());
    if (!path) return;
    TextFileWriter writer;
    // Done even for an empty field: the file then holds just the mark.
    writer.Write(Edit(kText).text());
    Attempt(u"Error saving the text of an auto-reply (0x%X)", kSaveFailed, [&] {
      if (!writer.Save(*path)) RaiseLastError();
    });
  }

  // The rows are the paths themselves. No column sorts them, so the order in which they were
  // stored or added is kept.
  ui::List<std::u16string> files_{*this,
                                  kFiles,
                                  {.text = [](const std::u16string& path, int) { return path; },
                                   .rules = {.sorting = ui::Sorting::kNoColumn},
                                   .icon = [](const std::u16string&) { return "file"; }}};
};

const PagePlace kSwitchPlace(SheetId::kAutoReplies, 1, MakePage<CPageReplyNode>);
// Made for an item, since the constructor needs the ItemNode for the id of its row.
const PagePlace kReplyPlace(SheetId::kAutoReply, 1, MakeItemPage<CPageReply>);

}  // namespace
}  // namespace console
