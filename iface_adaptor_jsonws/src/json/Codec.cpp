/*
 * Converts C++ values to JSON text and back, guided by a Shape that describes the type behind an
 * untyped pointer. Both directions are a recursive switch over the shape's kind: write() appends
 * to one JsonWriter, while read() fills the target in place and returns false at the first thing
 * that doesn't fit. Reading also adds up an estimate of the heap memory that the result takes.
 * Nothing checks that pointer and shape belong together; the callers of toJson() and fromJson()
 * must see to it.
 */
#include "JsonWriter.h"

#include <qo/iface/adaptor/jsonws/Codec.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string_view>

namespace qo::iface::adaptor::jsonws {

namespace {

using Kind = Shape::Kind;
using Bytes = std::vector<std::uint8_t>;

// ---- Writing

void write(JsonWriter& writer, const Shape& shape, const void* value);

// The cast is unchecked: T must be the very type that the shape's kind stands for.
template <class T>
const T& as(const void* value) {
    return *static_cast<const T*>(value);
}

void writeEnumeration(JsonWriter& writer, const Shape& shape, const void* value) {
    std::int32_t number = 0;
    // The enumeration's own type isn't known here, so its bytes are copied. It must be 32 bits
    // wide, as readEnumeration() relies on, too.
    std::memcpy(&number, value, sizeof(number));
    const Enumerator* const end = shape.enumerators + shape.count;
    const Enumerator* const found =
        std::find_if(shape.enumerators, end, [number](const Enumerator& one) { return one.number() == number; });
    writer.string(found == end ? "" : found->name());
}

void writeRecord(JsonWriter& writer, const Shape& shape, const void* record) {
    // A record without fields is null when nested in another value; readRecord() accepts that
    // again. At the top level toJson() handles it before it gets here.
    if (shape.count == 0) {
        return writer.raw("null");
    }
    writer.raw('{');
    std::for_each(shape.fields, shape.fields + shape.count, [&](const Field& field) {
        writer.key(field.name());
        write(writer, field.shape(), field.in(record));
        writer.raw(',');
    });
    // Each field leaves a comma behind, even the last, and there may be no field at all. So the
    // end goes through close() instead of raw(), as it does for arrays and maps.
    writer.close('}');
}

template <class WriteElement>
void writeArray(JsonWriter& writer, std::size_t count, WriteElement writeElement) {
    writer.raw('[');
    for (std::size_t index = 0; index < count; ++index) {
        writeElement(index);
        writer.raw(',');
    }
    writer.close(']');
}

void writeBytes(JsonWriter& writer, const Bytes& bytes) {
    // The size of the literal includes its terminating zero, which makes 4: three digits and the
    // comma. For 1000 bytes that announces 4000 characters, the most they can need.
    writer.expect(bytes.size() * std::size("255"));  // each with its comma
    writeArray(writer, bytes.size(), [&](std::size_t index) { writer.integer(bytes[index]); });
}

// A vector<bool> packs its elements into bits that have no address, so writeList(), which steps
// from pointer to pointer, can't handle it.
void writeBools(JsonWriter& writer, const std::vector<bool>& bools) {
    writeArray(writer, bools.size(), [&](std::size_t index) { writer.boolean(bools[index]); });
}

void writeList(JsonWriter& writer, const ListShape& shape, const void* list) {
    const ListShape::Elements elements = shape.elements(list);
    writeArray(writer, elements.count, [&](std::size_t index) {
        // The elements must lie next to each other: with an elementSize of 24, the one at index 2
        // is found 48 bytes after the first.
        write(writer, *shape.element, static_cast<const char*>(elements.first) + index * shape.elementSize);
    });
}

void writeMap(JsonWriter& writer, const MapShape& shape, const void* map) {
    // A map becomes an array of pairs, since an object would allow only strings as keys: 1 and 2
    // mapped to true and false give [[1,true],[2,false]].
    auto writePair = [&](const void* key, const void* value) {
        writer.raw('[');
        write(writer, *shape.key, key);
        writer.raw(',');
        write(writer, *shape.value, value);
        writer.raw("],");
    };
    // This lambda captures nothing and gets writePair back through the context pointer. writePair
    // is a local variable, so the pointer is good only during forEach().
    const MapShape::Visit visit = [](void* context, const void* key, const void* value) {
        (*static_cast<decltype(writePair)*>(context))(key, value);
    };
    writer.raw('[');
    shape.forEach(map, visit, &writePair);
    writer.close(']');
}

void writeVariant(JsonWriter& writer, const VariantShape& shape, const void* variant) {
    const VariantShape::Held held = shape.held(variant);
    writer.raw('{');
    // The member's name tells which alternative is held; readVariant() looks for the same names.
    writer.key(shape.names[held.index]);
    write(writer, *shape.alternatives[held.index], held.value);
    writer.raw('}');
}

void write(JsonWriter& writer, const Shape& shape, const void* value) {
    switch (shape.kind) {
        case Kind::Bool:
            return writer.boolean(as<bool>(value));
        case Kind::UInt8:
            return writer.integer(as<std::uint8_t>(value));
        case Kind::UInt16:
            return writer.integer(as<std::uint16_t>(value));
        case Kind::UInt32:
            return writer.integer(as<std::uint32_t>(value));
        case Kind::UInt64:
            return writer.integer(as<std::uint64_t>(value));
        case Kind::Int16:
            return writer.integer(as<std::int16_t>(value));
        case Kind::Int32:
            return writer.integer(as<std::int32_t>(value));
        case Kind::Int64:
            return writer.integer(as<std::int64_t>(value));
        case Kind::Float:
            return writer.real(as<float>(value));
        case Kind::Double:
            return writer.real(as<double>(value));
        case Kind::String:
            return writer.string(as<std::string>(value));
        case Kind::Bytes:
            return writeBytes(writer, as<Bytes>(value));
        case Kind::Bools:
            return writeBools(writer, as<std::vector<bool>>(value));
        case Kind::Enumeration:
            return writeEnumeration(writer, shape, value);
        case Kind::Record:
            return writeRecord(writer, shape, value);
        case Kind::List:
            return writeList(writer, *shape.list, value);
        case Kind::Map:
            return writeMap(writer, *shape.map, value);
        case Kind::Variant:
            return writeVariant(writer, *shape.variant, value);
    }
}

// ---- Reading

// The functions below add the heap memory of what they read to `memory`.

/// What a block of this size takes, with the allocator's header and rounding.
constexpr std::size_t heapBlock(std::size_t size) {
    // With pointers of 8 bytes, a block of 100 counts as 132. Nothing is added for size 0, as an
    // empty container needs no block.
    return size == 0 ? 0 : size + 4 * sizeof(void*);
}

bool read(JsonView source, const Shape& shape, void* target, std::size_t& memory);

// Without a value the target stays as it was, and the false ends the reading.
template <class T, class Source>
bool store(const std::optional<Source>& source, void* target) {
    if (source) {
        *static_cast<T*>(target) = *source;
    }
    return source.has_value();
}

template <class Integer>
bool readInteger(JsonView source, void* target) {
    return store<Integer>(source.integer<Integer>(), target);
}

bool readString(JsonView source, void* target, std::size_t& memory) {
    const auto text = source.string();
    // The capacity of an empty string is what fits inside the object. Where that is 15, a text of
    // 15 characters adds nothing and one of 16 adds 16 + 32 = 48 with pointers of 8 bytes.
    if (text && text->size() > std::string().capacity()) {  // a short one is inside the object
        memory += heapBlock(text->size());
    }
    return store<std::string>(text, target);
}

bool readEnumeration(JsonView source, const Shape& shape, void* target) {
    const std::string_view name = source.string().value_or("");
    const Enumerator* const end = shape.enumerators + shape.count;
    const Enumerator* const found =
        std::find_if(shape.enumerators, end, [name](const Enumerator& one) { return one.name() == name; });
    // An unknown name is an error and leaves the target untouched; no default number is stored.
    if (found == end) {
        return false;
    }
    const std::int32_t number = found->number();
    std::memcpy(target, &number, sizeof(number));
    return true;
}

bool readField(JsonView source, const Field& field, void* record, std::size_t& memory) {
    // Such a list may be given as its bare element: 5 is read like [5]. A missing or null member
    // takes this path, too, so it isn't an empty list: the element's own reader decides whether
    // null will do.
    if (field.takesOne() && !source.isArray()) {
        const ListShape& list = *field.shape().list;
        memory += heapBlock(list.elementSize);
        return read(source, *list.element, list.reset(field.in(record), 1), memory);
    }
    return read(source, field.shape(), field.in(record), memory);
}

bool readRecord(JsonView source, const Shape& shape, void* record, std::size_t& memory) {
    if (!source.isObject()) {
        return shape.count == 0 && source.isNull();
    }
    // Find all members before any is read: of several with one name, only the last counts. What is missing stays null.
    union Members {
        Members() {}  // most records need only the first few
        JsonView values[Shape::MaxFields];
    } members;
    // The union's constructor leaves the array raw, so the entries in use have to be created here.
    // shape.count must not exceed Shape::MaxFields.
    std::uninitialized_fill_n(members.values, shape.count, JsonView());
    const Field* const end = shape.fields + shape.count;
    const Field* expected = shape.fields;  // peers sort the members, too
    source.forEachMember([&](std::string_view name, JsonView value) {
        // Members in the order of the fields are found with one comparison each. With fields a, c,
        // d and the text's members a, b, c, the a fits at once, b is searched for and skipped, and
        // c fits at once again, because an unknown name doesn't move `expected`.
        const Field* field = expected;
        if (field == end || field->name() != name) {
            // The binary search needs the fields sorted by name. It yields the first name that
            // isn't smaller than the one sought, hence the second comparison.
            field = std::lower_bound(shape.fields, end, name,
                                     [](const Field& one, std::string_view sought) { return one.name() < sought; });
            if (field == end || field->name() != name) {
                return;
            }
        }
        members.values[field - shape.fields] = value;
        // After the last field this is `end`, which must not be dereferenced; the test above takes
        // care of that.
        expected = field + 1;
    });
    // Runs over the fields, not the members, so a missing one is read as null and may fail. At the
    // first failure the fields before it are already overwritten.
    return std::all_of(shape.fields, end, [&](const Field& field) {
        return readField(members.values[&field - shape.fields], field, record, memory);
    });
}

/// For the two lists that have a kind of their own.
template <class T, class ReadElement>
bool readPacked(JsonView source, void* target, std::size_t& memory, ReadElement readElement) {
    auto& list = *static_cast<std::vector<T>*>(target);
    list.resize(source.size());
    memory += heapBlock(list.size());
    auto place = list.begin();
    for (const JsonView item : source) {
        const std::optional<T> element = readElement(item);
        if (!element) {
            return false;
        }
        *place++ = *element;
    }
    // Something that isn't an array may have no items and so pass the loop without an error; it is
    // turned down here. readList() and readMap() end the same way.
    return source.isArray();
}

bool readList(JsonView source, const ListShape& shape, void* list, std::size_t& memory) {
    // Two bytes of text, "0,", mustn't cost the memory of a large record: try the elements of a long list one by one
    // before room is made for all of them.
    constexpr std::size_t bytesOnTrust = 1024 * 1024;
    // With an elementSize of 1000 the limit is 1048576 / 1000 = 1048, so a list of 1049 elements
    // is tried first and one of 1048 isn't.
    if (source.size() > bytesOnTrust / shape.elementSize) {
        void* const trial = shape.reset(list, 1);
        // The trial element is overwritten again and again, and the second pass reads everything
        // anew. Adding the trial's memory to the total would count it twice.
        std::size_t uncounted = 0;
        for (const JsonView item : source) {
            if (!read(item, *shape.element, trial, uncounted)) {
                return false;
            }
        }
    }
    char* element = static_cast<char*>(shape.reset(list, source.size()));
    // This covers the list's own block. What the elements hold elsewhere, such as long strings, is
    // added while they are read.
    memory += heapBlock(source.size() * shape.elementSize);
    for (const JsonView item : source) {
        if (!read(item, *shape.element, element, memory)) {
            return false;
        }
        element += shape.elementSize;
    }
    return source.isArray();
}

/// The first of several pairs with the same key counts.
bool readMap(JsonView source, const MapShape& shape, void* map, std::size_t& memory) {
    shape.clear(map);
    // Each pair counts as one node: with a nodeSize of 48 and pointers of 8 bytes, three pairs add
    // 3 * (48 + 32) = 240. Pairs with a repeated key are included, so the sum may be too high.
    memory += source.size() * heapBlock(shape.nodeSize);
    for (const JsonView pair : source) {
        auto readPair = [&](void* key, void* value) {
            return read(*pair.begin(), *shape.key, key, memory) && read(*++pair.begin(), *shape.value, value, memory);
        };
        const MapShape::Fill fill = [](void* context, void* key, void* value) {
            return (*static_cast<decltype(readPair)*>(context))(key, value);
        };
        // The size has to be tested first, because readPair takes the first and the second item
        // without looking whether they exist.
        if (pair.size() != 2 || !shape.add(map, fill, &readPair)) {
            return false;
        }
    }
    return source.isArray();
}

/// The first alternative that is there decides, whether it can be read or not.
bool readVariant(JsonView source, const Shape& shape, void* variant, std::size_t& memory) {
    for (std::size_t index = 0; index < shape.count; ++index) {
        const JsonView content = source[shape.variant->names[index]];
        // Null counts as absent, and the order is that of the shape, not of the text. If the shape
        // lists a before b, {"b":1,"a":2} is read as a, but {"a":null,"b":1} as b.
        if (!content.isNull()) {
            return read(content, *shape.variant->alternatives[index], shape.variant->reset(variant, index), memory);
        }
    }
    return false;
}

bool read(JsonView source, const Shape& shape, void* target, std::size_t& memory) {
    switch (shape.kind) {
        case Kind::Bool:
            return store<bool>(source.boolean(), target);
        case Kind::UInt8:
            return readInteger<std::uint8_t>(source, target);
        case Kind::UInt16:
            return readInteger<std::uint16_t>(source, target);
        case Kind::UInt32:
            return readInteger<std::uint32_t>(source, target);
        case Kind::UInt64:
            return readInteger<std::uint64_t>(source, target);
        case Kind::Int16:
            return readInteger<std::int16_t>(source, target);
        case Kind::Int32:
            return readInteger<std::int32_t>(source, target);
        case Kind::Int64:
            return readInteger<std::int64_t>(source, target);
        case Kind::Float:
            return store<float>(source.singleReal(), target);
        case Kind::Double:
            return store<double>(source.real(), target);
        case Kind::String:
            return readString(source, target, memory);
        case Kind::Bytes:
            return readPacked<std::uint8_t>(source, target, memory,
                                            [](JsonView item) { return item.integer<std::uint8_t>(); });
        case Kind::Bools:
            return readPacked<bool>(source, target, memory, [](JsonView item) { return item.boolean(); });
        case Kind::Enumeration:
            return readEnumeration(source, shape, target);
        case Kind::Record:
            return readRecord(source, shape, target, memory);
        case Kind::List:
            return readList(source, *shape.list, target, memory);
        case Kind::Map:
            return readMap(source, *shape.map, target, memory);
        case Kind::Variant:
            return readVariant(source, shape, target, memory);
    }
    return false;
}

}  // namespace

JsonText toJson(const Shape& shape, const void* value) {
    // At the top level a record without fields gives an empty JsonText, not the null that
    // writeRecord() would write.
    if (shape.kind == Kind::Record && shape.count == 0) {
        return {};
    }
    JsonWriter writer;
    write(writer, shape, value);
    return JsonText(writer.take());
}

// Adds to `memory` without resetting it, so a caller can sum up several values. After a false the
// target may be partly filled, and `memory` may include parts that were read before the failure.
// Running out of memory is reported like unreadable input.
bool fromJson(JsonView source, const Shape& shape, void* target, std::size_t& memory) {
    try {
        return read(source, shape, target, memory);
    } catch (const std::bad_alloc&) {
        return false;
    }
}

}  // namespace qo::iface::adaptor::jsonws
