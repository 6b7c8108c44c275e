#pragma once

namespace qo::app::deploy {

/// The manager type whose creation makes a full dump.
constexpr const char* logFactoriesName = "LogFactories";

/// Logs every manager type of this process with what it needs and offers, by creating a temporary instance of
/// each. Types that run without an agent are only created when `full` is set.
void dumpInformation(bool full);

}  // namespace qo::app::deploy
