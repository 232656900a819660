#include "analysis/common/spectrum_table.h"

#include <vector>

namespace qelora::analysis {

void AddSpectrumTable(formats::DtuWriter& file, const SpectrumTable& table) {
  struct Column {
    const char* caption;
    std::span<const float> values;
  };
  std::vector<Column> columns{{"Частота\tУровень", table.levels},
                              {"\tМаксимальный", table.held.maximum},
                              {"\tМинимальный", table.held.minimum},
                              {"\tСредний", table.held.average},
                              {"\tНорма", table.norm}};
  std::erase_if(columns, [](const Column& column) { return column.values.empty(); });

  QString captions;
  for (const Column& column : columns) captions += column.caption;
  file.AddLine(captions);
  file.AddLine("Гц" + ('\t' + table.unit).repeated(std::ssize(columns)));

  for (std::size_t row = 0; row < table.frequencies_hz.size(); ++row) {
    QString line = file.Cell(table.frequencies_hz[row], table.frequency_format);
    for (const Column& column : columns) line += '\t' + file.Cell(column.values[row], table.level_format);
    file.AddLine(line);
  }
}

}  // namespace qelora::analysis
