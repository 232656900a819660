#pragma once

#include <QWidget>

#include "activex/glchart/sheet/sheet_values.h"

/// The pages of the settings sheet. Each stores every edit at once into the values it was made for.
namespace qelora::glchart {

QWidget* MakeCurvesPage(SheetValues& values);
QWidget* MakeGridPage(SheetValues& values);
QWidget* MakeColorsPage(SheetValues& values);
QWidget* MakeScalePage(SheetValues& values);
QWidget* MakeInscriptionPage(Inscription& inscription);

}  // namespace qelora::glchart
