#include "analysis/crosslag/parameters_dialog.h"

#include <QCheckBox>
#include <QGroupBox>
#include <algorithm>
#include <cmath>

#include "frame/controls.h"
#include "platform/numbers.h"

namespace qelora::crosslag {
namespace {

using analysis::BoundedEdit;
using analysis::NewSwitch;

/// The N of an entry of the list of durations.
constexpr int ListedLength(int position) {
  return 2 * kShortestBlock << position;
}

/// A group whose fields are enabled while its switch is on.
QWidget* NewSwitchedGroup(const QString& title, const char* name, std::int32_t& on,
                          std::initializer_list<analysis::Field> fields) {
  QCheckBox* box = NewSwitch(name, "Включить", on);
  QWidget* panel = analysis::NewFieldPanel(fields);
  analysis::EnableBy(panel, {box});
  return analysis::NewGroup(title, {box, panel});
}

}  // namespace

ParametersDialog::ParametersDialog(const Settings& s, const frame::ChannelList& channels, QWidget* parent)
    : CrossParametersDialog("Настройка параметров корреляционного анализа", channels, parent),
      edited_(s),
      averaging_(new analysis::AveragingTimeBox(s.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds)),
      interval_(new BoundedEdit("interval", "%.0f", s.interval_s, kShortestIntervalSeconds, kLongestIntervalSeconds)),
      sound_speed_(new BoundedEdit("sound_speed", "%g", s.sound_speed, kSlowestSound, kFastestSound)),
      zero_offset_(new BoundedEdit("zero_offset", "%g", s.zero_offset_m, 0, kLargestOffset)),
      lower_edge_(new BoundedEdit("lower_edge", "%g", s.lower_edge_hz, 0, HUGE_VAL)),
      upper_edge_(new BoundedEdit("upper_edge", "%g", s.upper_edge_hz, 0, HUGE_VAL)) {
  for (int position = 0; ListedLength(position) <= kLongestBlock; ++position) {
    durations_->addItem({}, ListedLength(position));
  }
  durations_->setCurrentIndex(durations_->findData(s.length));

  AddRow("Частотный диапазон, Гц", ranges_);
  AddRow("Длительность, мс", frame::Named(durations_, "duration"));
  AddRow("Усреднение, сек", averaging_);
  AddChannelRows(edited_.channels[0], edited_.channels[1]);
  AddRow("Комментарий для записи", analysis::NewCommentEdit(edited_.comment));
  AddRow("Интервал расчета, сек", interval_);
  AddGroups();

  connect(ranges_, &QComboBox::currentIndexChanged, this, &ParametersDialog::OnRangeChosen);
  connect(upper_edge_, &BoundedEdit::Left, this, &ParametersDialog::OnUpperEdgeLeft);
  OnChannelChosen();
}

void ParametersDialog::AddGroups() {
  AddWideRow(NewSwitchedGroup("Расчет дистанций", "distance", edited_.distance,
                              {{"Скорость звука, м/с", sound_speed_}, {"Смещение нуля, м", zero_offset_}}));
  AddGroup(NewSwitchedGroup("Фильтрация сигнала", "band_filter", edited_.band_filter,
                            {{"ФВЧ, Гц", lower_edge_}, {"ФНЧ, Гц", upper_edge_}}));
  AddGroup(NewSwitch("compensation", "Компенс. основного пика", edited_.compensation));
  AddGroup(NewSwitch("line_filter", "Фильтрация дискрет", edited_.line_filter));
  AddGroup(NewSwitch("inversion", "Инверсия", edited_.inversion));
  AddGraphSwitches({NewSwitch("correlogram", "Коррелограмма", edited_.correlogram),
                    NewSwitch("correlogram_3d", "3D - Коррелограмма", edited_.correlogram_3d),
                    NewSwitch("windows_show_envelope", "Огибающая", edited_.windows_show_envelope)});
  AddGroup(analysis::NewGroup("Дополнительные графики", {NewSwitch("maximum", "Максимальный", edited_.maximum),
                                                         NewSwitch("mean", "Средний", edited_.mean),
                                                         NewSwitch("envelope", "Огибающая", edited_.envelope)}));
}

void ParametersDialog::OnChannelChosen() {
  analysis::ShowRanges(*ranges_, rate_hz());
  ShowDurations();
  LimitEdges();
}

void ParametersDialog::OnRangeChosen() {
  ShowDurations();
  LimitEdges();
  for (BoundedEdit* edge : {lower_edge_, upper_edge_}) edge->ShowValue(edge->Value());
}

void ParametersDialog::ShowDurations() {
  for (int position = 0; position < durations_->count(); ++position) {
    durations_->setItemText(position,
                            platform::FormatNumber(u"%g", 1000.0 * ListedLength(position) / 2 / DecadeRateHz()));
  }
}

void ParametersDialog::LimitEdges() {
  // An upper edge of 0 Hz cuts nothing, so it does not limit the lower one.
  const double highest_hz = DecadeRateHz() / 2;
  upper_edge_->SetLimits(0, highest_hz);
  const double upper_hz = upper_edge_->Value();
  lower_edge_->SetLimits(0, upper_hz > 0 ? upper_hz : highest_hz);
}

void ParametersDialog::OnUpperEdgeLeft() {
  if (upper_edge_->Value() > 0) upper_edge_->ShowValue(std::max(upper_edge_->Value(), lower_edge_->Value()));
  LimitEdges();
}

double ParametersDialog::DecadeRateHz() const {
  return analysis::DecadeRate(rate_hz(), edited_.decade);
}

Settings ParametersDialog::Result() const {
  Settings result = edited_;
  result.length = ListedLength(std::max(durations_->currentIndex(), 0));
  result.averaging_s = averaging_->Seconds();
  result.interval_s = std::trunc(interval_->Value());
  result.sound_speed = static_cast<float>(sound_speed_->Value());
  result.zero_offset_m = static_cast<float>(zero_offset_->Value());
  result.lower_edge_hz = static_cast<float>(lower_edge_->Value());
  result.upper_edge_hz = static_cast<float>(upper_edge_->Value());
  return result;
}

}  // namespace qelora::crosslag
