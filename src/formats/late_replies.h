#pragma once

#include <QByteArray>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "formats/modbus.h"
#include "platform/clock.h"

namespace qelora::formats {

/// Keeps the late replies of an RTU line from passing for others. A reply does not say which registers it is about, but
/// slaves answer in order. So a slave that has left a request unanswered is first sent a check, a read of a length that
/// nobody else asks for: once that is answered, nothing older can come.
class LateReplies {
 public:
  /// Sends a request and gives it its status.
  using Send = std::function<void(ModbusTransfer&)>;

  /// Checks read `check.register_count` registers and up to 15 more, or 120 more bits. Their lengths are so many
  /// registers apart.
  LateReplies(const platform::Clock& clock, int length_step) : clock_(clock), length_step_(length_step) {}

  /// While the check is not answered, the transfer is not sent and has no reply. A check that reads all that the
  /// transfer asks for spares it.
  void Exchange(ModbusTransfer& transfer, const ModbusTransfer& check, const Send& send);

  /// For reads that may be repeated. Here a reply that comes twice does not pass for the next one either, which would
  /// shift all that follow. It is known by being the same as another's of late, and new for its own registers: then a
  /// check decides. Once a reply too many has come, every read begins with a check for a minute.
  void Read(ModbusTransfer& transfer, const ModbusTransfer& check, const Send& send);

 private:
  using Time = platform::Clock::SteadyTime;

  struct Reply {
    ModbusFunction function;
    int start_register;
    QByteArray data;
    Time time;

    bool IsToSameRead(const Reply& other) const {
      return function == other.function && start_register == other.start_register;
    }
  };

  /// From the first to the last that a slave has answered for.
  struct Registers {
    int begin = 0;
    int end = 0;

    void Add(const ModbusTransfer& read);
    /// Keeps the check among them.
    void Narrow(ModbusTransfer& check, int shortest, bool owes_reply) const;
  };

  struct Slave {
    /// Until then it is sent checks though it has never answered one. Empty once it has answered.
    std::optional<Time> trial_end;
    /// Since its last certain answer, or the last that came while it was not distrusted.
    int checks = 0;
    /// Of reads since its last certain answer. After so many that their lengths come again, a reply may be an earlier
    /// one's.
    int unsure_checks = 0;
    bool answers_checks = false;
    bool ignores_checks = false;  ///< See `Repeat`.
    int late = 0;                 ///< So many replies to earlier reads may come before that to the next.
    bool owes_reply = false;      ///< To the last request.

    /// Checks read what follows the registers that are asked for, and the slave may lack that. So one that has brought
    /// nothing, here by its function and first register, next time keeps to what is known to be there, and vice versa.
    std::set<std::pair<ModbusFunction, int>> narrow_checks;
    std::map<ModbusFunction, Registers> known;

    /// The last to each read, and all that may come again.
    std::vector<Reply> replies;
    Time next_doubt;
    Time distrusted_until;
  };

  /// True when no other reply can have passed for the transfer's.
  bool ExchangeSurely(Slave& slave, ModbusTransfer& transfer, ModbusTransfer check, const Send& send);
  /// For a slave that ignores checks. Since it answers in order, its replies to a read that is repeated often enough
  /// end with that read's own. True when the first was its own too, being like it and no other's: then none is late.
  bool Repeat(Slave& slave, ModbusTransfer& transfer, const Send& send) const;
  void NoteCertainAnswer(Slave& slave) const;
  /// Keeps the reply in mind. True when it may be another's.
  bool Note(Slave& slave, const ModbusTransfer& transfer) const;

  const platform::Clock& clock_;
  const int length_step_;
  std::map<int, Slave> slaves_;
};

}  // namespace qelora::formats
