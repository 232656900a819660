#pragma once

#ifdef __SSE2__
#include <pmmintrin.h>
#endif

namespace qelora::dsp {

/// While it lives, this thread takes denormal numbers for zero. A response that dies away passes through them, and
/// there many processors are a hundred times slower.
class FlushDenormals {
 public:
#ifdef __SSE2__
  FlushDenormals() {
    _mm_setcsr(saved_ | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON);
  }
  ~FlushDenormals() {
    _mm_setcsr(saved_);
  }
#else
  FlushDenormals() {}
#endif
  FlushDenormals(const FlushDenormals&) = delete;
  FlushDenormals& operator=(const FlushDenormals&) = delete;

#ifdef __SSE2__
 private:
  const unsigned saved_ = _mm_getcsr();
#endif
};

}  // namespace qelora::dsp
