// Scars, marks, tattoos and injuries.

#pragma once

#include "core/object/KRect.h"
#include "standards/ansinist/records/ANLayout.h"

K_ENUM(ANSmtSource, "ANSS", Scar = 0, Mark = 1, Tattoo = 2, Chemical = 3, Branded = 4, Cut = 5, Piersing = 6,
       Birthmark = 7, Zabiba = 8, Implant = 9);
K_ENUM(ANTattooClass, "ANTC", Human = 0, Animal = 1, Plant = 2, Flag = 3, Object = 4, Abstract = 5,
       Symbol = 6, Other = 7);
K_ENUM(ANTattooSubclass, "ANTS",  // 256 times the class and a number
       MiscHuman = 0x000, MaleFace = 0x001, FemaleFace = 0x002, AbstractFace = 0x003, MaleBody = 0x004,
       FemaleBody = 0x005, AbstractBody = 0x006, Role = 0x007, SportFigure = 0x008, MaleBodyPart = 0x009,
       FemaleBodyPart = 0x00A, AbstractBodyPart = 0x00B, Skull = 0x00C,  //
       MiscAnimal = 0x100, Cat = 0x101, Dog = 0x102, Domestic = 0x103, Vicious = 0x104, Horse = 0x105,
       Wild = 0x106, Snake = 0x107, Dragon = 0x108, Bird = 0x109, Insect = 0x10A, AbstractAnimal = 0x10B,
       AnimalPart = 0x10C,  //
       MiscPlant = 0x200, Narcotic = 0x201, RedFlower = 0x202, BlueFlower = 0x203, YellowFlower = 0x204,
       Drawing = 0x205, Rose = 0x206, Tulip = 0x207, Lily = 0x208,                                        //
       MiscFlag = 0x300, USA = 0x301, State = 0x302, Nazi = 0x303, Confederate = 0x304, British = 0x305,  //
       MiscObject = 0x400, Fire = 0x401, Weapon = 0x402, Airplane = 0x403, Vessel = 0x404, Train = 0x405,
       Vehicle = 0x406, Mythical = 0x407, Sporting = 0x408, Nature = 0x409,  //
       MiscAbstract = 0x500, Figure = 0x501, Sleeve = 0x502, Bracelet = 0x503, Anklet = 0x504,
       Necklace = 0x505, Shirt = 0x506, BodyBand = 0x507, HeadBand = 0x508,  //
       MiscSymbol = 0x600, National = 0x601, Political = 0x602, Military = 0x603, Fraternal = 0x604,
       Professional = 0x605, Gang = 0x606,  //
       Misc = 0x700, Wording = 0x701, Freeform = 0x702);
inline constexpr ANTattooClass anNoTattooClass{255};  // since 5.0, of scars and marks
inline constexpr ANTattooSubclass anNoTattooSubclass{0xFF00};

struct ANSmt {
  ANSmtSource source = ANSmtSource::Scar;
  ANTattooClass tattooClass = ANTattooClass::Human;
  ANTattooSubclass tattooSubclass = ANTattooSubclass::MiscHuman;
  KRef<KString> description;
  bool operator==(const ANSmt&) const = default;
};
struct ANPatternedInjury {
  KRef<KString> code, descriptiveText;
  bool operator==(const ANPatternedInjury&) const = default;
};
K_DECLARE_TYPE(ANSmt);
K_DECLARE_TYPE(ANPatternedInjury);

bool ANSmtSourceIsAvailable(ANSmtSource source, KVersion version);
KResult ANSmtDescriptionIsValid(HKString hDescription, KVersion version, KBoolean* pResult);
KResult ANSmtIsValid(const ANSmt* pValue, KVersion version, KBoolean* pResult);
KResult ANPatternedInjuryIsValid(HKString hCode, HKString hDescriptiveText, KVersion version,
                                 KBoolean* pResult);

// The codes of a class, in the order of their values.
KResult ANTattooSubclassGetDictionary(ANTattooClass tc, const KNamedValue** parDictionary,
                                      KInt32* pDictionaryLength);

extern const ANLayout anNcicCodes, anSmtSize, anSmts, anSmtColors, anPatternedInjuries;
