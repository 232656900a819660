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

# Installs the outside OPC UA client into the build folder. Debian's npm conflicts with other builds of Node.js, so it is
# not among the packages.
install_ua_client() {
  local from=$root/tests/support/ua_client to=$build/ua_client
  ! cmp -s "$from/package-lock.json" "$to/installed" || return 0
  command -v npm >/dev/null || "$root/scripts/setup" npm
  mkdir -p "$to"
  cp "$from"/package*.json "$to"
  (cd "$to" && npm ci --ignore-scripts --no-audit --no-fund && cp package-lock.json installed)
}

# Runs the tests in parallel; the arguments go to ctest. An ordinary case counts as four jobs, a REALTIME one as two.
# What failed stands also at the end, for a log that has been cut short.
run_tests() {
  local status=0
  ctest --test-dir "$build" --parallel "$((4 * $(nproc)))" --output-on-failure --no-tests=error "$@" || status=$?
  [ $status = 0 ] || sed -n '/: Failure$/,/^\[/p' "$build/Testing/Temporary/LastTest.log" | tail -n 40
  exit $status
}
