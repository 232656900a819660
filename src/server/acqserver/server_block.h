#pragma once

#include "server/shared/clients.h"
#include "server/shared/shared_state.h"

namespace qelora::acqserver {

// Nearly every line of the server is about the block's records.
using namespace qelora::server;

/// Takes over a block that an earlier server may have left in any state. What living clients own stays: their slots,
/// DAC requests and published channels.
void ResetServerBlock(const SharedState& state);

/// Reads ADC.dat and prus.dat from `folder`; a missing file or key leaves a channel uncorrected.
void ReadCalibration(const QString& folder, ServerInfoS& info);

/// The parameters of a channel that nobody has set up.
ChanParamS DefaultParameters(const QString& name, QStringView unit = u"mV");

/// The unit of DAC, digital and played channels.
inline constexpr char16_t kMillivolts[] = u"мВ";

}  // namespace qelora::acqserver
