// The calls of the digital port and the PWM modulator.

#include <algorithm>
#include <array>

#include "qxadc/client.h"
#include "qxadc/qxadc.h"

namespace qelora::qxadc {
namespace {

using Block = DeviceInfoBlock;

Status EditPort(Address address, const std::function<void(Block&)>& change) {
  return client::Edit(address, Operation::kWriteDigitalPort, [&](Block& block) {
    change(block);
    return block.digital_lines > 0 ? kOk : kNotSupported;
  });
}

Status SwitchLine(Address address, int bit, bool on) {
  return client::Edit(address, Operation::kWriteDigitalPort, [=](Block& block) {
    if (bit < 0 || bit >= block.digital_lines) return kBadArgument;
    block.digital_output = on ? block.digital_output | 1u << bit : block.digital_output & ~(1u << bit);
    return kOk;
  });
}

Status EditPwm(Address address, const std::function<void(PwmState&)>& change) {
  return client::Edit(address, Operation::kPutData, [&](Block& block) {
    change(block.pwm);
    return block.abilities.has_pwm ? kOk : kNotSupported;
  });
}

Status SwitchPwm(Address address, std::array<int, kPwmChannels> chosen, bool running) {
  return EditPwm(address, [=](PwmState& pwm) {
    for (int channel = 0; channel < kPwmChannels; ++channel) {
      if (chosen[channel]) pwm.running[channel] = running;
    }
  });
}

}  // namespace

int QxGetQuantityChannelDigPort(int type, int dsp, int* lines) {
  return client::GetField({type, dsp}, lines, &Block::digital_lines);
}

int QxSetDigOutEnable(int type, int dsp, int mask) {
  return EditPort({type, dsp}, [=](Block& block) { block.digital_output_enable = mask; });
}

int QxGetDigOutEnable(int type, int dsp, int* mask) {
  return client::GetField({type, dsp}, mask, &Block::digital_output_enable);
}

int QxGetDigInput(int type, int dsp, int* word) {
  const Status status = client::Call({.operation = Operation::kReadDigitalPort, .address = {type, dsp}}).status;
  return status == kOk ? client::GetField({type, dsp}, word, &Block::digital_input) : status;
}

int QxSetDigOutput(int type, int dsp, int word) {
  return EditPort({type, dsp}, [=](Block& block) { block.digital_output = word; });
}

int QxGetDigOutput(int type, int dsp, int* word) {
  return client::GetField({type, dsp}, word, &Block::digital_output);
}

int QxSetBitDigOutput(int type, int dsp, int bit) {
  return SwitchLine({type, dsp}, bit, true);
}

int QxClrBitDigOutput(int type, int dsp, int bit) {
  return SwitchLine({type, dsp}, bit, false);
}

int QxFindPWM(int type, int dsp, int* present) {
  return client::Get({type, dsp}, present, [](const Block& block) { return block.abilities.has_pwm; });
}

int QxSetFreqPWM(int type, int dsp, int rate, int period) {
  return EditPwm({type, dsp}, [=](PwmState& pwm) {
    pwm.rate = rate;
    pwm.period = period;
  });
}

int QxSetOnDutyPWM(int type, int dsp, int duty0, int duty1, int duty2, int shift1, int shift2) {
  return EditPwm({type, dsp}, [=](PwmState& pwm) {
    std::ranges::copy(std::array{duty0, duty1, duty2}, pwm.duty);
    std::ranges::copy(std::array{0, shift1, shift2}, pwm.shift);
  });
}

int QxRegulatorPWM(int type, int dsp, const float* parameters, int* count) {
  if (*count < 0) return kBadArgument;
  const int taken = std::min<int>(*count, std::extent_v<decltype(PwmState::regulator)>);
  const Status status = EditPwm({type, dsp}, [=](PwmState& pwm) {
    pwm.regulator_count = taken;
    std::copy_n(parameters, taken, pwm.regulator);
  });
  if (status == kOk) *count = taken;
  return status;
}

int QxStartPWM(int type, int dsp, int start0, int start1, int start2) {
  return SwitchPwm({type, dsp}, {start0, start1, start2}, true);
}

int QxStopPWM(int type, int dsp, int stop0, int stop1, int stop2) {
  return SwitchPwm({type, dsp}, {stop0, stop1, stop2}, false);
}

}  // namespace qelora::qxadc
