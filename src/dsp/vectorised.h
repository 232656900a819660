#pragma once

/// Marks a hot loop: it is compiled for AVX-512, for AVX2 and for any processor, and the loader
/// picks the best. The thread sanitizer cannot run that choice, which comes before its start-up.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__)
#define QELORA_VECTORISED [[gnu::flatten, gnu::target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")]]
#else
#define QELORA_VECTORISED
#endif
