#pragma once

// calibr.cfg: five lines for each of a recorder's channels.

#include <QByteArray>
#include <QString>
#include <span>
#include <vector>

namespace qelora::autolog {

struct ChannelCalibration {
  QString name = {};
  QString unit = {};
  float sense = 0;  ///< Volts per unit.
  float shift = 0;
  float reference = 0;
};

QByteArray FormatCalibration(std::span<const ChannelCalibration> channels);

/// So many channels; what the file lacks is empty or 0.
std::vector<ChannelCalibration> ParseCalibration(const QByteArray& bytes, int channels);

}  // namespace qelora::autolog
