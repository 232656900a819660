#include "registration/autolog/setup/recording_parameters.h"

#include "platform/bytes.h"
#include "qxadc/device_type.h"

namespace qelora::autolog {

RecordingParameters ParseRecordingParameters(int type, const std::optional<QByteArray>& file) {
  const QByteArray bytes = file.value_or(QByteArray());
  auto parameters = platform::FromBytes<RecordingParameters>(bytes);
  const bool has_duration = bytes.size() > qsizetype{offsetof(RecordingParameters, short_duration_s)};
  if (type == qxadc::kTypeMossa && !has_duration) parameters.short_duration_s = 0;
  if (bytes.size() < qsizetype{sizeof parameters}) parameters.start_threshold = 1;
  return parameters;
}

}  // namespace qelora::autolog
