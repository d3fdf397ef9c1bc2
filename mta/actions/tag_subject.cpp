// Marking a mail for its readers.
#include <algorithm>

#include "mime/mimeobj/mail_editing.h"
#include "mta/actions/debug_trace.h"
#include "mta/actions/mail_edits.h"
#include "mta/mail_parts.h"
#include "mta/module.h"
#include "mta/save_message.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"

namespace ACTIONSLIB {
namespace {

// The tag goes into the subject or into a field, never both. The reason can be in a field and in
// the subject at once.
struct Marks {
  std::u16string tag;
  std::u16string reason;
  bool are_in_fields = false;  // both, each in a header field of its own
  bool has_tag = false;        // in the subject
  bool is_tag_last = false;
  bool has_reason = false;  // in the subject
};

bool Read(IPropertyBag* bag, const char16_t* name, std::u16string_view label, com::Variant* value) {
  if (SUCCEEDED(bag->Read(name, value, nullptr))) return true;
  DebugTrace(u"[ACTIONSLIB::Act_TagSubject] error reading: %s", label);
  return false;
}

// Without the tag action its three properties may be missing, and the tag stays empty. The reason
// must be there in any case, even when it is not to be shown. One failed read gives nullopt,
// before anything in the mail has changed.
std::optional<Marks> ReadMarks(IPropertyBag* bag, DWORD actions) {
  com::Variant in_fields, position, tag, reason;
  const bool has_tag = actions & QLS_ACTION_TAG_SUBJECT;
  if (has_tag && (!Read(bag, QLS_ACTIONS_TAGSUBJECT_PROP_XHEADER, u"QLS_ACTIONS_TAGSUBJECT_PROP_XHEADER", &in_fields) ||
                  !Read(bag, QLS_ACTIONS_TAGSUBJECT_PROP_TAG_POS, u"QLS_ACTIONS_TAGSUBJECT_PROP_TAG_POS", &position) ||
                  !Read(bag, QLS_ACTIONS_TAGSUBJECT_PROP_TAG_TEXT, u"QLS_ACTIONS_TAGSUBJECT_PROP_TAG_TEXT", &tag))) {
    return std::nullopt;
  }
  if (!Read(bag, QLS_ACTIONS_PROP_BLOCK_REPORT, u"QLS_ACTIONS_TAGSUBJECT_PROP_BLOCK_REPORT", &reason)) {
    return std::nullopt;
  }
  const bool are_in_fields = has_tag && in_fields.lVal != 0;
  return Marks{.tag = tag.Text(),
               .reason = reason.Text(),
               .are_in_fields = are_in_fields,
               .has_tag = has_tag && !are_in_fields,
               .is_tag_last = has_tag && position.lVal != 0,
               .has_reason = bool(actions & QLS_ACTION_ADD_BLOCK_REPORT)};
}

void AddFields(IMimeEntity* mail, const Marks& marks) {
  com::Check(mail->AddHeader("X-ORVELQL-SPAM", marks.tag.c_str()));
  com::Check(mail->AddHeader("X-ORVELQL-SPAM-REASON", marks.reason.c_str()));
}

// From hello, the tag SPAM and the reason listed comes "[SPAM] - hello - listed", or "hello -
// [SPAM] - listed" with the tag last. The reason is put on after the tag and so ends the subject
// either way. An empty subject with the tag in front and no reason gives "[SPAM] - " and nothing
// behind it.
std::u16string Marked(std::u16string subject, const Marks& marks) {
  std::ranges::replace(subject, u'\0', u' ');  // it would end the text, and cut off the marks behind it
  if (marks.has_tag) {
    subject = marks.is_tag_last ? subject + u" - [" + marks.tag + u"]" : u"[" + marks.tag + u"] - " + subject;
  }
  return marks.has_reason ? subject + u" - " + marks.reason : subject;
}

// Of several subjects some mail programs show the first, and others the last.
void MarkSubject(IMimeEntity* mail, const Marks& marks) {
  com::Ptr<IHeaderCollection> subjects;
  LONG count = 0;
  com::Check(mail->GetHeader("Subject", subjects.Out()));
  // Without a collection the count stays 0, and a new subject is set. The loop below then has
  // nothing to do, so the new one is not marked twice.
  if (subjects) com::Check(subjects->get_Length(&count));
  if (count == 0) com::Check(mail->SetHeader("Subject", Marked(u"", marks).c_str()));
  for (LONG i = 0; i < count; ++i) {
    com::Ptr<IHeaderField> subject;
    com::Bstr value;
    com::Check(subjects->get_Item(i, subject.Out()));
    com::Check(subject->get_Value(value.Out()));
    com::Check(subject->put_Value(Marked(value.str(), marks).c_str()));
  }
}

// Runs a part of the work; what it raises is told and becomes its result.
template <class Body>
HRESULT Try(std::u16string_view what, Body body) {
  // Only _com_error is caught; other exceptions pass through.
  try {
    body();
    return S_OK;
  } catch (const _com_error& error) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Exception while updating %s [%#X]", what, error.Error());
    DebugTrace(u"[ACTIONSLIB::InvokeAction] [%s]", error.ErrorMessage());
    return error.Error();
  }
}

// Tells a failure and passes the result on.
HRESULT Tell(std::u16string_view format, HRESULT result) {
  if (FAILED(result)) DebugTrace(format, result);
  return result;
}

// The mail that a delivery report encloses.
HRESULT MarkReturnedMail(IMimeEntity* report, DWORD mime_context, const Marks& marks) {
  DebugTrace(u"[ACTIONSLIB::Act_TagSubject] processing embedded messages");
  const auto parts = Children(report);
  // The first part of this type is the only one that gets marks. A report without one needs no
  // further work.
  const auto part = std::find_if(parts.begin(), parts.end(),
                                 [](const auto& child) { return ContentTypeOf(child.get()) == u"message/rfc822"; });
  if (part == parts.end()) return S_OK;
  DebugTrace(u"[ACTIONSLIB::Act_TagSubject] found message/rfc822");

  com::Ptr<IUnknown> data;
  const HRESULT found = (*part)->GetData(data.Out());
  const auto stream = data.As<IStream>();
  // The report's own subject is marked by now, so a part without a stream is told in the trace and
  // does not count as a failure.
  if (!stream) {
    DebugTrace(u"[ACTIONSLIB::Act_TagSubject] ERROR GetData IStream[%#X]", found);
    return S_OK;
  }
  com::Ptr<IMimeMessage> message;
  HRESULT result = Tell(u"[ACTIONSLIB::Act_TagSubject] ERROR: failed CMimeMessage::Create (%#x)",
                        CreateMimeMessage(mime_context, message.Out()));
  if (FAILED(result)) return result;
  result = Tell(u"[ACTIONSLIB::Act_TagSubject] ERROR: failed CMimeMessage::Load (%#x)", message->Load(stream.get()));
  if (FAILED(result)) return result;

  const auto mail = message.As<IMimeEntity>();
  // A failure here is only traced, and what was marked until then is still saved.
  Try(u"embedded subject", [&] {
    if (marks.are_in_fields) AddFields(mail.get(), marks);
    MarkSubject(mail.get(), marks);
  });
  // The mail goes back into the stream of the part that it was read from, and so into the report.
  return Tell(u"[ACTIONSLIB::Act_TagSubject] ERROR: failed CMimeMessage::Save (%#x)",
              SaveMessage(message.get(), stream.get()));
}

HRESULT Mark(IMimeEntity* mail, IMailEditing& editing, const VARIANT& mime_context, const Marks& marks) {
  // With both marks in fields alone the work ends here, and the subject, an enclosed mail and the
  // wish for a receipt stay as they are.
  if (marks.are_in_fields) {
    AddFields(mail, marks);
    if (!marks.has_reason) return S_OK;
  }
  HRESULT result = Try(u"subject", [&] { MarkSubject(mail, marks); });
  if (SUCCEEDED(result) && IsDeliveryReport(mail)) {
    if (mime_context.vt == VT_EMPTY) {
      DebugTrace(u"[ACTIONSLIB::Act_TagSubject] ERROR: empty QLCHAN_ORVELMIME_CONTEXT");
      result = E_FAIL;
    } else {
      DebugTrace(u"[ACTIONSLIB::Act_TagSubject] orvelmime_ctx=%#x", mime_context.ulVal);
      result = MarkReturnedMail(mail, mime_context.ulVal, marks);
    }
  }
  // This runs also when a mark failed, since some of the subjects may have been changed already.
  com::Check(editing.RemoveHeaders("disposition-notification-to"));
  return result;
}

}  // namespace

// The header is split by hand, and the MIME object gets a small mail with nothing but the
// subjects, which it can parse. The marked lines are then put before the other fields and the
// untouched rest.
HRESULT TagUnreadable(IStream* mail, DWORD mime_context, const ActionConfig& config) {
  // has_reason stays false, so the reason is seen only when the marks go into fields.
  const Marks marks = {.tag = config.tag,
                       .reason = u"no program can read the mail",
                       .are_in_fields = config.is_tag_in_fields,
                       .has_tag = !config.is_tag_in_fields,
                       .is_tag_last = config.is_tag_last};
  constexpr size_t kMostOfSubjects = 10'000;  // no honest mail has more
  return com::Guard([&] {
    std::string text, subjects, others;
    com::Check(com::ReadAll(mail, &text));
    std::string_view rest = text;
    for (std::string* field = &others; !rest.empty() && rest[0] != '\r' && rest[0] != '\n';) {
      // A line keeps its line feed. Where the last one has none, find gives npos and the smaller
      // rest.size() - 1 counts: the five bytes "To: b" give 4 + 1, all of them. The loop's
      // condition keeps rest from being empty here, so the subtraction cannot wrap.
      const std::string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
      const bool is_subject = text::EqualNoCaseAscii(text::Trim(line.substr(0, line.find(':'))), "Subject");
      // A folded line goes where the field before it went, so no value is torn apart.
      if (line[0] != ' ' && line[0] != '\t') field = is_subject ? &subjects : &others;
      field->append(line);
      rest.remove_prefix(line.size());
    }
    com::Ptr<IMimeMessage> header;
    com::Check(CreateMimeMessage(mime_context, header.Out()));
    // Cleared subjects are gone from the result. Unless the marks go into fields, MarkSubject then
    // sets a new one.
    if (subjects.size() > kMostOfSubjects) subjects.clear();
    const com::Ptr<IStream> marked = com::NewMemoryStream(subjects + "\r\n");
    com::Check(header->Load(marked.get()));
    const auto entity = header.As<IMimeEntity>();
    marks.are_in_fields ? AddFields(entity.get(), marks) : MarkSubject(entity.get(), marks);
    com::Check(SaveMessage(header.get(), marked.get()));
    com::Check(com::ReadAll(marked.get(), &subjects));
    // This cuts off the blank line but keeps the line break of the last field, so that the other
    // fields can follow directly.
    subjects.resize(subjects.rfind("\r\n"));  // where a mail's body would begin
    const com::Ptr<IStream> tagged = com::NewTemporaryStream();
    for (const std::string_view part : {std::string_view(subjects), std::string_view(others), rest}) {
      com::Check(com::WriteAll(tagged.get(), part));
    }
    // The mail is overwritten only here, when the tagged text is complete; a failure before that
    // leaves it alone.
    return ReplaceContent(tagged.get(), mail);
  });
}

// The helpers raise _com_error for a failed call, and here it becomes a result.
HRESULT Act_TagSubject(IPropertyBag* bag, const VARIANT* channels, DWORD actions) {
  try {
    const auto marks = ReadMarks(bag, actions);
    com::Variant object;
    if (!marks || !Read(bag, QLS_ACTIONS_MAIL_ORVELMIME, u"QLS_ACTIONS_MAIL_ORVELMIME", &object)) return E_INVALIDARG;
    const auto mail = object.Object<IMimeEntity>();
    if (!mail) {
      return Tell(u"[ACTIONSLIB::Act_TagSubject] Failed to QueryInterface for IMimeEntity [%#X]", E_NOINTERFACE);
    }
    return Mark(mail.get(), *object.Object<IMailEditing>(), channels[QLCHAN_ORVELMIME_CONTEXT], *marks);
  } catch (const _com_error& error) {
    DebugTrace(u"[ACTIONSLIB::Act_TagSubject] Exception %s", error.ErrorMessage());
    return error.Error();
  }
}

}  // namespace ACTIONSLIB
