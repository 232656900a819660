#pragma once

#include <optional>
#include <thread>

#include "activex/lampctl/lampctl_ctrl.h"
#include "frame/instrument.h"
#include "measurements/scalereader/settings.h"

namespace qelora::scalereader {

/// Shows the weight on the scales, and publishes it at the rate of the server's first channel.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnClosing() override;
  void keyPressEvent(QKeyEvent* event) override;

  void OnFound(const std::optional<QString>& port_name);
  void OnMeterUpdate(float grams);

  activex::CLampctlCtrl* indicator_;
  const Record record_ = LoadRecordFile();

  frame::ResultQueue<std::optional<QString>> found_{frame::Delivery::kLatest, this, &MainDialog::OnFound};
  frame::ResultQueue<float> weights_{frame::Delivery::kLatest, this, &MainDialog::OnMeterUpdate};
  std::jthread scales_;
};

}  // namespace qelora::scalereader
