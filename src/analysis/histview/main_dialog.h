#pragma once

#include <QPushButton>
#include <QTimer>
#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "analysis/histview/figures_panel.h"
#include "analysis/histview/histogram_chart.h"
#include "analysis/histview/settings.h"
#include "frame/instrument.h"
#include "frame/result_channel.h"

namespace qelora::histview {

/// From another program: ends the measurement, saves the settings and leaves the server, but keeps the window.
inline constexpr std::uint32_t WM_HIST_FINISH = platform::WM_USER + 52;

/// The histogram's window.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  /// Its curves may have millions of points, so it is kept and not copied.
  using SharedDistribution = std::shared_ptr<const Distribution>;

  // What the shell calls.
  void Validate(Settings& settings) const override;
  void CollectSettings(Settings& settings) override { chart_->Store(settings.graph); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerModify(int reason) override;
  void OnServerFileMode(int) override { CountAnew(); }
  void OnServerStartFile(int) override { CountAnew(); }
  void OnServerSetTime(float time_s) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  std::int64_t OnWindowMessage(const platform::Message& message) override;
  void OpenParameters() override;

  QWidget* NewSideColumn();
  void ShowCaption();
  void DescribePublishedChannels();
  void SetRunning(bool running);
  void CountAnew();
  void FinishWork();

  /// Runs on the reader's thread.
  void Count(const frame::Block& block);
  /// Shows the counts as they are now, with other curves than before.
  void RenewChart();
  void Show(const SharedDistribution& latest);
  void DrawChart();
  void FollowVisiblePart();
  std::optional<Columns> VisiblePart() const;

  void Save(const QString& path);
  void AskForReference();

  const frame::ChannelInfo& channel() const { return channels()[ChosenIndex()]; }

  HistogramChart* chart_ = new HistogramChart;
  FiguresPanel* figures_ = new FiguresPanel;
  QPushButton* start_stop_ = nullptr;
  QPushButton* accumulated_ = new QPushButton("Инт.= 0");

  // The reader's, while it runs.
  std::optional<SlidingCounts> counts_;
  std::optional<DistributionFitter> fitter_;
  frame::ResultChannel asymmetry_{port(), 0};
  frame::ResultChannel excess_{port(), 1};
  /// Empty while the figures are those of the whole histogram.
  std::atomic<Columns> visible_part_;

  frame::ResultQueue<SharedDistribution> results_{frame::Delivery::kLatest, this, &MainDialog::Show};
  SharedDistribution shown_ = std::make_shared<const Distribution>();
  QTimer chart_delay_;
  /// The channel of the histogram. While it has left the list, `channel` is the program's own.
  frame::ChannelInfo counted_;
  /// As it was read; empty until then.
  std::vector<float> reference_;
  bool running_ = true;
  bool auto_scale_wanted_ = false;
  bool finished_ = false;
};

}  // namespace qelora::histview
