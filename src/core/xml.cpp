/*
 * Reads a whole XML text with expat into a flat tree and answers questions about its elements.
 * Document::parse picks the encoding, then the Parser turns expat's events into nodes, attributes
 * and one string that holds the characters of both. Nodes lie in document order and refer to each
 * other and to the string by index, so an Element is no more than a document and a number.
 */
#include "core/xml.hpp"

#include "base/text.hpp"

#include <expat.h>
#include <fmt/format.h>

#include <climits>
#include <memory>

namespace zorv::xml {

std::string_view Element::name() const { return document_->view(document_->nodes_[index_].name); }

std::optional<std::string_view> Element::text() const {
    const auto text = document_->nodes_[index_].text;
    if (text.size == 0) return {};
    return trim(document_->view(text));
}

std::optional<std::string_view> Element::attribute(std::string_view name) const {
    const auto& nodes = document_->nodes_;
    const auto& all = document_->attributes_;
    // An element's attributes end where the next element's begin, since start() stores them in the
    // order of the elements. Those of the last element run to the end of the list.
    const std::size_t last = index_ + 1 < nodes.size() ? nodes[index_ + 1].attributes : all.size();
    for (std::size_t i = nodes[index_].attributes; i < last; ++i)
        if (document_->view(all[i].name) == name) return document_->view(all[i].value);
    return {};
}

Elements::Iterator& Elements::Iterator::operator++() {
    // With a at 0, b at 1 holding c at 2, and d at 3, the children of a go from 1 to b's end at 3,
    // then to 4, where a ends. Its descendants go 1, 2, 3, 4.
    index_ = deep_ ? index_ + 1 : document_->nodes_[index_].end;
    return *this;
}

Elements Element::children() const {
    return {{*document_, index_ + 1, false}, {*document_, document_->nodes_[index_].end, false}};
}

Elements Element::descendants() const {
    return {{*document_, index_ + 1, true}, {*document_, document_->nodes_[index_].end, true}};
}

std::optional<Element> Element::child(std::string_view name) const {
    for (const Element child : children())
        if (child.name() == name) return child;
    return {};
}

std::optional<std::string_view> Element::child_text(std::string_view name) const {
    const auto found = child(name);
    return found ? found->text() : std::nullopt;
}

/// Fills a document from expat's events.
class Parser {
public:
    // A null encoding lets expat follow the byte order mark or the declaration; a given one
    // overrules the declaration.
    explicit Parser(const char* encoding) : expat_(XML_ParserCreate(encoding), &XML_ParserFree) {}

    Result<Document, std::string> parse(std::string_view text) {
        if (text.size() > INT_MAX) return fail(std::string("the document is too large"));
        XML_SetUserData(expat_.get(), this);
        XML_SetElementHandler(
            expat_.get(),
            [](void* self, const char* name, const char** attributes) { of(self).start(name, attributes); },
            [](void* self, const char*) { of(self).end(); });
        XML_SetCharacterDataHandler(expat_.get(), [](void* self, const char* text, int size) {
            of(self).characters({text, std::size_t(size)});
        });
        XML_SetCommentHandler(expat_.get(), [](void* self, const char*) { of(self).end_text(); });
        XML_SetProcessingInstructionHandler(
            expat_.get(), [](void* self, const char*, const char*) { of(self).end_text(); });
        XML_SetStartDoctypeDeclHandler(
            expat_.get(), [](void* self, const char*, const char*, const char*, int has_internal_subset) {
                if (has_internal_subset) of(self).refuse("XML with DTD detected");
            });
        // Behind a document type declaration an unknown entity might be declared in the file it names.
        XML_SetSkippedEntityHandler(expat_.get(), [](void* self, const char* name, int) {
            of(self).refuse(of(self).with_place(fmt::format("unknown entity '{}'", name)));
        });

        // The text goes in at once and is marked as final, so an element left open is an error.
        // After a refusal expat itself only reports that it was stopped, so the stored reason
        // comes first.
        if (XML_Parse(expat_.get(), text.data(), static_cast<int>(text.size()), true) == XML_STATUS_ERROR)
            return fail(refusal_.empty() ? with_place(XML_ErrorString(XML_GetErrorCode(expat_.get())))
                                         : refusal_);
        return std::move(document_);
    }

private:
    static Parser& of(void* self) { return *static_cast<Parser*>(self); }

    std::string with_place(std::string_view message) const {
        // Expat counts lines from 1 but columns from 0.
        return fmt::format("{} at {}:{}", message, XML_GetCurrentLineNumber(expat_.get()),
                           XML_GetCurrentColumnNumber(expat_.get()) + 1);
    }

    void refuse(std::string message) {
        refusal_ = std::move(message);
        XML_StopParser(expat_.get(), false);
    }

    Document::Text keep(std::string_view text) {
        // Offsets stay right when the string grows and moves its characters; a view would not.
        const auto start = static_cast<u32>(document_.characters_.size());
        document_.characters_ += text;
        return {start, static_cast<u32>(text.size())};
    }

    void start(std::string_view name, const char** attributes) {
        const auto index = static_cast<u32>(document_.nodes_.size());
        const auto first_attribute = static_cast<u32>(document_.attributes_.size());
        for (; *attributes; attributes += 2)
            document_.attributes_.push_back({keep(attributes[0]), keep(attributes[1])});
        // Without a colon, find gives npos, and adding 1 wraps round to 0, which keeps the whole
        // name; "m:note" becomes "note". The end stays 0 until end() fills it in.
        document_.nodes_.push_back({0, keep(name.substr(name.find(':') + 1)), {}, first_attribute});
        open_.push_back(index);
        at_start_ = true;
    }

    void end() {
        // By now everything inside this element is stored, so the size is the index of the next
        // element to come.
        document_.nodes_[open_.back()].end = static_cast<u32>(document_.nodes_.size());
        open_.pop_back();
        at_start_ = false;
    }

    void characters(std::string_view text) {
        // Text behind a child is dropped. While the flag is set, the last node is also the
        // innermost open one.
        if (!at_start_) return;
        auto& own = document_.nodes_.back().text;
        const auto more = keep(text);
        // Expat may hand over one text in pieces, for example around an entity. Nothing else is
        // kept between them, so they lie side by side and only the size has to grow.
        if (own.size == 0) own.start = more.start;
        own.size += more.size;
    }

    void end_text() { at_start_ = false; }

    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> expat_;
    Document document_;
    std::vector<u32> open_; // elements
    bool at_start_ = false; // of the last element, with nothing but text read since
    std::string refusal_;
};

Result<Document, std::string> Document::parse(std::string_view text) {
    const bool is_utf16 = text.substr(0, 2).find('\0') != text.npos; // its first characters are ASCII
    // Plain ASCII in UTF-16 can pass for UTF-8, where a zero byte is valid too; hence the second
    // test.
    return Parser(is_utf8(text) && !is_utf16 ? "UTF-8" : nullptr).parse(text);
}

bool names_other_encoding(std::string_view text) {
    if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) return true; // UTF-16
    const std::string declaration = lower_ascii(text.substr(0, text.find("?>")));
    return declaration.starts_with("<?xml") && declaration.find("encoding") != declaration.npos &&
           declaration.find("utf-8") == declaration.npos;
}

std::string escape(std::string_view text) {
    std::string escaped;
    while (!text.empty()) {
        const char32_t c = take_char(text);
        switch (c) {
        case '"': escaped += "&quot;"; break;
        case '&': escaped += "&amp;"; break;
        case '\'': escaped += "&apos;"; break;
        case '<': escaped += "&lt;"; break;
        case '>': escaped += "&gt;"; break;
        default:
            // XML 1.0 forbids most control characters even as references, so escaping them would
            // not help.
            const bool allowed = c >= 0x20 || c == '\t' || c == '\n' || c == '\r';
            if (allowed && c != 0xFFFE && c != 0xFFFF) append_char(escaped, c);
        }
    }
    return escaped;
}

} // namespace zorv::xml
