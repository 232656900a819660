#pragma once

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QLabel>

#include "registration/autolog/setup/recording_plan.h"
#include "registration/autolog/windows/number_edit.h"

namespace qelora::autolog {

/// The controls that say on what a recording starts.
class StartBox : public QWidget {
 public:
  StartBox(const RecorderSetup& setup, const RecordingPlan& plan);

  void Store(RecordingPlan& plan) const;

 private:
  void LayOut();
  void HideWhatTheTypeLacks();
  StartKind Kind() const { return static_cast<StartKind>(kinds_.checkedId()); }
  RecorderChannel SourceChannel() const { return setup_.Channel(source_->currentIndex()); }
  void ShowKind();
  void TakeSource(int index);
  void EnableControls();

  const RecorderSetup& setup_;
  int last_bit_ = 0;
  int last_channel_ = 0;
  QCheckBox* const by_event_ = new QCheckBox("Запуск по событию");
  QButtonGroup kinds_;
  QLabel* const source_label_ = new QLabel("Номер бита");
  QComboBox* const source_ = new QComboBox;
  QLabel* const edge_label_ = new QLabel("Фронт запуска");
  QComboBox* const edge_ = new QComboBox;
  QLabel* const level_label_ = new QLabel("Порог запуска");
  NumberEdit* const level_;
  QLabel* const unit_ = new QLabel;
  QLabel* const time_label_ = new QLabel("Дата и время запуска");
  QDateEdit* const date_ = new QDateEdit;
  QTimeEdit* const time_ = new QTimeEdit;
};

}  // namespace qelora::autolog
