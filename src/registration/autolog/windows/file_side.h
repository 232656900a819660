#pragma once

#include <QGroupBox>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>
#include <vector>

#include "recording/common/progress_ctrl_ex.h"
#include "registration/autolog/card/progress.h"

namespace qelora::autolog {

/// One half of the main window: a list of files, its delete button, and the bars of a copy from it.
class FileSide : public QGroupBox {
 public:
  /// The controls are named after `name`.
  FileSide(const QString& title, const QString& name, const QString& delete_tip);

  /// Above the list, and beside the delete button.
  QVBoxLayout& Head() const { return *head_; }
  QHBoxLayout& Buttons() const { return *buttons_; }
  QListWidget& List() const { return *list_; }
  QPushButton& DeleteButton() const { return *delete_; }

  /// Selects the first line. The list's signals tell only of the user's selections.
  void ShowFiles(const QStringList& lines);
  void Select(int row);
  std::vector<int> SelectedRows() const;

  void ShowBars(bool shown);
  void ShowProgress(const QString& file_text, const QString& total_text, const TransferProgress& progress);

 private:
  void NameDeleteButton();

  QVBoxLayout* const head_ = new QVBoxLayout;
  QHBoxLayout* const buttons_ = new QHBoxLayout;
  QListWidget* const list_ = new QListWidget;
  QPushButton* const delete_ = new QPushButton;
  recording::CProgressCtrlEx* const file_bar_ = new recording::CProgressCtrlEx;
  recording::CProgressCtrlEx* const total_bar_ = new recording::CProgressCtrlEx;
};

}  // namespace qelora::autolog
