#include "core/musicxml.hpp"

#include "base/text.hpp"
#include "core/xml.hpp"

#include <fmt/format.h>
#include <zip.h>

#include <array>
#include <memory>

namespace zorv {
namespace {

constexpr std::size_t largest_entry = 32 << 20;

struct Close {
    void operator()(zip_t* archive) const { zip_discard(archive); }
    void operator()(zip_file_t* entry) const { zip_fclose(entry); }
};
using Archive = std::unique_ptr<zip_t, Close>;
using Entry = std::unique_ptr<zip_file_t, Close>;

auto mxl_error(std::string message) { return fail(ScoreError{ScoreError::MxlArchive, std::move(message)}); }

Result<Archive, ScoreError> open_archive(std::string_view bytes) {
    zip_error_t error;
    zip_error_init(&error);
    zip_source_t* source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, &error);
    Archive archive(source ? zip_open_from_source(source, ZIP_RDONLY, &error) : nullptr);
    const std::string fault = archive ? "" : zip_error_strerror(&error);
    if (!archive && source) zip_source_free(source);
    zip_error_fini(&error);
    if (!archive) return mxl_error(fault);
    return archive;
}

Result<std::string, ScoreError> read_entry(zip_file_t* entry, std::string_view name) {
    std::string text;
    std::array<char, 1 << 16> buffer;
    for (;;) {
        const zip_int64_t size =
            zip_fread(entry, buffer.data(), std::min(buffer.size(), largest_entry + 1 - text.size()));
        if (size < 0) return mxl_error(zip_file_strerror(entry));
        if (size == 0) break;
        text.append(buffer.data(), static_cast<std::size_t>(size));
        if (text.size() > largest_entry)
            return mxl_error(
                fmt::format("MXL entry '{}' exceeds {}-byte uncompressed limit", name, largest_entry));
    }
    if (const std::size_t valid = valid_utf8_size(text);
        valid < text.size() && !xml::names_other_encoding(text))
        return mxl_error(
            fmt::format("MXL entry '{}' is not valid UTF-8: invalid sequence at byte {}", name, valid));
    return text;
}

/// The document that the archive's own table of contents names; "" if it names none.
Result<std::string, ScoreError> named_document(zip_t* archive) {
    constexpr const char* container = "META-INF/container.xml";
    const Entry entry(zip_fopen(archive, container, 0));
    if (!entry) return std::string();
    const auto document = xml::Document::parse(TRY(read_entry(entry.get(), container)));
    if (!document) return std::string();
    const auto path_of = [](const xml::Element& element) {
        return element.name() == "rootfile" ? trim(element.attribute("full-path").value_or("")) : "";
    };
    std::string_view path = path_of(document->root());
    for (const xml::Element element : document->root().descendants())
        if (path.empty()) path = path_of(element);
    return std::string(path);
}

/// The first entry that looks like one.
Result<std::string, ScoreError> likely_document(zip_t* archive) {
    for (zip_int64_t i = 0; i < zip_get_num_entries(archive, 0); ++i) {
        if (!Entry(zip_fopen_index(archive, static_cast<zip_uint64_t>(i), 0)))
            return mxl_error(zip_strerror(archive));
        const char* stored = zip_get_name(archive, static_cast<zip_uint64_t>(i), 0);
        const std::string name = lower_ascii(stored ? stored : "");
        if (!name.starts_with("meta-inf/") && (name.ends_with(".musicxml") || name.ends_with(".xml")))
            return std::string(stored);
    }
    return mxl_error("MXL archive does not contain a MusicXML rootfile");
}

} // namespace

Result<SongScore, ScoreError> read_mxl_bytes(std::string_view bytes, std::string_view fallback_title) {
    if (bytes.empty()) return mxl_error("empty MXL input");
    const Archive archive = TRY(open_archive(bytes));
    std::string path = TRY(named_document(archive.get()));
    if (path.empty()) path = TRY(likely_document(archive.get()));

    const bool exists = zip_name_locate(archive.get(), path.c_str(), 0) >= 0;
    const Entry entry(exists ? zip_fopen(archive.get(), path.c_str(), 0) : nullptr);
    if (!entry)
        return mxl_error(
            fmt::format("missing MXL entry '{}': {}", path,
                        exists ? zip_strerror(archive.get()) : "specified file not found in archive"));
    return read_musicxml_str(TRY(read_entry(entry.get(), path)), fallback_title);
}

} // namespace zorv
