#pragma once

// The .qxoc file: docs/formats/opc-configuration.md.

#include <QByteArray>
#include <set>

#include "gateways/opcgate/tag_model.h"

namespace qelora::opcgate {

QByteArray WriteConfiguration(const TagModel& model);

/// Adds the file's items to the model, and returns the ways in which some of them failed. What lies in a node that
/// failed is passed over.
std::set<Result> ReadConfiguration(QByteArrayView file, TagModel& model);

}  // namespace qelora::opcgate
