#pragma once

#include <charconv>
#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>

namespace qo::iface::adaptor::jsonws {

/// Builds a JSON text piece by piece. Strings and numbers come out byte for byte as jsoncpp's compact writer has them;
/// brackets, commas and the order of members are up to the caller. For one thread at a time.
class JsonWriter {
public:
    explicit JsonWriter(std::size_t expectedSize = 0) : m_Text(expectedSize, '\0') {}

    /// Saves copying when up to that many more bytes are to come.
    void expect(std::size_t size) {
        if (size > LargestStep && m_Size + size > m_Text.capacity()) {
            m_Text.reserve(m_Size + size + 2 * LargestStep);
        }
    }

    void raw(char character) {
        *room(1) = character;
        ++m_Size;
    }
    void raw(std::string_view text) {
        std::memcpy(room(text.size()), text.data(), text.size());
        m_Size += text.size();
    }

    /// The name of a member that needs no escapes, with its quotes and the colon.
    void key(std::string_view name) {
        raw('"');
        raw(name);
        raw("\":");
    }

    /// Ends an array or object. Write a comma behind each of its items: the last one is taken back here.
    void close(char bracket) {
        m_Size -= m_Text[m_Size - 1] == ',' ? 1 : 0;
        raw(bracket);
    }

    void boolean(bool value) { raw(value ? "true" : "false"); }

    template <class Integer>
    void integer(Integer value) {
        constexpr std::size_t longest = sizeof(Integer) * 3 + 1;
        char* const first = room(longest);
        m_Size += static_cast<std::size_t>(std::to_chars(first, first + longest, value).ptr - first);
    }

    /// Writes null for what JSON has no number for: NaN and the infinities.
    void real(double value);

    void string(std::string_view value);

    /// Gives the text away. Don't use the writer afterwards.
    std::string take();

private:
    // The text grows in steps, so that spare capacity isn't touched before it is needed.
    static constexpr std::size_t SmallestStep = 128;
    static constexpr std::size_t LargestStep = 16 * 1024;

    char* room(std::size_t size) {
        if (m_Text.size() - m_Size < size) {
            grow(size);
        }
        return m_Text.data() + m_Size;
    }
    void grow(std::size_t size);

    std::string m_Text;  // longer than what has been written
    std::size_t m_Size = 0;
};

}  // namespace qo::iface::adaptor::jsonws
