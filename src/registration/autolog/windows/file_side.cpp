#include "registration/autolog/windows/file_side.h"

namespace qelora::autolog {

FileSide::FileSide(const QString& title, const QString& name, const QString& delete_tip) : QGroupBox(title) {
  list_->setObjectName(name + "_files");
  list_->setSelectionMode(QListWidget::ExtendedSelection);
  list_->setMinimumSize(fontMetrics().horizontalAdvance('0') * 48, fontMetrics().height() * 14);
  delete_->setObjectName(name + "_delete");
  delete_->setToolTip(delete_tip);
  total_bar_->setObjectName(name + "_progress");
  buttons_->addWidget(delete_);
  auto* layout = new QVBoxLayout(this);
  layout->addLayout(head_);
  layout->addWidget(list_, 1);
  layout->addWidget(file_bar_);
  layout->addWidget(total_bar_);
  layout->addLayout(buttons_);
  ShowBars(false);
  NameDeleteButton();
  connect(list_, &QListWidget::itemSelectionChanged, this, &FileSide::NameDeleteButton);
}

void FileSide::ShowFiles(const QStringList& lines) {
  const QSignalBlocker quiet(list_);
  list_->clear();
  list_->addItems(lines);
  Select(0);
}

void FileSide::Select(int row) {
  const QSignalBlocker quiet(list_);
  list_->clearSelection();
  list_->setCurrentRow(row, QItemSelectionModel::ClearAndSelect);
  NameDeleteButton();
}

std::vector<int> FileSide::SelectedRows() const {
  std::vector<int> rows;
  for (int row = 0; row < list_->count(); ++row) {
    if (list_->item(row)->isSelected()) rows.push_back(row);
  }
  return rows;
}

void FileSide::ShowBars(bool shown) {
  ShowProgress("0%", "0%", {});
  file_bar_->setVisible(shown);
  total_bar_->setVisible(shown);
}

void FileSide::ShowProgress(const QString& file_text, const QString& total_text, const TransferProgress& progress) {
  file_bar_->SetPos(static_cast<int>(progress.file_percent));
  file_bar_->SetCaption(file_text);
  total_bar_->SetPos(static_cast<int>(progress.total_percent));
  total_bar_->SetCaption(total_text);
}

void FileSide::NameDeleteButton() {
  delete_->setText(list_->selectedItems().size() > 1 ? "Удалить файлы" : "Удалить файл");
}

}  // namespace qelora::autolog
