/*
 * Checks who destroys an object and frees its block under the different control policies: counted,
 * explicit, unique and none. Blocks come from a CountingModel, which tells how many are live and
 * can act as exhausted. Probe objects report their destruction to the fixture, and the fixture's
 * destructor checks after each test that no block is left.
 */
#include "CountingModel.h"

#include <qo/core/Allocator.h>
#include <qo/core/AutoPtr.h>

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <thread>
#include <vector>

namespace qo::core {
namespace {

namespace control = memory::control;

class MemoryTest : public testing::Test {
protected:
    struct Name {
        const char* text = "probe";
    };
    struct Padding {
        long number = 0;
    };

    /// Its base Name isn't at its start, so a conversion has to move the pointer.
    struct Probe : Padding, Name {
        explicit Probe(MemoryTest& owner) : test(owner) {}
        ~Probe() {
            ++test.m_Destroyed;
            // Also guards the order: the destructor must run while the block is still live, with
            // freeing as the step after it.
            EXPECT_EQ(1, test.m_Model.live) << "the block was freed before its object was destroyed";
        }
        MemoryTest& test;
    };

    ~MemoryTest() override { EXPECT_EQ(0, m_Model.live); }

    // Policy is deduced from the destroy function, so the block is always made with the policy
    // that function can end.
    template <class Policy>
    void checkThatOnlyDestroyEnds(const char* name, void (*destroy)(Policy*) noexcept) {
        m_Destroyed = 0;
        const auto block = control::inplacement::Untyped<Policy>::template create<Probe>(&m_Model, *this);
        EXPECT_STREQ(name, block.control->getName());
        EXPECT_EQ(0U, block.control->getUseCount());
        // This temporary pointer ends with the statement. The check after it shows that its end
        // destroyed nothing.
        EXPECT_TRUE(AutoPtr<Probe>(block.object, block.control));
        EXPECT_EQ(0, m_Destroyed);
        destroy(block.control);
        // Null is allowed and must not count as a second destruction.
        destroy(nullptr);
        EXPECT_EQ(1, m_Destroyed);
    }

    CountingModel m_Model;
    int m_Destroyed = 0;
};

TEST_F(MemoryTest, TheLastPointerOfAnyKindDestroysACountedObject) {
    auto counted = makeRefCounted<Probe>(&m_Model, *this);
    EXPECT_EQ(1, m_Model.allocations);
    EXPECT_STREQ("memory::control::RefCounted", counted.control()->getName());
    // Self-assignment must not drop the only reference, which would destroy the object.
    counted = *&counted;
    EXPECT_EQ(1U, counted.control()->getUseCount());

    AutoPtr<const Name> name = AutoPtr<Probe>(counted);
    AutoPtr<const Name> copy = name;
    // The three are counted, name and copy; the temporary AutoPtr has given its reference back.
    EXPECT_EQ(3U, name.control()->getUseCount());
    counted = nullptr;
    name = nullptr;
    // Reads through the moved base pointer; without the adjustment it would point at Padding.
    EXPECT_STREQ("probe", copy->text);
    EXPECT_EQ(0, m_Destroyed);
    copy = nullptr;
    EXPECT_EQ(1, m_Destroyed);
}

TEST_F(MemoryTest, ThreadsShareACountedObjectAndOneOfThemDestroysIt) {
    std::vector<std::thread> threads(4);
    auto probe = makeRefCounted<Probe>(&m_Model, *this);
    for (auto& thread : threads) {
        // Captures by value, so each thread has a reference of its own, and each round adds and
        // drops one more.
        thread = std::thread([probe] {
            for (int round = 0; round < 10'000; ++round) {
                EXPECT_EQ(0, AutoPtr<Probe>(probe)->number);
            }
        });
    }
    // Dropped while the threads may still run, so any of them can turn out to hold the last
    // reference.
    probe = nullptr;
    for (auto& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(1, m_Destroyed);
}

TEST_F(MemoryTest, ExplicitAndUniqueObjectsAreDestroyedOnlyByTheirOwner) {
    checkThatOnlyDestroyEnds("memory::control::Explicit", control::explicit_::destroy);
    checkThatOnlyDestroyEnds("memory::control::Unique", control::unique::destroy);
    EXPECT_STREQ("memory::control::Unique", control::unique::instance().getName());
}

TEST_F(MemoryTest, AnAutoPtrFromARawPointerOwnsNothing) {
    const auto owner = makeRefCounted<Probe>(&m_Model, *this);
    EXPECT_STREQ("memory::control::None", AutoPtr<Probe>(owner.get()).control()->getName());
    EXPECT_EQ(0, m_Destroyed);
    EXPECT_EQ(nullptr, AutoPtr<Probe>(static_cast<Probe*>(nullptr)).control());
    // A counted pointer can't be made from a raw pointer, nor from one to a derived type; AutoPtr
    // is the type for such conversions.
    static_assert(!std::is_constructible_v<RefCountedPtr<Probe>, Probe*>);
    static_assert(!std::is_constructible_v<RefCountedPtr<Name>, RefCountedPtr<Probe>>);
}

TEST_F(MemoryTest, WithoutMemoryNothingIsConstructed) {
    m_Model.isExhausted = true;
    for (memory::Model* model : std::vector<memory::Model*>{nullptr, &m_Model}) {
        auto argument = std::make_unique<int>();
        const auto pointer = makeRefCounted<std::unique_ptr<int>>(model, std::move(argument));
        EXPECT_FALSE(pointer);
        EXPECT_EQ(nullptr, pointer.control());
        // The argument is still there, because nothing was moved out of it for an object that was
        // never constructed.
        EXPECT_NE(nullptr, argument);
        EXPECT_THROW(makeShared<Name>(model), std::bad_alloc);
    }
}

TEST_F(MemoryTest, AConstructorThatThrowsLeavesNoBlock) {
    struct Failing : Probe {
        explicit Failing(MemoryTest& owner) : Probe(owner) { throw std::runtime_error("failed"); }
    };
    EXPECT_THROW(makeRefCounted<Failing>(&m_Model, *this), std::runtime_error);
    // The Probe part was complete when the body threw, so its destructor runs once. The fixture
    // then checks that the block was returned too.
    EXPECT_EQ(1, m_Destroyed);
}

}  // namespace
}  // namespace qo::core
