#pragma once

#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QPushButton>
#include <QTimer>
#include <chrono>
#include <vector>

#include "frame/instrument.h"
#include "graphs/stripchart/known_channels.h"
#include "graphs/stripchart/recording.h"
#include "graphs/stripchart/remote.h"
#include "graphs/stripchart/row_reader.h"
#include "graphs/stripchart/strip_view.h"
#include "graphs/stripchart/value_table.h"

namespace qelora::stripchart {

class MainDialog : public frame::Instrument<Settings> {
 public:
  /// The clock dates the points and names the logs.
  explicit MainDialog(const platform::Clock& clock = platform::SystemClock());

  const Recording& recording() const { return recording_; }

 private:
  using SteadyClock = std::chrono::steady_clock;
  struct MeasuredPoint {
    Point point;
    SteadyClock::time_point at;  ///< Where its interval ended.
  };

  QWidget* NewControls();

  void Validate(Settings& settings) const override;
  void CollectSettings(Settings& settings) override;
  void TakeChannels(Settings& settings) override;
  void NameChannels(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OpenParameters() override;
  void OnServerModify(int reason) override;
  void OnServerFileMode(int) override { StartAnew(); }
  void OnServerStartFile(int) override { StartAnew(); }
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnClosing() override;

  void StartAnew();
  void SetDrawing(bool is_drawing);
  bool IsDrawing(SteadyClock::time_point at = SteadyClock::now()) const;
  void Record(const MeasuredPoint& measured);
  void ShowHistory();
  void FollowTime();
  void KeepLogName(const LogName& name);
  void ReportFailedWrite(const QString& path);
  void AskAndSave();
  void Export();

  KnownChannels known_;
  PerRow<frame::AwaitedChannel> measured_;
  Recording recording_;
  Remote remote_;
  std::vector<SteadyClock::time_point> switched_;  ///< When drawing was stopped and resumed, in turn.
  SteadyClock::time_point reset_;

  StripView* chart_ = new StripView(recording_.history());
  CAllTable* table_ = new CAllTable(port());
  QPushButton* stop_ = nullptr;
  QCheckBox* relative_ = new QCheckBox("Отн.");
  QCheckBox* shift_ = new QCheckBox("Смещ.0");
  QDoubleSpinBox* position_ = nullptr;

  QTimer modify_delay_;
  QTimer export_timer_;
  frame::ResultQueue<MeasuredPoint> points_{frame::Delivery::kEvery, this, &MainDialog::Record};
  RowReader row_reader_;
};

}  // namespace qelora::stripchart
