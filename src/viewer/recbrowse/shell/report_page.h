#pragma once

#include <QImage>
#include <QPrinter>
#include <QStringList>

namespace qelora::recbrowse {

inline constexpr char kCannotPrintText[] = "Не удалось напечатать отчёт";

/// Landscape on Letter paper.
void SetUpPrinter(QPrinter& printer);

/// Prints the one page of a report: the first lines of the description, the picture, and the time. False when the
/// printer or its file refuses.
bool PrintReport(QPrinter& printer, const QStringList& description, const QImage& picture);

}  // namespace qelora::recbrowse
