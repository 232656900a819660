#include "graphs/multiscope/screen.h"

#include <algorithm>

#include "frame/controls.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"

namespace qelora::multiscope {
namespace {

using grid::CGridCtrl;

constexpr activex::OleColor kSignalColour = 0x2020C0;
constexpr activex::OleColor kLevelColour = 0x008000;
constexpr activex::OleColor kTableColour = 0x206020;

CGridCtrl* NewGraph(int window, QWidget* parent) {
  auto* graph = frame::Named(new CGridCtrl(parent), QString("graph_%1").arg(window));
  // One more curve is the trigger's line.
  graph->SetNumber((window == 0 ? kMostWindows : 1) + 1);
  graph->SetClrGrd(0x00C0C0);
  graph->SetClrDig(0x008080);
  graph->SetClrCrs(0xC02020);
  graph->SetUporDelta(0.00001);
  graph->Formatxy(kProgram.title);
  return graph;
}

/// The visible range stays as far as it lies inside.
void SetLimits(CGridCtrl& graph, double lowest, double highest) {
  graph.SetMakeUpor(1);
  if (!(highest > lowest) || (graph.UporNis() == lowest && graph.UporVerh() == highest)) return;
  graph.SetUporNis(lowest);
  graph.SetUporVerh(highest);
  graph.SetUporNis(lowest);  // Either limit is kept from passing the other.
  graph.SetMathly(graph.Mathly());
}

}  // namespace

activex::OleColor CurveColour(double share) {
  const auto part = [](double x) { return static_cast<int>(225 * std::max(x, 0.0)); };
  return activex::ToOleColor(QColor(part(1 - 2 * share), part(1 - std::abs(2 * share - 1)), part(2 * share - 1)));
}

Screen::Screen(dataport::CDataportCtrl& port) {
  for (int window = 0; window < kMostWindows; ++window) {
    graphs_[window] = NewGraph(window, this);
    link_.Add(*graphs_[window]);
    pickers_[window] = frame::Named(new activex::CChanpickCtrl(port, this), QString("channel_%1").arg(window));
    connect(pickers_[window], &activex::CChanpickCtrl::ChannelPicked, this,
            [this, window](int channel) { emit ChannelPicked(window, channel); });
  }
  link_.AlsoCopy([this](const CGridCtrl& source, CGridCtrl& other) {
    if (settings_.joint_y && other.isVisibleTo(this)) other.SetMathdy(source.Mathdy());
  });
  link_.AfterFollowing([this](CGridCtrl&) {
    DrawTriggerLevel();
    emit CursorMoved();
  });
}

void Screen::Arrange(const Settings& settings) {
  settings_ = settings;
  for (int window = 0; window < kMostWindows; ++window) {
    graphs_[window]->SetLuminescence(settings.luminescence);
    graphs_[window]->SetMarkPlainData(settings.point_markers);
    pickers_[window]->SetChannel(settings.channels[window]);
  }
  StyleCurves();
  PlaceWindows();
}

void Screen::ShowTimeBase(const graphs::TimeBase& base, bool show_whole) {
  shows_table_ = false;
  StyleCurves();
  for (CGridCtrl* graph : graphs_) {
    if (graph->Size() != base.length) graph->SetSize(base.length);
    graph->FormatX(graphs::TimeFormat(base));
  }
  const double first_s = -settings_.offset_percent * base.Duration() / 100;
  if (show_whole || graphs_[0]->Xfirst() != first_s || graphs_[0]->Xend() != first_s + base.Duration()) {
    SetTimeAxis(first_s, base.Duration());
  }
}

void Screen::ShowSweep(const graphs::Sweep& sweep) {
  float lowest = 0;
  float highest = 0;
  for (int window = 0; window < std::ssize(sweep.traces); ++window) {
    const auto& [channel, samples] = sweep.traces[window];
    CGridCtrl& graph = CurveOf(window);
    graph.FormatY(graphs::ValueFormat(channel));
    graph.Paint(samples);
    const float bottom = channel.middle - channel.max_level;
    const float top = channel.middle + channel.max_level;
    lowest = std::min(lowest, bottom);
    highest = std::max(highest, top);
    if (!settings_.combined) SetLimits(graph, bottom, top);
  }
  if (settings_.combined) SetLimits(*graphs_[0], lowest, highest);
  DrawTriggerLevel();
}

void Screen::ShowTable(const graphs::Sweep& table) {
  shows_table_ = true;
  StyleCurves();
  const graphs::TimeBase base{table.rate_hz, table.Length() / table.rate_hz, table.Length()};
  for (CGridCtrl* graph : graphs_) {
    graph->SetSize(base.length);
    graph->FormatX(graphs::TimeFormat(base));
    graph->SetMakeUpor(0);
  }
  SetTimeAxis(0, base.interval_s);
  for (int window = 0; window < std::ssize(table.traces); ++window) {
    const auto& [channel, samples] = table.traces[window];
    CGridCtrl& graph = CurveOf(window);
    graph.FormatY(platform::AsLiteral(channel.name) + " %f" + platform::AsLiteral(channel.unit));
    graph.Paint(samples);
  }
}

void Screen::RestoreRanges(const Settings& settings) {
  constexpr float kFirstHeight = 10;
  for (int window = 0; window < kMostWindows; ++window) {
    CGridCtrl& graph = *graphs_[window];
    const double duration_s = graph.Xend() - graph.Xfirst();
    graph.ShowX(settings.x_start * duration_s, (settings.x_start + settings.x_width) * duration_s);
    const float bottom = settings.y_bottom[window];
    const float height = settings.y_height[window];
    // Earlier versions stored the first range itself, which nobody can have chosen for a hidden window.
    const bool is_hidden = window >= settings.window_count;
    unscaled_.Set(window, height == 0 || (is_hidden && bottom == 0 && height == kFirstHeight));
    graph.SetMathdy(height > 0 ? height : kFirstHeight);
    graph.SetMathly(bottom);
  }
  DrawTriggerLevel();
}

void Screen::StoreRanges(Settings& settings) const {
  const double duration_s = graphs_[0]->Xend() - graphs_[0]->Xfirst();
  settings.x_start = static_cast<float>(graphs_[0]->Mathlx() / duration_s);
  settings.x_width = static_cast<float>(graphs_[0]->Mathdx() / duration_s);
  for (int window = 0; window < kMostWindows; ++window) {
    settings.y_bottom[window] = static_cast<float>(graphs_[window]->Mathly());
    settings.y_height[window] = unscaled_[window] ? 0 : static_cast<float>(graphs_[window]->Mathdy());
  }
}

void Screen::SetBottoms(double bottom) {
  unscaled_.Reset();
  for (CGridCtrl* graph : graphs_) graph->SetMathly(bottom);
  DrawTriggerLevel();
}

void Screen::SetHeights(double height) {
  unscaled_.Reset();
  for (CGridCtrl* graph : graphs_) graph->SetMathdy(height);
  DrawTriggerLevel();
}

void Screen::AutoScale() {
  for (CGridCtrl* graph : graphs_) {
    if (graph->isVisibleTo(this)) graph->AutoScaleY();
  }
  DrawTriggerLevel();
}

void Screen::FitFirstRange(int window, bool is_stand_in) {
  const int graph = GraphOf(window);
  if (!unscaled_.Take(graph, is_stand_in)) return;
  graphs_[graph]->AutoScaleY();
  DrawTriggerLevel();
}

double Screen::CursorShare() const {
  return static_cast<double>(graphs_[0]->Px()) / graphs_[0]->Size();
}

void Screen::resizeEvent(QResizeEvent*) {
  PlaceWindows();
}

CGridCtrl& Screen::CurveOf(int window) {
  CGridCtrl& graph = *graphs_[GraphOf(window)];
  graph.SetInd(settings_.combined ? window : 0);
  return graph;
}

void Screen::StyleCurves() {
  for (CGridCtrl* graph : graphs_) {
    for (int curve = 0; curve < graph->Number(); ++curve) {
      graph->SetInd(curve);
      graph->SetValid(0);
    }
  }
  for (int window = 0; window < settings_.window_count; ++window) {
    CGridCtrl& graph = CurveOf(window);
    graph.SetValid(1);
    graph.SetTypeLine(settings_.line_type);
    const activex::OleColor own_colour = shows_table_ ? kTableColour : kSignalColour;
    graph.SetClrGrf(settings_.combined ? CurveColour(1.0 * window / settings_.window_count) : own_colour);
  }
}

void Screen::PlaceWindows() {
  constexpr QSize kPickerSize{150, 22};
  const int shown = settings_.combined ? 1 : settings_.window_count;
  for (int window = 0; window < kMostWindows; ++window) {
    const int top = window * height() / shown;
    graphs_[window]->setGeometry(0, top, width(), (window + 1) * height() / shown - top);
    graphs_[window]->setVisible(window < shown);
    pickers_[window]->setGeometry({{width() - kPickerSize.width(), top}, kPickerSize});
    pickers_[window]->setVisible(window < shown && !settings_.combined);
  }
}

void Screen::SetTimeAxis(double first_s, double duration_s) {
  for (CGridCtrl* graph : graphs_) {
    // Either end is kept from passing the other.
    graph->SetXend(first_s + duration_s);
    graph->SetXfirst(first_s);
    graph->SetXend(first_s + duration_s);
    graph->ShowX(first_s, first_s + duration_s);
  }
}

void Screen::DrawTriggerLevel() {
  if (!settings_.trigger_on || shows_table_) return;
  CGridCtrl& graph = CurveOf(settings_.trigger_window);
  const auto level = static_cast<float>(graph.Mathly() + graph.Mathdy() * (0.5 + settings_.level_percent / 200.0));
  graph.SetInd(settings_.combined ? settings_.window_count : 1);
  graph.SetValid(1);
  graph.SetTypeLine(kStraightLines);
  graph.SetClrGrf(kLevelColour);
  graph.FormatY(QString("Уровень синхронизации ") + frame::kAnySize);
  graph.Paint({&level, 1});
  emit LevelMoved(level);
}

}  // namespace qelora::multiscope
