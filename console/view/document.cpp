/*
 * Shows pages of Markdown or HTML and passes on their links. Show splits an address such as
 * guide.md#setup, has Load fetch the file if it is not the present one, and scrolls to the
 * heading. Markdown is formatted block by block after loading, whereas HTML takes its look from
 * the style sheet set in the constructor. Pictures are asked for through loadResource. A clicked
 * link goes to the browser if it is on the web, and otherwise to the callback follow.
 */
#include "console/view/document.h"

#include <QAbstractTextDocumentLayout>
#include <QFile>
#include <QPainter>
#include <QRegularExpression>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextTable>

#include "console/view/icons.h"
#include "console/view/parts.h"
#include "console/view/texts.h"
#include "platform/ui/address.h"

namespace view {
namespace {

constexpr int kPageMargin = 32;    // pixels
constexpr int kLongestLine = 112;  // characters

// For pages in HTML. Qt takes no size for an h1 or h2 from a style sheet.
constexpr char kStyleSheet[] = R"(
  .title { font-size: %1pt; font-weight: bold; margin-bottom: 6px }
  .heading { font-size: %2pt; font-weight: bold; margin-top: 20px; margin-bottom: 8px }
  a { color: %3; text-decoration: none }
  p { margin: 0; line-height: 120% }
  .muted { color: %4 }
  td { padding-right: 14px }
  .steps { margin-top: 4px; border-collapse: collapse }
  .steps td { border-top: 1px solid %5; padding-top: 9px; padding-bottom: 8px; vertical-align: middle }
)";

// A path that begins with a slash is tried on disk first. Otherwise, or if that fails, the last
// part of the name is looked up in the library, so help/a.md is found as a.md.
std::optional<QByteArray> Read(const QString& file) {
  if (QFile on_disk(file); file.startsWith(u'/') && on_disk.open(QFile::ReadOnly)) return on_disk.readAll();
  const std::string name = file.section(u'/', -1).toStdString();
  if (!Library().HasFile(name)) return std::nullopt;
  const std::string_view bytes = Library().File(name);
  return QByteArray(bytes.data(), qsizetype(bytes.size()));
}

// As links name a heading.
QString Slug(const QString& heading) {
  // What's new? becomes whats-new: signs go first, then blanks turn into hyphens.
  static const QRegularExpression kSigns("[^\\w -]");
  return heading.toLower().remove(kSigns).trimmed().replace(u' ', u'-');
}

QColor Shaded() {
  return Mix(QPalette().base().color(), ColourOf(Tone::kText), 0.05);
}

bool IsCode(const QTextBlock& block) {
  // The property counts by being there, whatever language it names. SetParagraph also asks about
  // the block after the last, which is not valid.
  return block.isValid() && block.blockFormat().hasProperty(QTextFormat::BlockCodeLanguage);
}

void SetCharacters(const QTextBlock& block, double size) {
  // Gathered first, because setting a format can split or join the fragments that the loop walks
  // over.
  std::vector<std::tuple<int, int, QTextCharFormat>> changes;
  const int level = block.blockFormat().headingLevel();
  for (auto part = block.begin(); !part.atEnd(); ++part) {
    QTextCharFormat format = part.fragment().charFormat();
    if (level) {
      format.clearProperty(QTextFormat::FontSizeAdjustment);
      // With text of 10 points, headings get 16, 12 and, from the third level on, 10.5.
      format.setFontPointSize(size * (level == 1 ? 1.6 : level == 2 ? 1.2 : 1.05));
    } else if (IsCode(block) || format.fontFixedPitch() || format.hasProperty(QTextFormat::FontFamilies)) {
      format.setFontFamilies({"monospace"});
      format.setFontPointSize(size * 0.95);
      // Only code within a line is shaded here; whole blocks of code get their shade from
      // SetParagraph.
      if (!IsCode(block)) format.setBackground(Shaded());
    }
    if (format.isAnchor()) format.setForeground(ColourOf(Tone::kAccent));
    changes.emplace_back(part.fragment().position(), part.fragment().length(), format);
  }
  QTextCursor cursor(block);
  for (const auto& [position, length, format] : changes) {
    cursor.setPosition(position);
    cursor.setPosition(position + length, QTextCursor::KeepAnchor);
    cursor.setCharFormat(format);
  }
}

void SetParagraph(const QTextBlock& block) {
  QTextCursor cursor(block);
  QTextBlockFormat format = block.blockFormat();
  const bool has_picture = block.text().contains(QChar::ObjectReplacementCharacter);
  format.setLineHeight(Lines(0.3), has_picture ? QTextBlockFormat::SingleHeight : QTextBlockFormat::LineDistanceHeight);
  format.setTopMargin(format.headingLevel() > 1 ? Lines(1.3) : 0);
  format.setBottomMargin(cursor.currentTable() ? 0 : Lines(block.textList() ? 0.45 : 0.7));
  if (IsCode(block)) {
    format.setBackground(Shaded());
    format.setNonBreakableLines(false);
    format.setTextIndent(kSpacing);
    format.setLineHeight(0, QTextBlockFormat::SingleHeight);
    // Each line of code is a block of its own, so just the last one gets room below, or gaps would
    // part the lines.
    format.setBottomMargin(IsCode(block.next()) ? 0 : Lines(0.9));
  }
  cursor.setBlockFormat(format);
}

// Of a table that follows lines of code, Qt begins the first cell with an empty line, and forgets that it is a heading.
void MendFirstCell(const QTextTableCell& cell) {
  QTextCursor cursor = cell.firstCursorPosition();
  // A cell that is empty altogether stays as it is; only an empty first line with something after
  // it is removed.
  if (!cursor.block().text().isEmpty() || cursor == cell.lastCursorPosition()) return;
  cursor.deleteChar();
  cursor.setPosition(cell.lastPosition(), QTextCursor::KeepAnchor);
  QTextCharFormat bold;
  bold.setFontWeight(QFont::Bold);
  cursor.mergeCharFormat(bold);
}

void SetTable(QTextTable& table) {
  MendFirstCell(table.cellAt(0, 0));
  QTextTableFormat format = table.format();
  format.setBorder(0);
  format.setBorderCollapse(true);
  format.setCellSpacing(0);
  format.setCellPadding(6);
  format.setTopMargin(Lines(0.5));
  format.setBottomMargin(Lines(0.5));
  format.setWidth(QTextLength(QTextLength::PercentageLength, 100));
  table.setFormat(format);
  for (int row = 0; row < table.rows(); ++row) {
    for (int column = 0; column < table.columns(); ++column) {
      QTextTableCell cell = table.cellAt(row, column);
      // This is a copy, which takes effect through setFormat below.
      QTextTableCellFormat look = cell.format().toTableCellFormat();
      look.setTopPadding(9);
      look.setBottomPadding(5);
      look.setBottomBorder(1);
      look.setBottomBorderStyle(QTextFrameFormat::BorderStyle_Solid);
      look.setBottomBorderBrush(ColourOf(Tone::kLine));
      if (row == 0) look.setBackground(Shaded());
      cell.setFormat(look);
    }
  }
}

QImage Tile(const QString& icon, int size, qreal ratio) {
  QImage tile(QSize(size, size) * ratio, QImage::Format_ARGB32_Premultiplied);
  // Set before the painter begins, so that it draws in logical units: a size of 40 at a ratio of 2
  // has 80 pixels a side and is still painted as 40.
  tile.setDevicePixelRatio(ratio);
  tile.fill(Qt::transparent);
  QPainter painter(&tile);
  PaintTile(painter, {0, 0, size, size}, Icon(icon.toStdString(), Tone::kAccent));
  return tile;
}

QString StyleSheet(double size) {
  return QString(kStyleSheet)
      .arg(size * 1.6)
      .arg(size * 1.2)
      .arg(ColourOf(Tone::kAccent).name(), ColourOf(Tone::kMuted).name(), ColourOf(Tone::kLine).name());
}

// Qt's own setting of Markdown is cramped.
void SetForReading(QTextDocument& document) {
  QTextCursor whole(&document);
  // One edit block for all changes spares Qt a new layout after each of them.
  whole.beginEditBlock();
  for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
    SetParagraph(block);
    SetCharacters(block, document.defaultFont().pointSizeF());
  }
  // Tables come after the loop over the blocks, since mending a first cell takes a block away.
  for (QTextFrame* const frame : document.rootFrame()->childFrames()) {
    if (auto* const table = qobject_cast<QTextTable*>(frame)) SetTable(*table);
  }
  whole.endEditBlock();
}

}  // namespace

Document::Document() {
  setFrameShape(QFrame::NoFrame);
  // Otherwise Qt would load a clicked page by itself, past Show and Load.
  setOpenLinks(false);
  document()->setUndoRedoEnabled(false);
  document()->setDocumentMargin(kPageMargin);
  document()->setIndentWidth(kIndent);
  document()->setDefaultStyleSheet(StyleSheet(font().pointSizeF()));
  connect(this, &QTextBrowser::anchorClicked, this, [this](const QUrl& link) {
    const QString address = QUrl::fromPercentEncoding(link.toEncoded());
    if (IsOnTheWeb(address)) return OpenInBrowser(link.toString(QUrl::FullyEncoded));
    // A link within the page, such as #setup, gets the present file put before it, so the receiver
    // has a full address.
    follow(address.startsWith(u'#') ? file_ + address : address);
  });
}

bool Document::Show(const QString& address) {
  // An address without a file, or with the present one, just scrolls.
  if (const QString file = address.section(u'#', 0, 0); !file.isEmpty() && file != file_) Load(file);
  heading_ = address.section(u'#', 1);
  verticalScrollBar()->setValue(0);
  return is_there_ && (heading_.isEmpty() || ScrollToHeading());
}

void Document::Load(const QString& file) {
  // Kept even if the file can't be read: showing it again then leaves the message in place and
  // still returns false.
  file_ = file;
  const std::optional<QByteArray> bytes = Read(file);
  is_there_ = bytes.has_value();
  // The format at the caret of the former page would otherwise carry over into the new one.
  setCurrentCharFormat({});
  if (!bytes) return setPlainText(Say(Word::kUnreadable, file.toStdU16String()));
  if (!file.endsWith(".md")) return setHtml(QString::fromUtf8(*bytes));
  setMarkdown(QString::fromUtf8(*bytes));
  SetForReading(*document());
}

bool Document::ScrollToHeading() {
  for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
    // If several headings have the same slug, the first is taken.
    if (!block.blockFormat().headingLevel() || Slug(block.text()) != heading_) continue;
    const QAbstractTextDocumentLayout& layout = *document()->documentLayout();
    // Right after loading, the scroll bar may still have an older range and would cut the value
    // off. A page of 3000 pixels in a viewport of 600 needs 2400.
    verticalScrollBar()->setMaximum(std::max(0, int(layout.documentSize().height()) - viewport()->height()));
    verticalScrollBar()->setValue(int(layout.blockBoundingRect(block).top()) - kMargin);
    return true;
  }
  return false;
}

QVariant Document::loadResource(int, const QUrl& name) {
  const qreal ratio = devicePixelRatioF();
  if (name.scheme() == "icon") return Tile(name.path(), Lines(name.hasFragment() ? 3.8 : 2.5), ratio);
  QImage picture = QImage::fromData(Read(name.fileName()).value_or(QByteArray()));
  if (picture.isNull()) return {};
  // Wide pictures shrink and small ones are never enlarged. If 80 characters take 560 pixels and
  // the ratio is 2, a width of 2000 becomes 1120, shown as 560.
  picture = picture.scaledToWidth(std::min(picture.width(), int(Characters(80) * ratio)), Qt::SmoothTransformation);
  picture.setDevicePixelRatio(ratio);
  return picture;
}

void Document::resizeEvent(QResizeEvent* event) {
  // What is left beside the longest line. At a width of 1200, with 784 for 112 characters and 64
  // for margins, 352 are spare, and a viewport as wide wraps at 848. A remainder of up to one
  // margin is not worth a fixed width.
  const int spare = std::max(0, width() - 2 * kPageMargin - Characters(kLongestLine));
  setLineWrapColumnOrWidth(viewport()->width() - spare);
  setLineWrapMode(spare > kPageMargin ? FixedPixelWidth : WidgetWidth);
  QTextBrowser::resizeEvent(event);
}

bool IsOnTheWeb(const QString& address) {
  return ui::MayOpenAddress(address.toStdU16String());
}

void OpenInBrowser(const QString& address) {
  const std::u16string text = address.toStdU16String();
  // The address is checked here as well, whoever calls. One that is refused and one that fails to
  // open end in the same box.
  if (ui::MayOpenAddress(text) && ui::host().OpenAddress(text)) return;
  ui::host().ShowBox(MessageOf(Word::kNoBrowser, ui::Icon::kWarning, text));
}

}  // namespace view
