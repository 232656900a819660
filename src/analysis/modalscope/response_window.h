#pragma once

#include <optional>

#include "analysis/modalscope/chart_pair.h"
#include "analysis/modalscope/result_files.h"
#include "analysis/windows/floating_window.h"

namespace qelora::modalscope {

/// The amplitude and phase response of the last shock that was analysed since the window was first opened.
class AFCH : public analysis::FloatingWindow {
 public:
  explicit AFCH(frame::CDialog_QEL& host);

  void Show(const Source& source, double rate_hz, const FrequencyResponse& response);

 private:
  void WriteResponseFile();

  ChartPair charts_{false};
  Source source_;
  double rate_hz_ = 1;
  std::optional<FrequencyResponse> response_;
};

}  // namespace qelora::modalscope
