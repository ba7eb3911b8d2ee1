/*
 * Builds the billing remarks for gynaecology and obstetrics, from examinations to deliveries,
 * complications and surgery. Most points are declarative combinations of code lists, suffix
 * selections and title predicates. Two need the acts in a particular order and are written as
 * functions that receive the acts and the context and return findings; when runs them behind a
 * condition on the codes present. Those functions are declared below the list and can be named in
 * it because function declarations are hoisted.
 */
import { COMPLICATION_CODES, DELIVERY_CODES, UTERUS_EVACUATION_CODES } from '../codes.ts';
import {
  all,
  assistanceOnly,
  beside,
  between,
  eachCode,
  firstOf,
  flag,
  moreThan,
  type PointFinding,
  remind,
  rowByRow,
  tell,
  unless,
  when,
  without,
} from '../points.ts';
import { carrying, choose, except } from '../rows.ts';
import { remark } from '../rule.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/**
 * Scope of the ban on the P suffix for obstetric examinations, without exceptions. The NCM numbers
 * are split between two subsections: NCM24 still belongs here, while NCM25 falls under the
 * gynaecological list and its own assistance rule.
 */
const OBSTETRIC_EXAM_CODES =
  'NAQ11 NAQ12 NUQ11 NAF11 NCM11-NCM19 NCM21-NCM24 NGQ11 NGQ12 NGF11 NGQ13 NGD11 NKQ11 NKQ12';
/**
 * Scope handed to assistanceOnly, which also receives the codes where assistance is allowed. NDP11
 * and NDP12 appear in both, so P is accepted on NDP11 but reported on NGD12.
 */
const GYNAECOLOGY_EXAM_CODES =
  'NCM25-NCM29 NCM31 NGD12 NGD13 NGA11 NGD14 NGD15 NGE11 NGE12 NDE11 NDE12 NDP11 NDP12';
/**
 * Used by both AVORTEMENT and UTERUS, each time against NND16, so an edit here changes two
 * remarks. NND16 itself must stay out, as it is the opposite side of both comparisons.
 */
const ABORTION_CODES = 'NTD11 NTQ11 NTD12 NTD13 NTQ14';
/**
 * Selects by the full subsection title, which must match exactly. A row without info gives false
 * and so escapes the assistance check.
 */
const isDeliveryAct = (row: RuleRow) =>
  row.info?.ss === "Sous-section 5 - Actes obstétricaux pendant le travail et l'accouchement";
/**
 * Looks for the word anywhere in the section title, with its capital and accent: a title
 * containing only "obstétrique" in lower case would not match. A missing title becomes false.
 */
const isObstetricAct = (row: RuleRow) => Boolean(row.info?.se?.includes('Obstétrique'));

/** Chapter 6 of the technical acts. */
export const GYNAECOLOGY_REMARKS = [
  remark(98, 6934, 'OBST-EXAMENS', [
    remind(
      'NAQ11 NAQ12 NCM11-NCM19 NCM21-NCM24',
      '{code} : réservé médecin spécialiste en gynécologie-obstétrique (PDF l. 6934 pt 1).',
    ),
    without(
      'NAQ12',
      'C14',
      "NAQ12 : ne peut être mis en compte qu'avec le code C14 — C14 absent de la facture (PDF l. 6934 pt 2).",
    ),
    remind(
      'NCM17 NCM18',
      "{code} : uniquement en présence d'une des indications (RCIU, HTA/pré-éclampsie, rythme fœtal, malformation, grossesse multiple, maladie maternelle, anémie/infection fœtale, hydrops, insertion velamenteuse, anomalies placentaires) — PDF l. 6934 pt 3.",
    ),
    beside(
      'NCM11-NCM16',
      'NCM22 NCM23',
      '{code} : non cumulable avec NCM22/NCM23 le même jour (PDF l. 6934 pt 4).',
    ),
    remind(
      'NKQ11 NKQ12',
      "{code} : possible en milieu hospitalier si 1er jour d'hospitalisation (dérogation art. 7 al. 2) — PDF l. 6934 pt 5.",
    ),
    flag(
      carrying('P', OBSTETRIC_EXAM_CODES),
      '{code}P : assistance opératoire interdite pour les codes de cette sous-section (PDF l. 6934 pt 6).',
    ),
  ]),
  remark(99, 6980, 'AVORTEMENT', [
    between(
      ABORTION_CODES,
      'NND16',
      '{code} : NTD11/NTQ11/NTD12/NTD13/NTQ14 non cumulables avec NND16 (PDF l. 6980 pt 1).',
    ),
    flag(
      carrying('P', UTERUS_EVACUATION_CODES),
      '{code}P : assistance opératoire interdite (PDF l. 6980 pt 2).',
    ),
  ]),
  remark(102, 7026, 'ACCOUCHEMENT', [
    between('NVQ11', 'NVA11 NVA12', '{code} : NVQ11 non cumul avec NVA11/NVA12 (PDF l. 7026 pt 1).'),
    moreThan(1, DELIVERY_CODES, '{code} : NVD11-NVA13 non cumulables entre eux (PDF l. 7026 pt 2).'),
    when(
      `${DELIVERY_CODES} NVQ11`,
      moreThan(
        2,
        COMPLICATION_CODES,
        "{code} : max 2 codes de la sous-section 6 (complications) cumulables avec un acte d'accouchement (PDF l. 7026 pt 2). {n} détectés.",
        { count: 'rows' },
      ),
    ),
    beside(
      'V20-V26',
      DELIVERY_CODES,
      '{code} : exclu avec codes NVD11-NVA13 accouchement (PDF l. 7026 pt 3).',
    ),
    flag(
      carrying('NDF', 'NVA11'),
      "NVA11{suffixes} : majorations art. 8 (N/D/F) ne s'appliquent pas (PDF l. 7026 pt 5).",
    ),
    assistanceOnly(
      isDeliveryAct,
      'NVD14 NVD15 NVA11 NVA12 NVA13',
      '{code}P : assistance uniquement pour NVD14/NVD15/NVA11/NVA12/NVA13 (PDF l. 7026 pt 6).',
    ),
  ]),
  remark(103, 7065, 'COMPLICATIONS', [
    beside('NXD15 NXD16', 'NXD17', '{code} : non cumulable avec {other} (PDF l. 7065 pt 1).'),
    beside('NXD15 NXD16 NXD17', 'NXQ11', '{code} : non cumulable avec {other} (PDF l. 7065 pt 2).'),
    beside('NXD15 NXD16 NXD17 NXQ11', 'NXQ12', '{code} : non cumulable avec {other} (PDF l. 7065 pt 3).'),
    eachCode('NXD15 NXD16', (code) =>
      flag(carrying('P', code), '{code}P : assistance opératoire interdite (PDF l. 7065 pt 4).'),
    ),
    when(
      DELIVERY_CODES,
      flag(
        carrying('R', 'NXD11 NXD12'),
        '{code}R : le cumul avec {code} se fait à PLEIN TARIF — suffixe R interdit (PDF l. 7065 pt 5).',
      ),
    ),
    when(DELIVERY_CODES, orderOfComplications),
    unless(
      DELIVERY_CODES,
      remind(
        COMPLICATION_CODES,
        "{code} : si un forfait d'accouchement est mis en compte (même hors de ce mémoire), appliquer la dérogation art. 9 al. 1 — 1er acte à 100%, 2e à 50% (R), au-delà non honoré ; plein tarif pour NXD11/NXD12 (PDF l. 7065 pt 5).",
      ),
    ),
  ]),
  remark(104, 7107, 'GYN-EXAMENS', [
    eachCode('NCM25-NCM29 NCM31', (code) =>
      remind(code, '{code} : réservé médecin spécialiste en gynécologie-obstétrique (PDF l. 7107 pt 1).'),
    ),
    when('NCM26 NGD13 NDE11', examinationsInTurn),
    assistanceOnly(
      GYNAECOLOGY_EXAM_CODES,
      'NDP11 NDP12',
      '{code}P : assistance uniquement pour NDP11/NDP12 (PDF l. 7107 pt 7).',
    ),
  ]),
  remark(105, 7186, 'NZC11-NZC12', [
    rowByRow(
      firstOf(
        beside(
          'NZC11 NZC12',
          'NZQ12',
          "{code} : ne peut être mis en compte qu'après la date de la mise en compte de NZQ12 — or NZQ12 figure sur le même mémoire (PDF l. 7186 pt 2).",
        ),
        flag(
          'NZC11 NZC12',
          '{code} : exige NZQ12 préalable (non détecté — vérifier historique) + consentement libre et éclairé (PDF l. 7186 pts 1-2).',
          { sev: 'warning' },
        ),
      ),
      remind(
        'NZC11 NZC12',
        '{code} : uniquement dans cadre programme médecine préventive (PDF l. 7186 pt 1). NZC12 cumul avec NVA11/NVA12/NVA13 autorisé (pt 3).',
      ),
    ),
  ]),
  remark(106, 7272, 'UTERUS', [
    beside(ABORTION_CODES, 'NND16', '{code} : non cumulable avec NND16 (PDF l. 7272 pt 1).'),
    flag(
      carrying('P', 'NNE11-NNE18 NND15-NND18 NNP13'),
      '{code}P : assistance opératoire interdite (PDF l. 7272 pt 2).',
    ),
  ]),
  remark(108, 7329, 'VULVE', [
    rowByRow(
      beside('NDE11', 'NQA22', 'NDE11 : non cumulable avec NQA22 (PDF l. 7329 pt 2).'),
      beside(
        isObstetricAct,
        'NQA22',
        '{code} : acte obstétrique non cumulable avec NQA22 (PDF l. 7329 pt 1).',
      ),
    ),
    eachCode('NQA11 NQA13 NZD14', (code) =>
      flag(carrying('P', code), '{code}P : assistance opératoire interdite (PDF l. 7329 pt 3).'),
    ),
  ]),
];

/**
 * Applied to one act at a time by examinationsInTurn, so a point that compares or counts rows
 * would not see the rest of the bill here. Being a const placed after the list, it has no value
 * yet while the list is being built and may be read only once a rule runs.
 */
const GYNAECOLOGY_EXAM_REMINDERS = all(
  remind('NCM26', "NCM26 : pas dans le cadre de la datation d'une grossesse (PDF l. 7107 pt 2)."),
  remind(
    'NGD13',
    'NGD13 : tous les 36 mois (dépistage cancer col utérus). Vérifier historique (PDF l. 7107 pt 3).',
  ),
  remind(
    'NDE11',
    'NDE11 : uniquement après prélèvement cervicovaginal cytologique (NGD13) avec anomalie ou 2 cytologies non univoques (PDF l. 7107 pt 4).',
  ),
);

/** Row by row; each NDE11 is followed by the examinations that it excludes. */
function examinationsInTurn(acts: Act[], context: RuleContext): PointFinding[] {
  // Chosen once from the whole bill, so position does not matter: an NGD13 listed before NDE11 is
  // excluded too. For NCM26, NDE11, NGD13 the result is the NCM26 reminder, the NDE11 reminder,
  // the exclusion of NGD13, then the NGD13 reminder. A second NDE11 row would repeat the
  // exclusions.
  const excluded = choose('NGD12 NGD13 NGD15 NGE11 NQA22').of(acts, context);
  return acts.flatMap((act) => [
    ...GYNAECOLOGY_EXAM_REMINDERS.find([act], context),
    ...tell(
      act.code === 'NDE11' ? excluded : [],
      '{code} : non cumulable avec NDE11 (PDF l. 7107 pt 6).',
      context,
    ),
  ]);
}

/** Beside a delivery, one complication is paid in full, a second at half, and no further one. */
function orderOfComplications(acts: Act[], context: RuleContext): PointFinding[] {
  // NXD11 and NXD12 are removed first because they keep the full tariff and must not take a place
  // in the ranking. The rest is sorted by descending info.c, a missing value counting as 0 and
  // ties keeping their order. Values 10, 40 and 25 give 40 as first, 25 as second and 10 in
  // further; with fewer acts, first or second is undefined and further is empty.
  const [first, second, ...further] = except(COMPLICATION_CODES, 'NXD11 NXD12')
    .of(acts, context)
    .sort((a, b) => (b.info?.c ?? 0) - (a.info?.c ?? 0));
  // The first act must not carry R and the second must, so a correctly coded pair yields nothing.
  // In the 40, 25, 10 example, R on the 40 and none on the 25 gives two warnings, and the 10 is
  // reported whatever its suffixes. Empty arrays stand for ranks that are absent or already
  // correct.
  return [
    ...tell(
      first?.suffixes.includes('R') ? [first] : [],
      "{code} : 1er acte cumulé de la sous-section 6 avec un forfait d'accouchement — à 100%, suffixe R à retirer (dérogation art. 9 al. 1, PDF l. 7065 pt 5).",
      context,
      { sev: 'warning' },
    ),
    ...tell(
      second && !second.suffixes.includes('R') ? [second] : [],
      "{code} : 2e acte cumulé de la sous-section 6 avec un forfait d'accouchement — ajouter le suffixe R (-50%) (dérogation art. 9 al. 1, PDF l. 7065 pt 5).",
      context,
      { sev: 'warning' },
    ),
    ...tell(
      further,
      "{code} : au-delà du 2e acte de la sous-section 6 cumulé avec un forfait d'accouchement — ne donne pas lieu à honoraires (PDF l. 7065 pt 5).",
      context,
    ),
  ];
}
