#include "analysis/crossspec/parameters_dialog.h"

#include <algorithm>

#include "platform/text.h"

namespace qelora::crossspec {

using analysis::NewList;
using analysis::NewSwitch;

ParametersDialog::ParametersDialog(const Settings& settings, const QString& comment, const frame::ChannelList& channels,
                                   QWidget* parent)
    : CrossParametersDialog("Настройка параметров взаимного спектра", channels, parent), settings_(settings) {
  platform::WriteField(comment_, comment);
  QComboBox* transform = NewList(settings_.transform);

  AddRow("Частотный диапазон, Гц", ranges_);
  AddChannelRows(settings_.channels[0], settings_.channels[1]);
  AddRow("Частотное разрешение, Гц", resolution_);
  AddRow("Весовая функция", NewList(settings_.window));
  AddRow("Усреднение, сек", averaging_time_);
  AddRow("Интегрирование/дифф", NewList(settings_.integration));
  AddRow("Тип усреднения", NewList(settings_.averaging));
  AddRow("Тип представления", transform);
  AddRow("Комментарий для записи", analysis::NewCommentEdit(comment_));
  AddWindowSwitches();

  OnChannelChosen();
  for (const QComboBox* list : {ranges_, transform}) {
    connect(list, &QComboBox::currentIndexChanged, this, &ParametersDialog::OfferResolutions);
  }
}

Settings ParametersDialog::ChosenSettings() const {
  Settings chosen = settings_;
  chosen.block_length = resolution_->Length();
  chosen.averaging_s = static_cast<float>(averaging_time_->Seconds());
  return chosen;
}

QString ParametersDialog::ChosenComment() const {
  return platform::ReadField(comment_);
}

void ParametersDialog::OnChannelChosen() {
  analysis::ShowRanges(*ranges_, rate_hz());
  OfferResolutions();
}

void ParametersDialog::AddWindowSwitches() {
  WindowFlags& open = settings_.open;
  AddGraphSwitches({
      NewSwitch("real", "Действит. часть", open.real_graph),
      NewSwitch("imaginary", "Мнимая часть", open.imaginary_graph),
      NewSwitch("phase", "Фаза", open.phase_graph),
      NewSwitch("coherence", "Коэффициент когерентности", open.coherence_graph),
      NewSwitch("response", "Переходная характеристика", open.response_graph),
      NewSwitch("nyquist", "Диаграмма Найквиста", open.nyquist),
  });
  AddSpectrogramSwitches(open.spectrograms, open.spectrograms_3d, "Действит. часть");
  AddSpatialSwitch("nyquist3d", "Диаграмма Найквиста", open.nyquist_3d);
}

void ParametersDialog::OfferResolutions() {
  const int longest = settings_.transform == analysis::Transform::kFast ? kLongestFastBlock : kLongestChosenBlock;
  resolution_->Offer({settings_.transform, std::min(longest, LongestDeliveredBlock(settings_, channels()))},
                     analysis::DecadeRate(rate_hz(), settings_.decade), settings_.block_length);
  resolution_->PreferListed();
}

}  // namespace qelora::crossspec
