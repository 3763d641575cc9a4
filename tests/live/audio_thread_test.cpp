// The audio thread has 11 ms for every buffer. Whoever locks or allocates there may have to wait for a thread
// that sleeps. This test program therefore watches both.

#include "live/audio/mixer.hpp"
#include "synth/small_soundfont.hpp"
#include "temporary_file.hpp"

#include <cstdlib>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <new>
#include <pthread.h>

#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__) // they watch the same functions

namespace {
thread_local bool is_watched = false;
thread_local int allocations = 0, locks = 0;
} // namespace

// Not inlined: the compiler would take them for a mistake.
[[gnu::noinline]] void* operator new(std::size_t size) {
    allocations += is_watched;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    allocations += is_watched;
    std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }

extern "C" int pthread_mutex_lock(pthread_mutex_t* mutex) {
    static const auto real =
        reinterpret_cast<int (*)(pthread_mutex_t*)>(dlsym(RTLD_NEXT, "pthread_mutex_lock"));
    locks += is_watched;
    return real(mutex);
}

namespace zorv {

TEST(AudioThread, NeitherLocksNorAllocates) {
    const test::TemporaryFile soundfont(test::small_soundfont());
    const auto load = [&] { return std::shared_ptr(*SoundFontSynth::load(soundfont.path, 48000)); };
    Mixer mixer(48000);
    mixer.set_synth(load());
    mixer.start();
    std::vector<f32> stereo(512);
    const auto render = [&] {
        is_watched = true;
        mixer.render(stereo.data(), 256);
        is_watched = false;
    };
    allocations = locks = 0;
    for (u8 key = 40; key < 120; ++key) mixer.send(SynthCommand::note_on(key % 16, key, 100));
    render();
    const auto guitar = std::make_shared<SampleQueue>();
    for (int i = 0; i < 1000; ++i) guitar->push(0.5f);
    mixer.set_guitar(guitar, 44100);
    mixer.set_synth(load());
    render();
    for (const auto& command : {SynthCommand::control_change(0, 121, 0), SynthCommand::program_change(1, 5),
                                SynthCommand::all_notes_off(), SynthCommand::reset()})
        mixer.send(command);
    render();
    EXPECT_EQ(allocations, 0);
    EXPECT_EQ(locks, 0);

    is_watched = true; // the test itself must be able to see them
    mixer.send(SynthCommand::reset());
    int* volatile number = new int;
    delete number;
    is_watched = false;
    EXPECT_EQ(allocations, 2);
    EXPECT_EQ(locks, 1);
}

} // namespace zorv

#endif
