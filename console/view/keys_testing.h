// Keys for a widget, as they come from the keyboard.
#pragma once

#include <QApplication>
#include <QKeyEvent>
#include <QWidget>

namespace view {

inline void Press(QWidget& widget, int key, Qt::KeyboardModifiers modifiers = {}, const QString& text = {}) {
  for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    QKeyEvent event(type, key, modifiers, text);
    QApplication::sendEvent(&widget, &event);
  }
}

inline void Type(QWidget& widget, const QString& text) {
  for (const QChar letter : text) Press(widget, letter.toUpper().unicode(), {}, letter);
}

}  // namespace view
