/*
 * Turns the bytes of a SoundFont into plain vectors that tests can compare. The constructor first
 * flattens the nested chunks into a map from id to body, then walks the fixed-size records, which
 * point to each other by index. The bodies are views into the caller's bytes, but what is kept is
 * copied, so the input need only live as long as the constructor runs. Bytes are copied straight
 * into integers, which expects a little-endian machine; a record or chunk that reaches too far
 * throws std::out_of_range.
 */
#pragma once
// Reads a SoundFont back, for tests.

#include "base/types.hpp"

#include <cstring>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace zorv::test {

struct SoundFont {
    struct Preset {
        std::string name;
        int bank, program, instrument;
    };
    struct Instrument {
        std::string name;
        // Amounts stay unsigned as stored, so a test that expects a negative one has to cast it:
        // -500 is held as 65036.
        std::vector<std::map<int, u16>> zones; // amounts by generator
    };
    struct Sample {
        std::string name;
        // The four positions count points from the start of the whole pool, not from the start of
        // this sample.
        u32 start, end, loop_start, loop_end, rate;
        u8 root_key;
    };
    std::map<std::string, std::string> info;
    std::vector<Preset> presets;
    std::vector<Instrument> instruments;
    std::vector<Sample> samples;
    std::vector<i16> points;

    explicit SoundFont(std::string_view file) {
        std::map<std::string, std::string_view> chunks;
        collect(file, chunks);
        for (const auto& [id, body] : chunks)
            if (id[0] == 'I' || id == "isng") info[id] = body.substr(0, body.find('\0'));
        points.resize(chunks.at("smpl").size() / 2);
        std::memcpy(points.data(), chunks.at("smpl").data(), 2 * points.size());

        const auto phdr = chunks.at("phdr"), pgen = chunks.at("pgen"), pbag = chunks.at("pbag");
        // The strict comparison leaves out the closing record: three presets take 4 * 38 = 152
        // bytes, and the loop stops at 114.
        for (std::size_t at = 0; at + 38 < phdr.size(); at += 38) {
            // A preset is expected to have one zone whose first generator names the instrument;
            // further zones or generators would go unread.
            const u16 generator = get<u16>(pbag, 4 * get<u16>(phdr, at + 24));
            presets.push_back({text(phdr, at), get<u16>(phdr, at + 22), get<u16>(phdr, at + 20),
                               get<u16>(pgen, 4 * generator + 2)});
        }
        const auto inst = chunks.at("inst"), ibag = chunks.at("ibag"), igen = chunks.at("igen");
        for (std::size_t at = 0; at + 22 < inst.size(); at += 22) {
            Instrument& instrument = instruments.emplace_back(Instrument{text(inst, at), {}});
            // An instrument's zones end where those of the next record begin, 22 bytes on. For the
            // last instrument that is the closing record, so it must be there.
            for (u16 bag = get<u16>(inst, at + 20); bag < get<u16>(inst, at + 42); ++bag) {
                auto& zone = instrument.zones.emplace_back();
                for (u16 g = get<u16>(ibag, 4 * bag); g < get<u16>(ibag, 4 * bag + 4); ++g)
                    zone[get<u16>(igen, 4 * g)] = get<u16>(igen, 4 * g + 2);
            }
        }
        const auto shdr = chunks.at("shdr");
        for (std::size_t at = 0; at + 46 < shdr.size(); at += 46)
            samples.push_back({text(shdr, at), get<u32>(shdr, at + 20), get<u32>(shdr, at + 24),
                               get<u32>(shdr, at + 28), get<u32>(shdr, at + 32), get<u32>(shdr, at + 36),
                               get<u8>(shdr, at + 40)});
    }

private:
    template <class T> static T get(std::string_view bytes, std::size_t at) {
        // Checked before copying, since the indices come from the file. The copy also allows for
        // values at odd addresses.
        if (at + sizeof(T) > bytes.size()) throw std::out_of_range("record beyond its chunk");
        T value;
        std::memcpy(&value, bytes.data() + at, sizeof value);
        return value;
    }
    static std::string text(std::string_view bytes, std::size_t at) { return bytes.substr(at, 20).data(); }

    static void collect(std::string_view bytes, std::map<std::string, std::string_view>& chunks) {
        for (std::size_t at = 0; at < bytes.size();) {
            const std::string id(bytes.substr(at, 4));
            const std::size_t size = get<u32>(bytes, at + 4);
            if (at + 8 + size > bytes.size()) throw std::out_of_range("chunk beyond the file");
            const auto body = bytes.substr(at + 8, size);
            // These two hold a four-byte type and then more chunks, so their content is collected
            // into the same map. If an id occurs twice, the later body replaces the earlier.
            if (id == "RIFF" || id == "LIST")
                collect(body.substr(4), chunks);
            else
                chunks[id] = body;
            at += 8 + size;
        }
    }
};

} // namespace zorv::test
