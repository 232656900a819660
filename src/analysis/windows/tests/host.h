#pragma once

#include <gtest/gtest.h>

#include <QBoxLayout>
#include <cmath>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/windows/child_windows.h"
#include "frame/instrument.h"
#include "platform/files.h"
#include "support/instrument/running_dialog.h"

namespace qelora::analysis {

struct HostSettings {
  frame::Utf16Header header;
};

inline constexpr frame::ProgramInfo kHostInfo{.name = "analyser", .title = "Анализатор"};

/// 1000 lines 12.5 Hz apart, or the 21 third octaves from 100 Hz to 10 kHz.
inline SpectrumInfo InfoOf(Analyser analyser) {
  SpectrumInfo info{.title = "Спектр",
                    .channel_title = "Вход %s",
                    .comment = "Опыт",
                    .unit = "дБ(0.001мВ)",
                    .decibels = true,
                    .rate_hz = 25000};
  if (analyser == Analyser::kNarrowspec || analyser == Analyser::kCrossspec) {
    info.lines = 1000;
    info.noise_bandwidth = 1.5;
  } else {
    info.bands_per_octave = 3;
    for (int band = 0; band <= 20; ++band) info.band_centres_hz.push_back(100 * std::pow(10, band / 10.0));
  }
  return info;
}

/// The least that an analyser is: a main chart from -20 to 100 dB, and its child windows.
class BareHost : public frame::Instrument<HostSettings> {
 public:
  explicit BareHost(Analyser analyser)
      : Instrument(kHostInfo), info(InfoOf(analyser)), windows(analyser, *this, chart) {
    (new QHBoxLayout(this))->addWidget(&chart);
    chart.SetSize(info.Points());
    chart.SetXfirst(0);
    chart.SetXend(12500);
    chart.SetMathlx(0);
    chart.SetMathdx(12500);
    chart.SetTypeYData(1);
    chart.SetMathly(-20);
    chart.SetMathdy(120);
    windows.Describe(info);
  }

  ChildWindow& Open(WindowKind kind) {
    windows.SetOpen(kind, true);
    return *windows.Find(kind);
  }

  /// Feeds spectra in which point p of number n is 1000 n + p.
  void FeedNumbered(int first, int last, Quantity quantity = Quantity::kLevel) {
    std::vector<float> values(info.Points());
    for (int number = first; number <= last; ++number) {
      std::iota(values.begin(), values.end(), 1000.F * number);
      windows.Feed(quantity, values);
    }
  }

  SpectrumInfo info;
  glchart::CGlchartCtrl chart;
  ChildWindows windows;

 protected:
  void Validate(HostSettings&) const override {}
  void OnApplyParameters(const HostSettings&, frame::SettingsSource) override {}
};

using Host = test::RunningDialog<BareHost>;

inline void Press(const QWidget& window, const QString& button) {
  test::Click(test::Control(window, button));
}

inline QString Shown(const QWidget& window, const QString& control) {
  return test::TextOf(test::Control(window, control)).trimmed();
}

/// Presses "Запись", takes the proposed name and returns the path.
inline QString Save(const QWidget& window) {
  return test::ChooseFile([&] { Press(window, "save"); });
}

/// The lines of a saved file, without its date and time.
inline QStringList SavedLines(const QWidget& window) {
  QStringList lines = platform::ReadTextLines(Save(window)).value_or(QStringList());
  EXPECT_TRUE(lines.value(4).startsWith("Дата:") && lines.value(5).startsWith("Время:"));
  return lines.first(std::min<qsizetype>(4, lines.size())) + lines.mid(6);
}

}  // namespace qelora::analysis
