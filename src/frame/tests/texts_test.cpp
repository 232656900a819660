#include <QClipboard>
#include <QLabel>
#include <QMessageBox>
#include <QToolTip>

#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/glchart/glchart_ctrl.h"
#include "activex/grid/grid_ctrl.h"
#include "activex/heatplot/heatplot_ctrl.h"
#include "frame/controls.h"
#include "frame/plain_texts.h"
#include "frame/result_file.h"
#include "frame/value_format.h"

namespace qelora::frame {
namespace {

TEST(Digits, FollowRangeAndResolution) {
  const struct {
    double largest, resolution;
    int most;
    const char* conversion;
  } cases[] = {
      {10, 0.001f, kMeterDigits, "%5.4f"},    {180.1, 0.01, kMeterDigits, "%5.3f"},
      {10000, 0.3052, kMeterDigits, "%5.1f"}, {0.05, 1e-4f, kMeterDigits, "%6.5f"},
      {1e4, 1e-5, kMeterDigits, "%7.6f"},     {1.5e9, 7e-10, kMeterDigits, "%9.8f"},
      {1e9, 3e4, kMeterDigits, "%1.0f"},      {1e5, 500, kMeterDigits, "%5.0f"},
      {1, 1 / 25e3, kChartDigits, "%5.5f"},   {0, NAN, kMeterDigits, "%1.1f"},
  };
  for (const auto& c : cases) EXPECT_EQ(DigitsFor(c.largest, c.resolution, c.most).Conversion(), c.conversion);
}

TEST(FormatByMagnitude, AddsADecimalForEachDecade) {
  constexpr DecimalLadder kSigned{.top = 100, .fewest = 0, .most = 4};
  EXPECT_EQ(FormatByMagnitude(1234.5678, kSigned), "   1235");
  EXPECT_EQ(FormatByMagnitude(100, kSigned), "  100.0");
  EXPECT_EQ(FormatByMagnitude(0.5, kSigned), "  0.500");
  EXPECT_EQ(FormatByMagnitude(0, kSigned), " 0.0000");
  EXPECT_EQ(FormatByMagnitude(-50, kSigned), "-50.0000");
  EXPECT_EQ(FormatByMagnitude(-50, {.top = 1000, .fewest = 1, .most = 7, .by_magnitude = true}), "-50.000");
}

TEST(SixDigits, KeepTheirWidthWithoutAnExponent) {
  for (const auto& [value, text] : {std::pair(12345.678, "12345.7"),
                                    {-707.1, "-707.100"},
                                    {2.5e6, "2500000"},
                                    {0.00212137, "0.00212137"},
                                    {0, "0"}}) {
    EXPECT_EQ(SixDigits(value), text);
  }
}

TEST(ResultHeader, IsSixLinesWhateverTheTexts) {
  EXPECT_EQ(HeaderLines({"Спектр", "Вход %s", "две\r\nстроки", "", QDateTime({2024, 3, 7}, {9, 5, 1})}),
            "Спектр\nВход %s\nдве строки\n\nДата:   07-03-2024\nВремя:   9:05:01\n");
}

TEST(PlainTexts, NoLabelMessageBoxOrToolTipTakesANameForMarkup) {
  PlainTexts rule;
  QCoreApplication::instance()->installEventFilter(&rule);
  const QString name = "<img src='/dev/zero'>";
  QLabel label(name);
  label.show();
  QMessageBox box(QMessageBox::Warning, {}, name);
  box.setInformativeText(name);
  box.show();
  QToolTip::showText({1, 1}, name, &label);
  int labels = 0;
  for (const QWidget* widget : QApplication::allWidgets()) {
    const auto* shown = qobject_cast<const QLabel*>(widget);
    if (!shown || shown->text() != name) continue;
    EXPECT_EQ(shown->textFormat(), Qt::PlainText) << widget->metaObject()->className();
    ++labels;
  }
  EXPECT_EQ(labels, 4);
  QToolTip::hideText();
}

TEST(Controls, ClipboardGetsTheTextWithoutLeadingBlanks) {
  CopyTextToClipboard("   1.50 ", false);
  EXPECT_EQ(QGuiApplication::clipboard()->text(), "1.50 ");
}

TEST(Controls, GraphColorsReachEveryKindOfChart) {
  const auto background = [](QObject&& control, const char* property) {
    control.setProperty(property, 1u);
    ApplyGraphColors(&control);
    EXPECT_THAT(control.dynamicPropertyNames(), testing::IsEmpty()) << "a colour that the control does not have";
    return control.property(property).toUInt();
  };
  EXPECT_EQ(background(glchart::CGlchartCtrl(), "ClrFon"), 0xF0F0F0);
  EXPECT_EQ(background(grid::CGridCtrl(), "ClrFon"), 0xF0F0F0);
  EXPECT_EQ(background(colorbar::CColorbarCtrl(), "ClrFon"), 0xF0F0F0);
  EXPECT_EQ(background(activex::CHeatplotCtrl(), "BackColor"), 0xF0F0F0);
}

}  // namespace
}  // namespace qelora::frame
