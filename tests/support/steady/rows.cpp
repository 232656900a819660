#include "support/steady/rows.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace qelora::test {
namespace {

template <int place = 0>
double At(std::span<const float> values) {
  return place < std::ssize(values) ? values[place] : std::nan("");
}

double Highest(std::span<const float> values) {
  return std::ranges::max(values);
}

double Lowest(std::span<const float> values) {
  return std::ranges::min(values);
}

/// Of a spectrum with 12.5 Hz to a line: the highest one that is no tone.
double Floor(std::span<const float> levels) {
  double highest = -1e30;
  for (int line = 0; line < std::ssize(levels); ++line) {
    if (std::abs(line - 80) > 8 && std::abs(line - 160) > 8) highest = std::max<double>(highest, levels[line]);
  }
  return highest;
}

/// One of several columns that come after another, in the band at `hz`. Column `axis` holds the frequencies.
Figure InBand(int columns, int axis, int column, double hz) {
  return [=](std::span<const float> values) {
    const std::size_t bands = values.size() / columns;
    const auto axis_hz = values.subspan(axis * bands, bands);
    const auto band = std::ranges::find(axis_hz, static_cast<float>(hz)) - axis_hz.begin();
    return std::size_t(band) < bands ? values[column * bands + band] : std::nan("");
  };
}

/// By how many samples the highest value lies behind the middle.
double Lag(std::span<const float> values) {
  return std::ranges::max_element(values) - values.begin() - std::ssize(values) / 2.0;
}

}  // namespace

const std::vector<Row>& Rows() {
  static const std::vector<Row> rows{
      {.program = "selgauge",
       .inputs = {{0, "tone"}},
       .readouts = {{"rms", Near(707.1, 0.2)}, {"peak", Near(1004.3, 0.5)}},
       .results = {{0, At, Near(707.1, 0.2)}}},
      {.program = "dcgauge",
       .inputs = {{0, "voltage"}},
       .readouts = {{"value", Near(500, 0.05)}, {"deviation", {0, 0.05}}},
       .results = {{0, At, Near(500, 0.05)}}},
      {.program = "straingauge",
       .inputs = {{0, "voltage"}},
       .has_title = false,
       .parameters = {{2, 0}, {3, 0}, {8, 0}, {9, 0}},
       .readouts = {{"value", Near(500, 0.05)}},
       .results = {{0, At, Near(500, 0.05)}},
       .published = {{"Тенз. ", Near(500, 0.05)}}},
      {.program = "freqgauge",
       .inputs = {{0, "tone"}},
       .readouts = {{"frequency", Near(1000, 0.05)}, {"period", Near(1, 0.0001)}},
       .results = {{0, At, Near(1000, 0.05)}},
       .published = {{"Частота ", Near(1000, 0.05)}}},
      {.program = "phasegauge",
       .inputs = {{0, "tone"}, {1, "late tone"}},
       .readouts = {{"angle", Near(30, 0.01)}, {"radians", Near(0.5236, 0.0002)}},
       .results = {{0, At, Near(30, 0.01)}},
       .published = {{"Фаза ", Near(30, 0.01)}}},
      {.program = "tempgauge",
       .inputs = {{0, "sensor"}, {1, "reference"}},
       .has_title = false,
       .parameters = {{2, 1}},
       .readouts = {{"temperature", Near(100, 0.01)}},
       .results = {{0, At, Near(100, 0.01)}},
       .published = {{"Темп. ", Near(100, 0.01)}}},
      {.program = "rpmgauge",
       .inputs = {{0, "wheel"}},
       .parameters = {{9, 1}},
       .results = {{0, At, Near(3000, 0.1)}},
       .published = {{"Тахометр ", Near(3000, 0.1)}}},
      {.program = "Encoder",
       .inputs = {{0, "wheel"}, {1, "wheel's second phase"}, {2, "wheel's mark"}},
       .parameters = {{3, 1}, {4, 1}, {6, 1}, {8, 1}, {9, 1}, {11, 1}},
       .readouts = {{"position", {0, 50}}, {"speed", Near(50, 0.05)}},
       .results = {{0, At, {0, 50}}},
       .published = {{"Перемещение ", {0, 50}}, {"Скорость ", Near(50, 0.05)}}},
      {.program = "torsionscope",
       .inputs = {{0, "wheel"}, {1, "wheel's second phase"}, {2, "wheel's mark"}},
       .parameters = {{3, 1}, {4, 1}, {6, 1}, {8, 1}, {9, 1}, {10, 1}, {11, 1}},
       .readouts = {{"position", {0, 50}}, {"speed", Near(50, 0.05)}},
       .results = {{0, At, {0, 50}}},
       .published = {{"Перемещение ", {0, 50}}, {"Скорость ", Near(50, 0.05)}}},
      {.program = "vibgauge",
       .inputs = {{0, "vibration"}},
       .parameters = {{3, 1.2}, {4, 24}, {5, 0.05}, {7, 1}, {6, 1}, {11, 1}, {12, 0}, {8, 1}},
       .readouts = {{"acceleration", Near(1, 0.02)},
                    {"velocity", Near(19.51, 0.4)},
                    {"displacement", Near(0.0388, 0.0008)}},
       .results = {{0, At, Near(1, 0.02)}, {0, At<1>, Near(19.51, 0.4)}, {0, At<2>, Near(0.0388, 0.0008)}}},
      {.program = "thdgauge",
       .inputs = {{0, "tone"}},
       .results = {{0, At, Near(1000, 0.05)}, {0, At<1>, Near(5, 0.05)}},
       .published = {{"КНИ ", Near(5, 0.05)}},
       .saved = {{4, 90, 1, Near(1000, 10)}}},
      {.program = "histview",
       .inputs = {{2, "tone"}},
       .by_identity = true,
       .parameters = {{0, 0}, {1, 10}},
       .results = {{5, At<1>, Near(708, 1)}, {5, At<3>, Near(0, 0.01)}, {5, At<4>, Near(-1.493, 0.01)}},
       .nameless = 2},
      {.program = "narrowspec",
       .inputs = {{0, "tone"}},
       .parameters = {{20, 1}, {19, 0}},
       .results = {{2, At<80>, Near(116.99, 0.05)}, {2, Floor, {0, 20}}},
       .saved = {{23, 1000, 2, Near(116.99, 0.05)}}},
      {.program = "octavespec",
       .inputs = {{0, "tone"}},
       .parameters = {{10, 1}, {4, 0}},
       .results = {{2, InBand(5, 1, 2, 1000), Near(116.99, 0.05)},
                   {2, InBand(5, 1, 2, 250), {0, 45}},
                   {2, InBand(5, 1, 2, 6300), {0, 64.2}}},
       .saved = {{13, 1000, 2, Near(116.99, 0.05)}}},
      {.program = "crossspec",
       .inputs = {{0, "tone"}, {1, "late tone"}},
       .parameters = {{16, 1}, {12, 0}},
       .results = {{1, At<80>, Near(250'000, 250)}, {1, Floor, {0, 0.01}}, {4, At<80>, Near(30, 0.01)}},
       .saved = {{19, 1000, 4, Near(30, 0.01)}}},
      {.program = "crossoctave",
       .inputs = {{0, "tone"}, {1, "late tone"}},
       .parameters = {{5, 0}},
       .results = {{0, InBand(6, 0, 1, 1000), Near(113.98, 0.05)},
                   {0, InBand(6, 0, 4, 1000), Near(30, 0.01)},
                   {0, InBand(6, 0, 1, 250), {0, 45}},
                   {0, InBand(6, 0, 1, 6300), {0, 61}}},
       .saved = {{17, 1000, 4, Near(30, 0.01)}}},
      {.program = "crosslag",
       .inputs = {{0, "noise"}, {1, "late noise"}},
       .parameters = {{9, 0}},
       .results = {{9, Highest, Near(90'000, 9000)}, {9, Lag, Near(10, 0.5)}},
       .saved = {{16, 0.4, 1, Near(90'000, 9000)}}},
      {.program = "syncaverage",
       .inputs = {{0, "wheel"}, {1, "wheel"}},
       .results = {{0, Highest, Near(2000, 2)}, {0, Lowest, Near(-2000, 2)}, {2, At, Near(3000, 0.2)}}},
      {.program = "eventtrigger", .inputs = {{2, "noise"}}, .has_title = false, .last = 17, .alarm = 0},
      {.program = "waveletview", .inputs = {{0, "tone"}}},
      {.program = "modalscope",
       .inputs = {{0, "noise"}, {1, "late noise"}},
       .results = {{1, Highest, {500, 2000}}, {2, Highest, {500, 2000}}},
       .alarm = 0},
      {.program = "mainsnotch",
       .inputs = {{0, "mains"}},
       .readouts = {{"frequency", Near(50, 0.01)}, {"amplitude", Near(1000, 5)}},
       .results = {{0, At, Near(50, 0.01)}, {0, At<1>, Near(1000, 5)}},
       .published = {{"Фильтр 50 Гц", {-505, 505}}}},
      {.program = "chanmath",
       .inputs = {{0, "tone"}, {1, "copy of the tone"}},
       .has_title = false,
       .parameters = {{2, 1}},
       .readouts = {{"mean", Near(0, 0.5)}},
       .published = {{"А- ", Near(0, 0.5)}}},
      {.program = "Filtration",
       .inputs = {{10, "tone"}},
       .has_title = false,
       .parameters = {{12, 1}, {13, 500}},
       .published = {{"High ", {-1060, 1060}}},
       .name_code = 19},
      {.program = "multiscope",
       .inputs = {{1, "tone"}},
       .has_title = false,
       .question = {{8, 0}},
       .results = {{0, Highest, Near(1004.3, 0.5)}, {0, Lowest, Near(-1004.3, 0.5)}}},
      {.program = "xyzscope",
       .inputs = {{0, "tone"}, {1, "late tone"}},
       .has_title = false,
       .question = {{8, 1}},
       .results = {{0, Highest, Near(500, 5)}, {0, Lowest, Near(-500, 5)}}},
      {.program = "stripchart",
       .inputs = {{3, "tone"}},
       .has_title = false,
       .parameters = {{0, 1}, {1, 0}, {2, 0}, {5, 0.1}, {9, 1}, {14, 1}, {16, 1}},
       // After a pause a line may rest on half a step, which ends within a period.
       .results = {{0, At, Near(708, 1.25)}},
       .logged = Near(708, 1.25)},
      {.program = "xytrace",
       .inputs = {{0, "voltage"}, {0, "tone"}},
       .choose =
           [](RemoteWindow& window, const QStringList& channels) {
             window.Choose("y_instrument", "Частотомер");
             window.Choose("x1", channels[0]);
             window.Choose("y1", channels[1]);
             window.Press("start");
             std::ignore = window.WaitForText("y_reading", "1000");
           },
       .has_title = false,
       .readouts = {{"x_reading", Near(500, 0.05)}, {"y_reading", Near(1000, 0.05)}}},
      {.program = "tfspectrum",
       .inputs = {{0, "tone"}},
       .choose =
           [](RemoteWindow& window, const QStringList& channels) {
             window.Press("parameters");
             window.Choose("channel", channels[0]);
             window.Type("centre", "1000");
             window.Press("apply");
             window.Press("show_trace");
             window.Press("start");
           },
       .results = {{0, Highest, {-1010, 1010}}, {0, Lowest, {-1010, 1010}}, {1, Highest, {-1010, 1010}}}},
      {.program = "Regulator",
       .inputs = {{0, "voltage"}},
       .parameters = {{2, 1}, {1, 0}, {4, 0}, {16, 1}, {17, 300}, {21, 20}},
       .last = 255,
       .readouts = {{"measured", Near(500, 0.05)}},
       .results = {{0, At, Near(500, 0.05)}}},
  };
  return rows;
}

const std::vector<Row>& RowsWithoutHost() {
  static const std::vector<Row> rows{
      {.program = "vibgauge",
       .inputs = {{0, "vibration"}},
       .choose =
           [](RemoteWindow& window, const QStringList& channels) {
             for (const QString& each :
                  {QString("channel"), channels[0], QString("band"), QString("10.0 - 1000.0 Гц")}) {
               window.Press(each);
             }
           },
       .has_host = false,
       .readouts = {{"acceleration", Near(1, 0.02)},
                    {"velocity", Near(19.51, 0.4)},
                    {"displacement", Near(0.0388, 0.0008)}},
       .published = {{"Ускорение ", Near(0, 1.02)}, {"Скорость ", Near(0, 19.91)}, {"Перемещение ", Near(0, 0.0396)}}},
      {.program = "dcgauge",
       .inputs = {{0, "voltage"}},
       .choose = [](RemoteWindow& window, const QStringList& channels) { window.Choose("channel", channels[0]); },
       .has_host = false,
       .readouts = {{"value", Near(500, 0.05)}, {"deviation", {0, 0.05}}}},
  };
  return rows;
}

const Row& FindRow(const QString& program) {
  const auto row = std::ranges::find_if(Rows(), [&](const Row& each) { return program == each.program; });
  if (row == Rows().end()) throw std::runtime_error("no row for " + program.toStdString());
  return *row;
}

void WatchWindow(Watch& watch, RemoteWindow& window, const Row& row, const QString& measured) {
  if (row.has_title) watch.AddTitle(window, measured);
  for (const auto& [name, expected] : row.readouts) watch.AddReadout(window, name, expected);
}

void WatchPublished(Watch& watch, Client& client, const Row& row, const QString& measured) {
  for (const auto& [name, expected] : row.published) watch.AddChannel(client, name + measured, expected);
}

}  // namespace qelora::test
