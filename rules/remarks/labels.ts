/*
 * Reports acts whose own label forbids or restricts billing them with certain others. Radiograph
 * exclusions sit in a table that `excludedByRadiologyLabel` reads; the others are declared
 * directly in LABEL_RULES. The `when` before the table check repeats the codes of its first
 * column, so a new code there must be added in both places.
 */
import { isMainTechnicalAct, isOwnAct, isScintigraphy } from '../acts.ts';
import { codes } from '../codes.ts';
import { beside, type PointFinding, rowByRow, tell, when } from '../points.ts';
import { where } from '../rows.ts';
import { wordingRule } from '../rule.ts';
import type { Act, RuleContext, Severity } from '../types.ts';

/** Radiographs whose label excludes others. */
const RADIOLOGY_LABELS: [code: string, others: string, label: string, sev?: Severity][] = [
  [
    '8V14',
    '8S40 8S41 8S42 8V10 8V11 8V12 8V13 8V15',
    'non cumulable à une autre radiographie de la tête (8S40 à 8S42-8V10 à 8V13 et 8V15)',
  ],
  [
    '8V16',
    '8V17 8V18 8V19 8V20 8V22-8V26 8V31 8V32',
    "non cumulable avec un autre examen radiologique du thorax ou de l'abdomen (8V17 à 8V33)",
  ],
  [
    '8V20',
    '8V22-8V26 8V31 8V32 8V34 8V35 8V55 8V56',
    "non cumulable avec un autre examen radiographique de l'abdomen (8V21 à 8V49 et 8V55 à 8V58)",
  ],
  [
    '8V20',
    '8V57 8V58',
    "la plage 8V55 à 8V58 inclut ces mammographies, qui ne sont pas des examens de l'abdomen — à vérifier",
    'warning',
  ],
  ['8V22', '8V16', 'non cumulable avec 8V16'],
  ['8V24', '8V20 8V25', 'non cumulable à 8V20-8V25'],
  [
    '8V24',
    '8V22 8V23',
    '« 8V20-8V25 » — si le tiret désigne une plage, 8V22 et 8V23 sont aussi visés',
    'warning',
  ],
];

/** Conditions that the label of an act states. */
export const LABEL_RULES = [
  wordingRule('LIBELLE-RADIO-NON-CUMUL', 'Libellé ; Art. 9 al. 3', [
    when('8V14 8V16 8V20 8V22 8V24', excludedByRadiologyLabel),
  ]),
  wordingRule('LIBELLE-NON-CUMUL', 'Libellé 7A12, 1M80, 8N01', [
    rowByRow(
      beside(
        where('7A12', isOwnAct),
        where(isMainTechnicalAct, isOwnAct),
        '7A12 : non cumulable avec un autre acte (libellé) — présent : {others}.',
        { voids: 'both' },
      ),
      beside(
        where('1M80', isOwnAct),
        where(isMainTechnicalAct, isOwnAct),
        '1M80 : non cumulable avec un autre acte sur la même région anatomique (libellé) — à vérifier pour {others}.',
        { sev: 'warning' },
      ),
      beside(
        where('8N01', isOwnAct),
        where(isScintigraphy, isOwnAct),
        "8N01 : non cumulable avec l'imagerie scintigraphique du même organe (libellé) — à vérifier pour {others}.",
        { sev: 'warning' },
      ),
    ),
  ]),
];

/** One finding for each label, on the first row of its code. */
function excludedByRadiologyLabel(acts: Act[], context: RuleContext): PointFinding[] {
  // Each entry is judged alone, so one code can get two findings: 8V20 with 8V22 and 8V57 gives a
  // plain one and a warning.
  return RADIOLOGY_LABELS.flatMap(([code, others, label, sev]) => {
    const first = acts.find((act) => act.code === code);
    // Goes through the entry's codes, not the acts, so the message names them in table order and a
    // code billed twice appears once.
    const present = codes(others).filter((other) => acts.some((act) => act.code === other));
    if (!first || !present.length) return [];
    const message = `{code} : ${label} — présent : ${present.join(', ')} (libellé de l'acte ; Art. 9 al. 3).`;
    // `sev` is undefined for entries without a fourth element; only the doubtful readings of a
    // label set 'warning'.
    return tell([first], message, context, { sev });
  });
}
