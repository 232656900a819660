#include "analysis/common/cross_side_panel.h"

#include <QVBoxLayout>
#include <cmath>

#include "analysis/common/side_column.h"
#include "platform/numbers.h"

namespace qelora::analysis {
namespace {

using Formats = CrossSidePanel::Formats;
using Point = const CrossPoint&;

struct Readout {
  const char* caption;
  const char* hint;
  QString Formats::*format;
  double (*value)(Point);
};

constexpr Readout kReadouts[] = {
    {"R", "Действительная часть", &Formats::power, [](Point p) { return p.Real(); }},
    {"I", "Мнимая часть", &Formats::power, [](Point p) { return p.Imaginary(); }},
    {"F", "Фаза", &Formats::phase, [](Point p) { return p.PhaseDegrees(); }},
    {"Kg", "Когерентность", &Formats::coherence, [](Point p) { return p.Coherence(); }},
    {"A1", "Автоспектр1", &Formats::power, [](Point p) { return p.s11; }},
    {"A2", "Автоспектр2", &Formats::power, [](Point p) { return p.s22; }},
    {"Hr", "Действительный отклик", &Formats::response, [](Point p) { return p.Response().real(); }},
    {"Hi", "Мнимый отклик", &Formats::response, [](Point p) { return p.Response().imag(); }},
    {"Hm", "Модуль отклика", &Formats::response, [](Point p) { return p.ResponseModulus(); }},
    {"Km", "Когерентная мощность", &Formats::response, [](Point p) { return p.CoherentPower(); }},
};

}  // namespace

CrossSidePanel::CrossSidePanel(Formats formats) : formats_(std::move(formats)) {
  stop->setCheckable(true);
  LayOutSideColumn(*this, {Named(parameters, "parameters"), Named(start, "start"), Named(stop, "stop"),
                           Named(record, "record"), NewReadouts(), levels[0], levels[1]});
}

void CrossSidePanel::Show(const CrossPoint& point) {
  for (std::size_t i = 0; i < boxes_.size(); ++i) {
    const auto& [caption, hint, format, value] = kReadouts[i];
    const double number = value(point);
    const QString text =
        caption + ("=" + (std::isnan(number) ? "No Data" : platform::FormatNumber(formats_.*format, number)));
    if (text != boxes_[i]->text()) ShowFromItsStart(*boxes_[i], text);
  }
}

QWidget* CrossSidePanel::NewReadouts() {
  auto* readouts = new QWidget;
  auto* column = new QVBoxLayout(readouts);
  column->setContentsMargins({});
  column->setSpacing(1);
  for (const Readout& readout : kReadouts) {
    column->addWidget(boxes_.emplace_back(Named(NewReadout(), readout.caption, readout.hint)));
  }
  return readouts;
}

}  // namespace qelora::analysis
