#include "analysis/crossoctave/parameters_dialog.h"

#include "analysis/bands/analyser/fraction_choice.h"

namespace qelora::crossoctave {
namespace {

using analysis::NewList;
using analysis::NewSwitch;

/// The part of the stored comment that can be typed, with its terminator.
constexpr std::size_t kTypedCommentSize = 200;
constexpr char kRealPart[] = "Действ. часть";

}  // namespace

ParametersDialog::ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent)
    : CrossParametersDialog("Настройка параметров взаимного долеоктавного спектра", channels, parent),
      settings_(settings) {
  AddRow("Долеоктавный анализ", analysis::NewFractionList(settings_.fraction));
  AddChannelRows(settings_.channels[0], settings_.channels[1]);
  AddRow("Усреднение, сек", averaging_time_);
  AddRow("Тип усреднения", NewList(settings_.averaging));
  AddRow("Интегрирование/дифф", NewList(settings_.integration));
  AddRow("Отображение по Y", NewList(settings_.y_scale));
  AddRow("Комментарий для записи", analysis::NewCommentEdit(std::span(settings_.comment).first(kTypedCommentSize)));

  auto& [real, imaginary, phase, coherence] = settings_.open.graphs;
  AddGraphSwitches({NewSwitch("real", kRealPart, real), NewSwitch("imaginary", "Мнимая часть", imaginary),
                    NewSwitch("phase", "Фаза", phase), NewSwitch("coherence", "Коэффициент когерентности", coherence)});
  AddSpectrogramSwitches(settings_.open.spectrograms, settings_.open.spectrograms_3d, kRealPart);
}

Settings ParametersDialog::ChosenSettings() const {
  Settings chosen = settings_;
  chosen.averaging_s = static_cast<float>(averaging_time_->Seconds());
  return chosen;
}

}  // namespace qelora::crossoctave
