#pragma once

#include <QString>

#include "child.h"

namespace qelora::drill {

/// Throws unless the condition holds. The text then also has what the children have complained of, and the journal.
void Require(bool condition, const QString& failure);

/// Unless the signal kills the program, it must end in good order.
void End(const QString& program, const Child& process, int signal);

/// When all programs have been closed, the server and the host must end by themselves.
void AwaitAllEnds();
/// And leave nothing behind.
void RequireCleanEnd();

}  // namespace qelora::drill
