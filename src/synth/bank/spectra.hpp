#pragma once
// The spectra of the sustained instruments: the level of harmonic `n`, which sounds at `hz`.

#include "synth/bank/note.hpp"

#include <initializer_list>

namespace zorv::bank::spectrum {

/// The levels of the first harmonics; the last one holds for all above.
inline f64 listed(int n, std::initializer_list<f64> levels) {
    return levels.begin()[std::min<std::size_t>(n, levels.size()) - 1];
}

inline f64 tilt(int n, f64 slope) { return std::pow(n, slope); }

// clang-format off
inline f64 synth_brass(int n, f64 hz)  { return steep(hz, 5000) / n; }
inline f64 pad(int n, f64 hz)          { return tilt(n, -1.25) * gentle(hz, 1500); }
inline f64 strings(int n, f64 hz)      { return tilt(n, -0.95) * gentle(hz, 3200) * body(hz, {{2400, 900, 0.5}, {300, 120, 0.5}, {500, 150, 0.4}}); }
inline f64 choir(int n, f64 hz)        { return body(hz, {{680, 130, 3}, {1120, 160, 1.8}, {2700, 300, 0.7}}, 0.12) / n * steep(hz, 3500); }
inline f64 cello(int n, f64 hz)        { return tilt(n, -0.85) * gentle(hz, 1900) * body(hz, {{420, 110, 0.6}, {1400, 500, 0.4}, {110, 30, 0.7}, {205, 45, 0.9}}); }
inline f64 fiddle(int n, f64 hz)       { return tilt(n, -0.75) * steep(hz, 4200) * body(hz, {{1000, 250, 0.2}, {2600, 800, 0.8}, {285, 45, 1.1}, {470, 70, 0.9}}); }
inline f64 flute(int n, f64 hz)        { return listed(n, {1.0, 0.42, 0.2, 0.07, 0.035, 0.015, 0.008}) * steep(hz, 5000); }
inline f64 clarinet(int n, f64 hz)     { return tilt(n, -0.9) * (n % 2 ? 1 : 0.05 + 0.3 * std::min(hz / 4000, 1.0)) * steep(hz, 2300); }
inline f64 accordion(int n, f64 hz)    { return tilt(n, -0.6) * steep(hz, 2800) * body(hz, {{750, 300, 0.6}, {1900, 600, 0.5}}); }
inline f64 harmonica(int n, f64 hz)    { return listed(n, {0.75, 1.0, 0.75, 0.5, 0.42, 0.3}) * std::pow(6.0 / std::max(n, 6), 1.6) * steep(hz, 4500) * body(hz, {{1600, 600, 0.6}}); }
inline f64 brass_soft(int n, f64 hz)   { return tilt(n, -0.45) * steep(hz, 1300) * body(hz, {{900, 400, 0.5}}); }
inline f64 brass_loud(int n, f64 hz)   { return tilt(n, -0.12) * steep(hz, 2700) * body(hz, {{1300, 500, 0.6}}); }
inline f64 horn(int n, f64 hz)         { return tilt(n, -0.35) * steep(hz, 850) * body(hz, {{340, 150, 0.5}}); }
inline f64 tuba(int n, f64 hz)         { return tilt(n, -0.4) * steep(hz, 420) * body(hz, {{230, 100, 0.5}}); }
inline f64 sax_soft(int n, f64 hz)     { return tilt(n, -0.8) * steep(hz, 1700) * body(hz, {{500, 180, 0.9}, {1200, 350, 0.5}}); }
inline f64 sax_loud(int n, f64 hz)     { return tilt(n, -0.4) * steep(hz, 3000) * body(hz, {{600, 220, 0.9}, {1400, 400, 0.8}}); }
inline f64 oboe(int n, f64 hz)         { return tilt(n, -0.35) * steep(hz, 3400) * body(hz, {{1050, 260, 2.6}, {2900, 500, 1.0}}, 0.45); }
inline f64 english_horn(int n, f64 hz) { return tilt(n, -0.5) * steep(hz, 2400) * body(hz, {{850, 220, 2.2}, {2100, 400, 0.6}}, 0.5); }
inline f64 bassoon(int n, f64 hz)      { return tilt(n, -0.3) * steep(hz, 1500) * body(hz, {{470, 110, 3.2}, {1150, 220, 0.8}}, 0.4); }
inline f64 pan_flute(int n, f64 hz)    { return listed(n, {1.0, 0.1, 0.26, 0.04, 0.06}) * steep(hz, 4500); }
inline f64 whistle(int n, f64)         { return listed(n, {1.0, 0.04, 0.012, 0}); }
inline f64 bagpipe(int n, f64 hz)      { return tilt(n, -0.25) * steep(hz, 3600) * body(hz, {{1200, 400, 0.8}, {2600, 700, 0.7}}); }
inline f64 trumpet_soft(int n, f64 hz) { return tilt(n, -0.35) * steep(hz, 1900) * body(hz, {{1200, 450, 0.7}}); }
inline f64 trumpet_loud(int n, f64 hz) { return tilt(n, -0.05) * steep(hz, 3600) * body(hz, {{1400, 500, 0.8}, {2600, 700, 0.4}}); }
inline f64 muted_trumpet(int n, f64 hz) { return tilt(n, 0.05) * steep(hz, 4200) * body(hz, {{1700, 420, 3.0}, {3100, 600, 1.4}}, 0.2); }
inline f64 trombone_soft(int n, f64 hz) { return tilt(n, -0.4) * steep(hz, 1100) * body(hz, {{520, 200, 0.8}}); }
inline f64 trombone_loud(int n, f64 hz) { return tilt(n, -0.1) * steep(hz, 2300) * body(hz, {{600, 220, 0.8}, {1500, 500, 0.4}}); }
inline f64 oohs(int n, f64 hz)         { return body(hz, {{370, 90, 3.0}, {800, 130, 1.0}, {2500, 300, 0.2}}, 0.1) / n * steep(hz, 2200); }
inline f64 church_organ(int n, f64 hz) { return listed(n, {1.0, 0.85, 0.3, 0.65, 0.1, 0.22, 0.05, 0.35}) * (n > 8 ? 0.25 / n : 1) * steep(hz, 5000); }
inline f64 reed_organ(int n, f64 hz)   { return tilt(n, -0.7) * steep(hz, 2000) * body(hz, {{480, 200, 0.7}}); }
inline f64 bandoneon(int n, f64 hz)    { return tilt(n, -0.5) * (n % 2 ? 0.8 : 1.25) * steep(hz, 2600) * body(hz, {{620, 220, 1}}); }
inline f64 square_lead(int n, f64 hz)  { return n % 2 ? gentle(hz, 3000) / n : 0.02 / n; }
inline f64 saw_lead(int n, f64 hz)     { return gentle(hz, 3400) / n; }
// clang-format on

} // namespace zorv::bank::spectrum
