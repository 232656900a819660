#pragma once

#include <QDateTime>
#include <vector>

#include "generators/common/recorder.h"
#include "generators/randshake/progress.h"
#include "generators/randshake/target.h"

namespace qelora::randshake {

/// A test, with the profile that it was run by.
struct RandomResults {
  RandomResults(const RandomProfile& tested, double rate_hz) : profile(tested), target(tested, rate_hz) {}

  /// The averaged density of a row of the test; empty while it has none.
  std::span<const float> Density(std::size_t row) const;

  RandomProfile profile;
  Target target;
  RandomProgress latest;
  QDateTime last_running = QDateTime::currentDateTime();
};

shaker::RecorderStyle RandomRecorderStyle();

/// "Отчёт": the profile and the channels' averaged spectra, or their ratios to the control spectrum.
class CRSXReport : public shaker::ResultWindow {
 public:
  /// The results outlive the window's use.
  CRSXReport(const shaker::TestSource& source, const RandomResults& results, QWidget* parent);

 private:
  void Rebuild() override;
  void Refresh() override;
  void WriteTable(formats::DtuWriter& table) const override;
  QStringList TitleLines() const override;

  /// Of the band's lines; empty before the first test.
  std::vector<float> ChannelCurve(std::size_t row) const;
  /// The least density that any channel has on any line.
  float Floor() const;
  shaker::TestFacts Facts() const;
  QString LevelText() const;
  QString RangeText() const;

  const RandomResults& results_;
  std::vector<QLabel*> lines_;
  QCheckBox* relative_;
  shaker::ExtraHeight shown_extra_;
};

}  // namespace qelora::randshake
