#pragma once

#include <QByteArray>
#include <QObject>
#include <cstdint>

#include "devices/devhub/card/fat_drives.h"
#include "drivers/boards/usb_board_bus.h"
#include "platform/job_thread.h"

namespace qelora::devhub::vinto {

struct RecorderSettings {
  bool cyclic = false;
  std::int16_t file_size_mb = 0;  ///< At which a recording is split; 0 or less for never.
  bool auto_start = false;

  bool operator==(const RecorderSettings&) const = default;
};

/// A Vinto-AU interface, which records on its own memory card as that card's config.ini says.
class device_vintoAU : public QObject {
  Q_OBJECT

 public:
  explicit device_vintoAU(card::CardLink::BusOpener open_bus = drivers::OpenUsbBoardBus)
      : drives_(std::move(open_bus)) {}

  /// What was last written through this object. The card is never read.
  RecorderSettings ReadRecorderSettings() const { return settings_; }
  /// Returns at once. Writes reach the card in their order, at the latest when this object ends.
  void WriteRecorderSettings(const RecorderSettings& settings);

  QString serial;

 signals:
  /// From the writing thread: the reason for the user, or nothing when the file is on the card.
  void Written(const QString& failure);

 private:
  QString WriteCardFile(const QString& name, const QByteArray& text);

  RecorderSettings settings_;
  card::FatVolume volume_;
  card::FatDrives drives_;
  platform::JobThread jobs_;
};

}  // namespace qelora::devhub::vinto
