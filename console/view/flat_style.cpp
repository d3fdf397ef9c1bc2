/*
 * Paints the program's widgets by wrapping Qt's Fusion style and replacing chosen parts of it. The
 * three draw overrides choose a painter by element and pass other elements on to Fusion, while the
 * rect, size and metric overrides start mostly from Fusion's values and add the room that the
 * painters count on. Options and widget properties decide how a control looks, so painting keeps
 * nothing between calls. The one piece of state is whether Alt is down: an event filter on the
 * application sets it, and the style hint for mnemonics reads it.
 */
#include "console/view/flat_style.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>
#include <QWidget>

#include "console/view/icons.h"
#include "console/view/look.h"

namespace view {
namespace {

// In pixels. The slider handle and the room for a menu button's arrow use it too.
constexpr int kBox = 16;  // of a check box or a radio button

// With several flags in the mask, it is true only when they are all set.
bool Has(const QStyleOption& option, QStyle::State state) {
  return (option.state & state) == state;
}

// A null widget and a property that was never set both count as false.
bool Is(const QWidget* widget, const char* property) {
  return widget && widget->property(property).toBool();
}

bool IsOn(const QStyleOption& option) {
  return Has(option, QStyle::State_Enabled);
}

// Being disabled goes before having the focus.
QColor BorderOf(const QStyleOption& option) {
  if (!IsOn(option)) return ColourOf(Tone::kLine);
  return ColourOf(Has(option, QStyle::State_HasFocus) ? Tone::kAccent : Tone::kBorder);
}

QColor AccentOf(const QStyleOption& option) {
  return ColourOf(IsOn(option) ? Tone::kAccent : Tone::kBorder);
}

// Darker under the pointer, and still more when pressed.
QColor Touched(const QColor& colour, const QStyleOption& option) {
  if (!IsOn(option)) return colour;
  // Sunken is tested first, because a button pressed with the mouse is under the pointer as well
  // and would otherwise get the weaker shade.
  const double share = Has(option, QStyle::State_Sunken) ? 0.14 : Has(option, QStyle::State_MouseOver) ? 0.06 : 0;
  return Mix(colour, ColourOf(Tone::kText), share);
}

bool StandsOut(const QStyleOption& option, const QWidget* widget) {
  // The cast gives null for an option of another kind, so only push buttons can stand out. A
  // disabled one loses its fill and looks like the rest.
  const auto* const button = qstyleoption_cast<const QStyleOptionButton*>(&option);
  if (!button || !IsOn(option)) return false;
  return (button->features & QStyleOptionButton::DefaultButton) || Is(widget, kProminent);
}

void PaintSign(QPainter& painter, const QRect& room, const char* name, int size, Tone tone, bool is_on = true) {
  // Centred whatever the shape of the room: a sign of 14 in a room of 20 by 30 starts 3 from the
  // left and 8 from the top.
  const QRect place = QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, {size, size}, room);
  Icon(name, tone).paint(&painter, place, Qt::AlignCenter, is_on ? QIcon::Normal : QIcon::Disabled);
}

void PaintButton(const QStyleOption& option, QPainter& painter, const QWidget* widget) {
  const bool stands_out = StandsOut(option, widget);
  const QColor fill = Touched(stands_out ? ColourOf(Tone::kAccent) : option.palette.button().color(), option);
  // A filled button has its fill as border too, so that no edge shows around the colour.
  PaintBox(painter, option.rect, fill, stands_out ? fill : BorderOf(option));
  if (IsOn(option) && Has(option, QStyle::State_HasFocus)) {
    // The second box thickens the border of a plain button. On a filled one it is a ring two
    // pixels in, in the colour for signs on the accent, since accent on accent would not show. The
    // radius shrinks with the inset, which keeps both curves parallel.
    const int inset = stands_out ? 2 : 1;
    PaintBox(painter, option.rect.adjusted(inset, inset, -inset, -inset), {},
             ColourOf(stands_out ? Tone::kOnAccent : Tone::kAccent), kRadius - inset);
  }
}

void PaintTick(const QStyleOption& option, QPainter& painter, bool is_round) {
  const QRect box = QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, {kBox, kBox}, option.rect);
  // Half of the side makes a circle of the square.
  const double radius = is_round ? kBox / 2.0 : 3;
  if (!Has(option, QStyle::State_On)) {
    const QColor border = IsOn(option) ? ColourOf(Tone::kMuted) : ColourOf(Tone::kBorder);
    return PaintBox(painter, box, Touched(option.palette.base().color(), option), border, radius);
  }
  PaintBox(painter, box, Touched(AccentOf(option), option), {}, radius);
  // 5 off each side of 16 leaves a dot of 6, which a radius of 3 makes round.
  if (is_round) return PaintBox(painter, box.adjusted(5, 5, -5, -5), ColourOf(Tone::kOnAccent), {}, 3);
  PaintSign(painter, box, "tick", kBox - 2, Tone::kOnAccent);
}

void PaintTab(const QStyleOption& option, QPainter& painter) {
  const bool is_chosen = Has(option, QStyle::State_Selected);
  if (!is_chosen && !Has(option, QStyle::State_MouseOver)) return;
  // QRect::bottom() is the last row inside the rectangle, so the line covers the lowest three
  // rows. In a tab 100 wide and 40 high at 0, 0 it starts at 8, 37 and is 84 wide.
  const QRect line(option.rect.left() + 8, option.rect.bottom() - 2, option.rect.width() - 16, 3);
  PaintBox(painter, line, ColourOf(is_chosen ? Tone::kAccent : Tone::kBorder), {}, 1.5);
}

void PaintSidebarRow(const QStyleOption& option, QPainter& painter, const QWidget& sidebar) {
  // A pixel off the top and the bottom leaves two between neighbouring rows, and the right end
  // stops short of the edge of the list.
  const QRect row = option.rect.adjusted(0, 1, -kSpacing, -1);
  if (Has(option, QStyle::State_Selected)) {
    // The border shows that the keyboard works on this list; the fill alone marks the chosen row
    // when the focus is elsewhere.
    PaintBox(painter, row, option.palette.highlight().color(), sidebar.hasFocus() ? ColourOf(Tone::kAccent) : QColor());
  } else if (Has(option, QStyle::State_MouseOver)) {
    PaintBox(painter, row, Touched(option.palette.window().color(), option), {});
  }
}

void PaintHeader(const QStyleOption& option, QPainter& painter) {
  painter.fillRect(option.rect, option.palette.base());
  // Moving the top down by the height less one leaves a strip one pixel high along the bottom.
  painter.fillRect(option.rect.adjusted(0, option.rect.height() - 1, 0, 0), ColourOf(Tone::kLine));
  const auto* const header = qstyleoption_cast<const QStyleOptionHeader*>(&option);
  // The last section and a lone one have no neighbour to the right, so they get no divider.
  if (header && (header->position == header->Beginning || header->position == header->Middle)) {
    painter.fillRect(option.rect.adjusted(option.rect.width() - 1, 6, 0, -6), ColourOf(Tone::kLine));
  }
}

class FlatStyle final : public QProxyStyle {
 public:
  // The application object must exist before the style is made. Its filter sees key events
  // whichever widget they go to.
  FlatStyle() : QProxyStyle("Fusion") { qApp->installEventFilter(this); }

  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
    switch (element) {
      case PE_PanelButtonCommand:
        return PaintButton(*option, *painter, widget);
      case PE_PanelButtonTool:
        // Either flag is enough here, unlike in Has(), which would ask for both. At rest a tool
        // button has no panel.
        if (option->state & (State_MouseOver | State_Sunken)) {
          PaintBox(*painter, option->rect, Touched(option->palette.window().color(), *option), {});
        }
        return;
      case PE_PanelLineEdit:
        // A line width of 0 means an edit without a frame, such as the one inside a combo box or
        // spin box. The box around it has drawn the border already, and a second would show inside
        // it.
        if (const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option); frame && frame->lineWidth > 0) {
          const QBrush ground = Has(*option, State_ReadOnly) ? option->palette.window() : option->palette.base();
          PaintBox(*painter, option->rect, ground.color(), BorderOf(*option));
        } else if (widget && widget->autoFillBackground()) {
          painter->fillRect(option->rect, option->palette.base());
        }
        return;
      case PE_Frame:
        return PaintBox(*painter, option->rect, {}, BorderOf(*option), 2);
      case PE_FrameFocusRect:
        // Push buttons draw their own ring in PaintButton, and item views mark the row instead.
        // Other widgets get the frame only once the focus has moved by keyboard.
        if (Has(*option, State_KeyboardFocusChange) && widget && !widget->inherits("QPushButton") &&
            !widget->inherits("QAbstractItemView")) {
          PaintBox(*painter, option->rect, {}, ColourOf(Tone::kAccent), 3);
        }
        return;
      case PE_IndicatorCheckBox:
      case PE_IndicatorItemViewItemCheck:
      case PE_IndicatorRadioButton:
        return PaintTick(*option, *painter, element == PE_IndicatorRadioButton);
      case PE_IndicatorBranch:
        // Items without children get nothing, so the tree shows no connecting lines.
        if (!Has(*option, State_Children)) return;
        return PaintSign(*painter, option->rect, Has(*option, State_Open) ? "chevron-down" : "chevron-right", 14,
                         Tone::kMuted);
      case PE_IndicatorArrowDown:
        return PaintSign(*painter, option->rect, "chevron-down", 14, Tone::kText, IsOn(*option));
      case PE_IndicatorHeaderArrow: {
        // QHeaderView sends SortDown for ascending order, so an ascending column points up and a
        // descending one down.
        const bool is_down =
            static_cast<const QStyleOptionHeader*>(option)->sortIndicator == QStyleOptionHeader::SortUp;
        return PaintSign(*painter, option->rect, is_down ? "chevron-down" : "chevron-up", 14, Tone::kMuted);
      }
      case PE_PanelItemViewRow:
      case PE_PanelItemViewItem:
        if (!Is(widget, kSidebar)) return QProxyStyle::drawPrimitive(element, option, painter, widget);
        // Qt asks for the row and for the item separately. Only the item is painted, as Fusion's
        // row background would show around the rounded box.
        if (element == PE_PanelItemViewItem) PaintSidebarRow(*option, *painter, *widget);
        return;
      case PE_PanelScrollAreaCorner:
        return painter->fillRect(option->rect, option->palette.base());
      // Left empty on purpose: Fusion would draw a line under the tabs and frames in the status
      // bar.
      case PE_FrameTabBarBase:
      case PE_FrameStatusBarItem:
        return;
      default:
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
  }

  void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                   const QWidget* widget) const override {
    switch (element) {
      case CE_PushButtonLabel: {
        // The option is const and shared with the caller, so the changes go into a copy. The cast
        // relies on Qt sending this type of option with this element.
        QStyleOptionButton label = *static_cast<const QStyleOptionButton*>(option);
        if (StandsOut(*option, widget)) label.palette.setColor(QPalette::ButtonText, ColourOf(Tone::kOnAccent));
        if (Is(widget, kOpensMenu)) {
          // The text gives up the 16 pixels that sizeFromContents added for the arrow. A label
          // from 0 to 99 then ends at 83, and the arrow is centred in the 16 pixels from 77 on.
          label.rect.adjust(0, 0, -kBox, 0);
          PaintSign(*painter, QRect(label.rect.right() - 6, label.rect.top(), kBox, label.rect.height()),
                    "chevron-down", 14, Tone::kText, IsOn(*option));
        }
        // The space widens the gap between icon and text; without both there is no gap to widen.
        if (!label.icon.isNull() && !label.text.isEmpty()) label.text.prepend(u' ');
        return QProxyStyle::drawControl(element, &label, painter, widget);
      }
      case CE_ToolButtonLabel: {
        QStyleOptionToolButton label = *static_cast<const QStyleOptionToolButton*>(option);
        // With other button styles the icon stays where Fusion puts it.
        if (label.toolButtonStyle == Qt::ToolButtonTextBesideIcon) {
          label.rect.adjust(6, 0, 0, 0);
          label.text.prepend(u' ');
        }
        return QProxyStyle::drawControl(element, &label, painter, widget);
      }
      case CE_TabBarTabShape:
        return PaintTab(*option, *painter);
      case CE_HeaderSection:
      case CE_HeaderEmptyArea:
        return PaintHeader(*option, *painter);
      case CE_ProgressBarGroove:
        return PaintBox(*painter, option->rect, ColourOf(Tone::kLine), {}, 4);
      case CE_ProgressBarContents: {
        QStyleOptionProgressBar bar = *static_cast<const QStyleOptionProgressBar*>(option);
        bar.palette.setColor(QPalette::Highlight, AccentOf(bar));
        // Equal ends mean a bar that is busy without a known length. Fusion animates it, and the
        // division below would be by zero.
        if (bar.maximum == bar.minimum) return QProxyStyle::drawControl(element, &bar, painter, widget);
        // Counting in double keeps the fraction: 10 of 0 to 50 in a bar 200 wide gives 40, where a
        // whole-number quotient would give 0.
        bar.rect.setWidth(int(double(bar.rect.width()) * (bar.progress - bar.minimum) / (bar.maximum - bar.minimum)));
        return PaintBox(*painter, bar.rect, AccentOf(bar), {}, 4);
      }
      case CE_Splitter:
        return painter->fillRect(option->rect, ColourOf(Tone::kLine));
      case CE_ToolBar:
      case CE_MenuBarEmptyArea:
        return;
      case CE_MenuBarItem:
        if (Has(*option, State_Selected)) PaintBox(*painter, option->rect, option->palette.highlight().color(), {});
        // This skips Fusion on purpose. Fusion would paint its own background over the rounded
        // box, while QCommonStyle draws just the label.
        return QCommonStyle::drawControl(element, option, painter, widget);
      default:
        QProxyStyle::drawControl(element, option, painter, widget);
    }
  }

  void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                          const QWidget* widget) const override {
    // Goes through the override below, so painting uses the same places as the layout and the
    // mouse.
    const auto part = [&](SubControl which) { return subControlRect(control, option, which, widget); };
    switch (control) {
      case CC_ComboBox:
        PaintBox(*painter, option->rect, option->palette.base().color(), BorderOf(*option));
        // Moved a little inwards, away from the border.
        return PaintSign(*painter, part(SC_ComboBoxArrow).translated(-3, 0), "chevron-down", 14, Tone::kText,
                         IsOn(*option));
      case CC_SpinBox:
        PaintBox(*painter, option->rect, option->palette.base().color(), BorderOf(*option));
        PaintSign(*painter, part(SC_SpinBoxUp).translated(-1, 1), "chevron-up", 12, Tone::kText, IsOn(*option));
        return PaintSign(*painter, part(SC_SpinBoxDown).translated(-1, -1), "chevron-down", 12, Tone::kText,
                         IsOn(*option));
      case CC_ScrollBar: {
        painter->fillRect(option->rect, option->palette.base());
        const QColor colour = ColourOf(Has(*option, State_MouseOver) ? Tone::kMuted : Tone::kBorder);
        // 3 off both sides of the 12 that PM_ScrollBarExtent gives leaves a bar 6 thick, and the
        // radius of 3 rounds its ends fully.
        return PaintBox(*painter, part(SC_ScrollBarSlider).adjusted(3, 3, -3, -3), colour, {}, 3);
      }
      case CC_Slider:
        return PaintSlider(*qstyleoption_cast<const QStyleOptionSlider*>(option), *painter, part(SC_SliderHandle));
      default:
        QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
  }

  QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                       const QWidget* widget) const override {
    const QRect place = QProxyStyle::subControlRect(control, option, part, widget);
    const bool is_text = (control == CC_ComboBox && part == SC_ComboBoxEditField) ||
                         (control == CC_SpinBox && part == SC_SpinBoxEditField);
    // Only the left edge moves, so the text starts further in and its end stays clear of the
    // arrow.
    return is_text ? place.adjusted(4, 0, 0, 0) : place;
  }

  QRect subElementRect(SubElement element, const QStyleOption* option, const QWidget* widget) const override {
    const QRect place = QProxyStyle::subElementRect(element, option, widget);
    const auto* const frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
    // Only an edit with a frame gets this room. One inside a combo box or spin box has been moved
    // by subControlRect already and would be indented twice.
    return element == SE_LineEditContents && frame && frame->lineWidth > 0 ? place.adjusted(5, 0, -5, 0) : place;
  }

  QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                         const QWidget* widget) const override {
    const QSize size = QProxyStyle::sizeFromContents(type, option, contents, widget);
    // One height for buttons and fields, so that they line up in a row. It follows the font: a
    // text height of 17 gives 31.
    const int height = option ? option->fontMetrics.height() + 14 : 0;
    switch (type) {
      case CT_PushButton:
        // The minimum keeps a button with a very short caption from becoming a tiny target.
        return {std::max(contents.width() + 28 + (Is(widget, kOpensMenu) ? kBox : 0), Characters(11)), height};
      case CT_LineEdit:
      case CT_ComboBox:
      case CT_SpinBox:
        return {size.width() + 10, height};
      case CT_HeaderSection:
      case CT_ItemViewItem:
        // The larger of the two, so that an item of several lines keeps its height.
        return {size.width() + 8, std::max(size.height(), height - 2)};
      case CT_TabBarTab:
        return {size.width(), height + 10};
      case CT_ToolButton:
        return size + QSize(10, 6);
      case CT_MenuBarItem:
        return size + QSize(4, 6);
      case CT_MenuItem:
        // Low items, such as separators, stay as they are; more height would tear the menu apart.
        return size + QSize(0, size.height() > 12 ? 6 : 0);
      default:
        return size;
    }
  }

  int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
    switch (metric) {
      case PM_IndicatorWidth:
      case PM_IndicatorHeight:
      case PM_ExclusiveIndicatorWidth:
      case PM_ExclusiveIndicatorHeight:
      case PM_SliderLength:
      case PM_SliderThickness:
        return kBox;
      case PM_CheckBoxLabelSpacing:
      case PM_RadioButtonLabelSpacing:
        // The label of a check box or radio button thus starts at kIndent, which is also where the
        // form puts the controls that depend on it.
        return kIndent - kBox;
      case PM_SmallIconSize:
      case PM_ListViewIconSize:
      case PM_ButtonIconSize:
      case PM_ToolBarIconSize:
        return Lines(1.2);
      case PM_MenuBarHMargin:
      case PM_ToolBarItemMargin:
        return 4;
      case PM_FocusFrameHMargin:
        // Item views take this as the margin beside the text of a cell, which needs more room than
        // a focus frame does.
        return widget && widget->inherits("QAbstractItemView") ? 5 : 2;
      case PM_ScrollBarExtent:
        return 12;
      case PM_HeaderMargin:
        return 6;
      // As wide as the line that CE_Splitter fills in.
      case PM_SplitterWidth:
        return 1;
      default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
  }

  int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                QStyleHintReturn* result) const override {
    switch (hint) {
      case SH_UnderlineShortcut:
        // Menus underline their mnemonics regardless, as there the letters work without Alt.
        return is_alt_down_ || (widget && widget->inherits("QMenu"));
      case SH_Slider_AbsoluteSetButtons:  // a click on a level chooses it
        return Qt::LeftButton;
      // Turned off together. Without the popup hint, the list of a combo box drops below the box
      // instead of covering it.
      case SH_DialogButtonBox_ButtonsHaveIcons:
      case SH_ComboBox_Popup:
      case SH_EtchDisabledText:
      case SH_ItemView_ActivateItemOnSingleClick:
        return false;
      default:
        return QProxyStyle::styleHint(hint, option, widget, result);
    }
  }

 private:
  // With a dot for each level.
  static void PaintSlider(const QStyleOptionSlider& option, QPainter& painter, const QRect& handle) {
    // The centre of a handle 16 high is its row 7, so the groove takes rows 6 to 9, with six above
    // and six below.
    QRect groove(option.rect.left(), handle.center().y() - 1, option.rect.width(), 4);
    PaintBox(painter, groove, ColourOf(Tone::kBorder), {}, 2);
    // The same groove is painted again up to the middle of the handle, in the accent colour.
    groove.setRight(handle.center().x());
    PaintBox(painter, groove, AccentOf(option), {}, 2);
    // The middle of the handle travels the width less one handle. With a width of 116, a handle of
    // 16 and levels 0 to 4, the room is 100, and the dot of level 1 lies 8 + 25 = 33 from the
    // left, just where the handle's middle stops.
    const int room = option.rect.width() - handle.width();
    for (int level = option.minimum; level <= option.maximum; ++level) {
      const int way = sliderPositionFromValue(option.minimum, option.maximum, level, room);
      QRect dot(0, 0, 10, 10);
      dot.moveCenter({option.rect.left() + handle.width() / 2 + way, groove.center().y()});
      PaintBox(painter, dot, level <= option.sliderPosition ? AccentOf(option) : ColourOf(Tone::kBorder), {}, 5);
    }
    // Painted after the dots, so that it covers the one it stands on.
    PaintBox(painter, handle, AccentOf(option), {}, kBox / 2.0);
    // The ring is what the light middle leaves of the handle: 16 less 2 on both sides is 12, and
    // with the focus 6 remains, which makes the ring thicker.
    const int ring = Has(option, State_HasFocus) ? 5 : 2;
    PaintBox(painter, handle.adjusted(ring, ring, -ring, -ring), option.palette.base().color(), {}, kBox / 2.0 - ring);
  }

  // Mnemonics are underlined while Alt is held.
  bool eventFilter(QObject*, QEvent* event) override {
    const bool is_key = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    const bool is_alt = is_key && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Alt;
    // Losing the window counts as letting go. After Alt+Tab the release goes to another window,
    // and the underlines would stay.
    if (!is_alt && event->type() != QEvent::WindowDeactivate) return false;
    const bool is_down = event->type() == QEvent::KeyPress;
    // Only a change repaints, since a held key repeats its press and one press can pass through
    // the filter several times.
    if (std::exchange(is_alt_down_, is_down) != is_down) {
      for (QWidget* const widget : QApplication::allWidgets()) widget->update();
    }
    // The event is only watched; returning true would keep Alt from the menus.
    return false;
  }

  bool is_alt_down_ = false;
};

}  // namespace

// Belongs to the caller until handed on; QApplication::setStyle, for one, takes ownership.
QStyle* NewFlatStyle() {
  return new FlatStyle;
}

}  // namespace view
