#pragma once

#include <QTimer>

#include "devices/devhub/converter/device.h"
#include "devices/devhub/pages/tab.h"

class QCheckBox;
class QLabel;

namespace qelora::devhub {

/// A module's clock, its GPS receiver, and its roles on the digital port and in PTP. Only OK writes the roles. Of its
/// parts "clock", "port", "gps" and "ptp" it has those that the module has.
class CSyncTab : public CTab {
 public:
  struct Abilities {
    explicit Abilities(const converter::device& module);
    bool Any() const { return port || gps || ptp; }

    bool port;
    bool gps;
    std::optional<qxadc::PtpSettings> ptp;
  };

  CSyncTab(converter::device& module, const Abilities& abilities);

  std::optional<Objection> Check() const override;
  QString Apply() override;

 private:
  /// The boxes that allow a module to lead and to follow.
  struct Roles {
    QCheckBox* master = nullptr;
    QCheckBox* slave = nullptr;
  };

  static Roles NewRoles(const QString& name, bool master, bool slave);
  QWidget* NewClockRow();
  QWidget* NewPortGroup();
  QWidget* NewGpsGroup();
  QWidget* NewPtpGroup(const qxadc::PtpSettings& settings);
  void ShowStatus();

  converter::device& module_;
  const Abilities abilities_;
  QLineEdit* time_ = nullptr;
  QCheckBox* synchronised_ = nullptr;
  converter::device::Sync shown_sync_;
  Roles port_;
  QLineEdit* satellites_ = nullptr;
  QLabel* pulse_lamp_ = nullptr;
  std::optional<int> last_pulses_;
  Roles ptp_;
  QLineEdit* domain_ = nullptr;
  QLineEdit* priority1_ = nullptr;
  QLineEdit* priority2_ = nullptr;
  QTimer status_timer_;
};

}  // namespace qelora::devhub
