#pragma once

#include <qo/iface/adaptor/jsonws/JsonView.h>

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qo::iface::adaptor::jsonws {

/// A received text, checked and indexed, so that its values can be read straight into records. It takes a copy of the
/// text, four bytes for each small number and twelve for any other value. Constant once it is made.
///
///     const JsonDocument document(text);
///     if (document.isValid()) {
///         fromJson(document.root()["args"], result);
///     }
///
/// Valid is what jsoncpp's reader accepts with its default settings, within the limits below. Strict JSON is parsed by
/// RapidJSON, which is many times faster; jsoncpp judges all the rest, such as texts with comments.
class JsonDocument {
public:
    /// Enough for a byte stream that fills the largest message.
    static constexpr std::size_t MaxValues = 10'000'000;
    /// Of those: strings, names of members, arrays, objects, and numbers that are negative, large or real.
    static constexpr std::size_t MaxWideValues = 1'000'000;
    /// For a text that isn't strict JSON: its commas and opening brackets, and its bytes. jsoncpp needs 100 bytes for
    /// each value.
    static constexpr std::size_t MaxLenientValues = 250'000;
    static constexpr std::size_t MaxLenientSize = 8 * 1024 * 1024;
    /// Of arrays and objects in each other. The thread that reads may have a small stack.
    static constexpr unsigned MaxDepth = 200;

    /// A shorter text needs no large block, so a lack of memory for it passes.
    static constexpr std::size_t MaxSmallSize = 64 * 1024;

    /// Throws std::bad_alloc if there is no memory for a small text. A larger one counts as invalid then: it might fail
    /// as often as it is sent.
    explicit JsonDocument(std::string_view text);
    ~JsonDocument();
    JsonDocument(const JsonDocument&) = delete;
    JsonDocument& operator=(const JsonDocument&) = delete;

    /// False when the text isn't JSON, is beyond a limit, or there was no memory for a large one.
    bool isValid() const { return !m_Words.empty(); }

    /// Null when the document isn't valid.
    JsonView root() const { return isValid() ? JsonView(m_Words.data()) : JsonView(); }

private:
    class Builder;

    bool read(std::string_view text);

    std::vector<JsonView::Word> m_Words;
    // The strings point into one of these two.
    std::string m_Text;
    std::unique_ptr<Json::Value> m_Lenient;
};

}  // namespace qo::iface::adaptor::jsonws
