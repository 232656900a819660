#include "server/qxhost/lines_off.h"

#include "server/qxhost/reports.h"

namespace qelora::qxhost {

QString OutcomeOfSwitchingOff(qxadc::Status status) {
  return status == qxadc::kOk ? "выключены" : QString("не выключаются (код %1)").arg(status);
}

void SwitchLinesOff(qxadc::Module& module, const QString& reason) {
  const qxadc::DeviceInfoBlock block = module.GetData();
  if (block.digital_output == 0) return;
  const qxadc::Status status = module.WriteDigitalPort(0, block.digital_output_enable);
  ReportError(reason + ", цифровые выходы " + OutcomeOfSwitchingOff(status));
}

}  // namespace qelora::qxhost
