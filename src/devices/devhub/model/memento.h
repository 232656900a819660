#pragma once

namespace qelora::devhub {

/// What a module or a channel was like when this was made. The originator must outlive it.
template <typename Originator>
class memento {
 public:
  explicit memento(Originator& originator) : originator_(originator), record_(originator.copy()) {}

  void restore() const { originator_.paste(record_); }

 private:
  Originator& originator_;
  const typename Originator::clipboard record_;
};

}  // namespace qelora::devhub
