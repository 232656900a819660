#include "measurements/scalereader/main_dialog.h"

#include <QKeyEvent>
#include <cmath>

#include "measurements/common/controls.h"
#include "measurements/common/device_controls.h"
#include "measurements/scalereader/weight_channel.h"
#include "measurements/scalereader/worker.h"
#include "platform/text.h"

namespace qelora::scalereader {
namespace {

constexpr int kDigits = 5;
constexpr int kDecimals = 1;
constexpr float kMostShownGrams = 3000;

}  // namespace

MainDialog::MainDialog()
    : Instrument(kProgram),
      indicator_(measurements::NewIndicator("weight", kDigits, kDecimals, -kMostShownGrams, kMostShownGrams)) {
  measurements::LayOutMeter(this, {{indicator_, measurements::NewReadout("unit", {}, kGrams)}},
                            {measurements::NewExitButton(this)});
}

void MainDialog::Validate(Settings& settings) const {
  platform::TerminateField(settings.port_name);
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource) {
  if (IsInitialised()) return;
  const auto take_weight = [this, channel = WeightChannel(port())](float grams) mutable {
    weights_.Post(grams);
    channel.Publish(grams);
  };
  scales_ = std::jthread(
      ReadScales, ScaleHandlers{.on_found = [this](const auto& name) { found_.Post(name); }, .on_weight = take_weight});
}

void MainDialog::OnClosing() {
  scales_ = {};
  if (!IsHosted() && !SaveRecordFile(record_)) ShowSaveError(RecordFilePath());
}

void MainDialog::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return CloseForUser();
  Instrument::keyPressEvent(event);
}

void MainDialog::OnFound(const std::optional<QString>& port_name) {
  if (!port_name) {
    ShowError("Весы не найдены");
    return CloseForUser();
  }
  Edit([&](Settings& s) { platform::WriteField(s.port_name, *port_name); });
}

void MainDialog::OnMeterUpdate(float grams) {
  indicator_->EnaWindow(!std::isnan(grams));
  indicator_->SetValue(grams);
  unit().SendResult(grams);
}

}  // namespace qelora::scalereader
