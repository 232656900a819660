#include "measurements/straingauge/calibration_editor.h"

#include <QGridLayout>
#include <QLabel>

#include "frame/config_file.h"
#include "frame/controls.h"

namespace qelora::straingauge {
namespace {

using frame::Named;

constexpr char kCalibrationFile[] = "Файл калибровки";
constexpr frame::ConfigFileKind kCalibrationKind{kCalibrationFile, "Файл нормы (*.clb);;Все файлы (*)", "clb"};
constexpr int kMostPointsOffered = 15;
constexpr int kBrowseWidth = 32;

}  // namespace

CalibrationEditor::CalibrationEditor(bool use_table, const QString& file_name, const double& live_reading)
    : use_table_(Named(new QCheckBox(kCalibrationFile), "use_table")),
      file_name_(Named(new QLineEdit, "file_name")),
      browse_(Named(new QPushButton("..."), "browse")),
      table_group_(new QGroupBox("Калибровочная таблица")),
      calibrating_(Named(new QCheckBox("Калибровка"), "calibrating")),
      point_count_(Named(new QComboBox, "point_count")),
      points_(Named(new PointList(live_reading), "points")),
      save_(Named(new QPushButton("Сохранить файл калибровки"), "save")) {
  LayOut();
  for (int count = PointList::kFewestRows; count <= kMostPointsOffered; ++count) {
    point_count_->addItem(QString::number(count), count);
  }
  use_table_->setChecked(use_table);
  Load(file_name);
  EnableControls();

  connect(use_table_, &QCheckBox::toggled, this, &CalibrationEditor::EnableControls);
  connect(calibrating_, &QCheckBox::toggled, this, &CalibrationEditor::CalibratingToggled);
  connect(save_, &QPushButton::clicked, this, &CalibrationEditor::Save);
  connect(browse_, &QPushButton::clicked, this, [this] {
    if (const QString name = frame::AskConfigFileToOpen(this, kCalibrationKind); !name.isEmpty()) Load(name);
  });
  connect(point_count_, &QComboBox::activated, this,
          [this] { points_->setRowCount(point_count_->currentData().toInt()); });
}

bool CalibrationEditor::MayLeave() {
  points_->EndEdit();
  return points_->Points() == stored_points_ ||
         frame::Confirm(this, kCalibrationFile, "Файл калибровки был измен!\nВыйти без сохранения?");
}

void CalibrationEditor::changeEvent(QEvent* event) {
  if (event->type() == QEvent::EnabledChange) EnableControls();
  QWidget::changeEvent(event);
}

void CalibrationEditor::LayOut() {
  file_name_->setReadOnly(true);
  browse_->setFixedWidth(kBrowseWidth);
  browse_->setAutoDefault(false);
  save_->setAutoDefault(false);
  QSizePolicy keeps_its_place = points_->sizePolicy();
  keeps_its_place.setRetainSizeWhenHidden(true);
  points_->setSizePolicy(keeps_its_place);

  auto* table = new QGridLayout(table_group_);
  table->addWidget(calibrating_, 0, 0);
  table->addWidget(new QLabel("Количество точек"), 0, 1, Qt::AlignRight);
  table->addWidget(point_count_, 0, 2);
  table->addWidget(points_, 1, 0, 1, 3);
  table->addWidget(save_, 2, 0, 1, 3);
  table->setColumnStretch(1, 1);

  auto* whole = new QGridLayout(this);
  whole->setContentsMargins({});
  whole->addWidget(use_table_, 0, 0);
  whole->addWidget(file_name_, 0, 1);
  whole->addWidget(browse_, 0, 2);
  whole->addWidget(table_group_, 1, 0, 1, 3);
}

void CalibrationEditor::EnableControls() {
  for (QWidget* control : std::initializer_list<QWidget*>{file_name_, browse_, table_group_}) {
    control->setEnabled(UsesTable());
  }
  points_->setVisible(isEnabled() && UsesTable());
}

void CalibrationEditor::Load(const QString& name) {
  file_name_->setText(name);
  points_->SetPoints(ReadCalibrationFile(CalibrationPath(name)));
  point_count_->setCurrentIndex(point_count_->findData(points_->rowCount()));
  stored_points_ = points_->Points();
}

void CalibrationEditor::Save() {
  points_->EndEdit();
  const QString name = frame::AskConfigFileToSave(this, kCalibrationKind);
  if (name.isEmpty()) return;
  const QString path = CalibrationPath(name);
  if (!WriteCalibrationFile(path, points_->Points())) return emit SaveFailed(path);
  file_name_->setText(name);
  stored_points_ = points_->Points();
}

}  // namespace qelora::straingauge
