# Sourced by the other scripts. QELORA_PRESET chooses the build: default, separate, asan or tsan.
set -euo pipefail

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
preset=${QELORA_PRESET:-default}
build=$root/build
[ "$preset" = default ] || build=$root/build-$preset

# Installs what is missing and brings the build folder up to date.
configure() {
  "$root/scripts/setup"
  if [ -n "${CI:-}" ] || [ ! -f "$build/build.ninja" ]; then
    cmake -S "$root" --preset "$preset" ${CI:+-DQELORA_WERROR=ON}
  else
    cmake --build "$build" --target build.ninja
  fi
}

# Builds the given targets, or everything.
build_targets() {
  configure
  cmake --build "$build" --parallel "$(nproc)" ${1:+--target "$@"}
}

# Runs the tests in parallel; the arguments go to ctest. An ordinary case counts as four jobs, a REALTIME one as one.
run_tests() {
  exec ctest --test-dir "$build" --parallel "$((4 * $(nproc)))" --output-on-failure --no-tests=error "$@"
}
