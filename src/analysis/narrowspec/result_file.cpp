#include "analysis/narrowspec/result_file.h"

#include "analysis/common/readout_texts.h"
#include "analysis/common/spectrum_table.h"
#include "analysis/narrowspec/readouts.h"
#include "frame/result_file.h"

namespace qelora::narrowspec {

bool WriteResultTable(const QString& path, const ResultTable& table) {
  const SpectrumPlan& plan = table.measurement.spectrum;
  const QString band = analysis::LineRangeText(plan.LineStepHz(), plan.rate_hz, table.noise_bandwidth_hz);
  const QString header = frame::HeaderLines(
      {.title = kProgram.title, .channel = table.channel, .comment = table.comment, .details = band});

  formats::DtuWriter file;
  file.AddLine(header.chopped(1));
  file.AddHeader(table.graph);
  analysis::AddSpectrumTable(file, {.frequencies_hz = plan.LineFrequencies(),
                                    .levels = table.snapshot.levels,
                                    .held = table.snapshot.held,
                                    .norm = table.norm,
                                    .unit = LevelUnit(table.measurement)});
  return file.Save(path);
}

}  // namespace qelora::narrowspec
