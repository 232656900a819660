#include "gateways/mbbridge/interface_boards.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

namespace qelora::mbbridge {
namespace {

using drivers::BoardInfo;
using drivers::BoardKind;

InterfaceKind InterfaceKindOf(BoardKind kind) {
  if (kind == BoardKind::kRs485) return InterfaceKind::kRs485;
  return kind == BoardKind::kSpi ? InterfaceKind::kSpi : InterfaceKind::kOtherBoard;
}

/// Takes the first board of which `matches` holds out of the list.
template <typename Predicate>
std::optional<BoardInfo> TakeBoard(std::vector<BoardInfo>& list, Predicate matches) {
  const auto place = std::ranges::find_if(list, matches);
  if (place == list.end()) return std::nullopt;
  const BoardInfo board = *place;
  list.erase(place);
  return board;
}

}  // namespace

std::uint32_t BoardSerialNumber(const QString& text) {
  const QByteArray bytes = text.toLatin1();
  const auto number = static_cast<std::uint32_t>(std::strtoull(bytes.constData(), nullptr, 16));
  if (number != 0) return number;
  return std::accumulate(bytes.begin(), bytes.end(), 1u,
                         [](std::uint32_t sum, std::uint8_t code) { return sum + code; });
}

InterfaceBoards::InterfaceBoards(drivers::BoardBus* bus, InterfaceTable& interfaces, formats::SensorMap& map,
                                 SensorTable& sensors, const platform::Clock& clock, std::function<void()> on_reply)
    : bus_(bus), interfaces_(interfaces), map_(map), sensors_(sensors), clock_(clock), on_reply_(std::move(on_reply)) {}

InterfaceBoards::~InterfaceBoards() {
  for (const auto& [interface, board] : boards_) interfaces_[interface].Disconnect();
}

void InterfaceBoards::EnumerateInterfaceBoards() {
  if (!bus_) return;
  std::vector<BoardInfo> unplaced = bus_->List();
  std::vector<int> missing;
  for (const auto& [interface, board] : boards_) {
    if (!TakeBoard(unplaced, std::bind_front(std::equal_to(), board.info))) missing.push_back(interface);
  }
  for (const int interface : missing) {
    // A board that was plugged in again keeps its sensors.
    const auto again = TakeBoard(unplaced, [&](const BoardInfo& board) {
      return board.serial == boards_[interface].info.serial && board.kind == boards_[interface].info.kind;
    });
    again ? Place(interface, *again) : Remove(interface);
  }
  for (const BoardInfo& board : unplaced) {
    const auto free = std::ranges::find_if_not(interfaces_, &InterfaceEntry::IsInUse);
    if (free != interfaces_.end()) Place(static_cast<int>(free - interfaces_.begin()), board);
  }
  for (const auto& [interface, board] : boards_) {
    if (!interfaces_[interface].IsWorking()) OpenInterfaceBoard(interface);
  }
  map_.board_count = static_cast<std::int32_t>(boards_.size());
}

LineWord InterfaceBoards::LineOf(int interface) const {
  const auto board = boards_.find(interface);
  return board == boards_.end() ? LineWord() : board->second.line;
}

bool InterfaceBoards::ReopenInterfaceBoard(int interface, LineWord line) {
  if (interfaces_[interface].kind != InterfaceKind::kRs485) return false;
  interfaces_[interface].link.reset();
  std::unique_ptr<drivers::SerialBoard> board = bus_->OpenSerial(boards_[interface].info);
  const bool is_stored = board && board->WriteUserWord(line.word);
  board.reset();
  OpenInterfaceBoard(interface);
  return is_stored;
}

void InterfaceBoards::Place(int interface, const BoardInfo& info) {
  InterfaceEntry& entry = interfaces_[interface];
  entry.Disconnect();
  entry.kind = InterfaceKindOf(info.kind);
  entry.description = info.description.toLower();
  entry.serial = BoardSerialNumber(info.serial);
  boards_[interface] = {info};
  ShowInRow(entry, 0, map_.boards[interface]);
}

void InterfaceBoards::Remove(int interface) {
  sensors_.DropInterface(interface);
  interfaces_[interface] = {};
  boards_.erase(interface);
  ShowInRow(interfaces_[interface], 0, map_.boards[interface]);
  ShowLine(interface);
}

void InterfaceBoards::OpenInterfaceBoard(int interface) {
  InterfaceEntry& entry = interfaces_[interface];
  entry.link.reset();
  if (BoardExchange exchange = OpenLine(boards_[interface])) {
    entry.link = std::make_unique<BoardLink>(std::move(exchange), on_reply_);
  } else {
    entry.Disconnect();
  }
  ShowLine(interface);
}

BoardExchange InterfaceBoards::OpenLine(Board& board) const {
  if (auto spi = bus_->OpenSpi(board.info)) return SpiExchange(std::move(spi), clock_);
  std::unique_ptr<drivers::SerialBoard> serial = bus_->OpenSerial(board.info);
  if (!serial) return nullptr;
  const std::optional<LineWord> line = LineWord::FromStored(serial->ReadUserWord().value_or(0));
  if (!line || !serial->SetLine(line->Baud(), line->Parity() != 0)) return nullptr;
  board.line = *line;
  return SerialExchange(std::move(serial), *line, clock_);
}

void InterfaceBoards::ShowLine(int interface) const {
  map_.boards[interface].baud = LineOf(interface).Baud();
  map_.boards[interface].parity = LineOf(interface).Parity();
}

}  // namespace qelora::mbbridge
