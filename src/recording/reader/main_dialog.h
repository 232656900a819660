#pragma once

#include <QAction>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QSlider>

#include "frame/instrument.h"
#include "recording/common/folder_edit.h"
#include "recording/common/progress_ctrl_ex.h"
#include "recording/reader/level_graph.h"
#include "recording/reader/notes_box.h"
#include "recording/reader/player.h"
#include "recording/reader/record_list.h"
#include "recording/reader/settings.h"

namespace qelora::reader {

/// The player's window. The server is in file mode for as long as it is open.
class CReaderDlg : public frame::Instrument<ReaderSettings> {
  Q_OBJECT

 public:
  CReaderDlg();

 protected:
  void Validate(ReaderSettings& settings) const override { reader::Validate(settings); }
  void OnApplyParameters(const ReaderSettings& previous, frame::SettingsSource source) override;
  void OnClosing() override;
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private:
  // main_dialog_controls.cpp
  void NameControls();
  void LayOut();
  void ConnectControls();
  void ShowState();
  void ShowProgress(double position_s);
  void Seek(int position_s, int percent);
  /// Bar, slider and cursor after the user has moved the position.
  void ShowPosition(int percent);
  void SetGraphShown(bool shown);

  // main_dialog.cpp
  void ChooseFolder();
  void OpenFolder(const QString& folder);
  void RefuseLongFolder(const QString& folder);
  void ListChannels();
  void PlayOrPause();
  void PlayNextRecord();
  void OnSliderMoved(int percent);
  void OnGraphClicked(int position_s);
  void ToggleGraph();
  void MeasureGraph();
  double PercentAt(double position_s) const;
  int NearestPercent() const;

  recording::FolderEdit* folder_ = new recording::FolderEdit;
  QPushButton* choose_ = new QPushButton("Выбрать директорию");
  RecordList* list_ = new RecordList;
  recording::CProgressCtrlEx* progress_ = new recording::CProgressCtrlEx;
  QSlider* slider_ = new QSlider(Qt::Horizontal);
  QCheckBox* real_time_ = new QCheckBox("В реальном времени");
  QCheckBox* continuous_ = new QCheckBox("Непр.");
  NotesBox* notes_ = new NotesBox;
  QWidget* graph_button_ = nullptr;
  QLabel* channel_label_ = new QLabel("Канал для отображения:");
  QComboBox* channel_ = new QComboBox;
  LevelGraph* graph_ = new LevelGraph;
  QAction play_;
  QAction stop_;
  QAction toggle_graph_;

  Record record_;
  std::int64_t played_start_ = 0;  ///< `RecordStartTime` of the record that was played last.
  Player player_{port()};
};

}  // namespace qelora::reader
