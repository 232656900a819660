#pragma once

#include <QString>

namespace qelora::multiscope {

/// The moment under the cursor.
struct TimeTexts {
  QString relative = {};  ///< "1:02:03.4", with "days/" in front when there are any
  QString time = {};      ///< "13:02:03.450"
  QString date = {};      ///< "31.12.2025"
};

/// Of the channel time `time_s`, whose zero lies `start_s` after 1970.
TimeTexts TimeTextsOf(double time_s, double start_s);

}  // namespace qelora::multiscope
