// The help: the pages of docs/, in a window of their own.
#pragma once

#include <QString>

class QWidget;

namespace view {

// `place` is as for a Document. Each owner has one help window, which can be used even while the owner is modal.
QWidget* ShowHelp(const QString& place, QWidget* owner);

}  // namespace view
