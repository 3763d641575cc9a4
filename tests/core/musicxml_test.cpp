#include "core/finish.hpp"
#include "core/musicxml.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <zip.h>

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

/// A document with these parts: id P1 and so on, without a part list.
std::string document(const std::vector<std::string>& parts, std::string_view head = "") {
    std::string text = fmt::format("<score-partwise>{}", head);
    for (std::size_t i = 0; i < parts.size(); ++i)
        text += fmt::format("<part id='P{}'>{}</part>", i + 1, parts[i]);
    return text + "</score-partwise>";
}

std::string note(std::string_view pitch, int duration, std::string_view more = "") {
    return fmt::format(
        "<note>{}<pitch><step>{}</step><octave>{}</octave></pitch><duration>{}</duration></note>", more,
        pitch.substr(0, 1), pitch.substr(1), duration);
}

std::string measure(std::string_view content, std::string_view attributes = "") {
    return fmt::format("<measure {}>{}</measure>", attributes, content);
}

SongScore read(const std::string& text, std::string_view fallback = "") {
    auto score = read_musicxml_str(text, fallback);
    if (score) return *std::move(score);
    ADD_FAILURE() << score.error().text();
    return {};
}

std::string error(const std::string& text) {
    const auto score = read_musicxml_str(text, "");
    return score ? "none" : score.error().text();
}

/// "pitch@start+length" of each note.
std::vector<std::string> notes(const SongScore& score) {
    std::vector<std::string> list;
    for (const NoteEvent& note : score.notes)
        list.push_back(fmt::format("{}@{}+{}", note.pitch_midi, note.start_tick, note.duration_ticks));
    return list;
}

TEST(MusicXmlReading, TellsWhyADocumentIsRefused) {
    const std::string prefix = "MusicXML parse error: ";
    EXPECT_EQ(error(" \n"), prefix + "empty MusicXML input");
    EXPECT_EQ(error("<score-timewise/>"),
              prefix + "unsupported root element <score-timewise>; expected <score-partwise>");
    EXPECT_EQ(error("<score-partwise/>"), prefix + "MusicXML document contains no <part> elements");
    EXPECT_EQ(error("<a>\n <b></a>"), prefix + "mismatched tag at 2:7");
    EXPECT_EQ(error("<!DOCTYPE score-partwise [<!ENTITY a 'b'>]><score-partwise/>"),
              prefix + "XML with DTD detected");
    const std::string far =
        measure("<attributes><divisions>1</divisions></attributes>" + note("C4", 999'999'999));
    EXPECT_EQ(error(document({far})), prefix + "the piece has too many bars");
}

// Notation programs write a document type declaration as a matter of course. The file it names is not read.
TEST(MusicXmlReading, TakesADocumentTypeDeclarationButNoEntities) {
    const std::string type =
        R"(<!DOCTYPE score-partwise PUBLIC "-//Recordare//DTD MusicXML 3.1 Partwise//EN" "/etc/passwd">)";
    EXPECT_EQ(read(type + document({""})).tracks.size(), 1u);
    EXPECT_THAT(error(type + document({""}, "<movement-title>&caf;</movement-title>")),
                HasSubstr("unknown entity 'caf'"));
    EXPECT_THAT(error(document({""}, "<movement-title>&caf;</movement-title>")),
                HasSubstr("undefined entity"));
}

TEST(MusicXmlReading, FindsTitleAndComposer) {
    const auto title = [](std::string_view head, std::string_view fallback = " Name ") {
        return read(document({""}, head), fallback).title;
    };
    const std::string movement = "<movement-title>M</movement-title>";
    EXPECT_EQ(title("<work><work-title> W </work-title></work>" + movement), "W");
    EXPECT_EQ(title("<work><work-title> </work-title></work>" + movement), "Name");
    EXPECT_EQ(title("<work/>" + movement), "M");
    EXPECT_EQ(title("<movement-title><!-- x -->M</movement-title>"), "Name");
    EXPECT_EQ(title("", ""), "Untitled");
    const std::string credits = "<identification><creator type='lyricist'>A</creator><creator "
                                "type='composer'>B</creator></identification>";
    EXPECT_EQ(read(document({""}, credits)).composer, "B");
}

std::string attributes(std::string_view content) {
    return fmt::format("<attributes>{}</attributes>", content);
}

TEST(MusicXmlReading, TimesNotesChordsAndVoices) {
    EXPECT_THAT(notes(read(document(
                    {measure(attributes("<divisions>2</divisions>") + note("C4", 2) +
                             note("E4", 2, "<chord/>") + "<note><rest/><duration>1</duration></note>" +
                             note("G4", 1) + "<backup><duration>4</duration></backup>" + note("C3", 4) +
                             "<forward><duration>2</duration></forward>" + note("D3", 2))}))),
                ElementsAre("48@0+4", "60@0+2", "64@0+2", "67@3+1", "50@6+2"));
}

// As some programs write a second voice that begins in the middle of the bar.
TEST(MusicXmlReading, RemembersABackupBeyondTheBarsStart) {
    const std::string two_voices = note("C4", 4) + "<backup><duration>6</duration></backup>" +
                                   "<forward><duration>4</duration></forward>" + note("C3", 2);
    EXPECT_THAT(notes(read(document(
                    {measure(attributes("<divisions>1</divisions>") + two_voices) + measure(two_voices)}))),
                ElementsAre("60@0+4", "48@2+2", "60@4+4", "48@6+2"));
}

// What is closer than 35 ms counts as one chord, so each needs a time of its own.
TEST(MusicXmlReading, LetsGraceNotesTakeTurnsBeforeTheirBeat) {
    const auto grace = [](std::string_view pitch, std::string_view more = "") {
        return note(pitch, 0, fmt::format("<grace/>{}", more));
    };
    const std::string one = attributes("<divisions>1</divisions>"); // too coarse for them
    EXPECT_THAT(notes(read(document({measure(one + grace("D4") + note("C4", 1) + grace("F4") + grace("G4") +
                                             grace("B4", "<chord/>") + note("E4", 1))}))),
                ElementsAre("60@0+480", "62@0+0", "65@360+60", "67@420+60", "71@420+60", "64@480+480"));
    // At 300 quarters a minute an eighth of one is too short; a 32nd before leaves no room for three.
    EXPECT_THAT(notes(read(document(
                    {measure("<sound tempo='300'/>" + one + note("C4", 1) + grace("F4") + note("E4", 1))}))),
                ElementsAre("60@0+480", "65@384+96", "64@480+480"));
    EXPECT_THAT(notes(read(document({measure(attributes("<divisions>4</divisions>") + note("C4", 1) +
                                             grace("D4") + grace("E4") + note("F4", 1))}))),
                ElementsAre("60@0+120", "62@40+40", "64@80+40", "65@120+120"));
    // Tied to its main note, it lasts as long.
    EXPECT_THAT(notes(read(document({measure(one + note("C4", 1) + grace("E4", "<tie type='start'/>") +
                                             note("E4", 1, "<tie type='stop'/>"))}))),
                ElementsAre("60@0+480", "64@420+540"));
}

/// Where the bars begin, in quarter notes. Each part has a length for each of its bars; 'f' marks one without
/// a note.
std::vector<u64> bars(const std::vector<std::vector<std::string>>& parts, std::string_view time = "") {
    std::vector<std::string> texts;
    for (const auto& lengths : parts) {
        texts.push_back("");
        for (const std::string& length : lengths)
            texts.back() += measure((texts.back().empty() ? attributes(time) : "") +
                                    (length.ends_with('f') ? "<forward><duration>1</duration></forward>"
                                                           : note("C4", length[0] - '0')));
    }
    std::vector<u64> starts;
    for (const MeasureMarker& bar : read(document(texts)).measures) starts.push_back(bar.start_tick / 480);
    return starts;
}

TEST(MusicXmlReading, LaysOutBars) {
    EXPECT_THAT(bars({{"1", "4", "3", "1", "2", "4"}}), ElementsAre(0, 1, 5, 8, 9, 11)) << "as it is filled";
    EXPECT_THAT(bars({{"4", "0", "1f", "4"}}), ElementsAre(0, 4, 8, 12)) << "or by its metre";
    EXPECT_THAT(bars({{"4", "5", "4"}}), ElementsAre(0, 4, 8, 9)); // the fifth beat has a line before it
    // As long in every part: the longest tells.
    EXPECT_THAT(bars({{"1", "4", "4"}, {"2", "5", "4"}}), ElementsAre(0, 2, 6, 7));
    EXPECT_THAT(bars({{"5", "5"}, {"5", "5"}}, "<time><beats>3+2</beats><beat-type>4</beat-type></time>"),
                ElementsAre(0, 5));
}

TEST(MusicXmlReading, SoundsTransposingPartsAsTheySound) {
    const auto transpose = [](std::string_view staff, int semitones, int octaves) {
        return attributes(
            fmt::format("<transpose {}><chromatic>{}</chromatic><octave-change>{}</octave-change>"
                        "</transpose>",
                        staff, semitones, octaves));
    };
    const std::string lower = "<staff>2</staff>";
    EXPECT_THAT(
        notes(read(document({measure(transpose("", 0, -1) + note("E3", 1) + transpose("number='2'", -2, 0) +
                                     note("C4", 1, lower) + note("C4", 1))}))),
        ElementsAre("40@0+480", "58@480+480", "48@960+480"));

    const auto key = [&](int written, int semitones) {
        const std::string both = attributes(
            fmt::format("<key><fifths>{}</fifths></key><transpose><chromatic>{}</chromatic></transpose>",
                        written, semitones));
        return int{read(document({measure(both + note("D4", 1))})).tempo_map.key_sigs.at(0).fifths};
    };
    EXPECT_EQ(key(2, -2), 0) << "a clarinet's D major";
    EXPECT_EQ(key(5, -9), 2) << "an alto saxophone's B major";
    EXPECT_EQ(key(7, 12), 7);
}

TEST(MusicXmlReading, CountsATablatureAlone) {
    const std::string staves = attributes(
        "<clef number='1'><sign>G</sign></clef><clef number='2'><sign>TAB</sign></clef>"
        "<staff-details number='2'><staff-tuning line='1'><tuning-step>D</tuning-step><tuning-octave>2"
        "</tuning-octave></staff-tuning><staff-tuning line='2'><tuning-step>A</tuning-step><tuning-octave>2"
        "</tuning-octave></staff-tuning></staff-details>");
    const SongScore score = read(
        document({measure(staves + note("D2", 4, "<staff>1</staff>") +
                          "<backup><duration>4</duration></backup>" + note("D2", 4, "<staff>2</staff>"))}));
    EXPECT_THAT(notes(score), ElementsAre("38@0+1920"));
    EXPECT_EQ(score.notes[0].hand, Hand::Unassigned);
    EXPECT_THAT(score.tuning.open_midi, ElementsAre(38, 45));
}

TEST(MusicXmlReading, ReadsOtherEncodings) {
    const std::string latin1 = document({""}, "<movement-title>F\xFCr</movement-title>");
    EXPECT_EQ(read("<?xml version='1.0' encoding='ISO-8859-1'?>" + latin1).title, "Für");
    std::string utf16 = "\xFF\xFE";
    for (const char c : "<?xml version='1.0' encoding='UTF-16'?>" + latin1) utf16 += {c, '\0'};
    EXPECT_EQ(read(utf16).title, "Für");
    EXPECT_EQ(read("<?xml version='1.0' encoding='UTF-16'?>" +
                   document({""}, "<movement-title>Für</movement-title>"))
                  .title,
              "Für");
}

TEST(MusicXmlReading, FindsAResolutionForAllParts) {
    const auto divided = [](int divisions) {
        return measure(fmt::format("<attributes><divisions>{}</divisions></attributes>", divisions) +
                       note("C4", 1));
    };
    EXPECT_THAT(notes(read(document({divided(1), divided(3)}))), ElementsAre("60@0+3", "60@0+1"));
    EXPECT_EQ(read(document({divided(7), divided(32767)})).ppqn, 32767);
    // Finer than a score can be: rounded to its ticks.
    EXPECT_THAT(notes(read(document({divided(7), divided(32766)}))), ElementsAre("60@0+69", "60@0+0"));
}

TEST(MusicXmlReading, JoinsTiedNotes) {
    const std::string start = "<tie type='start'/>", stop = "<tie type='stop'/>";
    EXPECT_THAT(notes(read(document({measure(note("C4", 4, start)) + measure(note("C4", 4, start + stop)) +
                                     measure(note("C4", 1, stop) + note("C4", 1, stop))}))),
                ElementsAre("60@0+4320", "60@4320+480"));
    // One that never ends joins no later note.
    EXPECT_THAT(notes(read(document({measure(note("C4", 1, start) + note("D4", 1) + note("C4", 1, stop))}))),
                ElementsAre("60@0+480", "62@480+480", "60@960+480"));
    // A note may change its staff on the way, but not its part.
    const std::string upper = "<staff>1</staff>", lower = "<staff>2</staff>";
    const SongScore score = read(
        document({measure(note("C4", 1, start + upper) + note("C4", 1, stop + lower) + note("D4", 1, start)),
                  measure(note("D4", 1, stop))}));
    EXPECT_THAT(notes(score), ElementsAre("60@0+960", "62@0+480", "62@960+480"));
    EXPECT_EQ(score.notes[0].hand, Hand::Right);
}

TEST(MusicXmlReading, ReadsTempoDynamicsAndTechnique) {
    const auto metronome = [](std::string_view unit, int per_minute) {
        return fmt::format(
            "<direction><direction-type><metronome><beat-unit>{}<per-minute>{}</per-minute></metronome>"
            "</direction-type></direction>",
            unit, per_minute);
    };
    const SongScore score = read(document(
        {measure(metronome("half</beat-unit>", 60) +
                 "<direction><direction-type><dynamics><mf/></dynamics></direction-type></direction>" +
                 note("C4", 1,
                      "<notations><technical><fingering>2</fingering><string>3</string><fret>5</fret></"
                      "technical></notations>"
                      "<lyric><text>la</text></lyric>") +
                 metronome("quarter</beat-unit><beat-unit-dot/>", 60) + "<sound tempo='fast'/>"),
         measure(note("C4", 1))}));
    EXPECT_EQ(score.tempo_map.tempos.at(0).us_per_quarter, 500'000u);
    EXPECT_EQ(score.tempo_map.tempos.at(1).us_per_quarter, 666'667u);
    EXPECT_EQ(score.tempo_map.tempos.size(), 2u);
    const NoteEvent &played = score.notes[0], &other = score.notes[1];
    EXPECT_THAT(std::tuple(played.velocity, played.dynamic_marking, played.lyric),
                testing::FieldsAre(82, "mf", "la"));
    EXPECT_THAT(std::tuple(played.finger, played.string_num, played.fret), testing::FieldsAre(2, 3, 5));
    EXPECT_THAT(std::tuple(other.velocity, other.dynamic_marking), testing::FieldsAre(80, std::nullopt));
}

TEST(MusicXmlReading, FindsPartsAndInstrument) {
    const auto listed = [](std::vector<std::string_view> parts) {
        std::string list = "<part-list>";
        for (std::size_t i = 0; i < parts.size(); ++i)
            list += fmt::format("<score-part id='P{}'>{}</score-part>", i + 1, parts[i]);
        return read(
            document(std::vector<std::string>(parts.size(), measure(note("C4", 1))), list + "</part-list>"));
    };
    const std::string_view drums =
        "<part-name>Kit</part-name><midi-instrument><midi-channel>10</midi-channel></midi-instrument>";
    const SongScore bass = listed({"<part-name>Electric Bass</part-name>", drums});
    EXPECT_EQ(bass.instrument, InstrumentKind::Bass);
    EXPECT_EQ(bass.tuning.id, "bass_standard");
    EXPECT_EQ(bass.tracks[1], (TrackInfo{1, "Kit", 9, 0, true, Hand::Accompaniment, 1}));
    EXPECT_EQ(bass.notes[1].hand, Hand::Accompaniment);

    const std::string_view nylon =
        "<part-name>Solo</part-name><midi-instrument><midi-program>25</midi-program></midi-instrument>";
    EXPECT_EQ(listed({nylon}).controls, (std::vector<ControlEvent>{ProgramChange{0, 0, 0, 24}}));
    EXPECT_EQ(listed({nylon}).instrument, InstrumentKind::Guitar);
    EXPECT_EQ(listed({"<part-name>Piano</part-name>", "<part-name>Bass Guitar</part-name>"}).instrument,
              InstrumentKind::Guitar);
    EXPECT_EQ(listed({""}).instrument, InstrumentKind::Piano);
    EXPECT_EQ(listed(std::vector<std::string_view>(10, "")).tracks[9].channel, 10);
    const SongScore tablature =
        read(document({measure("<attributes><clef><sign>TAB</sign></clef></attributes>")}));
    EXPECT_EQ(tablature.instrument, InstrumentKind::Guitar);
    EXPECT_EQ(tablature.tracks[0].name, "Part 1");
}

SongScore piece(InstrumentKind instrument, std::vector<NoteEvent> notes, u16 ppqn = 480) {
    SongScore score{
        .title = "Tea & <Toast>\x01", .composer = "A. B.", .instrument = instrument, .ppqn = ppqn};
    score.tempo_map = make_tempo_map(ppqn, {{0, 500'000, 0}, {4u * ppqn, 400'000, 0}},
                                     {{0, 4, 4}, {8u * ppqn, 3, 4}}, {{0, -3, true}});
    score.tracks = {{.name = "Lead"}, {.index = 1, .name = "Kit", .channel = 9, .is_percussion = true}};
    score.notes = std::move(notes);
    for (NoteEvent& note : score.notes) note.velocity = 80;
    score.tuning = default_tuning(instrument);
    finish_score(score);
    return score;
}

TEST(MusicXmlWriting, KeepsWhatAPlayerNeeds) {
    using enum Hand;
    const SongScore score = piece(
        InstrumentKind::Piano,
        {{.pitch_midi = 63,
          .start_tick = 1440,
          .duration_ticks = 960,
          .hand = Right,
          .finger = 2,
          .lyric = "oh"},
         {.pitch_midi = 67, .start_tick = 1440, .duration_ticks = 960, .hand = Right},
         {.pitch_midi = 72, .start_tick = 1440, .duration_ticks = 4000, .hand = Right},
         {.pitch_midi = 48, .duration_ticks = 3840, .hand = Left, .dynamic_marking = "mf"},
         {.pitch_midi = 36, .duration_ticks = 480, .channel = 9, .track_idx = 1, .hand = Accompaniment}});
    const SongScore copy = read(write_musicxml_str(score));
    EXPECT_EQ(copy.title, "Tea & <Toast>");
    EXPECT_EQ(copy.tempo_map, score.tempo_map);
    EXPECT_EQ(copy.measures, score.measures);
    ASSERT_EQ(copy.notes.size(), score.notes.size());
    for (std::size_t i = 0; i < copy.notes.size(); ++i) {
        NoteEvent expected = score.notes[i];
        expected.velocity = copy.notes[i].velocity; // follows the dynamics
        expected.dynamic_marking = copy.notes[i].dynamic_marking;
        EXPECT_EQ(copy.notes[i], expected) << i;
    }
}

TEST(MusicXmlWriting, WritesWhatNotationProgramsExpect) {
    const std::string text = write_musicxml_str(piece(InstrumentKind::Guitar, {{.pitch_midi = 63,
                                                                                .start_tick = 480,
                                                                                .duration_ticks = 720,
                                                                                .string_num = 2,
                                                                                .fret = 4,
                                                                                .dynamic_marking = "loud"}}));
    EXPECT_THAT(
        text,
        HasSubstr(R"(<score-instrument id="P1-I1"><instrument-name>Lead</instrument-name></score-instrument>
      <midi-instrument id="P1-I1">)"));
    EXPECT_THAT(text, HasSubstr(R"(      <note>
        <rest/>
        <duration>480</duration>
        <type>quarter</type>
      </note>
      <direction placement="below"><direction-type><dynamics><other-dynamics>loud</other-dynamics></dynamics></direction-type></direction>
      <note>
        <pitch>
          <step>E</step>
          <alter>-1</alter>
          <octave>4</octave>
        </pitch>
        <duration>720</duration>
        <type>quarter</type>
        <dot/>
        <notations>
          <technical>
            <string>2</string>
            <fret>4</fret>
          </technical>
        </notations>
      </note>
)"));
    EXPECT_THAT(text, Not(HasSubstr("<staff>")));
}

TEST(MusicXmlWriting, NamesNoteLengths) {
    const auto type = [](u64 ticks, u16 ppqn = 480) {
        const std::string text = write_musicxml_str(
            piece(InstrumentKind::Guitar, {{.pitch_midi = 60, .duration_ticks = ticks}}, ppqn));
        const auto start = text.find("<type>") + 6;
        return text.substr(start, text.find("</type>") - start) +
               (text.find("<dot/>", start) < text.find("</note>") ? "." : "") +
               (text.find("<time-mod", start) < text.find("</note>") ? "3" : "");
    };
    for (const auto& [ticks, name] : std::vector<std::pair<u64, std::string>>{{1920, "whole"},
                                                                              {1440, "half."},
                                                                              {720, "quarter."},
                                                                              {360, "eighth."},
                                                                              {320, "quarter3"},
                                                                              {240, "eighth"},
                                                                              {160, "eighth3"},
                                                                              {120, "16th"},
                                                                              {60, "32nd"},
                                                                              {300, "eighth"}})
        EXPECT_EQ(type(ticks), name) << ticks;
    EXPECT_EQ(type(1, 1), "quarter"); // imported scores may be this coarse
    EXPECT_EQ(type(1, 2), "eighth");
}

// A notation program shows a note of five eighths that claims to be a half note as a half note and a rest.
TEST(MusicXmlWriting, TiesNotesThatNoSingleValueCanHold) {
    const SongScore score = piece(InstrumentKind::Guitar, {{.pitch_midi = 60, .duration_ticks = 1200}});
    const std::string text = write_musicxml_str(score);
    EXPECT_THAT(text, HasSubstr(R"(        <duration>240</duration>
        <tie type="stop"/>
        <type>eighth</type>)"));
    EXPECT_THAT(text, HasSubstr(R"(        <rest/>
        <duration>720</duration>)"));
    EXPECT_THAT(notes(read(text)), ElementsAre("60@0+1200"));
}

TEST(MusicXmlWriting, FillsASilentBarWithOneRest) {
    SongScore score =
        piece(InstrumentKind::Guitar, {{.pitch_midi = 60, .start_tick = 1200, .duration_ticks = 1200}});
    score.tempo_map.time_sigs = {{0, 5, 8}};
    finish_score(score);
    EXPECT_THAT(write_musicxml_str(score), HasSubstr(R"(        <rest/>
        <duration>1200</duration>
        <type>whole</type>)"));
}

// Without a second staff declared, notation programs drop what stands on it.
TEST(MusicXmlWriting, DeclaresTheLeftHandsStaff) {
    const std::string text = write_musicxml_str(
        piece(InstrumentKind::Piano, {{.pitch_midi = 48, .duration_ticks = 480, .hand = Hand::Left}}));
    EXPECT_THAT(text, HasSubstr("<staves>2</staves>"));
    EXPECT_EQ(read(text).notes.at(0).hand, Hand::Left);
}

std::string archive(const std::vector<std::pair<std::string, std::string>>& entries) {
    zip_error_t error;
    zip_source_t* source = zip_source_buffer_create(nullptr, 0, 0, &error);
    zip_source_keep(source);
    zip_t* zip = zip_open_from_source(source, ZIP_CREATE, &error);
    for (const auto& [name, content] : entries) {
        const auto index =
            zip_file_add(zip, name.c_str(), zip_source_buffer(zip, content.data(), content.size(), 0), 0);
        zip_set_file_compression(zip, static_cast<zip_uint64_t>(index), ZIP_CM_DEFLATE, 1);
    }
    zip_close(zip);
    zip_stat_t stat;
    zip_source_stat(source, &stat);
    std::string bytes(stat.size, '\0');
    zip_source_open(source);
    zip_source_read(source, bytes.data(), bytes.size());
    zip_source_close(source);
    zip_source_free(source);
    return bytes;
}

std::string title_in(const std::vector<std::pair<std::string, std::string>>& entries) {
    const auto score = read_mxl_bytes(archive(entries), "");
    return score ? score->title : score.error().text();
}

TEST(CompressedMusicXml, FindsTheScoreInItsArchive) {
    const auto score = [](std::string_view title) {
        return document({""}, fmt::format("<movement-title>{}</movement-title>", title));
    };
    const auto container = [](std::string_view path) {
        return std::pair<std::string, std::string>(
            "META-INF/container.xml",
            fmt::format("<container><rootfiles><rootfile full-path='{}'/></rootfiles></container>", path));
    };
    const std::string prefix = "MXL archive error: ";
    EXPECT_EQ(title_in({{"a.xml", score("A")}, container("b.xml"), {"b.xml", score("B")}}), "B");
    EXPECT_EQ(title_in({container(""), {"META-INF/x.xml", score("X")}, {"Scores/Song.XML", score("S")}}),
              "S");
    EXPECT_EQ(title_in({{"a.xml", score("A")}, container("score.xml")}),
              prefix + "missing MXL entry 'score.xml': specified file not found in archive");
    EXPECT_EQ(title_in({container("")}), prefix + "MXL archive does not contain a MusicXML rootfile");
    EXPECT_EQ(title_in({{"a.xml", "<a/>"}}),
              "MusicXML parse error: unsupported root element <a>; expected <score-partwise>");
    EXPECT_EQ(title_in({{"a.xml", "<a>\xFF</a>"}}),
              prefix + "MXL entry 'a.xml' is not valid UTF-8: invalid sequence at byte 3");
    EXPECT_EQ(read_mxl_bytes("", "").error().text(), prefix + "empty MXL input");
    EXPECT_THAT(read_mxl_bytes("no archive", "").error().text(), HasSubstr(prefix));
}

TEST(CompressedMusicXml, StopsUnpackingAtItsLimit) {
    std::string large = document({""});
    large.resize(32 << 20, ' ');
    EXPECT_EQ(title_in({{"score.xml", large}}), "Untitled");
    EXPECT_EQ(title_in({{"score.xml", large + ' '}}),
              "MXL archive error: MXL entry 'score.xml' exceeds 33554432-byte uncompressed limit");
}

} // namespace
} // namespace zorv
