#include "analysis/histview/figures_panel.h"

#include <QBoxLayout>
#include <QHeaderView>
#include <QMouseEvent>

#include "frame/controls.h"
#include "frame/value_format.h"
#include "platform/numbers.h"

namespace qelora::histview {
namespace {

constexpr struct {
  const char* name;
  const char* description;
} kRows[] = {
    {"мат.ожидание", "Математическое ожидание\nm = sum[1..N](x(i))/N"},
    {"ст.отклонение", "Стандартное отклонение\nsgm = sqrt((sum[1..N](x(i)-m)^2)/N)"},
    {"дисперсия", "Дисперсия\nD = sum[1..N](x(i)-m)^2)/N = sgm^2"},
    {"ассиметрия", "Ассиметрия\nA = sum[1..N](x(i)-m)^3/(N*sgm^3)"},
    {"эксцесс", "Эксцесс\nE = sum[1..N](x(i)-m)^4/(N*sgm^4)-3"},
    {"пик-фактор", "Пик-фактор\nPF = (R/2)/sgm"},
    {"поле рассеяния", "Поле рассеяния\nR = last - fisrt"},
    {"центр рассеяния", "Центр рассеяния\nmR = (last + first)/2"},
    {"откл.нормального", "Отклонение от нормального распределения\nDG = sum[1..N](|x(i)-G(i)|/G(i))*100%"},
    {"откл.гармонич.", "Отклонение от гармонического распределения\nDH = sum[1..N](|x(i)-H(i)|/H(i))*100%"},
    {"откл.хи-квадрат", "Отклонение от распределения ХИ-квадрат\nDX2 = sum[1..N](|x(i)-X2(i)|/X2(i))*100%"},
    {"откл.файл", "Отклонение от заданного файла\nDF = sum[1..N](|x(i)-F(i)|/F(i))*100%"},
    {"энтропия", "Энтропия\nH = -sum[1..N](p(i)*ln(p(i)))"},
    {"энтр.коэф.кач.", "Энтропийный коэффициент качества\nKH = e^H/sqrt(2*pi*e*D)"},
};

/// From the one to the other the figures are ratios; the others have the channel's unit.
constexpr int kAsymmetryRow = 3;
constexpr int kPeakFactorRow = 5;

}  // namespace

FiguresPanel::FiguresPanel() {
  constexpr int kDescriptionLines = 4;
  constexpr int kRowPadding = 4;
  for (const auto& row : kRows) table_->AppendRow({row.name, " "});
  table_->horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
  table_->verticalHeader()->setMinimumSectionSize(1);
  table_->verticalHeader()->setDefaultSectionSize(fontMetrics().height() + kRowPadding);
  table_->viewport()->installEventFilter(this);
  description_->setWordWrap(true);
  description_->setAlignment(Qt::AlignTop);
  description_->setFixedHeight(kDescriptionLines * fontMetrics().lineSpacing());

  auto* column = new QVBoxLayout(this);
  column->setContentsMargins(4, 2, 2, 2);
  column->addWidget(frame::Named(table_, "table"), 1);
  column->addWidget(frame::Named(visible_part, "visible_part"));
  column->addWidget(frame::Named(description_, "description"));
  setFixedWidth(fontMetrics().horizontalAdvance("  DX2 = sum[1..N](|x(i)-X2(i)|/X2(i))*100%     "));
}

void FiguresPanel::Show(const Distribution& result) {
  if (result.samples == 0) {
    for (int row = 0; row < table_->rowCount(); ++row) table_->SetText(row, 1, " ");
    return;
  }
  int row = 0;
  const auto show = [&](const QString& text) { table_->SetText(row++, 1, text); };
  const auto number = [](double value) { return platform::FormatNumber(u"%7.2f", value); };
  for (const double figure : result.Figures()) {
    const bool is_ratio = row >= kAsymmetryRow && row <= kPeakFactorRow;
    show(is_ratio ? number(figure) : frame::SixDigits(figure));
  }
  for (int curve = 0; curve < kCurveCount; ++curve) {
    show(result.curves[curve].empty() ? " " : number(result.comparisons.deviations_per_cent[curve]) + '%');
  }
  if (result.curves[kNormal].empty()) return;
  show(number(result.comparisons.entropy));
  show(number(result.comparisons.entropy_quality));
}

bool FiguresPanel::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::MouseButtonPress) {
    const int row = table_->rowAt(static_cast<QMouseEvent*>(event)->position().toPoint().y());
    description_->setText(row >= 0 ? kRows[row].description : "");
  }
  return false;
}

}  // namespace qelora::histview
