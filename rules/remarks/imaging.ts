/*
 * Builds the billing checks for anaesthesia, imaging, radiotherapy and interventional radiology as
 * one array of `remark` entries. Most points are declared in place: a helper gets a row selector,
 * either a text of codes or a predicate, and a French message whose placeholders in braces are
 * left for later. Two checks depend on counts within the invoice, so `skeletonOnce` and
 * `endoluminalWithVascularSurgery` take the acts and the context and compute their findings
 * themselves. Those two are hoisted and may stand below the array, but the constants and arrow
 * predicates must come before it, because the array is evaluated on import.
 */
import {
  actUnits,
  distinctCodes,
  isEndoluminalAct,
  isInterventionalRadiologyAct,
  isNuclearMedicine,
  isScintigraphy,
  isVascularSurgeryAct,
} from '../acts.ts';
import { APPLICATOR_CODES, BRACHYTHERAPY_CODES, codes, KNQ11_LAST_DAY, REM061_LS_CODES } from '../codes.ts';
import {
  beside,
  between,
  firstOf,
  flag,
  moreThan,
  type PointFinding,
  remind,
  rowByRow,
  tell,
  when,
} from '../points.ts';
import { specialtyOtherThan } from '../practice.ts';
import { carrying, except, where } from '../rows.ts';
import { remark } from '../rule.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/**
 * Stays a text because the selector helpers take it in that form. The imaging-control point uses
 * it twice: as the acts that trigger the point, and in `except`, so that a radiotherapy row is not
 * reported as a control of itself.
 */
const RADIOTHERAPY_CODES = 'KNQ11-KNQ19 KNQ21-KNQ29 KNQ31-KNQ37 KQD11 KQD12 KQQ11 KQQ12 KZQ11 KRQ11';
/**
 * Each code here is also in RADIOTHERAPY_CODES, but KNQ15, KNQ19, KNQ24 and KNQ28 are left out, so
 * shortening the list to ranges would bring them in. Two rows only warn, since distinct
 * pathologies justify both.
 */
const CONTOURING_CODES =
  'KNQ12 KNQ13 KNQ14 KNQ16 KNQ17 KNQ18 KNQ21 KNQ22 KNQ23 KNQ25 KNQ26 KNQ27 KNQ29 KNQ31 KNQ32';
/** Bones that a pair of limbs has twice. */
const PAIRED_BONE_CODES = codes('8S01-8S06 8S13-8S16 8S18 8S22-8S26 8S81-8S83');
/**
 * Expanded with `codes` because `isScan` looks up one exact code. On the raw text, `includes`
 * would miss 8A33, which stands only inside a range.
 */
const CT_SCAN_CODES = codes('8A21 8A31-8A37 8A41 8A45');
/**
 * Used in two opposite ways: remark 125 flags these codes beside an endoluminal act, and
 * `endoluminalWithVascularSurgery` leaves them out, so that a row refused by the first point is
 * not also told that it is paid in full.
 */
const OUTSIDE_ENDOLUMINAL_SESSION_CODES =
  'HGA11 HKQ12 HSA25 HSQ11 HSQ12 HSQ23-HSQ27 HTA11-HTA16 HTF11 HTF12 HUA11 HUA12 HUA16 HUQ11 HUQ12 HUQ14';

/**
 * Either test is enough. This selects what 8N96 excludes, so a code added to the CT list is
 * excluded beside 8N96 as well.
 */
const isScan = (row: RuleRow) => isScintigraphy(row) || CT_SCAN_CODES.includes(row.code);
/**
 * The section must match to the letter, and a row without `info` fails. The same test opens remark
 * 115 and filters inside `skeletonOnce`, so the two agree on what counts.
 */
const isSkeletonRadiograph = (row: RuleRow) =>
  row.info?.se === 'Section 1 - Radiodiagnostic' && row.code.startsWith('8S');
/**
 * Needs both the chapter and one of three words in the section, matched with their capitals.
 * Missing `info`, chapter or section gives false, so an act unknown to the catalogue is not taken
 * for an imaging control.
 */
const isImagingControl = ({ info }: RuleRow) =>
  Boolean(info?.ch?.startsWith('Chapitre 8') && /Radiodiagnostic|Imagerie|isotopes/.test(info.se ?? ''));
/**
 * KNQ and KPK match as prefixes, KRQ11 and KRB11 only as whole codes. KNQ38 passes the pattern by
 * its prefix and is then taken out by the list, as are KNQ39 and KNQ41.
 */
const isPerformedInRadiotherapyCentre = ({ code }: RuleRow) =>
  /^(KNQ|KPK)|^KRQ11$|^KRB11$/.test(code) && !['KNQ38', 'KNQ39', 'KNQ41'].includes(code);
/**
 * The last day itself still falls under the centre rule, as the comparison is strict, and so does
 * an unknown `today`. Remark 119 uses this test and its negation, so a KNQ11 row matches exactly
 * one of the two reminders.
 */
const isFreeOfRadiotherapyCentre = ({ code }: RuleRow, { today }: RuleContext) =>
  code === 'KNQ11' && today !== undefined && today > KNQ11_LAST_DAY;

/** Chapters 7 and 8 of the technical acts: anaesthesia, imaging, radiotherapy and interventional radiology. */
export const IMAGING_REMARKS = [
  remark(113, 7441, '7A61-7A85-NO-ART9', [
    flag(
      carrying('R', '7A61 7A62 7A71-7A76 7A80-7A85'),
      '{code}R : non soumis à art. 9 al. 1 — suffixe R interdit (PDF l. 7441).',
    ),
  ]),
  remark(114, 7485, '7A95-7A96', [
    flag(
      carrying('NDF', '7A95 7A96'),
      '{code}{suffixes} : majorations art. 8 (N/D/F) interdites pour anesthésie péridurale (PDF l. 7485 pt 1).',
    ),
    beside('V20-V26', '7A95 7A96', '{code} : exclu avec 7A95/7A96 (PDF l. 7485 pt 3).'),
  ]),
  remark(115, 7519, 'SQUELETTE-UNIQUE', [when(isSkeletonRadiograph, skeletonOnce)]),
  remark(116, 7640, 'ANGIOGRAPHIE', [
    flag(
      carrying('L', '8V70-8V73 8V75-8V83 8V86 8V87'),
      '{code}L : anesthésie locale déjà comprise (PDF l. 7640).',
    ),
    beside('8V75 8V76', '8V70', '{code} : non cumulable avec 8V70 (PDF l. 7640).'),
    beside('8V71 8V72 8V78 8V79', '8V73', '{code} : non cumulable avec 8V73 (PDF l. 7640).'),
  ]),
  remark(119, 7823, 'RADIOTHERAPIE', [
    rowByRow(
      remind(
        isFreeOfRadiotherapyCentre,
        'KNQ11 : en milieu hospitalier ou extra-hospitalier pour les lésions superficielles (règlement grand-ducal du 23 octobre 2026).',
      ),
      remind(
        where(isPerformedInRadiotherapyCentre, (act, context) => !isFreeOfRadiotherapyCentre(act, context)),
        '{code} : à prester exclusivement en établissement hospitalier spécialisé de radiothérapie (PDF l. 7823 pt 1).',
      ),
    ),
    moreThan(
      1,
      CONTOURING_CODES,
      '{code} : 1 seul acte de contourage par entité pathologique (PDF l. 7823 pt 5). OK si entités pathologiques distinctes.',
      { sev: 'warning' },
    ),
    beside(
      except(isImagingControl, RADIOTHERAPY_CODES),
      RADIOTHERAPY_CODES,
      '{code} : non cumulable avec radiothérapie — contrôle imagerie inclus dans les codes KNQ11-37/KQD11-KRQ11 (PDF l. 7823 pt 4).',
      { sev: 'warning' },
    ),
    when(
      APPLICATOR_CODES,
      when(
        BRACHYTHERAPY_CODES,
        rowByRow(
          flag(
            carrying('R', `${APPLICATOR_CODES} ${BRACHYTHERAPY_CODES}`),
            "{code}R : la mise en place de l'applicateur (KQD11/KQD12/KQQ12/KQQ13) est cumulable à PLEIN TARIF avec KRQ11/KRB11 — suffixe R interdit (PDF l. 7823 pt 8).",
          ),
          remind(
            where(`${APPLICATOR_CODES} ${BRACHYTHERAPY_CODES}`, (act) => !act.suffixes.includes('R')),
            "{code} : cumul applicateur (KQD11/KQD12/KQQ12/KQQ13) + curiethérapie (KRQ11/KRB11) à plein tarif — dérogation à l'art. 9 al. 1 (PDF l. 7823 pt 8).",
          ),
        ),
      ),
    ),
  ]),
  remark(121, 7881, 'KNQ38-KNQ39', [
    moreThan(
      1,
      'KNQ38 KNQ39',
      "{code} : 1 seul acte d'assistance au contourage (KNQ38 OU KNQ39) par entité pathologique (PDF l. 7881). OK si entités pathologiques distinctes.",
      { sev: 'warning' },
    ),
    remind('KNQ38 KNQ39', "{code} : imagerie radiologique incluse — pas de cumul d'imagerie."),
  ]),
  remark(122, 7907, '8E14-MAMMO', [
    firstOf(
      beside(
        where('8E14', specialtyOtherThan('radiologie')),
        '8V51 8V52',
        'Cumul 8E14 (écho seins) + mammographie hors dépistage ({other}) réservé aux médecins spécialistes en radiodiagnostic/radiologie. Spécialité renseignée : {specialty} (PDF l. 7907 pt 2).',
      ),
      remind(
        '8E14',
        '8E14 : cumul autorisé avec 8V51/8V52 (mammo hors dépistage) ou 8V57/8V58 en 2e intention, même séance/lieu. Le cumul avec la mammographie hors dépistage (8V51/8V52) est réservé aux spécialistes radiodiagnostic/radiologie. Rapports BI-RADS requis (PDF l. 7907).',
      ),
    ),
  ]),
  remark(124, 8000, 'NUCLEAIRE', [
    flag(carrying('L', isNuclearMedicine), '{code}L : anesthésie locale déjà comprise (PDF l. 8000 pt 1).'),
    moreThan(1, '8N11 8N12', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    moreThan(1, '8N17 8N18 8N19', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    moreThan(1, '8N21-8N25', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    moreThan(1, '8N31 8N33', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    moreThan(1, '8N41-8N43', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    moreThan(1, '8N51-8N55', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    moreThan(1, '8N71-8N75', '{code} : {group} non cumulables (PDF l. 8000 pt 2).'),
    beside(
      isScan,
      '8N96',
      '{code} : non cumulable avec 8N96 (autre imagerie scintigraphique/TDM) (PDF l. 8000 pt 3).',
    ),
  ]),
  remark(125, 8024, 'RADIO-INTERV', [
    when(
      isEndoluminalAct,
      flag(
        OUTSIDE_ENDOLUMINAL_SESSION_CODES,
        '{code} : non cumulable dans la même séance avec radiologie interventionnelle sous-sections 1-3 (PDF l. 8024 pt 6).',
      ),
    ),
    flag(
      carrying('L', isInterventionalRadiologyAct),
      '{code}L : anesthésie locale déjà comprise (PDF l. 8024 pt 1).',
    ),
    when(isEndoluminalAct, endoluminalWithVascularSurgery),
    between(
      '8P81-8P84',
      REM061_LS_CODES,
      "{code} : si l'intervention endoluminale biliaire (8P81-8P84) est suivie, sur le MÊME segment, de la chirurgie biliaire (ch. 2, section 6, sous-section 6), leur cumul n'est pas possible pour un même médecin dans la même séance — vérifier le segment et l'ordre des deux actes (PDF l. 8024 pt 5).",
      { sev: 'warning' },
    ),
  ]),
];

/** A bone is billed once; those of paired limbs may be billed for both sides. Counted in rows. */
function skeletonOnce(acts: Act[], context: RuleContext): PointFinding[] {
  const radiographs = acts.filter(isSkeletonRadiograph);
  // Going through distinct codes keeps a code billed three times from being reported three times
  // over.
  return distinctCodes(radiographs).flatMap((code) => {
    const rows = radiographs.filter((act) => act.code === code);
    if (rows.length < 2) return [];
    // Must come before the general case, which would object to the second row already. With two
    // rows `slice(2)` is empty and nobody is told; with three, only the third row is, and the
    // message says 3.
    if (code === '8S42') {
      const message = `8S42 : examen bilatéral des rochers autorisé au maximum 2 fois — ${rows.length} occurrences facturées (PDF l. 7519).`;
      return tell(rows.slice(2), message, context);
    }
    // Two rows of 8S01 may be left and right, so both get an `info` asking to check the side. Two
    // rows of a code outside the list get the plain refusal, without that lowered severity.
    return PAIRED_BONE_CODES.includes(code)
      ? tell(
          rows,
          '{code} : 1 seule fois par position, sauf examen simultané du même segment de deux membres — vérifier la latéralité (PDF l. 7519).',
          context,
          { sev: 'info' },
        )
      : tell(rows, "{code} : ne peut être mis en compte qu'une seule fois (PDF l. 7519).", context);
  });
}

/** On one segment, both are paid in full; whether it is one segment only the doctor knows. */
function endoluminalWithVascularSurgery(acts: Act[], context: RuleContext): PointFinding[] {
  const endoluminal = acts.filter(isEndoluminalAct);
  // The excluded codes already have their own finding in remark 125. If they stayed in, they could
  // also raise the unit count tested below.
  const surgery = except(isVascularSurgeryAct, OUTSIDE_ENDOLUMINAL_SESSION_CODES).of(acts, context);
  // Only surgery needs this test, since the `when` around the call already asks for an endoluminal
  // act.
  if (!surgery.length) return [];
  // Units are counted within each group, not over both. With one endoluminal act carrying R and
  // two units of surgery, the first is told to drop its R, while the surgery rows get the `info`
  // even if one carries R, because a third act may be reduced to 50%.
  return [endoluminal, surgery].flatMap((group) =>
    group.flatMap((act) =>
      act.suffixes.includes('R') && actUnits(group) === 1
        ? tell(
            [act],
            "{code}R : si l'intervention endoluminale et la chirurgie vasculaire portent sur le MÊME segment, les deux actes se cumulent à plein tarif — suffixe R à retirer (dérogation art. 9 al. 1, PDF l. 8024 pt 4).",
            context,
            { sev: 'warning' },
          )
        : tell(
            [act],
            '{code} : endoluminal sous imagerie (sous-sec. 1-3) + chirurgie vasculaire (ch. 2 sect. 9) sur le même segment — cumul à plein tarif entre eux, le 3e acte à 50%, au-delà non honoré (dérogation art. 9 al. 1, PDF l. 8024 pt 4). Vérifier le segment.',
            context,
            { sev: 'info' },
          ),
    ),
  );
}
