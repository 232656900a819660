#include "support/instrument/lagging_record.h"

#include <gtest/gtest.h>

#include "platform/text.h"
#include "server/shared/server_info.h"
#include "support/process.h"
#include "support/wait.h"

namespace qelora::test {

LaggingRecord::LaggingRecord(dataport::CDataportCtrl& port, const QString& first_header) : port_(port) {
  RunPython(R"(
import sys, numpy as np
t = np.arange(100000) / 25000
for number, head, lag in (1, sys.argv[2], 0), (2, 'Tone2', np.radians(np.where(t < 2, 30, 90))):
  stem = sys.argv[1] + '/sig000%d' % number
  open(stem + '.anp', 'w').write(head + '\nFRQ 25000\nFORMAT f2\nMAXLEVEL 10\nREFER 0.001\n')
  np.sin(2 * np.pi * 1000 * t - lag).astype('<f4').tofile(stem + '.ana')
)",
            {folder_.path(), first_header});
  server::ServerInfoS& server = port_.PointAllInfo();
  EXPECT_TRUE(platform::WritePathField(server.ReaderFolder, folder_.path() + "/"));
  server.ReaderMode = server::PlaybackMode::kEnter;
}

bool LaggingRecord::PlayToEnd(double start_s) {
  port_.PointAllInfo().ReaderPosition = start_s;
  port_.PointAllInfo().ReaderCommand = server::PlaybackCommand::kStart;
  return WaitFor([this] { return port_.CurrentTime(0) >= 4; });
}

void LaggingRecord::Seek(double position_s) {
  port_.PointAllInfo().ReaderPosition = position_s;
  port_.PointAllInfo().ReaderCommand = server::PlaybackCommand::kSeek;
}

}  // namespace qelora::test
