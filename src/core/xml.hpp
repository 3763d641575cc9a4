#pragma once
// A whole XML document as a flat, read-only tree: elements in document order, each knowing where it ends.
// Depth costs nothing, and the texts live as long as the document.

#include "base/numbers.hpp"
#include "base/result.hpp"
#include "base/types.hpp"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv::xml {

class Document;
class Elements;

class Element {
public:
    Element(const Document& document, u32 index) : document_(&document), index_(index) {}

    std::string_view name() const; // without its namespace prefix
    /// The trimmed text it begins with; none if it begins with something else, even a comment.
    std::optional<std::string_view> text() const;
    std::optional<std::string_view> attribute(std::string_view name) const;

    Elements children() const;
    Elements descendants() const;
    /// The first child of that name, and its text.
    std::optional<Element> child(std::string_view name) const;
    std::optional<std::string_view> child_text(std::string_view name) const;
    bool has_child(std::string_view name) const { return child(name).has_value(); }

private:
    const Document* document_;
    u32 index_;
};

class Elements {
public:
    class Iterator {
    public:
        Iterator(const Document& document, u32 index, bool deep)
            : document_(&document), index_(index), deep_(deep) {}
        Element operator*() const { return {*document_, index_}; }
        Iterator& operator++();
        bool operator!=(const Iterator& other) const { return index_ != other.index_; }

    private:
        const Document* document_;
        u32 index_;
        bool deep_;
    };

    Elements(Iterator begin, Iterator end) : begin_(begin), end_(end) {}
    Iterator begin() const { return begin_; }
    Iterator end() const { return end_; }

private:
    Iterator begin_, end_;
};

/// A text or the text of a child as a number, with or without a plus sign.
template <class T> std::optional<T> number(std::optional<std::string_view> text) {
    if (!text) return {};
    if (text->starts_with('+') && !text->starts_with("+-")) text->remove_prefix(1);
    return parse_number<T>(*text);
}
template <class T> std::optional<T> number(const Element& parent, std::string_view child) {
    return number<T>(parent.child_text(child));
}

class Document {
public:
    /// Strict. Text that is UTF-8 is read as such, whatever it claims to be; other text as what it claims, if
    /// that is UTF-16 or Latin-1. A document type declaration may name a file, which is never loaded; one
    /// that declares anything itself is refused, and so are entities other than XML's own.
    static Result<Document, std::string> parse(std::string_view text);

    Element root() const { return {*this, 0}; }

private:
    friend class Element;
    friend class Elements::Iterator;
    friend class Parser;

    struct Text {
        u32 start = 0, size = 0;
    };
    struct Node {
        u32 end; // the first element after this one and all inside it
        Text name, text;
        u32 attributes; // the first one; the last is before the next element's first
    };
    struct Attribute {
        Text name, value;
    };

    std::string_view view(Text text) const {
        return std::string_view(characters_).substr(text.start, text.size);
    }

    std::string characters_;
    std::vector<Node> nodes_;
    std::vector<Attribute> attributes_;
};

/// Whether a document claims to be something else than UTF-8.
bool names_other_encoding(std::string_view text);

/// For element texts and attribute values. Drops the characters that no XML document may hold.
std::string escape(std::string_view text);

} // namespace zorv::xml
