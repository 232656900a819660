#pragma once

#include "drivers/common/driver.h"
#include "drivers/common/settings_layout.h"
#include "platform/clock.h"

/// The groups of a block's fields that every driver moves between its own block and a caller's.
namespace qelora::drivers {

/// What a module is, and the driver's version.
void CopyConstants(const qxadc::DeviceInfoBlock& from, qxadc::DeviceInfoBlock& to);
/// What the streams keep up to date.
void CopyLiveFields(const qxadc::DeviceInfoBlock& from, qxadc::DeviceInfoBlock& to);

/// All families' drivers have one version code, and each its own text.
void SetDriverVersion(const char* text, qxadc::DeviceInfoBlock& block);

/// All codes become 0, and the factors of so many channels 1.
void ResetChannels(int inputs, int outputs, qxadc::DeviceInfoBlock& block);

/// Gives `bad_adc_mask` or `bad_dac_mask` if a mask of the caller's has a channel that the module lacks, else 0.
StatusWord CheckMasks(const qxadc::DeviceInfoBlock& caller, const qxadc::DeviceInfoBlock& block,
                      StatusWord bad_adc_mask, StatusWord bad_dac_mask);

/// The caller's settings that a family has, unchecked and without the sizes. The gains are those of so many `inputs`.
void TakeChannelsAndSwitches(const SettingsLayout& layout, int inputs, const qxadc::DeviceInfoBlock& caller,
                             qxadc::DeviceInfoBlock& block);
/// For the families whose word `adc_mode` is 0 for good, or never.
void KeepModeGroup(const qxadc::DeviceInfoBlock& before, qxadc::DeviceInfoBlock& block);
void KeepPreamplifiers(const qxadc::DeviceInfoBlock& before, qxadc::DeviceInfoBlock& block);

/// How far a module's DAC may be ahead: a control loop cannot wait longer for its own drive.
inline constexpr double kLongestDacLeadS = 0.5;

double DacWordsPerSecond(const qxadc::DeviceInfoBlock& block);
/// Whether the DAC gets more, after so many words since its start. Early modules take whatever their long buffer holds,
/// which lasts for seconds at a low rate; the ADC's words tell how much of it has been played.
bool IsDacDue(const qxadc::DeviceInfoBlock& block, std::uint64_t words_sent);

/// A time stamp of a block whose counter counts the steady clock's nanoseconds.
std::int64_t CounterOf(const platform::Clock& clock);

/// Forgets the device text, the start time and that the streams run.
void ForgetRun(qxadc::DeviceInfoBlock& block);

}  // namespace qelora::drivers
