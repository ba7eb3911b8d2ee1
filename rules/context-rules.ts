/*
 * Holds the conditions of context as tables, in which a row ties codes to a specialty, a place, an
 * age, a network or a programme. The helpers of `circumstances.ts` turn the rows into checks,
 * `all` joins them into one table per kind, and `context-checks.ts` runs the tables together.
 * Codes are written in the notation of `codes()`. The specialty keys must be spelt as in
 * `doctor-specialty.ts`, because that is where a doctor's key comes from. The French label names
 * the condition for the reader, and the last text is the reference.
 */
import {
  aged,
  approvedNetwork,
  forbiddenPlace,
  performedAt,
  requiredPlace,
  reservedTo,
  withinProgramme,
} from './circumstances.ts';
import { CHRONIC_PAIN_CODES, KNQ11_LAST_DAY, NEUROSURGERY_SERVICE_CODES } from './codes.ts';
import { all } from './points.ts';
import { where } from './rows.ts';

/** Codes that the nomenclature reserves to a specialty, a place, an age, a network or a programme. */

export const SPECIALTY_RULES = all(
  reservedTo(['geriatrie'], 'F29 F291 F30 F301', 'médecin spécialiste en gériatrie', 'REM #4 / PDF l. 1655'),
  reservedTo(
    ['reeducation-fonct', 'geriatrie'],
    'F42',
    'médecin spécialiste en rééducation/réadaptation fonctionnelles ou en gériatrie',
    'REM #5 pt 1 / PDF l. 1682',
  ),
  reservedTo(
    ['reeducation-fonct'],
    'F43',
    'médecin spécialiste en rééducation/réadaptation fonctionnelles',
    'REM #5 pt 2 / PDF l. 1682',
  ),
  reservedTo(['psychiatrie'], 'F48 F49', 'médecin spécialiste en psychiatrie', 'REM #5 pt 3 / PDF l. 1682'),
  reservedTo(
    ['generaliste', 'medecine-interne', 'pneumologie', 'orl', 'medecine-physique'],
    'G13 G14',
    'médecins généralistes, spécialistes en médecine interne/pneumologie/ORL/médecine physique',
    'REM #16 / PDF l. 2133',
  ),
  reservedTo(
    ['psychiatrie-infantile'],
    'J1 J2',
    'médecin spécialiste en psychiatrie infantile',
    'REM #17 / PDF l. 2164',
  ),
  reservedTo(
    ['psychiatrie', 'neuropsychiatrie'],
    'J3 J4',
    'médecin spécialiste en psychiatrie/neuropsychiatrie',
    'REM #17 / PDF l. 2164',
  ),
  reservedTo(
    ['medecine-physique'],
    'J9',
    'médecin spécialiste en médecine physique et réadaptation',
    'REM #17 / PDF l. 2164',
  ),
  reservedTo(['geriatrie'], 'J10', 'médecin spécialiste en gériatrie', 'REM #17 / PDF l. 2164'),
  reservedTo(
    ['psychiatrie', 'psychiatrie-infantile', 'neuropsychiatrie'],
    'WNQ01 WLQ01 WLQ02 WLQ03 WMQ01 WMQ02 WKQ01 WUQ01 WVQ01',
    'médecins spécialistes en psychiatrie, psychiatrie infantile ou neuropsychiatrie',
    'REM #33 pt 1 / PDF l. 2758',
  ),
  reservedTo(
    ['gastro-entero'],
    'LCM12',
    'médecins spécialistes en gastro-entérologie',
    'REM #45 pt 4 / PDF l. 3076',
  ),
  reservedTo(
    ['gastro-entero'],
    'LSF11',
    'médecins spécialistes en gastro-entérologie',
    'REM #47 / PDF l. 3104',
  ),
  reservedTo(
    ['dermatologie'],
    'CLQ11-CLQ14 CZA13 CZA14',
    'médecin spécialiste en dermatologie',
    'REM #50 pt 1 / PDF l. 3248',
  ),
  reservedTo(['chirurgie'], '2C21 2C22', 'médecin spécialiste en chirurgie', 'REM #59 pt 2 / PDF l. 4298'),
  reservedTo(['orl'], 'GFQ11-GFQ18 GFQ23-GFQ27', 'spécialistes ORL', 'REM #73 pt 11 / PDF l. 5806'),
  reservedTo(
    ['orl', 'neurologie', 'pediatrie'],
    'GFQ21 GFQ22 GFQ28 GFQ29',
    'spécialistes ORL, neurologie ou pédiatrie',
    'REM #73 pt 12 / PDF l. 5806',
  ),
  reservedTo(['orl'], 'GFQ31 GFQ32 GBQ11 GBQ12', 'spécialistes ORL', 'REM #76 pt 5 / PDF l. 5955'),
  reservedTo(['orl'], 'GZB11', 'spécialistes ORL', 'REM #82 pt 3 / PDF l. 6113'),
  reservedTo(
    ['gyneco-obstet'],
    'NAQ11 NAQ12 NCM11-NCM19 NCM21-NCM24',
    'médecin spécialiste en gynécologie-obstétrique',
    'REM #98 pt 1 / PDF l. 6934',
  ),
  reservedTo(
    ['gyneco-obstet'],
    'NCM25-NCM29 NCM31',
    'médecin spécialiste en gynécologie-obstétrique',
    'REM #104 pt 1 / PDF l. 7107',
  ),
);

/**
 * A row names one place by its key, then the codes, the label and the reference. F43, F48, F49 and
 * J1 to J4 also stand in `SPECIALTY_RULES`, so the place and the specialty are separate conditions
 * on the same act, and a change to one of these codes has to be considered in both tables. J1 and
 * J2 share a specialty row but need a row each here, because their day centres differ. F44 and F45
 * are tied to a place only.
 */
export const ESTABLISHMENT_RULES = all(
  performedAt(
    'centre-national-rehab-fonct',
    'F43',
    'centre national de rééducation fonctionnelle et de réadaptation',
    'REM #5 pt 2 / PDF l. 1682',
  ),
  performedAt('chnp', 'F48 F49', 'Centre Hospitalier Neuro-Psychiatrique', 'REM #5 pt 3 / PDF l. 1682'),
  performedAt(
    'service-national-rehab-physique',
    'F44',
    'service national de réhabilitation physique',
    'REM #5 pt 4 / PDF l. 1682',
  ),
  performedAt(
    'service-national-rehab-postonco',
    'F45',
    'service national de réhabilitation post-oncologique',
    'REM #5 pt 4 / PDF l. 1682',
  ),
  performedAt(
    'centre-jour-psy-infantile',
    'J1',
    'centre de jour du service national de psychiatrie infantile',
    'REM #17 / PDF l. 2164',
  ),
  performedAt(
    'centre-jour-psy-juvenile',
    'J2',
    'centre de jour du service national de psychiatrie juvénile',
    'REM #17 / PDF l. 2164',
  ),
  performedAt(
    'hopital-jour-psy-regional',
    'J3',
    "hôpital de jour d'un service régional de psychiatrie",
    'REM #17 / PDF l. 2164',
  ),
  performedAt('hopital-jour-chnp', 'J4', 'hôpital de jour du CHNP', 'REM #17 / PDF l. 2164'),
);

export const AGE_RULES = all(
  aged({ max: 18 }, 'C6', "enfant jusqu'à 18 ans", 'PDF l. 1238'),
  aged({ below: 18 }, 'C21', 'enfant de moins de 18 ans', 'PDF l. 1262'),
  aged({ max: 14 }, 'V10 V30', "enfant jusqu'à 14 ans accomplis", 'PDF l. 1512, 1556'),
  aged(
    { below: 14 },
    'F27 F271 F28 F281 F282 F283 F284 F285',
    'enfant de moins de 14 ans',
    'PDF l. 1602-1622',
  ),
  aged(
    {},
    'J1 J2',
    'enfant présent au centre de jour (seuil non chiffré dans le libellé)',
    'PDF l. 2120-2121',
  ),
  aged({ max: 2 / 365 }, 'E8', 'dans les 48 heures après la naissance', 'PDF l. 1941-1942'),
  aged(
    { max: 10 / 365 },
    'E9',
    "à la sortie de la maternité ou, si l'enfant y reste, entre le 5e et le 10e jour après la naissance",
    'PDF l. 1943-1944',
  ),
  aged({ min: 3 / 52, max: 8 / 52 }, 'E10 E14', 'âge de 3 à 8 semaines', 'PDF l. 1945, 1955'),
  aged({ min: 4 / 12, max: 6 / 12 }, 'E11 E15', 'âge de 4 à 6 mois', 'PDF l. 1946, 1956'),
  aged({ min: 9 / 12, max: 1 }, 'E12 E16', 'âge de 9 à 12 mois', 'PDF l. 1947, 1957'),
  aged({ min: 21 / 12, max: 2 }, 'E13 E17', 'âge de 21 à 24 mois', 'PDF l. 1948, 1958'),
  aged({ min: 30 / 12, max: 3 }, 'E18 DE2', 'âge de 30 à 36 mois', 'PDF l. 1963-1964 ; PDF l. 9248'),
  aged({ min: 42 / 12, max: 4 }, 'E19 DE3', 'âge de 42 à 48 mois', 'PDF l. 1965-1966 ; PDF l. 9249'),
  aged({ min: 18 }, 'PAP11', 'patient de 18 ans et plus', 'PDF l. 2210-2211'),
  aged({ below: 3 }, '1M22', 'enfant de moins de 3 ans', 'PDF l. 2255-2256'),
  aged({}, '1M23', 'enfant (seuil non chiffré dans le libellé)', 'PDF l. 2257'),
  aged({ below: 1 }, '1M24', 'enfant de moins de 12 mois', 'PDF l. 2258'),
  aged({ below: 7 }, '1M32 1M34 1M73', 'enfant de moins de 7 ans', 'PDF l. 2263-2270 ; PDF l. 2298-2299'),
  aged({}, '1M36 1S31 LYA01', 'nouveau-né (seuil non chiffré dans le libellé)', 'PDF l. 2272, 2357, 5013'),
  aged(
    {},
    '1S35 LPC15 LPR15 LPA15',
    'nourrisson (seuil non chiffré dans le libellé)',
    'PDF l. 2361, 4322-4324',
  ),
  aged({ below: 18 }, 'WKQ01', 'patient mineur', 'PDF l. 2707-2708'),
  aged({ min: 75 }, '1F12', 'personne âgée de 75 ans et plus', 'PDF l. 3236-3238'),
  aged({ below: 14 }, 'QFQ12 QFQ14', 'enfant de moins de 14 ans', 'PDF l. 3311-3317'),
  aged(
    { min: 18 },
    'QZQ15',
    'patient majeur, hors incapacité/démence/troubles psychiatriques/handicap',
    'PDF l. 3356-3358',
  ),
  aged({ below: 6 }, 'GFQ15', 'patient de moins de 6 ans', 'PDF l. 5698'),
  aged({ min: 25, max: 69 }, 'NDE11', 'patiente de 25 à 69 ans', 'PDF l. 7107 pt 5'),
  aged({}, '7A80 7A81 7A83', 'nouveau-né (seuil non chiffré dans le libellé)', 'PDF l. 7367-7374'),
  aged({ below: 2 }, '8E03', 'enfant de moins de 2 ans', 'PDF l. 7789'),
  aged(
    { min: 18 },
    'DB95 DB96 DB97 DB98',
    "patient adulte / dès 18 ans ou après croissance (Chapitre 4 - Pose d'implant(s) osseux)",
    "REM #136 / PDF l. 9640 ; chapitre dentaire « Pose d'implant(s) osseux »",
    'warning',
  ),
  aged(
    { startedBefore: 17 },
    'DT31 DT32 DT36 DT41 DT42 DT46',
    'traitement orthodontique commencé avant 17 ans',
    'PDF l. 9747-9779',
  ),
  aged({ below: 2 }, 'YXD14', 'patient de moins de 2 ans', 'Libellé YXD14'),
  aged(
    { below: 1 },
    'YXF18',
    'rétinopathie du prématuré — nourrisson (seuil non chiffré dans le libellé)',
    'Libellé YXF18',
    'warning',
  ),
);

/**
 * This table works the other way round from the tables of places around it: the place named is the
 * one where the codes may not be billed. The range stands for eight codes, C590 to C597, with both
 * ends included.
 */
export const FORBIDDEN_ESTABLISHMENT_RULES = all(
  forbiddenPlace(
    'maison-medicale-pediatrique',
    'C590-C597',
    'Maison Médicale Pédiatrique',
    'REM #2 / PDF l. 1402',
  ),
);

/**
 * KNQ11 has a row of its own because its condition ends. Days are compared as text, which is right
 * only while `today` is written year first with padded months and days, like the constant. The
 * condition still holds on 2026-11-30 and is gone on 2026-12-01; without a `today` it holds. The
 * next row therefore starts at KNQ12, or KNQ11 would stay bound for good. A range takes in each
 * number between its ends, so the lists break off at KNQ19 and resume at KNQ21 to leave out KNQ20.
 */
export const REQUIRED_ESTABLISHMENT_RULES = all(
  requiredPlace(
    'incci',
    '1C67 1C71 1C72 1C73 1C74 1C76 1C77 HVQ03 1C79',
    'INCCI',
    'REM #27 pt 3 / PDF l. 2496',
  ),
  requiredPlace('incci', '1B14 1B25 1B26 1B27 1B29 1B32', 'INCCI', 'REM #28 pt 1 / PDF l. 2537'),
  requiredPlace(
    'incci',
    '1B40 1B41 1B42 1B44 1B46 1B48 1B50 1B52 1B54 1B56 1B58 1B60',
    'INCCI',
    'REM #29 pt 1 / PDF l. 2561',
  ),
  requiredPlace(
    'etablissement-radiotherapie',
    where('KNQ11', (_, { today }) => !today || today <= KNQ11_LAST_DAY),
    'établissement hospitalier spécialisé de radiothérapie',
    'REM #119 pt 1 / PDF l. 7823',
  ),
  requiredPlace(
    'etablissement-radiotherapie',
    'KNQ12-KNQ19 KNQ21-KNQ29 KNQ31-KNQ37 KPK11-KPK19 KPK21-KPK24 KRQ11 KRB11',
    'établissement hospitalier spécialisé de radiothérapie',
    'REM #119 pt 1 / PDF l. 7823',
  ),
  requiredPlace(
    'service-national-neurochir',
    NEUROSURGERY_SERVICE_CODES,
    'service national de neurochirurgie',
    'REM #67 pt 1 / PDF l. 5290',
  ),
  requiredPlace(
    'service-national-medecine-environnement',
    'RKP11 RKP12',
    "service national de médecine de l'environnement",
    'REM #140 pt 5 / PDF l. 3456',
  ),
);

/**
 * YCQ11 and QKQ13 accept the network for adults or the one for children, whereas QZQ13 and QZQ14
 * name one of the two, hence the separate rows with their own labels and points of the remark. The
 * chronic pain codes are also watched by rules on remark 34. The network finding from this table
 * doesn't depend on them: it still appears for YVB11 when one of those rules throws.
 */
export const NETWORK_RULES = all(
  approvedNetwork(CHRONIC_PAIN_CODES, 'réseau "Douleur chronique"', 'REM #34 pt 1 / PDF l. 2787'),
  approvedNetwork(
    'YCQ11 QKQ13',
    'réseau "Diabète et obésité" (adulte ou enfant)',
    'REM #52 pt 4 / PDF l. 3412',
  ),
  approvedNetwork('QZQ13', 'réseau "Diabète et obésité de l\'enfant"', 'REM #52 pt 5 / PDF l. 3412'),
  approvedNetwork('QZQ14', 'réseau "Diabète et obésité de l\'adulte"', 'REM #52 pt 6 / PDF l. 3412'),
);

export const PROGRAMME_RULES = all(
  withinProgramme(
    'NZQ13',
    "programme de médecine préventive et d'accès universel aux contraceptifs",
    'REM #15 pt 3 / PDF l. 2092',
  ),
  withinProgramme('MRQ23', 'programme de médecine préventive contraceptifs', 'REM #96 pt 2 / PDF l. 6795'),
  withinProgramme(
    'NZC11 NZC12',
    'programme de médecine préventive contraceptifs',
    'REM #105 pt 1 / PDF l. 7186',
  ),
);
