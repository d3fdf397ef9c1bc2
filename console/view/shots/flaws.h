// What a glance at a window would find wrong with its layout.
#pragma once

#include <QStringList>

#include "platform/ui/dialog.h"

class QWidget;

namespace view {

// Widgets that overlap or are cut off, and the controls of `dialog`, which may be null, that aren't there.
QStringList FindLayoutFlaws(const QWidget& window, const ui::Dialog* dialog, bool may_scroll);

}  // namespace view
