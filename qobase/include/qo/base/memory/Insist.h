#pragma once

namespace qo::base::memory {

namespace detail {
void insist(void (*work)(void*), void* context);
}

/// Does a small piece of work, and repeats it until there is memory for it. For what nobody would make up for, such as
/// a notification or the end of a connection:
///
///     insist([&] { agent.post(notification); });
///
/// The work must have changed nothing when it throws std::bad_alloc.
template <class Work>
void insist(Work work) {
    detail::insist([](void* context) { (*static_cast<Work*>(context))(); }, &work);
}

}  // namespace qo::base::memory
