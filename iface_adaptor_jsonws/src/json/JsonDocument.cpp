#include "LargeMessages.h"

#include <qo/iface/adaptor/jsonws/JsonDocument.h>

#include <json/reader.h>
#include <json/value.h>

// An application may contain another version of these templates.
#define RAPIDJSON_NAMESPACE qo_rapidjson
#include <rapidjson/reader.h>

#include <algorithm>
#include <charconv>
#include <exception>
#include <new>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

template <class Number>
bool parseWhole(std::string_view text, Number& number) {
    const char* const end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    return result.ec == std::errc() && result.ptr == end;
}

/// At least the number of values in the text, less one.
std::size_t countSeparators(std::string_view text) {
    return static_cast<std::size_t>(std::count_if(text.begin(), text.end(), [](char character) {
        return (character == ',') | (character == '[') | (character == '{');
    }));
}

}  // namespace

/// Appends values to the words of a document. It is RapidJSON's handler, hence the names; false ends the parsing.
class JsonDocument::Builder : public qo_rapidjson::BaseReaderHandler<qo_rapidjson::UTF8<>, Builder> {
public:
    explicit Builder(std::vector<JsonView::Word>& words) : m_Words(words) { m_Words.clear(); }

    bool isFull() const { return m_Values > MaxValues || m_WideValues > MaxWideValues; }

    bool Null() { return add(Kind::Null, 0); }
    bool Bool(bool value) { return add(Kind::Bool, value ? 1 : 0); }
    bool Uint64(std::uint64_t value) {
        return value <= JsonView::MaxPayload ? add(Kind::Small, static_cast<Word>(value)) : add(Kind::Large, 0, value);
    }
    bool Int64(std::int64_t value) {
        return value < 0 ? add(Kind::Negative, 0, value) : Uint64(static_cast<std::uint64_t>(value));
    }
    bool Double(double value) { return add(Kind::Real, 0, value); }
    bool String(const char* first, std::size_t length, bool /*isTemporary*/ = false) {
        return add(Kind::String, static_cast<Word>(length), first);
    }
    bool StartArray() { return ++m_Depth <= MaxStrictDepth && open(); }
    bool StartObject() { return StartArray(); }
    bool EndArray(std::size_t count) { return --m_Depth, close(Kind::Array, count); }
    bool EndObject(std::size_t count) { return --m_Depth, close(Kind::Object, count); }

    /// As in jsoncpp, a number is an integer when it is written as one and fits 64 bits.
    bool RawNumber(const char* first, std::size_t length, bool /*isTemporary*/) {
        const std::string_view text(first, length);
        if (Word small = 0; parseWhole(text, small)) {
            return Uint64(small);
        }
        return otherNumber(text);
    }

    /// Adds what jsoncpp has read. The value has to stay.
    bool addValue(const Json::Value& value) {
        switch (value.type()) {
            case Json::nullValue:
                return Null();
            case Json::booleanValue:
                return Bool(value.asBool());
            case Json::intValue:
                return Int64(value.asInt64());
            case Json::uintValue:
                return Uint64(value.asUInt64());
            case Json::realValue:
                return Double(value.asDouble());
            case Json::stringValue: {
                const char* first = "";
                const char* end = first;
                value.getString(&first, &end);
                return String(first, static_cast<std::size_t>(end - first));
            }
            case Json::arrayValue:
            case Json::objectValue:
                break;
        }
        open();
        for (auto item = value.begin(); item != value.end(); ++item) {
            if (value.isObject()) {
                const char* end = nullptr;
                const char* const name = item.memberName(&end);
                String(name, static_cast<std::size_t>(end - name));
            }
            addValue(*item);
        }
        return close(value.isObject() ? Kind::Object : Kind::Array, value.size());
    }

private:
    using Kind = JsonView::Kind;
    using Word = JsonView::Word;

    /// RapidJSON recurses without a limit of its own. jsoncpp judges what is deeper.
    static constexpr unsigned MaxStrictDepth = 100;

    static Word head(Kind kind, Word payload) { return payload << JsonView::KindBits | static_cast<Word>(kind); }

    bool otherNumber(std::string_view text) {
        if (std::uint64_t large = 0; parseWhole(text, large)) {
            return Uint64(large);
        }
        if (std::int64_t negative = 0; parseWhole(text, negative)) {
            return Int64(negative);
        }
        double real = 0;
        return parseWhole(text, real) && Double(real);  // jsoncpp judges what is too large or too small
    }

    bool add(Kind kind, Word payload) {
        if (++m_Values > MaxValues) {
            return false;
        }
        m_Words.push_back(head(kind, payload));
        return true;
    }

    template <class T>
    bool add(Kind kind, Word payload, T value) {
        Word wide[JsonView::WideWords - 1] = {};
        std::memcpy(wide, &value, sizeof(value));
        const bool fits = add(kind, payload) && ++m_WideValues <= MaxWideValues;
        m_Words.push_back(wide[0]);
        m_Words.push_back(wide[1]);
        return fits;
    }

    /// While an array or object is open, its wide part holds the position of the one around it.
    bool open() { return add(Kind::Array, 0, std::exchange(m_Open, static_cast<Word>(m_Words.size()))); }

    bool close(Kind kind, std::size_t count) {
        Word* const first = &m_Words[m_Open];
        first[0] = head(kind, static_cast<Word>(count));
        m_Open = std::exchange(first[1], static_cast<Word>(m_Words.size()) - m_Open);
        return !isFull();
    }

    std::vector<Word>& m_Words;
    Word m_Open = 0;  // the position of the innermost open array or object
    unsigned m_Depth = 0;
    std::size_t m_Values = 0;
    std::size_t m_WideValues = 0;
};

JsonDocument::JsonDocument(std::string_view text) {
    noteMessageSize(text.size());
    try {
        if (read(text)) {
            return;
        }
    } catch (const std::bad_alloc&) {
        if (text.size() < MaxSmallSize) {
            throw;
        }
    } catch (const std::exception&) {
        // Nested too deeply for jsoncpp.
    }
    m_Words = decltype(m_Words)();
    std::string().swap(m_Text);
    m_Lenient.reset();
}

JsonDocument::~JsonDocument() = default;

bool JsonDocument::read(std::string_view text) {
    if (text.size() > JsonView::MaxPayload) {
        return false;
    }
    // Enough for a byte stream and for usual records. What isn't used is never touched.
    m_Words.reserve(std::min(text.size() / 2 + 32, MaxValues + JsonView::WideWords * MaxWideValues));
    m_Text = text;

    // Keep the numbers as strings: RapidJSON's own conversion isn't exact, and isn't safe with extreme exponents.
    constexpr unsigned flags = qo_rapidjson::kParseInsituFlag | qo_rapidjson::kParseNumbersAsStringsFlag;
    qo_rapidjson::InsituStringStream stream(m_Text.data());
    Builder strict(m_Words);
    if (!qo_rapidjson::Reader().Parse<flags>(stream, strict).IsError()) {
        return true;
    }
    if (strict.isFull() || text.size() > MaxLenientSize || countSeparators(text) > MaxLenientValues) {
        return false;
    }

    Json::CharReaderBuilder settings;
    settings["collectComments"] = false;  // which would take quadratic time
    settings["stackLimit"] = MaxDepth;
    const std::unique_ptr<Json::CharReader> reader(settings.newCharReader());
    m_Lenient = std::make_unique<Json::Value>();
    return reader->parse(text.data(), text.data() + text.size(), m_Lenient.get(), nullptr) &&
           Builder(m_Words).addValue(*m_Lenient);
}

}  // namespace qo::iface::adaptor::jsonws
