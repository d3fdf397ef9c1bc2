// The folders for spam and for good mail. Their tokens are collected during a pass, and reach the files at its end.
#include <cstring>

#include "modules/teaching/teaching.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "tasks/training/commands.h"

namespace training {

// A mail that gives no tokens counts as handled.
HRESULT CPFCommands::Learn(const std::string& handler, const Mail& mail, Lesson& lesson) {
  com::Ptr<IStream> content;
  const HRESULT opened = mail.open_content(handler, &content);
  if (!content) return opened;

  char* tokens = nullptr;
  ULONG length = 0;
  Attempt(log_, handler + ": failed to generate tokens with bayesian preprocessor[0x%X]",
          [&] { com::Check(tokengen_.Generate(content.get(), &tokens, &length, StreamOption::kStream, true)); });
  if (!tokens) return S_OK;
  const bool is_noted = NoteDown(lesson, tokens);
  if (is_noted) {
    Attempt(log_, handler + ": ExtractTokens failed[0x%X, %s]",
            [&] { com::Check(lesson.collected.ExtractTokens(tokens, length)); });
  }
  tokengen_.FreeBuffer(tokens, length);
  return is_noted ? S_OK : kCannotStoreNow;
}

HRESULT CPFCommands::BayesianFlush() {
  if (road_.logs_flush_borders) log_.Info("BayesianFlush: >>");
  const bool is_saved = Save(spam_) && Save(ham_);
  if (road_.logs_flush_borders) log_.Info("BayesianFlush: <<");
  return is_saved ? S_OK : E_FAIL;
}

// A copy is saved, so that after a failure the tokens are still there, and nothing else is.
bool CPFCommands::Save(Lesson& lesson) {
  if (lesson.collected.Empty()) {
    log_.Info("BayesianFlush: no %s tokens to save", lesson.kind);
    return true;
  }
  try {
    Spamcore::CSpamFilter copy = lesson.collected;
    teaching::AddToTokenFile(&copy, lesson.file, [](std::u16string_view) {});
  } catch (const _com_error& error) {
    if (error.Error() == teaching::kTokenFileLocked) {
      log_.Error("BayesianFlush: failed to lock %stokfile[%S], winerr[%ld]", lesson.kind, lesson.file,
                 sys::LastError());
    } else {
      log_.Error("BayesianFlush: failed to update %stokfile[%S][0x%X, %S]", lesson.kind, lesson.file, error.Error(),
                 com::ReasonOf(error));
    }
    return false;
  }
  sys::DeleteFile(NotesOf(lesson));
  lesson.collected.ClearTokens();
  needs_refresh_ = true;
  return true;
}

// The mails whose tokens have not reached their file yet, as texts that end in a zero. The mails themselves have left
// their folder, so should the task end before that, the next one has only these.
std::string CPFCommands::NotesOf(const Lesson& lesson) const {
  return sys::JoinPath(text::ToUtf8(host_.application_folder),
                       text::Format("Data/%s.%s.unsaved", road_.log_name, lesson.kind));
}

// False when the mail has to wait.
bool CPFCommands::NoteDown(const Lesson& lesson, const char* text) const {
  const sys::OpenOptions options = {
      .disposition = sys::Disposition::kOpenAlways, .write = true, .append = true, .mode = sys::kGroupFile};
  sys::File notes;
  if (notes.Open(NotesOf(lesson), options)) {
    const std::optional<ULONGLONG> size = notes.Size();
    if (size && notes.Write(text, std::strlen(text) + 1)) return true;
    if (size) notes.SetSize(*size);  // half a text would spoil the next one
  }
  log_.Warning("NoteDown: %s tokens cannot be kept now, winerr[%ld]", lesson.kind, sys::LastError());
  return false;
}

void CPFCommands::TakeUpNotes(Lesson& lesson) {
  const std::string notes = sys::ReadWholeFile(NotesOf(lesson)).value_or("");
  for (size_t begin = 0, end; (end = notes.find('\0', begin)) != notes.npos; begin = end + 1) {
    lesson.collected.ExtractTokens(notes.data() + begin, ULONG(end - begin));
  }
}

}  // namespace training
