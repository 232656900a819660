#pragma once

#include <deque>

#include "qxadc/card_command.h"
#include "registration/autolog/conversion/channel_header.h"

namespace qelora::autolog {

/// The way to a recorder. Results are QxADC's: 0 is success.
class CommandPort {
 public:
  virtual ~CommandPort() = default;

  virtual int Type() const = 0;
  virtual int SendCommand(const qxadc::CardCommand& command) = 0;
  virtual int ReceiveCommand(qxadc::CardCommand& reply) = 0;
};

/// All is 0 for a recorder without a DAC.
struct DacFacts {
  bool is_present = false;
  double rate_hz = 0;
  int bits = 0;
  double volts_per_step = 0;
  double first_output_volts_per_step = 0;
};

/// The one recorder that the program holds, with exclusive access. A getter gives 0 when it fails.
class CRecorderDevice : public CommandPort {
 public:
  CRecorderDevice() = default;
  CRecorderDevice(const CRecorderDevice&) = delete;
  ~CRecorderDevice() override { Close(); }

  /// Gives up the device that it held, also when it fails.
  int Open(int type, int number);
  int Close();
  bool Holds(int type, int number) const { return is_opened_ && type == type_ && number == number_; }

  int Type() const override { return type_; }
  int SendCommand(const qxadc::CardCommand& command) override;
  int ReceiveCommand(qxadc::CardCommand& reply) override;

  int GetSerialNumber() const;
  double GetAdcFrequency() const;
  int GetDigitalLines() const;
  RecorderValues GetValues() const;
  DacFacts GetDac() const;

  int SetDacAttenuator(int output, double factor);

 private:
  void DropReplies();
  template <typename Value>
  Value Get(int (*getter)(int, int, Value*)) const;

  int type_ = -1;
  int number_ = -1;
  bool is_opened_ = false;
  std::deque<qxadc::CardCommand> fetched_;  ///< Replies that have come together.
  int fetch_code_ = 0;                      ///< Of the receive after those.
};

/// Whether the module is a stand-alone recorder. Nothing is opened.
bool IsRecorder(int type, int number);
/// Whether its inputs are to be measured, and are not.
bool IsStopped(int type, int number);

}  // namespace qelora::autolog
