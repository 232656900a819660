#pragma once

/// QxADC: access to the converter modules.
///
/// A module is named by its type code and its number within the type. Every call returns a `Status`, 0 on success, and
/// leaves its outputs alone when it fails. Any thread of any process may call: the modules belong to the process
/// `qxhost`, which the first call starts and which ends with its last user. After the host's death calls fail with
/// `kNotReady` until some process calls `QxOpen`. No call needs an open, and a call on an absent module fails at once.
///
/// A setter that changes something moves the change counter unless it says otherwise.

#include <cstdint>
#include <functional>
#include <string>

#include "qxadc/card_command.h"
#include "qxadc/device_info.h"
#include "qxadc/network_settings.h"
#include "qxadc/status.h"

namespace qelora::qxadc {

// --- Opening and identity

/// Opens are counted per process. A close too many does no harm, and the last one gives up exclusive access.
int QxOpen(int type, int dsp);
int QxClose(int type, int dsp);
/// Gives up all opens of this process at once.
int AdcClose(int type, int dsp);

/// While one process has exclusive access, the others' settings, starts, stops and commands fail with `kBusy`. The
/// streams run on, and getters work.
int QxExclusive1Open(int type, int dsp);
int QxExclusive1Close(int type, int dsp);

int AdcGetVersion(int type, int dsp, std::string* dsp_version, std::string* driver_version,
                  std::string* library_version);
/// The model name, cut to `capacity` bytes with its terminator.
int QxGetNameDevice(int type, int dsp, char* name, int capacity);
int QxGetSerialNumberDSP(int type, int dsp, int* serial);
/// Another number after each plugging-in.
int QxGetInstance(int type, int dsp, std::uint32_t* instance);
int AdcGetEnableAdc(int type, int dsp, int* present);
int AdcGetEnableDac(int type, int dsp, int* present);
int QxGetEnableDAC(int type, int dsp, int* present);
/// A `ConnectionKind`.
int QxGetTypeConnection(int type, int dsp, int* kind);
int QxGetDigitalMode(int type, int dsp, int* mode);

// --- Links to modules on the network and on Bluetooth. docs/formats/ethernet-protocol.md has the result codes.
//
// A link belongs to the process that opened it first: that one's last close, or its death, ends it for everybody. A
// later open only counts. Time-outs are in milliseconds. These calls may take long, and hold up no other thread's
// meanwhile.

/// For the types 14, 18 and 19 and the numbers 0 to 130. It returns when the module can be used under that type and
/// number, when that has failed, or when another thread closes.
int QxnetOpen(int type, int dsp, int open_timeout, int command_timeout, const char* address, int port);
int QxnetClose(int type, int dsp, int timeout);
/// The `LinkState` of a network module, in place of a `Status`. It waits for nothing.
int QxnetGetReady(int type, int dsp);
/// The same with the address, into 16 bytes. Without one that is empty, and the port is left alone.
int QxnetGetReadyExt(int type, int dsp, char* address, int* port);

/// The modes of `QxbthOpen`. Any other empties all slots.
enum BluetoothMode : int {
  kBthOpen = 0,       ///< Pairs with the slot's module and connects to it.
  kBthSearch = 1,     ///< Fills the slots 0 to 9 with the modules in reach. `slot` becomes the default number.
  kBthDisable = 239,  ///< `kBthOpen` gives 257 from now on, as it does at first. So do this mode and `kBthEnable`.
  /// Plus 0 to 9: that module of the search alone, in slot 0. The default number now means slot 0 too, and is the
  /// number under which the module can be used once it is open.
  kBthSelect = 240,
  kBthEnable = 255,
};

int QxbthCountRadios(int* count);
/// The type, 10 or 13, names one of two sets of slots. docs/formats/bluetooth-protocol.md has the result codes.
int QxbthOpen(int type, int slot, int open_timeout, int command_timeout, int mode);
int QxbthClose(int type, int slot, int timeout);
/// A `LinkState`. It waits for nothing.
int QxbthGetReady(int type, int slot);
/// These two need an open. The block's last sync word is the low half of the module's serial number.
int QxbthGetInfo(int type, int slot, int timeout, DeviceInfoBlock* block);
/// Stops both streams, or only the DAC if the block's `selector` says so.
int QxbthStop(int type, int slot, int timeout, const DeviceInfoBlock* block);

// --- The information block

/// The read for every cycle: a copy from shared memory that waits for nothing. When the module that this process opened
/// has been unplugged it fails until the next `QxClose` or `QxOpen`, even if the module is back, as its rings are new.
int QxGetDataExt(int type, int dsp, DeviceInfoBlock* block);
int QxGetData(int type, int dsp, DeviceInfoBlock* block);
/// The block, after asking the module for its state.
int QxGetInfo(int type, int dsp, DeviceInfoBlock* block);
/// The block to edit and give to `AdcPutInfo`.
int AdcGetInfo(int type, int dsp, DeviceInfoBlock* block);
/// Takes the masks, the rate and gain codes, the start and clock switches and the digital outputs, and derives the
/// rates and gains. A code that means nothing for the type leaves the module's own in force.
int AdcPutInfo(int type, int dsp, const DeviceInfoBlock* block);
/// Both in one step, so that it takes back nothing that another caller writes meanwhile, such as a digital line. An
/// `edit` that changes nothing is not sent.
int AdcEditInfo(int type, int dsp, const std::function<void(DeviceInfoBlock&)>& edit);
/// The block's `change_counter`.
int AdcGetModify(int type, int dsp, int* counter);

// --- Streams

/// Maps a ring into this process. Frames of the enabled channels follow each other without regard to the ring's end; a
/// 32-bit sample takes two words. The view stays valid until it is released, whatever becomes of the module.
int QxGetBufferADC(int type, int dsp, std::int16_t** ring, int* size_words);
int QxGetBufferDAC(int type, int dsp, std::int16_t** ring, int* size_words);
/// Releases a view, once for each time it was fetched. `QxRemBufferDAC` also clears the caller's pointer.
int AdcRemBuffer(int type, int dsp, const std::int16_t* ring);
int AdcRemBufferDac(int type, int dsp, const std::int16_t* ring);
int QxRemBufferDAC(int type, int dsp, std::int16_t** ring);

/// Both rings start at position 0 on one tick: a started DAC waits for the ADC, and starting it while the ADC runs
/// starts both anew. A stream stops when the process that started it ends. Most real modules stop the DAC with the ADC.
int AdcStart(int type, int dsp);
int AdcStop(int type, int dsp);
int QxStartADC(int type, int dsp);
int QxStopADC(int type, int dsp);
int AdcStartDac(int type, int dsp);
int AdcStopDac(int type, int dsp);
int AdcGetStart(int type, int dsp, int* running);
int AdcGetStartDac(int type, int dsp, int* running);
/// A sign of life from whoever silences the played part of the DAC ring; it waits for nothing. The first one after a
/// start of the DAC arms the host's watchdog: when no more come for 2 s, or for half a lap of the ring if that is
/// shorter, the host silences the ring and stops the DAC. Without any, the ring is played in a circle.
int QxKeepAliveDAC(int type, int dsp);
/// The moment of the next start as the two halves of a count of 100-ns ticks since 1601 (UTC); 0, 0 starts at once.
int QxSetStartTime(int type, int dsp, std::uint32_t low, std::uint32_t high);

// --- Rates

int QxGetFreqADC(int type, int dsp, double* rate_hz);
int QxGetFreqDAC(int type, int dsp, double* rate_hz);
/// Sets the nearest rate that the module can make.
int QxSetFreqADC(int type, int dsp, double wanted_hz, double* rate_hz);
int QxSetFreqDAC(int type, int dsp, double wanted_hz, double* rate_hz);
/// An entry of the module's list of rates, the highest first; 0 Hz outside the list.
int QxGetListFreqADC(int type, int dsp, int index, double* rate_hz);
int QxGetListFreqDAC(int type, int dsp, int index, double* rate_hz);

// --- External start and clock

int QxSetEnableExtStartADC(int type, int dsp, int on);
int QxGetEnableExtStartADC(int type, int dsp, int* on);
int QxSetEnableExtFreqADC(int type, int dsp, int on);
int QxGetEnableExtFreqADC(int type, int dsp, int* on);
int QxSetExtFreqADC(int type, int dsp, double clock_hz);
int QxGetExtFreqADC(int type, int dsp, double* clock_hz);
int QxSetEnableExtStartDAC(int type, int dsp, int on);
int QxGetEnableExtStartDAC(int type, int dsp, int* on);
int QxSetEnableExtFreqDAC(int type, int dsp, int on);
int QxGetEnableExtFreqDAC(int type, int dsp, int* on);
int QxSetExtFreqDAC(int type, int dsp, double clock_hz);
int QxGetExtFreqDAC(int type, int dsp, double* clock_hz);
int QxSetMasterSynchr(int type, int dsp, int mode);
int QxGetMasterSynchr(int type, int dsp, int* mode);

// --- Inputs

/// The inputs that the module has, and those of them that are enabled.
int QxGetQuantityChannelADC(int type, int dsp, int* count);
int QxGetNumberInputADC(int type, int dsp, int* count);
/// Volts per count at gain 1.
int QxGetDigitalResolutionADC(int type, int dsp, double* volts);

/// Enables exactly the inputs of the mask.
int QxSetChannelADC(int type, int dsp, std::uint32_t mask);
int QxSetInputADC(int type, int dsp, int channel, int on);
int QxGetInputADC(int type, int dsp, int channel, int* on);
int QxSetInputDiffADC(int type, int dsp, int channel, int differential);
int QxGetInputDiffADC(int type, int dsp, int channel, int* differential);

/// The sensor that the rig file names for an input of a simulated module; `kNotSupported` for every other input.
int QxGetSensorADC(int type, int dsp, int channel, SensorChannel* sensor);

/// The ICP sensor supply. Its mode is 0 (off), 1 or 2.
int QxFindHCPADC(int type, int dsp, int* present);
int QxSetHCPADC(int type, int dsp, int channel, int mode);
int QxGetHCPADC(int type, int dsp, int channel, int* mode);

/// `steps` moves up or down the type's gains and stops at their ends.
int QxGetAmplifyADC(int type, int dsp, int channel, double* gain);
int QxSetNextAmplifyADC(int type, int dsp, int channel, int steps);
int QxGetPreAmplifyADC(int type, int dsp, int channel, double* gain);
int QxSetNextPreAmplifyADC(int type, int dsp, int channel, int steps);

// --- Outputs

/// The outputs that the module has.
int QxGetNumberOutputDAC(int type, int dsp, int* count);
int QxGetBitsDAC(int type, int dsp, int* bits);
/// Volts per count, of the converter and of one output.
int QxGetDigitalResolutionDAC(int type, int dsp, double* volts);
int QxGetDigitalResolChanDAC(int type, int dsp, int output, double* volts);

int QxSetOutputDAC(int type, int dsp, int output, int on);
int QxGetOutputDAC(int type, int dsp, int output, int* on);

/// The attenuator: a factor that is held to 0..1 and applied after quantisation. It leaves the change counter alone.
/// A real module has steps: the caller gets the factor in force. One that only switches between a few ranges cannot
/// silence an output, and is not found.
int QxFindSoftAtten(int type, int dsp, int* present);
int QxSetAttenDAC(int type, int dsp, int output, double wanted, double* factor);
int QxGetAttenDAC(int type, int dsp, int output, double* factor);

// --- Digital port. These leave the change counter alone.

int QxGetQuantityChannelDigPort(int type, int dsp, int* lines);
int QxSetDigOutEnable(int type, int dsp, int mask);
int QxGetDigOutEnable(int type, int dsp, int* mask);
int QxGetDigInput(int type, int dsp, int* word);
int QxSetDigOutput(int type, int dsp, int word);
int QxGetDigOutput(int type, int dsp, int* word);
int QxSetBitDigOutput(int type, int dsp, int bit);
int QxClrBitDigOutput(int type, int dsp, int bit);

// --- PWM. These leave the change counter alone; the block's `pwm` shows what they set.

int QxFindPWM(int type, int dsp, int* present);
int QxSetFreqPWM(int type, int dsp, int rate, int period);
int QxSetOnDutyPWM(int type, int dsp, int duty0, int duty1, int duty2, int shift1, int shift2);
/// Hands the regulator `*count` parameters; `*count` becomes the number that it took.
int QxRegulatorPWM(int type, int dsp, const float* parameters, int* count);
/// Starts, or stops, each channel whose argument is non-zero.
int QxStartPWM(int type, int dsp, int start0, int start1, int start2);
int QxStopPWM(int type, int dsp, int stop0, int stop1, int stop2);

// --- The serial port, on which a module may have a GPS receiver. These leave the change counter alone.

/// 8 data bits; 1 or 2 stop bits; parity 0 (none), 1 (odd) or 2 (even).
int QxSetConfigUART(int type, int dsp, int baud, int stop_bits, int parity);
/// Empties the buffer of received bytes and fills it from now on.
int QxStartBufReadingUART(int type, int dsp);
int QxStopBufReadingUART(int type, int dsp);
/// Takes up to `*count` bytes, each once and in order, and stores their number. It waits neither for bytes nor for the
/// module, and fails with `kNotReady` while the module is not buffering, as after it was plugged in again.
int QxReadBufUART(int type, int dsp, std::uint8_t* bytes, int* count);

// --- Ethernet and PTP settings, which only a simulated module gives. These leave the change counter alone.

int QxReadSettingsEthernet(int type, int dsp, EthernetSettings* settings);
int QxSaveSettingsEthernet(int type, int dsp, const EthernetSettings* settings);
int QxReadSettingsPTP(int type, int dsp, PtpSettings* settings);
int QxSaveSettingsPTP(int type, int dsp, const PtpSettings* settings);

// --- Raw commands. `*size` must be at least 512 and becomes 512.

int QxSendCommand(int type, int dsp, const CardCommand* command, int* size);
int QxReceiveCommand(int type, int dsp, CardCommand* reply, int* size);

}  // namespace qelora::qxadc
