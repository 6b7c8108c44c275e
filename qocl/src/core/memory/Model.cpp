#include <qo/core/memory/Model.h>

#include <cstdlib>

// Defined by the process if it has a memory tracker.
extern "C" {
[[gnu::weak, gnu::visibility("default")]] void* memtracker_malloc(std::size_t size) noexcept;
[[gnu::weak, gnu::visibility("default")]] void memtracker_free(void* block) noexcept;
}

namespace qo::core::memory {

namespace {

// The library's own malloc forwards to the tracker as well, but it isn't the process's malloc after a dlopen.
// Without a tracker this calls malloc, not __libc_malloc, so that the statistics and the sanitizers see the blocks.
class DefaultModel final : public Model {
public:
    void* allocate(std::size_t size, std::size_t /*alignment*/) noexcept override {
        return memtracker_malloc ? memtracker_malloc(size) : std::malloc(size);
    }
    void deallocate(void* block) noexcept override { memtracker_free ? memtracker_free(block) : std::free(block); }
};

}  // namespace

Model& defaultModel() {
    static auto& model = *new DefaultModel;
    return model;
}

}  // namespace qo::core::memory
