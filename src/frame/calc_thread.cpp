#include "frame/calc_thread.h"

namespace qelora::frame {

CThreadCalc::CThreadCalc(QString name, std::function<int()> job) : name_(std::move(name)), job_(std::move(job)) {}

CThreadCalc::~CThreadCalc() {
  Stop();
}

CThreadCalc::Next CThreadCalc::RunPass() {
  results_.Post(job_());
  return Next::kPause;
}

void CThreadCalc::Announce(int result) {
  if (result < 0) {
    emit Failed(result, name_);
  } else {
    emit Done(result);
  }
}

}  // namespace qelora::frame
