#include "simulator/wire/card_keys.h"

#include <QDir>

#include "simulator/json_node.h"
#include "simulator/term_reader.h"

namespace qelora::simulator {

std::optional<CardSpec> ReadCard(const JsonNode& module, const RigFolder& folder) {
  constexpr int kMostMegabytes = 63'000;
  const JsonNode node = module["card"];
  if (!node.Exists()) return std::nullopt;
  node.CheckKeys({"folder", "megabytes", "state", "copy"});
  if (!module["wire"].Exists()) node.Refuse("карта бывает только у модуля с ключом wire");
  const CardSpec card{.folder = folder.ReadPath(node["folder"]),
                      .megabytes = node["megabytes"].Integer(1, kMostMegabytes, 1024),
                      .status = static_cast<std::uint16_t>(node["state"].Choice({"ok", "absent", "unformatted"})),
                      .is_copy = node["copy"].Flag()};
  const QStringList names = QDir(card.folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
  if (!names.isEmpty() && !names.contains(kCardInfoName, Qt::CaseInsensitive)) {
    node["folder"].Refuse("папка не пуста, и в ней нет info.adc");
  }
  return card;
}

}  // namespace qelora::simulator
