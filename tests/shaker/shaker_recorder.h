#pragma once

#include "support/rig.h"

namespace qelora::test {

constexpr int kRecorderType = 14;
constexpr int kRecorderSerial = 1515;
constexpr int kRecorderInputs = 4;

/// The standard shaker on a module that does not know what hangs on its inputs, and that is a recorder.
RigModule ShakerRecorder(bool is_on_ethernet = false);

/// A shipped example for this module's sensors, saved as "new_" and its name. If it has `text`, that is replaced.
QString ExampleForRecorder(const QString& name, const QByteArray& text = {}, const QByteArray& replacement = {});

}  // namespace qelora::test
