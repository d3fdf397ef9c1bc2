/*
 * Gives the application its style, palette and icon, and supplies the colours, labels and measures
 * from which views are built. ApplyLook chooses between two sets of colours and turns one into the
 * QPalette. ColourOf later tells from that palette which set is in use, so nothing else has to be
 * remembered, but its answers fit only after ApplyLook. The measures follow the application's
 * font.
 */
#include "console/view/look.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QLabel>
#include <QPainter>

#include "console/view/flat_style.h"
#include "console/view/icons.h"
#include "console/view/texts.h"

namespace view {
namespace {

// Plain RGB without alpha, which QColor ignores when made from a QRgb. The initialisers below
// depend on the order of these fields.
struct Colours {
  QRgb window, base, button, text, muted, accent, on_accent, success, warning, error;
};
constexpr Colours kLight = {0xF5F6F8, 0xFFFFFF, 0xFFFFFF, 0x1C2330, 0x596375,
                            0x1F62D0, 0xFFFFFF, 0x1A7F45, 0xA86400, 0xC62F2F};
constexpr Colours kDark = {0x24272E, 0x1B1D23, 0x33373F, 0xE6E9EF, 0xA3ABBA,
                           0x74A9FF, 0x10151F, 0x5CC98A, 0xF0B54D, 0xFF8078};

// Compares the window with its text rather than with a fixed limit, so it works for a foreign
// palette as well as for the two made here.
bool IsDark(const QPalette& palette) {
  return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

// GNOME and others tell it only here, unless a package for the theme is installed.
bool PrefersDark() {
  constexpr int kLongestWait = 500, kDark = 1;
  QDBusMessage question = QDBusMessage::createMethodCall(
      "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "Read");
  question << "org.freedesktop.appearance"
           << "color-scheme";
  // Blocks for at most half a second. A failed call leaves an error text or nothing as the first
  // argument, and neither passes the check of the type below. The answer can be a variant within a
  // variant, hence the loop.
  QVariant answer = QDBusConnection::sessionBus().call(question, QDBus::Block, kLongestWait).arguments().value(0);
  while (answer.canConvert<QDBusVariant>()) answer = answer.value<QDBusVariant>().variant();
  return answer.typeId() == QMetaType::UInt && answer.toInt() == kDark;
}

QPalette PaletteOf(const Colours& colours) {
  QPalette palette(QColor(colours.button), QColor(colours.window));
  palette.setColor(QPalette::Base, colours.base);
  palette.setColor(QPalette::AlternateBase, Mix(colours.base, colours.text, 0.04));
  palette.setColor(QPalette::ToolTipBase, colours.base);
  // A pale highlight, a fifth of the accent over the base, on which the ordinary text colour stays
  // readable; HighlightedText is therefore the same as Text.
  palette.setColor(QPalette::Highlight, Mix(colours.base, colours.accent, 0.2));
  palette.setColor(QPalette::Link, colours.accent);
  palette.setColor(QPalette::LinkVisited, colours.accent);
  for (const QPalette::ColorRole role :
       {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::HighlightedText, QPalette::ToolTipText}) {
    palette.setColor(role, colours.text);
  }
  palette.setColor(QPalette::PlaceholderText, colours.muted);
  for (const QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::Link,
                                         QPalette::HighlightedText, QPalette::PlaceholderText}) {
    // These come after the general colours, because setColor without a group sets the disabled one
    // too and would overwrite them.
    palette.setColor(QPalette::Disabled, role, Mix(colours.window, colours.text, 0.42));
  }
  palette.setColor(QPalette::Disabled, QPalette::Base, colours.window);
  palette.setColor(QPalette::Disabled, QPalette::Button, colours.window);
  palette.setColor(QPalette::Disabled, QPalette::Highlight, Mix(colours.window, colours.text, 0.08));
  return palette;
}

class Rule final : public QWidget {
 public:
  Rule() { setFixedHeight(1); }

 private:
  void paintEvent(QPaintEvent*) override { QPainter(this).fillRect(rect(), ColourOf(Tone::kLine)); }
};

}  // namespace

void ApplyLook(Shade shade) {
  // Must be settled before setPalette below replaces the palette that IsDark reads. The desktop is
  // asked over D-Bus only if its palette isn't dark already, which saves the wait.
  const bool is_dark =
      shade == Shade::kOfTheDesktop ? IsDark(QApplication::palette()) || PrefersDark() : shade == Shade::kDark;
  QApplication::setApplicationDisplayName(Say(Word::kProduct));
  QApplication::setStyle(NewFlatStyle());
  QApplication::setPalette(PaletteOf(is_dark ? kDark : kLight));
  QApplication::setWindowIcon(Icon("quillon", Tone::kAccent));
}

QColor ColourOf(Tone tone) {
  const Colours& colours = IsDark(QApplication::palette()) ? kDark : kLight;
  switch (tone) {
    case Tone::kText:
      return colours.text;
    case Tone::kMuted:
      return colours.muted;
    case Tone::kAccent:
      return colours.accent;
    case Tone::kOnAccent:
      return colours.on_accent;
    case Tone::kSuccess:
      return colours.success;
    case Tone::kWarning:
      return colours.warning;
    case Tone::kError:
      return colours.error;
    case Tone::kLine:
      return Mix(colours.window, colours.text, 0.11);
    // Leaves the switch for the return at the end, which also gives every path a value.
    case Tone::kBorder:
      break;
  }
  return Mix(colours.window, colours.text, 0.26);
}

// `share` runs from 0, all ground, to 1, all colour. Adding 0.5 rounds to the nearest: for red
// from 245 to 28 at 0.11, 221.13 + 0.5 is cut to 221.
QColor Mix(const QColor& ground, const QColor& colour, double share) {
  const auto between = [share](int from, int to) { return int(from + (to - from) * share + 0.5); };
  return {between(ground.red(), colour.red()), between(ground.green(), colour.green()),
          between(ground.blue(), colour.blue())};
}

// An invalid colour leaves out the fill or the border. The painter gets its own pen, brush and
// hints back.
void PaintBox(QPainter& painter, const QRectF& box, const QColor& fill, const QColor& border, double radius) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(border.isValid() ? QPen(border) : QPen(Qt::NoPen));
  painter.setBrush(fill.isValid() ? QBrush(fill) : QBrush());
  // A pen one unit wide is drawn half to each side of its path. Moved in by 0.5, the border of a
  // box from 0 to 10 covers 0 to 1 and 9 to 10: sharp, and within the box.
  painter.drawRoundedRect(border.isValid() ? box.adjusted(0.5, 0.5, -0.5, -0.5) : box, radius, radius);
  painter.restore();
}

QLabel* NewLabel(const QString& text, TextRole role) {
  auto* const label = new QLabel;
  // Otherwise Qt would guess, and text that looks like markup would be rendered as such.
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  label->setText(text);
  // PaletteOf puts the muted colour into this role, so the label follows the palette without a
  // colour of its own.
  if (role == TextRole::kMuted) label->setForegroundRole(QPalette::PlaceholderText);
  if (role == TextRole::kHeading || role == TextRole::kTitle) {
    QFont font = label->font();
    font.setBold(true);
    if (role == TextRole::kTitle) font.setPointSizeF(font.pointSizeF() * 1.6);
    label->setFont(font);
  }
  return label;
}

void SetParagraphs(QLabel& label, const QString& text) {
  QString html;
  // Without the carriage returns, "\r\n\r\n" parts paragraphs as "\n\n" does:
  // "One\r\n\r\nTwo\nThree" gives two, the second with a line break. Empty parts would only add
  // gaps.
  for (const QString& paragraph : QString(text).remove(u'\r').split("\n\n", Qt::SkipEmptyParts)) {
    // The margin is filled in before the text is appended, so a "%1" in the paragraph stays as it
    // is. The escaping keeps its "<" and "&" from being read as markup.
    html += QString("<p style='line-height:120%; white-space:pre-wrap; margin:%1px 0 0 0'>")
                .arg(html.isEmpty() ? 0 : kSpacing) +
            paragraph.toHtmlEscaped().replace(u'\n', "<br>") + "</p>";
  }
  label.setTextFormat(Qt::RichText);
  label.setText(html);
}

QWidget* NewRule() {
  return new Rule;
}

int Lines(double count) {
  return int(QFontMetricsF(QApplication::font()).height() * count);
}

// A line of text and 12 pixels of room: a font 17.6 high gives 17 + 12 = 29.
int RowHeight() {
  return Lines(1) + 12;
}

// Measured by the letter x, so it is an estimate for mixed text and not a limit on its length.
int Characters(double count) {
  return int(QFontMetricsF(QApplication::font()).horizontalAdvance(u'x') * count);
}

}  // namespace view
