#pragma once

#include <QTimer>
#include <functional>

namespace qelora::glchart {

/// Keeps fast data from flooding a busy machine with repaints. The last request is always served.
class RepaintGate {
 public:
  RepaintGate(std::function<int()> load_percent, std::function<void()> repaint);

  /// Repaints at once; while the processors are 80 % busy or more, once for all requests of the next 100 ms.
  void Request();

 private:
  std::function<int()> load_percent_;
  std::function<void()> repaint_;
  QTimer delay_;
};

}  // namespace qelora::glchart
