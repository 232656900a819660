#include <QAbstractButton>
#include <QColorDialog>
#include <QLineEdit>
#include <QTimer>

#include "activex/xychart/tests/xychart_fixture.h"

namespace qelora::xychart {
namespace {

class XychartSheet : public Xychart {
 protected:
  /// Opens the sheet by a right click; `user` has to close it.
  void WithSheet(const std::function<void()>& user) {
    QTimer::singleShot(0, &chart, user);
    QTest::mouseClick(&chart, Qt::RightButton, {}, {300, 200});
  }

  static void Press(const QString& caption) {
    for (auto* button : QApplication::activeModalWidget()->findChildren<QAbstractButton*>()) {
      if (button->text() == caption) return button->click();
    }
    ADD_FAILURE() << caption.toStdString();
  }

  static QLineEdit* Edit(const QString& tip) {
    const auto edits = QApplication::activeModalWidget()->findChildren<QLineEdit*>();
    return *std::ranges::find(edits, tip, &QLineEdit::toolTip);
  }

  static void Enter(const QString& tip, const QString& text) {
    Edit(tip)->selectAll();
    QTest::keyClicks(Edit(tip), text);
  }
};

TEST_F(XychartSheet, OkWithoutChangesChangesNothing) {
  chart.SetMathLX(1000.123F);
  chart.SetMathDX(0.0123F);
  for (const int lines : {1, 2, 4, 5}) {
    chart.SetTypeLine(lines);
    const QVariantMap before = chart.SaveProperties();
    WithSheet([] { Press("ОК"); });
    EXPECT_EQ(chart.SaveProperties(), before);
  }
}

TEST_F(XychartSheet, OkAppliesBoundsPlaneLinesAndColours) {
  WithSheet([] {
    Enter("Нижняя граница отображения графика по оси Z", "2,5");
    Enter("Верхняя граница отображения графика по оси Z", "-3");
    Enter("Верхняя граница отображения графика по оси T", "60");
    Enter("Верхняя граница отображения графика по оси Х", "1e400");
    Enter("Верхняя граница отображения графика по оси Y", "1e39");
    Press("XYZ");
    Press("Горизонтальные");
    Press("Легенда...");
    auto* picker = qobject_cast<QColorDialog*>(QApplication::activeModalWidget());
    picker->setCurrentColor(QColor(1, 2, 3));
    picker->accept();
    Press("ОК");
  });
  EXPECT_EQ(chart.MathLZSignal(), 2.5F);
  EXPECT_EQ(chart.MathDZSignal(), 0.1F);
  EXPECT_EQ(chart.MathDZ(), 60);
  EXPECT_EQ(chart.MathDX(), 1000);
  EXPECT_EQ(chart.MathDY(), 1000);
  EXPECT_EQ(chart.TypeCoord(), 16);
  EXPECT_EQ(chart.TypeLine(), 1);
  EXPECT_EQ(chart.ClrLeg(), 0x030201U);
  EXPECT_EQ(chart.ClrNum(), 0xFF0000U);
}

TEST_F(XychartSheet, CancelDropsWhatWasNotApplied) {
  WithSheet([] {
    Press("XY");
    Enter("Верхняя граница отображения графика по оси Y", "-600");
    Press("Применить");
    EXPECT_EQ(Edit("Верхняя граница отображения графика по оси Y")->text(), "-499.9");
    Press("YZT");
    Press("Отмена");
  });
  EXPECT_EQ(chart.TypeCoord(), 4);
}

TEST_F(XychartSheet, TheChartMayGoWhileAColourIsBeingChosen) {
  auto doomed = std::make_unique<CXychartCtrl>();
  QTimer::singleShot(0, [&] {
    QTimer::singleShot(0, [&] { doomed.reset(); });
    Press("Фон...");
  });
  doomed->ChangeProperties();
  EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
}

}  // namespace
}  // namespace qelora::xychart
