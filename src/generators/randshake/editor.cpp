#include "generators/randshake/editor.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <algorithm>
#include <cmath>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "generators/common/control/generator.h"
#include "generators/common/control/motion.h"
#include "generators/randshake/density_chart.h"
#include "generators/randshake/numbered_table.h"
#include "platform/numbers.h"

namespace qelora::randshake {
namespace {

using platform::FormatNumber;

enum PointColumn { kPointFrequency = 1, kDensity, kUpperTolerance, kLowerTolerance };
enum ToneColumn { kFirstFrequency = 1, kSecondFrequency, kAmplitude, kSweepRate, kDisplacement };

constexpr auto kNumberCell = frame::CListCtrlEx::Editor::kNumber;

QGroupBox* NewGroup(const QString& title, std::initializer_list<QWidget*> controls) {
  auto* group = new QGroupBox(title);
  auto* layout = new QHBoxLayout(group);
  for (QWidget* control : controls) layout->addWidget(control);
  return group;
}

QGroupBox* NewTableGroup(const QString& title, QWidget* table, std::initializer_list<QWidget*> buttons) {
  auto* column = new QVBoxLayout;
  for (QWidget* button : buttons) column->addWidget(button);
  column->addStretch();
  auto* group = new QGroupBox(title);
  auto* layout = new QHBoxLayout(group);
  layout->addWidget(table, 1);
  layout->addLayout(column);
  return group;
}

}  // namespace

CRSXEditor::CRSXEditor(RandomProfile& profile, const shaker::SHAKERINFO& shaker, QWidget* parent)
    : QDialog(parent), profile_(profile), shaker_(shaker), rate_hz_(shaker::kInputRateHz), chart_(shaker::NewChart()) {
  setWindowTitle("Редактирование профиля виброиспытаний");
  SetUpDensityChart(*chart_, kCoarseFrequencyFormat);
  chart_->SetSize(Preview::kPoints);
  chart_->SetNumber(3);

  complaint_ = frame::Named(new QLabel, "complaint");
  apply_ = NewEditorButton(*this, "Применить", "apply_profile", [this] { StoreTables(); });
  auto* buttons = new QHBoxLayout;
  buttons->addWidget(complaint_, 1);
  buttons->addWidget(apply_);
  buttons->addWidget(NewEditorButton(*this, "Отменить", "revert_profile", [this] { reject(); }));

  auto* upper = new QHBoxLayout;
  upper->addWidget(chart_, 1);
  upper->addLayout(BuildSideColumn());
  auto* layout = new QVBoxLayout(this);
  layout->addLayout(upper, 4);
  layout->addWidget(BuildPointGroup(), 3);
  layout->addWidget(BuildToneGroup(), 2);
  layout->addLayout(buttons);
  resize(960, 760);
  LoadTables(rate_hz_);
}

void CRSXEditor::LoadTables(double rate_hz) {
  rate_hz_ = rate_hz;
  for (frame::CListCtrlEx* table : {points_, tones_}) {
    table->EndEdit();
    table->setRowCount(0);
  }
  for (const auto& [hz, density, upper_db, lower_db] : profile_.points) {
    AddNumberedRow(*points_, 1,
                   platform::FormatNumbers(u"%g %e %.1f %.1f", {hz, density, upper_db, lower_db}).split(' '));
  }
  for (const auto& [first_hz, second_hz, amplitude_g, rate] : profile_.tones) {
    AddNumberedRow(*tones_, 1,
                   platform::FormatNumbers(u"%g %g %g %g", {first_hz, second_hz, amplitude_g, rate}).split(' '));
  }
  (profile_.is_logarithmic ? logarithmic_ : linear_)->setChecked(true);
  FillLinesList();
  BuildPreview();
}

bool CRSXEditor::HasEdits() const {
  RandomProfile shown = profile_;
  FitToRate(shown, rate_hz_);
  return Tidied() != shown;
}

QLayout* CRSXEditor::BuildSideColumn() {
  linear_ = frame::Named(new QRadioButton("Лин."), "linear");
  logarithmic_ = frame::Named(new QRadioButton("Лог."), "logarithmic");
  rms_ = frame::Named(new QLabel, "profile_rms");
  required_rms_ = frame::Named(new QLineEdit, "required_rms");
  activex::RestrictToNumber(required_rms_, activex::Sign::kPositive);
  lines_ = frame::Named(new QComboBox, "lines");
  averages_ = frame::Named(new QComboBox, "profile_averages");
  averages_->setEnabled(false);
  for (QRadioButton* scale : {linear_, logarithmic_}) {
    connect(scale, &QRadioButton::clicked, this, &CRSXEditor::BuildPreview);
  }
  connect(required_rms_, &QLineEdit::editingFinished, this, &CRSXEditor::TakeRequiredRms);
  connect(lines_, &QComboBox::activated, this, &CRSXEditor::FillAveragesList);
  QPushButton* scale = NewEditorButton(*this, "Привести к уровню", "scale_profile", [this] { ScaleToRequiredRms(); });

  auto* column = new QVBoxLayout;
  column->addWidget(NewGroup("Развёртка", {linear_, logarithmic_}));
  column->addWidget(NewGroup("Суммарный интегральный уровень", {rms_}));
  column->addWidget(NewGroup("Требуемый интегральный уровень", {required_rms_, scale}));
  column->addWidget(NewGroup("Количество частотных полос", {lines_}));
  column->addWidget(NewGroup("Количество усреднений", {averages_}));
  column->addStretch();
  return column;
}

QWidget* CRSXEditor::BuildPointGroup() {
  points_ = shaker::NewTable({{"N", 30},
                              {"Частота, Гц", 80, kNumberCell},
                              {"Спектральная плотность мощности ускорения, g^2/Гц", 330, kNumberCell},
                              {"Допуск (+), дБ", 90, kNumberCell},
                              {"Допуск (-), дБ", 90, kNumberCell}},
                             "points");
  connect(points_, &frame::CListCtrlEx::CellEdited, this, &CRSXEditor::Validate);
  const auto add_row = [this] {
    const int rows = points_->rowCount();
    AddNumberedRow(*points_, 1, {rows == 0 ? "0" : points_->Text(rows - 1, kPointFrequency), "0", "3.0", "-3.0"});
    Validate();
  };
  const auto delete_row = [this] {
    DeleteNumberedRow(*points_, 1);
    Validate();
  };
  return NewTableGroup("Спектральная плотность мощности ускорения", points_,
                       {NewEditorButton(*this, "Добавить строку", "add_point", add_row),
                        NewEditorButton(*this, "Удалить строку", "delete_point", delete_row),
                        NewEditorButton(*this, "Построить", "build_preview", [this] { BuildPreview(); })});
}

QWidget* CRSXEditor::BuildToneGroup() {
  tones_ = shaker::NewTable({{"N", 30},
                             {"Частота 1, Гц", 120, kNumberCell},
                             {"Частота 2, Гц", 120, kNumberCell},
                             {"Виброускорение, g", 120, kNumberCell},
                             {"Скорость, окт/мин", 120, kNumberCell},
                             {"Перемещение, мм", 110}},
                            "tones");
  connect(tones_, &frame::CListCtrlEx::CellEdited, this, &CRSXEditor::Validate);
  // An empty cell could not be edited.
  const auto add_row = [this] { AddNumberedRow(*tones_, 1, {" ", " ", " ", "1.0"}); };
  return NewTableGroup(
      "Настройки генераторов синусоидальных колебаний для комбинированных испытаний", tones_,
      {NewEditorButton(*this, "Добавить строку", "add_tone", add_row),
       NewEditorButton(*this, "Удалить строку", "delete_tone", [this] { DeleteNumberedRow(*tones_, 1); })});
}

RandomProfile CRSXEditor::Edited() const {
  RandomProfile edited{.is_logarithmic = logarithmic_->isChecked(),
                       .lines = lines_->currentData().toInt(),
                       .stages = profile_.stages,
                       .averages = profile_.averages};
  for (int row = 0; row < points_->rowCount(); ++row) {
    edited.points.push_back({points_->Number(row, kPointFrequency), points_->Number(row, kDensity),
                             points_->Number(row, kUpperTolerance), points_->Number(row, kLowerTolerance)});
  }
  for (int row = 0; row < tones_->rowCount(); ++row) {
    edited.tones.push_back({tones_->Number(row, kFirstFrequency), tones_->Number(row, kSecondFrequency),
                            tones_->Number(row, kAmplitude), tones_->Number(row, kSweepRate)});
  }
  FitToRate(edited, rate_hz_);
  return edited;
}

RandomProfile CRSXEditor::Tidied() const {
  RandomProfile edited = Edited();
  std::erase_if(edited.tones, [](const SINUSINFO& tone) { return !(tone.amplitude_g > 0); });
  TidyTables(edited);
  return edited;
}

void CRSXEditor::StoreTables() {
  // The cell that was open until this click may have spoilt them.
  if (CheckBreakpoints(Edited())) return;
  profile_ = Tidied();
  accept();
}

void CRSXEditor::FillLinesList() {
  lines_->clear();
  for (const int lines : OfferedLines(rate_hz_)) {
    lines_->addItem(
        QString::asprintf("%d. %d полос (%.3f Гц)", lines_->count() + 1, lines, LineSpacingHz(lines, rate_hz_)), lines);
  }
  lines_->setCurrentIndex(std::max(lines_->findData(profile_.lines), 0));
  FillAveragesList();
}

/// The list cannot be opened, so it holds only the count that would be stored.
void CRSXEditor::FillAveragesList() {
  averages_->clear();
  averages_->addItem(QString::number(Edited().averages));
}

void CRSXEditor::BuildPreview() {
  const RandomProfile edited = Edited();
  const Preview preview(edited);
  const bool is_empty = preview.curves.density.empty();
  const bool is_logarithmic = edited.is_logarithmic && !is_empty;
  chart_->SetTypeXAxis(0);
  shaker::SetXRange(*chart_, preview.first_hz, is_empty ? 100 : preview.last_hz);
  chart_->SetTypeXAxis(is_logarithmic);
  chart_->SetTypeYAxis(is_logarithmic);
  if (preview.highest > 0) {
    const double margin = std::max(0.1 * (preview.highest - preview.lowest), 0.01 * preview.highest);
    is_logarithmic ? chart_->ShowY(preview.lowest / 2, preview.highest * 2)
                   : chart_->ShowY(preview.lowest - margin, preview.highest + margin);
  }
  DrawTarget(*chart_, 0, preview.curves.density);
  DrawTolerances(*chart_, 1, preview.curves.upper, preview.curves.lower);
  rms_->setText(FormatNumber(u"%.6f", preview.rms_g));
  Validate();
}

void CRSXEditor::ScaleToRequiredRms() {
  const double rms_g = Preview(Edited()).rms_g;
  const double required_g = TakeRequiredRms();
  if (rms_g < 0.000001 || required_g < 0.00001) return;
  for (int row = 0; row < points_->rowCount(); ++row) {
    const double density = points_->Number(row, kDensity) * std::pow(required_g / rms_g, 2);
    points_->SetText(row, kDensity, FormatNumber(u"%g", density));
  }
  BuildPreview();
}

double CRSXEditor::TakeRequiredRms() {
  required_rms_g_ = std::clamp<double>(frame::TypedNumber(*required_rms_).value_or(required_rms_g_), 0,
                                       shaker::EntryLimits(shaker_).acceleration_g);
  required_rms_->setText(FormatNumber(u"%f", required_rms_g_));
  return required_rms_g_;
}

void CRSXEditor::Validate() {
  const RandomProfile edited = Edited();
  const std::optional<QString> fault = CheckBreakpoints(edited);
  complaint_->setText(fault.value_or(QString()));
  apply_->setEnabled(!fault);
  for (int row = 0; row < tones_->rowCount(); ++row) {
    const auto& [first_hz, second_hz, amplitude_g, rate] = edited.tones[row];
    if (std::min({first_hz, second_hz, amplitude_g}) <= 0) continue;
    tones_->SetText(row, kDisplacement,
                    platform::FormatNumbers(u"%.3f - %.3f", {shaker::SineDisplacementMm(amplitude_g, first_hz),
                                                             shaker::SineDisplacementMm(amplitude_g, second_hz)}));
  }
}

}  // namespace qelora::randshake
