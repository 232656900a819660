#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>

#include "frame/program_info.h"

namespace qelora::test {

/// What the shell's scenario must know of a program. State it afresh: taken from its `ProgramInfo` it would prove
/// nothing.
struct InstrumentRow {
  const char* program;
  /// The first copy's settings file; null when it has none.
  const char* settings_file;
  int block_size;  ///< 0 when it has no block
  int copy_data_code;
  frame::Family family;
  /// An int32 of the block, and a valid value that is not its default. Not a channel index that follows an identity.
  struct {
    int offset;
    std::int32_t value;
  } probe;
  /// Null when the program knows none.
  const char* panel_switch = "-qx";
  bool uses_server = true;
  /// Sets up whatever else the program needs in order to start; the result lives until the test ends.
  std::shared_ptr<void> (*set_up)() = nullptr;
  /// The block's bytes that the first result sets, such as the range of a graph.
  struct {
    int offset;
    int size;
  } fitted = {};
};

/// Registers, as the suite "<program>_shell", those cases of the scenario that apply to the program: what every
/// instrument must do, tried on the real program and the real server. Returns true.
bool JoinInstrumentScenario(const InstrumentRow& row);

}  // namespace qelora::test

/// Joins the scenario: `QELORA_INSTRUMENT_SCENARIO(freqgauge, .settings_file = "fqg01.cfg", ...)` in one of the
/// program's tests, which link `instrument_support` and run the program, `acqserver` and `qxhost`.
#define QELORA_INSTRUMENT_SCENARIO(name, ...) \
  [[maybe_unused]] const bool name##_joined = ::qelora::test::JoinInstrumentScenario({.program = #name, __VA_ARGS__})
