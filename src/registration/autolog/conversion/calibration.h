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

/// The channels that the file describes.
std::vector<ChannelCalibration> ParseCalibration(const QByteArray& bytes);

/// What the data server takes a channel for of which nothing is known. `channel` counts from 0.
ChannelCalibration UnknownChannel(int channel);

}  // namespace qelora::autolog
