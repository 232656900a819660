#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "devices/devhub/converter/blinker.h"
#include "devices/devhub/converter/identity.h"
#include "devices/devhub/converter/unsaved_settings.h"
#include "server/dataport/dataport.h"

namespace qelora::devhub::converter {

/// The lines of a digital port that the device manager shows and changes.
inline constexpr int kMostDigitalLines = 14;
/// The `connection_kind` of a module without a serial number, such as the server's demo signals.
inline constexpr int kNoSerialConnection = 10;

/// A converter module, wherever the server has it at each call. Without a control, when the module is gone or cannot be
/// opened, getters give 0 or nothing and setters do nothing.
class device {
 public:
  /// A bit for each digital line. Empty when they could not be read.
  using Lines = std::optional<std::uint32_t>;

  using clipboard = PortEdits;

  struct Status {
    bool has_gps = false;
    std::uint32_t time_s = 0;  ///< Since 1970.
    bool synchronised = false;
    int pulses = 0;  ///< Changes with every PPS pulse.
    int satellites = 0;
  };

  /// The module's role on the digital port.
  struct Sync {
    bool master = false;
    bool slave = false;

    bool operator==(const Sync&) const = default;
  };

  ~device() { stop_blink(); }

  /// `unsaved` outlives the module, and is null for one whose settings nobody saves.
  void Attach(dataport::CDataportCtrl* control, const Identity& identity, UnsavedSettings* unsaved = nullptr);
  int type() const { return identity_.type; }
  int serial() const { return identity_.serial; }
  /// Its place among the server's ADC modules. Empty once it is gone.
  std::optional<int> place() const;
  /// For calls of QxADC.
  OpenedModule Open() const { return OpenedModule(Present().value_or(Identity())); }

  float adc_frequency() const { return Frequency(place()); }
  float dac_frequency() const { return Frequency(DacSide()); }
  void set_adc_frequency(float rate_hz);
  void set_dac_frequency(float rate_hz);
  /// The first 100 rates that it offers.
  std::vector<float> adc_frequencies() const { return Frequencies(place()); }
  std::vector<float> dac_frequencies() const { return Frequencies(DacSide()); }

  int digital_lines() const;
  Lines digital_inputs() const { return ReadLines(&Control::GetDigInput); }
  Lines digital_outputs() const { return ReadLines(&Control::GetDigOutput); }
  Lines digital_output_enables() const { return ReadLines(&Control::GetDigOutEnable); }
  /// These change the lines of `mask`, and nothing when the others cannot be read.
  void set_digital_outputs(std::uint32_t flags, std::uint32_t mask);
  void set_digital_output_enables(std::uint32_t flags, std::uint32_t mask);
  /// Has no output stored as on that a program drives since it was switched on here: from the file it would come on
  /// without that.
  void leave_outputs_to_programs();
  /// What of them is not saved.
  PortEdits port_edits() const { return unsaved_ ? unsaved_->port(type(), serial()) : PortEdits(); }

  /// A `qxadc::ConnectionKind` or `kNoSerialConnection`.
  int connection_kind() const;
  bool has_icp() const;
  bool has_differential() const;
  bool has_sync() const;

  /// Every change of the module's settings is made in such a call: see `UnsavedSettings::Edit`. False when they have
  /// never been read.
  bool Edit(const std::function<void(qxadc::DeviceInfoBlock&)>& change);
  /// Undoes those that nobody has confirmed.
  void CancelEdits();
  /// While it blinks, with the inputs and supplies that it will get back.
  std::optional<qxadc::DeviceInfoBlock> read_settings() const;
  std::optional<Status> read_status() const;
  std::optional<qxadc::PtpSettings> read_ptp() const;
  [[nodiscard]] bool save_ptp(const qxadc::PtpSettings& settings);
  std::optional<qxadc::EthernetSettings> read_network() const;
  /// The port and the MAC address stay the module's own.
  [[nodiscard]] bool save_network(qxadc::EthernetSettings settings);
  Sync sync_state() const;
  [[nodiscard]] bool set_sync(Sync wanted);

  /// The server stands still from `blink` to `stop_blink`, so only one module blinks at a time.
  void blink();
  void stop_blink();
  bool is_blinking() const { return blinker_ != nullptr; }
  static bool blinking() { return blinking_; }

  /// Of the digital port.
  clipboard copy();
  /// Puts back what was set here since the copy, as it was just before that.
  void paste(const clipboard& record);

 private:
  using Control = dataport::CDataportCtrl;
  /// The number by which the control knows the module's ADC or DAC.
  using Side = std::optional<int>;

  std::optional<Identity> Present() const;
  Side DacSide() const;
  /// The ADC's, and the DAC's if there is one.
  std::vector<int> Sides() const;
  float Frequency(Side side) const;
  std::vector<float> Frequencies(Side side) const;
  Lines ReadLines(int (Control::*getter)(int)) const;
  void NoteLines(LineEdits PortEdits::*word, std::uint32_t before, std::uint32_t flags, std::uint32_t mask);
  /// The outputs that some program has on, though another may have switched them off since.
  std::uint32_t OwnedOutputs() const;
  /// Counts the outputs as off before whose program has switched them off or ended since.
  void ForgetEndedPrograms();

  static inline bool blinking_ = false;

  Control* control_ = nullptr;
  UnsavedSettings* unsaved_ = nullptr;
  Identity identity_;
  mutable bool has_icp_ = false;
  mutable std::optional<qxadc::DeviceInfoBlock> last_settings_;  ///< That were read: it may be away.
  std::unique_ptr<blinker> blinker_;
  PortEdits replaced_;           ///< The lines that were set since the last copy, as they were before.
  std::uint32_t overruled_ = 0;  ///< The outputs that were switched off since then while a program had them on.
};

}  // namespace qelora::devhub::converter
