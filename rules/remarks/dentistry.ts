/*
 * Builds the rules for dental codes: which acts exclude each other, how often one may be billed,
 * and what has to be checked by hand. Each remark gets a number, the source line that its messages
 * quote, a name and a list of points. Points select their rows by code list or, where a whole
 * chapter is meant, by the row tests defined first. Limits that depend on the tooth go through the
 * helpers of the teeth module, which also tell templates from invoices when no tooth is given. The
 * array is built when the module loads, so the constants must stand above it.
 */
import { isDental } from '../acts.ts';
import { codes } from '../codes.ts';
import { all, beside, eachCode, flag, moreThan, onlyOnce, remind, rowByRow } from '../points.ts';
import { anyAct, besideAnother, except, where } from '../rows.ts';
import { remark } from '../rule.ts';
import { barredTeeth, notOnSameTooth, onInvoice, onTemplate, perTooth, withoutTooth } from '../teeth.ts';
import type { RuleRow } from '../types.ts';

/**
 * The codes barred beside DS71, which is itself left out. The string serves twice, as the rows to
 * compare and, expanded by codes, as the list in the message, so one edit keeps check and wording
 * in step. DS73, DS74, DS75 and DS96 are in neither this list nor the next.
 */
const EXTRACTION_CODES = 'DS61-DS70 DS72 DS76-DS78 DS88-DS95';
/**
 * The counterpart for DS72: the same codes, with DS71 in and DS72 out. The pair DS71 and DS72 is
 * thus named under both points, and a code added to one list usually has to be weighed for the
 * other too.
 */
const EXTRACTION_CODES_BESIDE_DS72 = 'DS61-DS71 DS76-DS78 DS88-DS95';

/**
 * Makes a row test for one chapter. The title must equal the nomenclature's text character for
 * character, accents and dash included; after a change of title the test would simply be false and
 * its points would report nothing. A row without info belongs to no chapter. The isDental check
 * comes first, so a row from elsewhere with the same chapter title does not pass.
 */
const inDentalChapter = (chapter: string) => (row: RuleRow) => isDental(row) && row.info?.ch === chapter;
/**
 * Remark 127 narrows this chapter further: the row must have a section, and one that does not
 * begin with Section 1. It also takes DP46 and DP47 out of the rows, because beside compares
 * different codes and could otherwise report DP46 for standing next to DP47.
 */
const isDentalCare = inDentalChapter('Chapitre 1 - Soins gingivaux et dentaires');
/**
 * Used for DS3 only, joined with isFixedProsthesis and with DB34 taken out, so that DB34 on the
 * same tooth as DS3 is not held against it.
 */
const isRemovableProsthesis = inDentalChapter('Chapitre 5 - Prothèse dentaire adjointe');
/**
 * Used only against DP46 and DP47. Because beside takes its needed codes from the company side
 * first, that point depends on DP46 or DP47 being billed, even though its own rows are chosen by a
 * test and not by a list.
 */
const isUnfinishedProsthesis = inDentalChapter('Chapitre 6 - Traitement non terminé pour prothèse adjointe');
/**
 * Shared by two remarks: the exclusion with DP46 and DP47, and the exclusion with DS3 on the same
 * tooth. A change to the title or the test affects both.
 */
const isFixedProsthesis = inDentalChapter('Chapitre 7 - Prothèse conjointe');
/**
 * Looks for the word inside the chapter title instead of comparing the whole title, and the search
 * is case-sensitive. The optional chain can give undefined, hence the Boolean. The rows found get
 * only a reminder on certificate, age and number per arch. The hard limit is a separate point on
 * DB97, which counts units: 8 per arch times 2 arches makes 16, so 16 units pass and 17 put an
 * error on each DB97 row.
 */
const isImplant = (row: RuleRow) => isDental(row) && Boolean(row.info?.ch?.includes('implant'));

/** The dentists' nomenclature. */
export const DENTISTRY_REMARKS = [
  remark(127, 9408, 'DP46-DP47', [
    rowByRow(
      beside(
        except(
          where(isDentalCare, ({ info }) => Boolean(info?.se) && !info!.se!.startsWith('Section 1')),
          'DP46 DP47',
        ),
        'DP46 DP47',
        '{code} : Ch.1 « Soins gingivaux et dentaires » sections 2-5 non cumulables avec DP46/DP47 (PDF l. 9408).',
      ),
      beside(
        isUnfinishedProsthesis,
        'DP46 DP47',
        '{code} : Chapitre 6 - Traitement non terminé pour prothèse adjointe non cumulable avec DP46/DP47 (PDF l. 9408).',
      ),
      beside(
        isFixedProsthesis,
        'DP46 DP47',
        '{code} : Chapitre 7 - Prothèse conjointe non cumulable avec DP46/DP47 (PDF l. 9408).',
      ),
    ),
  ]),
  remark(128, 9422, 'DP41', [
    onlyOnce(
      'DP41',
      "DP41 : 1 fois par année calendaire. Vérifier l'historique (PDF l. 9422 pt 1).",
      'DP41 : doublon dans la même séance — interdit (PDF l. 9422 pt 1).',
    ),
  ]),
  remark(129, 9431, 'DP50', [
    remind(
      'DP50',
      'DP50 : max 4/période 12 mois. Vérifier historique. Cumul uniquement avec DP41 (PDF l. 9431).',
    ),
    moreThan(
      4,
      'DP50',
      'DP50 : {n} occurrences sur la même facture — max 4 par période de 12 mois (PDF l. 9431 pt 1).',
      { count: 'rows' },
    ),
    beside(
      except(anyAct, 'DP41'),
      'DP50',
      '{code} : DP50 cumulable uniquement avec DP41 (PDF l. 9431 pt 2).',
    ),
  ]),
  remark(130, 9451, 'DS2-APRES-EXTRACTION', [
    beside(
      'DS61-DS73 DS76-DS78 DS88-DS96',
      'DS2',
      '{code} : DS2 non cumul avec Ch.2/Ch.3 (sauf DS74/DS75/DS79M) antérieurs ou même séance (PDF l. 9451 pt 1).',
    ),
  ]),
  remark(130, 9451, 'DS3', [
    moreThan(1, 'DS3', 'DS3 : 1 seule fois par séance (PDF l. 9451 pt 2).'),
    remind('DS3', 'DS3 : pas sur dents de lait (sauf canines) (PDF l. 9451 pt 3).'),
    notOnSameTooth(
      'DS3',
      'DS14 DS15 DS16 DS18 DS19 DS34 DS35 DS36',
      'DS3 non cumul avec DS14/DS15/DS16/DS18/DS19/DS34/DS35/DS36',
      'PDF l. 9451 pt 4',
    ),
    notOnSameTooth(
      'DS3',
      except((act) => isRemovableProsthesis(act) || isFixedProsthesis(act), 'DB34'),
      'DS3 non cumul avec actes Ch.5/Ch.7 dentaire (sauf DB34)',
      'PDF l. 9451 pt 4',
    ),
  ]),
  remark(132, 9492, 'ENDODONTIE', [
    eachCode('DS10-DS13', (code) =>
      all(
        remind(where(withoutTooth(code), onTemplate), '{code} : 1 seule fois par dent (PDF l. 9492).'),
        remind(
          where(withoutTooth(code), onInvoice),
          '{code} : 1 seule fois par dent — préciser la dent pour le contrôle (PDF l. 9492).',
        ),
        perTooth(1, code, '{code} : {n} entrées sur la dent {tooth} — 1 seule fois par dent (PDF l. 9492).'),
      ),
    ),
    remind(
      'DS24',
      'DS24 : max 1 pour une incisive, 1 pour une canine, 2 pour une prémolaire, 2 pour une molaire (PDF l. 9492 pt 2).',
    ),
    notOnSameTooth(
      'DS13',
      'DS10 DS11 DS12 DS14 DS15 DS16 DS25 DS26',
      'DS13 non cumul avec DS10/DS11/DS12/DS14/DS15/DS16/DS25/DS26',
      'PDF l. 9492 pt 3',
    ),
  ]),
  remark(133, 9537, 'RESTAURATION', [
    rowByRow(
      remind('DS41-DS44', '{code} : max 1 incisive/1 canine/2 prémolaire/5 molaire (PDF l. 9537 pt 1).'),
      flag(
        where(
          'DS20 DS21',
          besideAnother((row) => row.suffixes.includes('L')),
        ),
        '{code} : autre acte avec suffixe L détecté — DS20/DS21 non cumul avec actes majorés +15% par suffixe L (PDF l. 9537 pt 2).',
      ),
    ),
    notOnSameTooth(
      'DS41 DS42 DS43',
      'DS41 DS42 DS43',
      'DS41/DS42/DS43 non cumul entre eux',
      'PDF l. 9537 pt 4',
    ),
    notOnSameTooth(
      'DS18',
      'DS14 DS84 DS15 DS85 DS16 DS86 DS19',
      'DS18 non cumul avec DS14/DS84/DS15/DS85/DS16/DS86/DS19',
      'PDF l. 9537 pt 5',
    ),
    remind(
      where(withoutTooth('DS19'), onTemplate),
      "DS19 : au maximum deux fois sur une même dent lors d'une même séance (PDF l. 9537 pt 6).",
    ),
    flag(
      where(withoutTooth('DS19'), onInvoice),
      'Champ imprimable manquant (Dent) : DS19 — nécessaire pour contrôler max 2/dent/séance (PDF l. 9537 pt 6).',
    ),
    perTooth(
      2,
      'DS19',
      'DS19 : {n} entrées sur la même dent — max 2/dent/séance (PDF l. 9537 pt 6).',
      'rows',
    ),
    eachCode('DS48 DS49 DS50', (code) =>
      all(
        remind(
          where(withoutTooth(code), onTemplate),
          "{code} : une seule fois par dent lors d'une même séance (PDF l. 9537 pt 3).",
        ),
        flag(
          where(withoutTooth(code), onInvoice),
          'Champ imprimable manquant (Dent) : {code} — nécessaire pour contrôler 1/dent/séance (PDF l. 9537 pt 3).',
        ),
        perTooth(
          1,
          code,
          "{code} : {n} entrées sur la même dent — 1 seule fois par dent lors d'une même séance (PDF l. 9537 pt 3).",
        ),
      ),
    ),
    notOnSameTooth('DS22', 'DS96', 'DS22/DS96 non cumul', 'PDF l. 9537 pt 7'),
    remind(
      'DS47',
      'DS47 : uniquement si traitement radiculaire non réalisable (fêlure/fissure/fracture, dent non récupérable) (PDF l. 9537 pt 8).',
    ),
    notOnSameTooth(
      'DS47',
      'DS10-DS13 DS24 DS25',
      'DS47 non cumul avec DS10/DS11/DS12/DS13/DS24/DS25',
      'PDF l. 9537 pt 9',
    ),
    notOnSameTooth(
      'DS48 DS49 DS50',
      'DS48 DS49 DS50',
      'DS48/DS49/DS50 non cumul entre eux',
      'PDF l. 9537 pts 3/10',
    ),
  ]),
  remark(134, 9583, 'AVULSIONS', [
    remind(
      'DS61 DS62 DS65 DS75',
      "{code} : cumul autorisé uniquement en cas d'extractions multiples étendues à un hémimaxillaire ou à un bloc incisivo-canin (PDF l. 9583 pt 1).",
    ),
    notOnSameTooth(
      'DS71',
      EXTRACTION_CODES,
      `DS71 non cumul avec ${codes(EXTRACTION_CODES).join('/')}`,
      'PDF l. 9583 pt 2',
    ),
    notOnSameTooth(
      'DS72',
      EXTRACTION_CODES_BESIDE_DS72,
      `DS72 non cumul avec ${codes(EXTRACTION_CODES_BESIDE_DS72).join('/')}`,
      'PDF l. 9583 pt 3',
    ),
    rowByRow(
      remind('DS73', 'DS73 : uniquement sur MÊME HÉMI-ARCADE ou de canine à canine (PDF l. 9583 pt 4).'),
      remind('DS75', "DS75 : pas en cas d'extraction d'une seule dent (PDF l. 9583 pt 5)."),
    ),
    notOnSameTooth('DS76', 'DS96', 'DS76/DS96 non cumul', 'PDF l. 9583 pt 6'),
  ]),
  remark(135, 9619, 'EXTR-CHIR', [
    rowByRow(
      barredTeeth(
        'DS69',
        /^([1-4][1-5]|[5-8][1-3])$/,
        'DS69 : dent non molaire ({teeth}) — ne peut être mis en compte que pour une molaire (PDF l. 9619 pt 1).',
        'DS69 : uniquement pour une molaire (PDF l. 9619 pt 1).',
      ),
      barredTeeth(
        'DS96',
        /^[5-8][1-8]$/,
        'DS96 : dent de lait ({teeth}) — ne peut être mis en compte en cas de dent de lait (PDF l. 9619 pt 3).',
        'DS96 : pas en cas de dent de lait (PDF l. 9619 pt 3).',
      ),
    ),
    notOnSameTooth('DS69', 'DS70', 'DS69/DS70 non cumul', 'PDF l. 9619 pt 2'),
  ]),
  remark(136, 9640, 'IMPLANTS', [
    remind(
      isImplant,
      '{code} : exige certificat médical (oligodontie ≥6 dents/arcade ou anodontie) + patient ≥ 18 ans (ou après croissance) + max 8 implants/arcade (PDF l. 9640).',
    ),
    moreThan(
      16,
      'DB97',
      'DB97 : {n} implants posés sur cette facture — dépasse le maximum absolu de 16 (8 implants par arcade × 2 arcades) (PDF l. 9640).',
    ),
  ]),
  remark(137, 9784, 'ORTHO', [
    beside(
      'DT10 DT11 DT21-DT23 DT31-DT36 DT41-DT46',
      'DT61 DT62',
      '{code} : DT10-DT46 non facturables après DT61/DT62 (PDF l. 9784). Vérifier historique.',
    ),
  ]),
  remark(138, 9805, 'RADIO-DENT', [
    remind(
      'DN11 DN12',
      "DN11 et DN12 : ne peuvent être mis en compte qu'au cours d'une même séance (PDF l. 9805 pt 1).",
    ),
    remind(
      'DN50',
      "DN50 : évaluation d'atypie anatomique endo / pathologie maxillo-mand. ou dentoalv. / pathologie osseuse ATM. Pas pour bilan implantaire ou pose d'implant sauf agénésies multiples/séquelles de tumeur (PDF l. 9805 pt 2).",
    ),
  ]),
];
