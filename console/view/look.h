// How the console looks: its style, its light and its dark palette, its margins and its kinds of text.
#pragma once

#include <QColor>
#include <QString>
#include <string_view>

class QLabel;
class QPainter;
class QRectF;
class QWidget;

namespace view {

// In pixels.
constexpr int kMargin = 20;    // around the content of a window
constexpr int kSpacing = 8;    // between two controls
constexpr int kGroupGap = 10;  // more above a heading
constexpr int kIndent = 24;    // of what depends on a switch: the width of its box
constexpr int kRadius = 5;
constexpr int kTitleBar = 48;  // what the desktop may add to a window's height

enum class Shade { kOfTheDesktop, kLight, kDark };
// Before the first window is made.
void ApplyLook(Shade shade = Shade::kOfTheDesktop);

enum class Tone { kText, kMuted, kAccent, kOnAccent, kSuccess, kWarning, kError, kLine, kBorder };
QColor ColourOf(Tone tone);
// So much of `colour` on `ground`.
QColor Mix(const QColor& ground, const QColor& colour, double share);
// A rounded box; a colour that isn't valid is left out.
void PaintBox(QPainter& painter, const QRectF& box, const QColor& fill, const QColor& border, double radius = kRadius);

enum class TextRole { kBody, kMuted, kHeading, kTitle };
// Shows plain text, and breaks it into lines.
QLabel* NewLabel(const QString& text, TextRole role = TextRole::kBody);
// Gives a label a longer plain text, with more room between its lines.
void SetParagraphs(QLabel& label, const QString& text);
QWidget* NewRule();
// Lines and average characters of the console's font, in pixels.
int Lines(double count);
int Characters(double count);
int RowHeight();  // of a list

inline QString ToQt(std::u16string_view text) {
  return QString(reinterpret_cast<const QChar*>(text.data()), qsizetype(text.size()));
}
inline QString ToQt(std::string_view utf8) {
  return QString::fromUtf8(utf8.data(), qsizetype(utf8.size()));
}

}  // namespace view
