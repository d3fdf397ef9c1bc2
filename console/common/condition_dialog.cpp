/*
 * Edits a condition as an ordered list of words, each joined to the one before it, and formats a
 * condition as text. The dialog works on terms_, a copy made when it opens; only OK writes it
 * back, and only with two or more terms. Adding, removing and moving all end in ShowTerms, which
 * frees the first term of its operator and fills the list anew, so that a row and its term share
 * one index.
 */
#include "console/common/condition_dialog.h"

#include "console/common/validation.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Field {
  kUp = 1044,
  kDown = 1054,
  kAdd = 1120,
  kRemove = 1121,
  kList = 4051,
  kJoiner = 4059,
  kWord = 4065,
  kGuide = 4072
};
enum Message {
  kTooFewTerms = 159,
  kTooShort = 160,
  kRemoveTerms = 161,
  kAnd = 649,
  kAndNot = 650,
  kOr = 651,
  kOrNot = 652,
  kFirstTerm = 653,
  kNot = 654,
  kOrNotMatchesMost = 664,
  kWordTwice = 689,
};

int JoinerText(const KeywordTerm& term) {
  if (term.joiner == keywords::kOr) return term.negated ? kOrNot : kOr;
  return term.negated ? kAndNot : kAnd;
}

// The reverse of JoinerText. kFirstTerm falls through to an OR without negation, which is how the
// first term is stored.
KeywordTerm TermOf(int joiner_text, std::u16string word) {
  return {.negated = joiner_text == kAndNot || joiner_text == kOrNot,
          .joiner = joiner_text == kAnd || joiner_text == kAndNot ? keywords::kAnd : keywords::kOr,
          .word = std::move(word)};
}

// Compares whole words without regard to case: "Or" gets quotes, "order" does not.
bool NeedsQuotes(std::u16string_view word) {
  return word.find(u' ') != word.npos ||
         std::ranges::any_of(std::array{u"and", u"not", u"or", u"if"},
                             [&](const char16_t* reserved) { return text::EqualNoCaseAscii(word, reserved); });
}

}  // namespace

std::u16string FormatKeywordCondition(const KeywordCondition& condition) {
  // With no operators around it, a single word may contain blanks without quotes. Only
  // HasOperatorWord decides here.
  if (condition.size() == 1) {
    const std::u16string& word = condition.front().word;
    return HasOperatorWord(word) ? u'"' + word + u'"' : word;
  }
  std::u16string shown;
  for (const KeywordTerm& term : condition) {
    // Compares places, not contents. The first term shows neither operator nor negation: "red" and
    // a negated "blue sky" joined by AND give red, the texts of kAnd and kNot, and "blue sky" in
    // quotes.
    if (&term != &condition.front()) {
      shown.append(u" ").append(ui::Text(term.joiner == keywords::kOr ? kOr : kAnd)).append(u" ");
      if (term.negated) shown.append(ui::Text(kNot)).append(u" ");
    }
    shown += NeedsQuotes(term.word) ? u'"' + term.word + u'"' : term.word;
  }
  return shown;
}

CKeywordConditionDlg::CKeywordConditionDlg(int label)
    : Dialog(4029),
      label_(label),
      list_(*this, kList,
            {.text = [](const Row& row, int column) { return column == 0 ? row.joiner : row.word; },
             .rules = {.sorting = ui::Sorting::kNoColumn, .typing = ui::Typing::kFindsNothing}}) {
  On(ui::Event::kChanged, {kWord}, [this] { UpdateControls(); });
  On(ui::Event::kSelectionChanged, {kList}, [this] { UpdateControls(); });
  On(ui::Event::kClicked, {kAdd}, [this] { AddTerm(); });
  On(ui::Event::kClicked, {kRemove}, [this] { OnRemove(); });
  // The selection is read unchecked, since UpdateControls enables Up only for a row above 0 and
  // Down only when a row follows. Row 2 moves up by Swap(1, 1) and down by Swap(2, 3).
  On(ui::Event::kClicked, {kUp}, [this] { Swap(*list_.first_selected() - 1, *list_.first_selected() - 1); });
  On(ui::Event::kClicked, {kDown}, [this] { Swap(*list_.first_selected(), *list_.first_selected() + 1); });
  OnKey(kList, ui::KeyCode::kDelete, [this] { OnRemove(); });
}

void CKeywordConditionDlg::OnInitDialog() {
  if (label_ != -1) Label(kGuide).SetText(ui::Text(label_));
  terms_ = condition;
  modified_ = false;
  ShowTerms();
  StartNextTerm();
}

// What is typed counts, also without Add.
void CKeywordConditionDlg::OnOK() {
  // Before the terms are counted, so that a second word still in the field is enough. When AddTerm
  // refuses, it has said why, and the dialog stays open.
  if (!TrimBlanks(Edit(kWord).text()).empty() && !AddTerm()) return;
  if (terms_.size() < 2) {
    Refuse(kTooFewTerms, kWord);
    return;
  }
  condition = terms_;
  EndDialog(ui::kOk);
}

bool CKeywordConditionDlg::AddTerm() {
  if (!TextsFit()) return false;
  const std::u16string word(TrimBlanks(Edit(kWord).text()));
  const int joiner = Combo(kJoiner).value().value();
  if (std::ssize(word) < min_word_length_) return Refuse(kTooShort, kWord, min_word_length_);
  // Only a warning; the term is still added if the checks below pass.
  if (joiner == kOrNot) ui::Warn(kOrNotMatchesMost);
  // Operators do not matter here: after "red", a negated "RED" is refused too.
  if (std::ranges::any_of(terms_, [&](const KeywordTerm& term) { return text::EqualNoCase(term.word, word); }))
    return Refuse(kWordTwice, kWord);
  if (!AgreesToStar(word)) return false;
  terms_.push_back(TermOf(joiner, word));
  modified_ = true;
  ShowTerms();
  list_.Select(terms_.size() - 1);
  StartNextTerm();
  return true;
}

void CKeywordConditionDlg::OnRemove() {
  if (list_.selected_count() == 0 || !ui::Ask(kRemoveTerms)) return;
  // From the end, because the list still shows the old rows: with rows 1 and 3 selected, erasing 3
  // first leaves 1 in its place.
  for (size_t row = terms_.size(); row-- > 0;) {
    if (list_.selected(row)) terms_.erase(terms_.begin() + row);
  }
  modified_ = true;
  ShowTerms();
  StartNextTerm();
}

// A term takes its operator along, but the first one has none to give.
void CKeywordConditionDlg::Swap(size_t upper, size_t selected) {
  // Needs a term at upper + 1. At the top only the words change places: "red" and a negated "blue"
  // become "blue" and a negated "red".
  upper == 0 ? std::swap(terms_[0].word, terms_[1].word) : std::swap(terms_[upper], terms_[upper + 1]);
  modified_ = true;
  ShowTerms();
  list_.Select(selected);
  list_.Focus();
}

void CKeywordConditionDlg::ShowTerms() {
  // Removing the first term or moving another may leave an operator in front. Without "red", a
  // negated "blue" becomes a plain one.
  if (!terms_.empty()) terms_.front() = TermOf(kFirstTerm, terms_.front().word);
  std::vector<Row> rows;
  for (const KeywordTerm& term : terms_)
    rows.push_back({ui::Text(rows.empty() ? kFirstTerm : JoinerText(term)), term.word});
  list_.Clear();
  list_.AddAll(std::move(rows));
}

void CKeywordConditionDlg::StartNextTerm() {
  std::vector<ui::ComboControl::Item> joiners;
  // Each item carries the id of its text, from which AddTerm makes the operator. For the first
  // term there is one item, and the box is disabled.
  for (const int joiner : terms_.empty() ? std::vector{kFirstTerm} : std::vector{kAnd, kAndNot, kOr, kOrNot})
    joiners.push_back({ui::Text(joiner), joiner});
  Combo(kJoiner).SetItems(std::move(joiners));
  Combo(kJoiner).Select(0);
  Combo(kJoiner).Enable(!terms_.empty());
  Edit(kWord).SetText(u"");
  Edit(kWord).Focus();
  UpdateControls();
}

void CKeywordConditionDlg::UpdateControls() {
  const std::optional<size_t> selected = list_.first_selected();
  Item(kAdd).Enable(!TrimBlanks(Edit(kWord).text()).empty());
  Item(kRemove).Enable(selected.has_value());
  Item(kUp).Enable(selected && *selected > 0);
  Item(kDown).Enable(selected && *selected + 1 < list_.size());
}

}  // namespace console
