#include "automation/Regulator/profile_editor.h"

#include <QFileInfo>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QStyle>
#include <QToolButton>

#include "formats/number_pairs.h"
#include "frame/config_file.h"
#include "frame/controls.h"
#include "frame/value_format.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"

namespace qelora::regulator {
namespace {

constexpr char kProfileFilter[] = "Файл профиля (*.pfl);;Все файлы (*)";
constexpr int kFewestPoints = 2;
constexpr int kMostPointsOffered = 15;

}  // namespace

QString FormatParameter(double value) {
  return frame::FormatByMagnitude(value, {.top = 10'000, .fewest = 0, .most = 7, .by_magnitude = true}).trimmed();
}

ProfileEditor::ProfileEditor(const QString& file_name)
    : file_name_(frame::Named(new QLineEdit, "profile_name", "Имя файла профиля")),
      point_count_(frame::Named(new QComboBox, "point_count", "Количество точек профиля")),
      points_(frame::Named(new frame::CListCtrlEx({"Время, с", ""}), "points")) {
  auto* open = frame::Named(new QToolButton, "open_profile");
  open->setIcon(style()->standardIcon(QStyle::SP_DialogOpenButton));
  auto* save = frame::Named(new QPushButton("Сохранить файл профиля"), "save_profile", "Сохраняет файл профиля");
  save->setAutoDefault(false);
  for (int count = kFewestPoints; count <= kMostPointsOffered; ++count) point_count_->addItem(QString::number(count));
  for (const int column : {kDuration, kValue}) points_->SetColumnEditor(column, frame::CListCtrlEx::Editor::kNumber);
  points_->horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
  Load(file_name);

  auto* grid = new QGridLayout(this);
  grid->setContentsMargins({});
  grid->addWidget(file_name_, 0, 0, 1, 2);
  grid->addWidget(open, 0, 2);
  grid->addWidget(new QLabel("Количество точек"), 1, 0);
  grid->addWidget(point_count_, 1, 1, 1, 2);
  grid->addWidget(points_, 2, 0, 1, 3);
  grid->addWidget(save, 3, 0, 1, 3);

  connect(open, &QToolButton::clicked, this, [this] {
    const QString name = frame::AskConfigFileToOpen(this, {"Чтение файла профиля", kProfileFilter, "pfl"});
    if (!name.isEmpty()) Load(name);
  });
  connect(file_name_, &QLineEdit::editingFinished, this, [this] {
    if (!file_name_->isModified() || IsChanged()) return;
    // The points stay for a file that is yet to be saved.
    if (QFileInfo(pathctl::ConfigPath(FileName())).isFile()) {
      Load(FileName());
    } else {
      profile_changed_ = true;
    }
  });
  connect(save, &QPushButton::clicked, this, &ProfileEditor::Save);
  connect(points_, &frame::CListCtrlEx::cellChanged, this, [this] { profile_changed_ = true; });
  connect(point_count_, &QComboBox::activated, this, [this](int index) {
    profile_changed_ |= points_->rowCount() != kFewestPoints + index;
    points_->setRowCount(kFewestPoints + index);
  });
}

void ProfileEditor::SetUnit(const QString& unit) {
  points_->horizontalHeaderItem(kValue)->setText("Показания, " + unit);
}

bool ProfileEditor::IsChanged() {
  points_->EndEdit();
  return profile_changed_;
}

void ProfileEditor::Load(const QString& name) {
  file_name_->setText(platform::BareName(name));
  points_->setRowCount(0);
  for (const auto& [duration_s, value] : formats::ReadNumberPairs(pathctl::ConfigPath(FileName()))) {
    points_->AppendRow({FormatParameter(duration_s), FormatParameter(value)});
  }
  points_->setRowCount(std::max(points_->rowCount(), kFewestPoints));
  point_count_->setCurrentIndex(points_->rowCount() - kFewestPoints);
  profile_changed_ = false;
}

void ProfileEditor::Save() {
  points_->EndEdit();
  const QString name = frame::AskConfigFileToSave(this, {"Запись файла профиля", kProfileFilter, "pfl"});
  if (name.isEmpty()) return;
  std::vector<formats::NumberPair> points;
  for (int row = 0; row < points_->rowCount(); ++row) {
    points.emplace_back(points_->Number(row, kDuration), points_->Number(row, kValue));
  }
  const QString path = pathctl::ConfigPath(name);
  if (!formats::WriteNumberPairs(path, points)) return emit SaveFailed(path);
  file_name_->setText(name);
  profile_changed_ = false;
}

}  // namespace qelora::regulator
