#include <QAbstractButton>
#include <QColorDialog>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QSignalSpy>
#include <QTabWidget>
#include <array>
#include <cmath>

#include "activex/glchart/tests/chart_fixture.h"
#include "support/wait.h"

namespace qelora::glchart {
namespace {

class GlchartSheet : public Glchart {
 protected:
  void SetUp() override {
    chart_.SetNumber(2);
    chart_.SetNarrowspec(1);
    Load(1000, [](int i) { return i % 2 ? 10 : 1000; });
    Show();
  }

  QDialog* Sheet() { return chart_.findChild<QDialog*>({}, Qt::FindDirectChildrenOnly); }
  void Open() { QTest::mouseClick(&chart_, Qt::RightButton); }

  template <typename Widget>
  Widget* Find(const QString& text, QWidget* parent = nullptr) {
    for (Widget* widget : (parent ? parent : Sheet())->findChildren<Widget*>()) {
      if (widget->property("text") == text || widget->property("title") == text) return widget;
    }
    throw std::runtime_error("not on the sheet: " + text.toStdString());
  }

  void Press(const QString& text, QWidget* parent = nullptr) { Find<QAbstractButton>(text, parent)->click(); }
  void ChooseScale(const QString& group, const QString& scale) { Press(scale, Find<QGroupBox>(group)); }

  QLineEdit* Edit(const QString& label) { return qobject_cast<QLineEdit*>(Find<QLabel>(label)->buddy()); }
  void Type(const QString& label, const QString& text) {
    Edit(label)->selectAll();
    QTest::keyClicks(Edit(label), text);
  }
};

TEST_F(GlchartSheet, ApplyDeliversEveryPageAndCancelNothing) {
  QSignalSpy modified(&chart_, &CGlchartCtrl::Modify);
  chart_.PutChnText("Норма", 1);
  chart_.SetPx(77);
  for (const char* button : {"Отменить", "Применить"}) {
    EXPECT_EQ(Block().Valid[1], 0);
    EXPECT_EQ(modified.count(), 0);
    Open();
    Sheet()->findChild<QComboBox*>()->setCurrentText("Норма");
    Press("Отображать график");
    Press("Точки");
    Press("С заполнением");
    Press("Знакопеременное");
    Type("Толщина линий графика (от 1 до 5)", "9");
    Press("Вертикальная");
    Type("Нижняя", "-2,5");
    Type("Размер шрифта (от 8 до 30)", "14");
    qobject_cast<QAbstractButton*>(Find<QLabel>("Фон")->buddy())->click();
    auto* colors = Sheet()->findChild<QColorDialog*>();
    colors->setCurrentColor(Qt::blue);
    colors->accept();
    Press("Показать надпись");
    Sheet()->findChild<QPlainTextEdit*>()->setPlainText("Стенд 2\nОпыт 5");
    Press(button);
  }
  EXPECT_EQ(modified.count(), 1);
  const GraphBlock block = Block();
  EXPECT_EQ(std::tuple(block.Valid[1], block.TypeFill[1], block.TypeGrf[1], block.LineWidth[1], block.LineWidth[0]),
            std::tuple(1, 1, FillBase::kZero, 5, 1));
  EXPECT_EQ(std::tuple(block.TypeLine, block.TypeAbs, block.FontSize, block.ClrFon, block.Px),
            std::tuple(LineType::kPoints, 12, 14, 0xFF0000U, 77));
  EXPECT_EQ(std::pair(chart_.Mathly(), chart_.Mathdy()), std::pair(-2.5, 4.5));
  EXPECT_GT(block.PlotTop, 40);
}

TEST_F(GlchartSheet, ARightLimitAtTheEndOfTheDataKeepsTheLeftOne) {
  Open();
  Type("Левая", "600");
  Type("Правая", "1000");
  Press("Применить");
  EXPECT_NEAR(chart_.Mathlx(), 600, 0.5);
  EXPECT_NEAR(chart_.Mathdx(), 400, 0.5);

  Open();
  ChooseScale("Горизонтальная шкала", "Логарифмическая");
  Type("Левая", "10");
  Type("Правая", "99999");
  Press("Применить");
  EXPECT_EQ(chart_.TypeXAxis(), 1);
  EXPECT_NEAR(Block().Mathlx, 1, 0.001);
  EXPECT_NEAR(Block().Mathdx, 2, 0.001);
}

TEST_F(GlchartSheet, ATextThatIsNoNumberLeavesTheOneFromBeforeIt) {
  Open();
  Sheet()->findChild<QTabWidget*>()->setCurrentIndex(1);
  Sheet()->activateWindow();
  ASSERT_TRUE(test::WaitFor([&] { return QApplication::activeWindow() == Sheet(); }));
  Edit("Правая")->setFocus();
  Type("Правая", "500");
  Edit("Левая")->setFocus();
  Type("Правая", "7x");
  Press("Применить");
  EXPECT_NEAR(chart_.Mathlx() + chart_.Mathdx(), 500, 0.5);
}

TEST_F(GlchartSheet, LimitsThatTheUserLeftAloneKeepAWindowThatTheHostHasMoved) {
  SetYWindow(20 * std::log10(0.01 / 0.001F), 120);
  Open();
  EXPECT_EQ(Edit("Нижняя")->text(), "20");
  EXPECT_EQ(Edit("Верхняя")->text(), "140");
  SetYWindow(30, 50);
  chart_.SetMathdx(500);
  Press("Применить");
  EXPECT_EQ(std::pair(chart_.Mathly(), chart_.Mathdy()), std::pair(30.0, 50.0));
  EXPECT_EQ(chart_.Mathdx(), 500);

  // Nor is an upper limit taken that lies below the lower one.
  Open();
  Type("Верхняя", "20");
  Press("Применить");
  EXPECT_EQ(std::pair(chart_.Mathly(), chart_.Mathdy()), std::pair(30.0, 50.0));
}

TEST_F(GlchartSheet, TheYWindowFollowsTheScaleOrIsFitted) {
  const struct {
    const char* scale;
    double start, span;
  } steps[] = {{"Логарифмическая", 0.8, 2.4},  // From -5, which has no logarithm.
               {"Децибельная", 136, 48},
               {"Равномерная", std::pow(10, 0.8), std::pow(10, 3.2) - std::pow(10, 0.8)}};
  SetYWindow(-5, 100);
  for (const auto& [scale, start, span] : steps) {
    Open();
    ChooseScale("Вертикальная шкала", scale);
    Press("Применить");
    EXPECT_NEAR(chart_.Mathly(), start, start * 1e-3) << scale;
    EXPECT_NEAR(chart_.Mathdy(), span, span * 1e-3) << scale;
  }
}

TEST_F(GlchartSheet, TheChosenLayoutOfExplicitCoordinatesStays) {
  chart_.SetAltCoords(1);
  chart_.AltC(Samples(1000, [](int i) { return i * i; }));
  Open();
  ChooseScale("Горизонтальная шкала", "Равномерная");
  Type("Левая", "100");
  Type("Правая", "2500");
  Press("Применить");
  EXPECT_EQ(Block().AltXMode, ExplicitLayout::kAtCoordinates);
  EXPECT_EQ(std::pair(chart_.Mathlx(), chart_.Mathdx()), std::pair(100.0, 2400.0));
}

TEST_F(GlchartSheet, AnEndOfTheWindowThatTheUserLeftAloneStays) {
  chart_.SetSize(120);
  chart_.SetXend(120);
  const auto ends = [this] { return std::array{Block().Mathlx, Block().Mathlx + Block().Mathdx}; };
  for (const bool has_bands : {false, true}) {
    chart_.SetAltCoords(has_bands);
    // Twelfths of an octave, which have more digits than the sheet shows.
    if (has_bands) chart_.AltC(Samples(121, [](int i) { return 20 * std::exp2(i / 12.0); }));
    for (const char* scale : {"Равномерная", "Логарифмическая", "1/n октавная"}) {
      for (const LineType line : {LineType::kSteps, LineType::kPolyline}) {
        chart_.SetTypeLine(static_cast<int>(line));
        Open();
        ChooseScale("Горизонтальная шкала", scale);
        Press("Применить");
        for (const int typed : {0, 1}) {
          SCOPED_TRACE(testing::Message()
                       << has_bands << ' ' << scale << ' ' << static_cast<int>(line) << ' ' << typed);
          chart_.ShowX(30.5, 71.5);
          const std::array before = ends();
          for (const double factor : {1.1, 1.2}) {
            Open();
            const char* limit = typed ? "Правая" : "Левая";
            Type(limit, QString::number(Edit(limit)->text().toDouble() * factor));
            Press("Применить");
            EXPECT_GT(ends()[typed], before[typed]);
            EXPECT_NEAR(ends()[1 - typed], before[1 - typed], 1e-9);
          }
        }
      }
    }
  }
  for (const char* labels : {"Логарифмическая", "1/n октавная"}) {
    chart_.ShowX(30.5, 71.5);
    Open();
    ChooseScale("Горизонтальная шкала", labels);
    Press("Применить");
    EXPECT_EQ(ends(), (std::array{30.5, 71.5})) << labels;
  }
}

TEST_F(GlchartSheet, ItOpensAsTheHostAllowsAndOnThePageLastUsed) {
  chart_.SetIsShowPropSheet(false);
  Open();
  EXPECT_EQ(Sheet(), nullptr);
  chart_.SetIsShowPropSheet(true);
  chart_.SetShowScalePropPage(0);
  Open();
  EXPECT_EQ(Sheet()->findChild<QTabWidget*>()->count(), 4);
  Sheet()->findChild<QTabWidget*>()->setCurrentIndex(2);
  ASSERT_TRUE(test::WaitFor([&] { return QApplication::activeWindow() == Sheet(); }));
  chart_.activateWindow();
  ASSERT_TRUE(test::WaitFor([&] { return !Sheet() || !Sheet()->isVisible(); }));
  Open();
  EXPECT_EQ(Sheet()->findChild<QTabWidget*>()->currentIndex(), 2);
}

}  // namespace
}  // namespace qelora::glchart
