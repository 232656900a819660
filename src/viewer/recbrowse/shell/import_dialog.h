#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QDialog>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <optional>
#include <vector>

#include "frame/spin_box.h"
#include "viewer/recbrowse/archive/archive_link.h"
#include "viewer/recbrowse/archive/import_request.h"

namespace qelora::recbrowse {

/// Chooses a server of the archive, a channel, a time range and an averaging.
class CImportDlg : public QDialog, private ProgressCallback {
  Q_OBJECT

 public:
  /// `intervals` are offered with the first one selected, and are replaced on an import: by those then offered, the
  /// chosen one first.
  CImportDlg(NetworkDataModule& source, std::vector<AveragingInterval>& intervals, QWidget* parent);
  /// Saves the list of servers.
  ~CImportDlg() override;

  /// After it was accepted.
  const ImportChoice& Choice() const { return choice_; }

  void accept() override;

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  /// A date and a time of day, side by side.
  struct MomentEdit {
    QDateTime Value() const { return {date->date(), time->time()}; }
    void Set(const QDateTime& moment) const;

    QDateEdit* date = new QDateEdit;
    QTimeEdit* time = new QTimeEdit;
  };

  void NameControls();
  void LayOut();
  void ConnectControls();

  void TakeTypedSource();
  void LoadSource();
  void ShowChannels();
  std::optional<SignalDescriptor> Channel() const;
  void ApplyChannel();
  /// Averages, as the mean unless the user has chosen another way.
  void AverageByInterval();
  void Enable(bool on);

  void RecomputeDuration();
  void RecomputeEnd();
  std::vector<AveragingInterval> OfferedIntervals() const;
  /// False for a text whose unit is unknown.
  bool TakeTypedInterval();

  void SetProgress(const OperationStatus& status) override;
  void ReportError(const OperationError& error) override;

  NetworkDataModule& source_;
  std::vector<AveragingInterval>& remembered_intervals_;
  std::optional<int> server_;
  ImportChoice choice_;
  QTimer typing_timer_;

  QComboBox* sources_ = new QComboBox;
  QComboBox* channels_ = new QComboBox;
  QCheckBox* limit_ = new QCheckBox("Ограничить по времени");
  MomentEdit start_;
  MomentEdit end_;
  QDoubleSpinBox* duration_ = new frame::SpinBox<QDoubleSpinBox>;
  QCheckBox* average_ = new QCheckBox("Усреднять, как");
  QComboBox* types_ = new QComboBox;
  QComboBox* intervals_ = new QComboBox;
  QPushButton* import_ = new QPushButton("Импорт");
  QLabel* status_ = new QLabel;
};

}  // namespace qelora::recbrowse
