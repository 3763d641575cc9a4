/*
 * Writes instruments as a SoundFont 2 file in memory. Sounds collects each sound once and gives it
 * a number; the samples are rendered in parallel under these numbers, then written as nested
 * chunks: info, sample points, tables. The tables refer to each other by running index, from
 * preset to instrument to zone to sample, so the order of rows must agree between them. Each table
 * closes with an extra row that marks where the last real one ends.
 */
#include "synth/bank/soundfont.hpp"

#include "base/numbers.hpp"
#include "base/threads.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <unordered_map>

namespace zorv::bank {

namespace {

// Numbers are copied as they lie in memory, and the format wants the low byte first.
static_assert(std::endian::native == std::endian::little);

// Builds the file in one growing string. Callers must keep every chunk's body at an even length,
// since no padding is added here.
class Writer {
public:
    explicit Writer(std::size_t size) { out_.reserve(size); }

    // The type of the argument sets the width of the field, hence the casts and explicit types at
    // the calls.
    template <std::integral T> void put(T value) {
        out_.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void text(std::string_view text) { out_ += text; }
    void zeros(std::size_t count) { out_.append(count, '\0'); }
    /// A name's field of 20 bytes, the last of which is always zero.
    void name(std::string_view name) {
        text(name.substr(0, 19));
        zeros(20 - std::min<std::size_t>(name.size(), 19));
    }
    void points(const std::vector<i16>& points) {
        out_.append(reinterpret_cast<const char*>(points.data()), 2 * points.size());
    }

    // Writes a size of zero, runs the body, then fills in the real size, which leaves out the id
    // and the size field. It remembers an offset and not a pointer, so chunks can nest while the
    // string grows.
    template <class Body> void chunk(std::string_view id, Body&& body) {
        text(id);
        const std::size_t at = out_.size();
        put<u32>(0);
        body();
        const auto size = static_cast<u32>(out_.size() - at - sizeof(u32));
        out_.replace(at, sizeof size, reinterpret_cast<const char*>(&size), sizeof size);
    }

    std::string take() { return std::move(out_); }

private:
    std::string out_;
};

// The player reads times and frequencies on logarithmic scales, 1200 steps to the octave.
i16 timecents(f32 seconds) {
    // Also keeps zero, which has no logarithm, away from the next line. One second is 0, and 2 s
    // is 1200.
    if (seconds <= 0.00098f) return -12000;
    return round_to<i16>(std::clamp(1200 * std::log2(seconds), -12000.f, 8000.f));
}
i16 absolute_cents(f32 hz) {
    // The scale counts from 8.176 Hz, MIDI key 0, so 440 Hz becomes 6900.
    return round_to<i16>(std::clamp(1200 * std::log2(hz / 8.176f), -16000.f, 13500.f));
}
// Tenths of a decibel, at most 144 dB; a sustain of 100 dB becomes 1000.
u16 centibels(f32 db) { return std::min<u16>(round_to<u16>(db * 10), 1440); }
// The low end goes into the low byte: keys 36 to 59 give 36 + 59 * 256 = 15140.
u16 range(Range r) { return static_cast<u16>(r.low | r.high << 8); }

// One setting as the file stores it. A negative amount keeps its 16-bit pattern, so -12000 is held
// as 53536.
struct Generator {
    u16 id;
    u16 amount;
    template <std::integral T>
    Generator(int id, T amount) : id(static_cast<u16>(id)), amount(static_cast<u16>(amount)) {}
};

/// The zone's settings in the order that the format asks for: key range first, sample last.
std::vector<Generator> generators(const Zone& zone, u16 sample) {
    const Playback& p = zone.playback;
    std::vector<Generator> all = {{43, range(zone.keys)}};
    const auto add = [&](std::initializer_list<Generator> more) { all.insert(all.end(), more); };
    // If present, the velocity range has to follow the key range directly.
    if (zone.velocities.low != 0 || zone.velocities.high != 127) add({{44, range(zone.velocities)}});
    if (p.vibrato.depth > 0)
        add({{6, saturate<u16>(p.vibrato.depth)},
             {23, timecents(p.vibrato.delay_s)},
             {24, absolute_cents(p.vibrato.rate_hz)}});
    if (p.tremolo.depth > 0)
        add({{13, centibels(p.tremolo.depth)},
             {21, timecents(p.tremolo.delay_s)},
             {22, absolute_cents(p.tremolo.rate_hz)}});
    // The sustain of 1000 per mille below full lets the envelope fall all the way back to the
    // cutoff.
    if (p.filter.cutoff_hz > 0)
        add({{8, absolute_cents(p.filter.cutoff_hz)},
             {11, saturate<i16>(p.filter.envelope_cents)},
             {28, timecents(p.filter.envelope_decay_s)},
             {29, 1000}});
    if (p.chorus > 0) add({{15, saturate<u16>(p.chorus * 1000)}});
    if (p.reverb > 0) add({{16, saturate<u16>(p.reverb * 1000)}});
    if (p.attenuation_db > 0) add({{48, centibels(p.attenuation_db / 0.4f)}}); // players apply only 0.4 of it
    // Semitones, then the cents left over; fmod keeps the sign, so -150 leaves -50.
    if (p.tune_cents != 0)
        add({{51, saturate<i16>(p.tune_cents / 100)}, {52, saturate<i16>(std::fmod(p.tune_cents, 100.f))}});
    // Written for every zone, whatever the values.
    add({{34, timecents(p.attack_s)},
         {36, timecents(p.decay_s)},
         {37, centibels(std::max(p.sustain_db, 0.f))},
         {38, timecents(p.release_s)},
         {54, zone.loops}});
    if (zone.fixed_pitch) add({{56, 0}});
    if (zone.exclusive_class != 0) add({{57, zone.exclusive_class}});
    // Readers take the sample as the end of a zone's list, so nothing may be added after it.
    add({{53, sample}});
    return all;
}

/// The sounds of all zones, each once, in the order of their first use.
struct Sounds {
    std::vector<const Sound*> all;
    // The keys are views of the names inside the sounds, so the instruments must outlive this. Of
    // two sounds with one name, the first serves both.
    std::unordered_map<std::string_view, u16> index;

    explicit Sounds(const std::vector<Instrument>& instruments) {
        for (const Instrument& instrument : instruments)
            for (const Zone& zone : instrument.zones)
                if (index.emplace(zone.sound->name, all.size()).second) all.push_back(zone.sound.get());
    }
};

void write_info(Writer& out) {
    out.text("INFO");
    out.chunk("ifil", [&] { out.put<u16>(2), out.put<u16>(1); });
    const auto text = [&](std::string_view id, std::string_view value) {
        out.chunk(id, [&] {
            out.text(value);
            out.zeros(value.size() % 2 ? 1 : 2); // ends with a zero and has an even length
        });
    };
    text("isng", "EMU8000");
    text("INAM", "Quillomere GM");
    text("ICOP", "Dedicated to the public domain by Quillomere Studio");
    text("ISFT", "Quillomere Studio");
    text("ICMT", soundfont_marker);
}

constexpr std::size_t gap = 46; // silent points between samples

void write_presets(Writer& out, const std::vector<Instrument>& instruments) {
    struct Row {
        Preset preset;
        u16 instrument;
    };
    // One row for each preset, so an instrument with three presets appears three times.
    std::vector<Row> rows;
    for (std::size_t i = 0; i < instruments.size(); ++i)
        for (const Preset preset : instruments[i].presets) rows.push_back({preset, static_cast<u16>(i)});
    // Sorts by bank, then program, the order in which Preset declares them; equal presets stay in
    // the order of the instruments.
    std::ranges::stable_sort(rows, {}, &Row::preset);

    const auto header = [&](std::string_view name, Preset preset, std::size_t bag) {
        out.name(name);
        // The file has the program before the bank, the reverse of Preset.
        out.put(preset.program), out.put(preset.bank), out.put(static_cast<u16>(bag));
        out.zeros(12);
    };
    out.chunk("phdr", [&] {
        for (std::size_t i = 0; i < rows.size(); ++i)
            header(instruments[rows[i].instrument].name, rows[i].preset, i);
        header("EOP", {}, rows.size());
    });
    // Every preset has one bag and every bag one generator, so row i points to i throughout. Three
    // presets make four rows here, counting the closing one.
    out.chunk("pbag", [&] {
        for (std::size_t i = 0; i <= rows.size(); ++i) out.put(static_cast<u16>(i)), out.put<u16>(0);
    });
    out.chunk("pmod", [&] { out.zeros(10); });
    out.chunk("pgen", [&] {
        for (const Row& row : rows) out.put<u16>(41), out.put(row.instrument);
        out.zeros(4);
    });
}

void write_instruments(Writer& out, const std::vector<Instrument>& instruments, const Sounds& sounds) {
    // Filled while the "inst" chunk is written and read by "ibag" and "igen", so that chunk must
    // come first.
    std::vector<std::vector<Generator>> zones;
    out.chunk("inst", [&] {
        for (const Instrument& instrument : instruments) {
            // The count so far is the index of this instrument's first zone.
            out.name(instrument.name), out.put(static_cast<u16>(zones.size()));
            for (const Zone& zone : instrument.zones)
                zones.push_back(generators(zone, sounds.index.at(zone.sound->name)));
        }
        out.name("EOI"), out.put(static_cast<u16>(zones.size()));
    });
    out.chunk("ibag", [&] {
        // Counts generators: zones with 7 and 9 of them start at 0 and 7, and the closing row
        // holds 16. The total has to fit 16 bits.
        u16 at = 0;
        for (const auto& zone : zones) {
            out.put(at), out.put<u16>(0);
            at += static_cast<u16>(zone.size());
        }
        out.put(at), out.put<u16>(0);
    });
    out.chunk("imod", [&] { out.zeros(10); });
    out.chunk("igen", [&] {
        for (const auto& zone : zones)
            for (const Generator g : zone) out.put(g.id), out.put(g.amount);
        out.zeros(4);
    });
}

void write_sample_headers(Writer& out, const Sounds& sounds, const std::vector<Sample>& samples) {
    // Positions count points from the start of "smpl" and must follow the layout written there:
    // same order, with a gap after each sample. After 1000 points the next one starts at 1046.
    u32 start = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const Sample& sample = samples[i];
        const u32 end = start + static_cast<u32>(sample.points.size());
        const bool loops = sample.loop_end > sample.loop_start;
        out.name(sounds.all[i]->name);
        out.put(start), out.put(end);
        // Loop points are absolute too; without a loop both equal the start.
        out.put(loops ? start + sample.loop_start : start), out.put(loops ? start + sample.loop_end : start);
        out.put(sample.rate);
        out.put(sounds.all[i]->root_key), out.put<i8>(0);
        out.put<u16>(0), out.put<u16>(1); // mono, linked to no other
        start = end + gap;
    }
    out.name("EOS"), out.zeros(26);
}

} // namespace

const std::string_view soundfont_marker = "Quillomere GM SoundBank v0.8.2 " BANK_STAMP; // from the build

std::string write_soundfont(const std::vector<Instrument>& instruments, std::size_t threads) {
    const Sounds sounds(instruments);
    // Sized in advance, so each task writes only its own slot and the order in which they finish
    // does not matter.
    std::vector<Sample> samples(sounds.all.size());
    parallel_for(
        samples.size(), [&](std::size_t i) { samples[i] = sounds.all[i]->render(); }, threads);

    // Only reserves memory; a low guess would cost copying, not correctness.
    std::size_t size = 1 << 17; // more than enough for the tables
    for (const Sample& sample : samples) size += 2 * (sample.points.size() + gap);
    Writer out(size);
    out.chunk("RIFF", [&] {
        out.text("sfbk");
        out.chunk("LIST", [&] { write_info(out); });
        out.chunk("LIST", [&] {
            out.text("sdta");
            out.chunk("smpl", [&] {
                for (const Sample& sample : samples) out.points(sample.points), out.zeros(2 * gap);
            });
        });
        // Comes last, as the format asks; its headers need the lengths of the rendered samples.
        out.chunk("LIST", [&] {
            out.text("pdta");
            write_presets(out, instruments);
            write_instruments(out, instruments, sounds);
            out.chunk("shdr", [&] { write_sample_headers(out, sounds, samples); });
        });
    });
    return out.take();
}

} // namespace zorv::bank
