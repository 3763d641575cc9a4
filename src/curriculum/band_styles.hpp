#pragma once
// The styles that a lesson or a song may ask the band for.

#include <string_view>

namespace zorv {

// clang-format off
inline constexpr std::string_view band_styles =
    "changingband "
    "candle canyon drift dronepad glasspad lamplight moonstring nightwood rain seapad "
    "acechicago bluesrock boogietrain jumpblues lonesome porchblues shuffle slowblues slowblues12 "
    "bagpipe ceilidh ceilidhfull celticset fairfull framedrum nordic pipesanddrums tavern "
    "ballet bandstand baroquefull bells brasschoir bugle candlestring cathedral celloline cellos "
    "chamber clarinetpair clockwork continuo followstrings hymnband musicbox noble noblefull "
    "orchestra orchestrafull pizz quartet salon timpdrone windquintet wintermusic woodwinds "
    "countryband countryrock countryrockfull hoedown pedalsteel stringband stringbandfull train "
    "trainband trainbeat truckstop "
    "cinedrive desertroad film filmfull filmpad filmpulse stormpad villain "
    "campfolk campstomp driftwood folkpop harmonicapair indiefolk marketband mountain porch "
    "porchfull river shanty singalong "
    "boombap campfunk chipperdisco funk funkfull funkkit funkstreet "
    "gospel gospelshout "
    "bigbandswing coolquartet gypsyswing hotjazz hotjazzfull jazz jazzballad jazzfull jazzpair "
    "jazztrio lofi musichall oddjazz organtrio secondline spyfile "
    "bossaband bossapair cajon cajonfull calypso habanera islandstrum latinperc salsaband "
    "sambaparade tangolite tangoroja "
    "brassmarch marchsnare streetband "
    "carnival clockworkband puddles toybox workshop "
    "dreampop heartbeat hillpop popkit poppad poprock powerballad quartetpop quizband singerband "
    "softrock "
    "ragtrio "
    "reggaeband skaband "
    "anthem anthemfull bassdrum drumsonly folkmetal garage garagefull garagerock hardrock "
    "hardrockfull jukebox jukeboxfull kickswap machinegroove melodicrock melodicrockfull oddrock "
    "punk rooftop rooftopfull sixeightrock southernrock southernrockfull surf symphonicrock "
    "symphonicrockfull synthrock "
    "bare click "
    "doowop neosoul partyband slowsoul soulballad souljam "
    "arcade housebeat synthwave "
    "alpinedance moonlounge musette musetteband ukewaltz waltzbrush waltzstrings "
    "marimbagroove ragaglow redlantern ";
// clang-format on

} // namespace zorv
