#pragma once

namespace qo::base::memory {

namespace detail {
void insist(void (*work)(void*), void* context, bool forever);

template <class Work>
void insist(Work& work, bool forever) {
    insist([](void* context) { (*static_cast<Work*>(context))(); }, &work, forever);
}
}  // namespace detail

/// Does a small piece of work, and repeats it for up to a second while there is no memory for it. For what nobody would
/// make up for, such as a notification:
///
///     insist([&] { listeners.push_back(listener); });
///
/// After that second, std::bad_alloc is passed on. The work must have changed nothing when it throws that.
template <class Work>
void insist(Work work) {
    detail::insist(work, false);
}

/// The same without an end. Don't hold a lock: the thread that could free memory may be waiting for it.
template <class Work>
void insistForever(Work work) {
    detail::insist(work, true);
}

}  // namespace qo::base::memory
