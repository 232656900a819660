#pragma once

#include "drivers/btlink/bluetooth_socket.h"
#include "drivers/btlink/frames.h"
#include "drivers/link/slot.h"

namespace qelora::drivers::btlink {

using link::Timeout;
namespace result = link::result;

inline constexpr StatusWord kNoStreams = 790;
inline constexpr StatusWord kCannotConnect = 1025;

/// Both families' rings, frames and gap rule.
inline constexpr link::LinkSizes kStreamSizes{{0x800000, {4, 1, 16}, Size::Fixed(kFrameWords)}, 8064};
inline constexpr GapRule kGaps{
    .most_old_blocks = 16, .most_filled = 200, .survives_long_gap = true, .drops_behind_long_gap = true};
inline constexpr int kDrainedFrames = 320;

/// The link to a Bluetooth module: one connection, a worker that makes it and sorts all that comes, and one for the
/// DAC.
class BluetoothSlot : public link::Slot {
 public:
  StatusWord Open() override;

 protected:
  /// `usual_name` is for a module that gives none.
  BluetoothSlot(const link::Profile& profile, const char* usual_name, link::Context context, Radio& radio,
                DeviceAddress device);

  /// These have the state locked.
  virtual void BeforeLoss(const Info& /*block*/) {}
  virtual void AfterIdentification(State& /*state*/) const {}
  /// Whether frames go to and from the caller as they are, with no answer awaited.
  virtual bool ExchangesRawFrames(const State& /*state*/) const { return false; }

  void TakeReply(const ParameterBlock& reply, Info& block) const override;
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const override;
  link::LinkSocket& CommandSocket() override { return socket_; }
  QByteArray OnWire(const qxadc::CardCommand& request) const override;
  StatusWord StopAdc(Timeout t) override;
  StatusWord SendRaw(const qxadc::CardCommand& frame, Timeout t) override;
  StatusWord ReceiveRaw(qxadc::CardCommand& frame, Timeout t) override;

  /// Gives the connection up, for a new one.
  void DropLink();

 private:
  /// Why a connection was given up.
  enum class LinkStatus : StatusWord {
    kWorks = 0,
    kIdentificationNotSent = 4,
    kIdentificationNotAnswered = 5,
    kSettingsNotSent = 7,
    kSettingsNotAnswered = 8,
    kBroken = 10,
    kNotConnected = 0x40,
  };

  void AdjustData(const Info& before, Info& block) const override;
  void AfterFailedDigInput(Info& block) const override { block.digital_input = 0; }
  StatusWord QueryState(qxadc::CardCommand& frame, Timeout t) override;
  StatusWord StartAdc(Timeout t) override;
  StatusWord StartDac(Timeout t) override;
  void AfterClose() override { socket_.Unpair(); }

  void BthConnectionThread();
  LinkStatus IdentifyModule(bool is_first);
  /// Passes over all else.
  bool ReadAnswer(BthFrame& frame);
  void SortFrames();
  /// Each returns whether somebody may be waiting for what it changed.
  bool Sort(State& state, const BthFrame& frame);
  bool TakeStreamFrame(State& state, const BthFrame& frame);

  void BthDacThread();
  /// Until the DAC stops.
  void SendSamples();
  /// How many frames the DAC may have been sent by now. What the module has no room for would hold up a stop.
  double DacFramesDue(const State& state) const;

  const char* const usual_name_;
  CBthSocket socket_;
  /// Guarded by the state's lock.
  bool first_connection_failed_ = false;
  std::optional<qxadc::CardCommand> raw_answer_;  ///< Until its caller fetches it.
  bool raw_answer_is_late_ = false;               ///< It is the next that comes.
  std::uint32_t dac_frames_sent_ = 0;
  std::uint64_t adc_frames_beside_dac_ = 0;  ///< Since both run.
  /// More DAC frames must not get ahead of the start: a waiting DAC would not take them, nor what is behind them.
  bool adc_start_is_pending_ = false;
};

}  // namespace qelora::drivers::btlink
