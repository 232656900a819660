#pragma once

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Rinna and Mossa: 32 slow inputs of 32 bits and one output. Their calibration is bytes that only the caller reads.
class Tika : public Driver {
 public:
  Tika(std::shared_ptr<Device> device, const platform::Clock& clock);

  static constexpr std::size_t kCalibrationBytes = 256;
  using Driver::ReadCalibration;
  using Driver::SetCalibration;
  StatusWord SetCalibration(std::span<const std::uint8_t, kCalibrationBytes> bytes);
  StatusWord ReadCalibration(std::span<std::uint8_t, kCalibrationBytes> bytes);
  /// `SetCalibration` has done that.
  StatusWord WriteCalibration() override { return status::kOk; }

  /// The driver only carries these. Each `count` becomes the reply's, and each `bytes` is cut to what came.
  StatusWord WriteWords(std::span<const std::uint16_t> words, std::uint32_t& count);
  StatusWord WriteOtherWords(std::span<const std::uint16_t> words, std::uint32_t& count);
  StatusWord ReadPayload(std::span<std::uint8_t>& bytes);
  StatusWord SetAutologMode(std::uint32_t& count);
  StatusWord ResetRecorder(std::uint32_t& count);
  /// Asks for the caller's `user_data_size`. The answer replaces the start of its block, and that size.
  StatusWord ReadUserTable(Info& caller);

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
  void AfterRawCommand(const qxadc::CardCommand& frame) override;
  StatusWord ExchangeCount(Command code, std::uint32_t& count);
};

}  // namespace qelora::drivers::usb
