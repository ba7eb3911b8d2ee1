/*
 * Joins the checks that depend on the circumstances of an invoice into one composite and runs it
 * over the acts. `runContextChecks` is the entry that the engine calls, and the engine then gives
 * the findings level 2 and a page. The plain tables come from `context-rules.ts`, while the
 * conditions that need a test on the row or on the patient are written out here.
 */
import { actsOf, isConsultationForCumul, isHeartSurgeryAct } from './acts.ts';
import { cited, performedAt, reservedTo } from './circumstances.ts';
import { HEART_SURGERY_HOSPITAL_CODES, NEURO_CAC_CODES } from './codes.ts';
import {
  AGE_RULES,
  ESTABLISHMENT_RULES,
  FORBIDDEN_ESTABLISHMENT_RULES,
  NETWORK_RULES,
  PROGRAMME_RULES,
  REQUIRED_ESTABLISHMENT_RULES,
  SPECIALTY_RULES,
} from './context-rules.ts';
import { all, flag, rowByRow, when } from './points.ts';
import { except, where } from './rows.ts';
import type { Finding, RuleContext } from './types.ts';
import { isAge } from './wording.ts';
import { WORDING_CHECKS } from './wording-checks.ts';

/** The conditions on the patient's age, the doctor's specialty, the place of practice, networks and programmes. */
export function runContextChecks(context: RuleContext, acts = actsOf(context)): Finding[] {
  // `CONTEXT_CHECKS` is declared below, so this function can run only once the module has finished
  // loading. The cast tells the compiler the type and converts nothing.
  return CONTEXT_CHECKS.find(acts, context) as Finding[];
}

/**
 * The two heart surgery rules use the same list and the same test, once as a selection and once as
 * an exception, so a change to the list moves a code from one place to the other. The two QZQ16
 * warnings exclude each other: without a usable age the first applies, at 18 the second, at 17
 * neither.
 */
const CONTEXT_CHECKS = all(
  WORDING_CHECKS,
  rowByRow(
    performedAt(
      'hopital',
      where(HEART_SURGERY_HOSPITAL_CODES, isHeartSurgeryAct),
      'autre établissement hospitalier',
      'REM #59 pt 1 / PDF l. 4238-4241',
    ),
    performedAt(
      'incci',
      except(isHeartSurgeryAct, HEART_SURGERY_HOSPITAL_CODES),
      'service national de cardiologie interventionnelle et chirurgie cardiaque (INCCI)',
      'REM #59 pt 1 / PDF l. 4238-4241',
    ),
  ),
  when(
    isConsultationForCumul,
    reservedTo(
      ['neurologie', 'neuropsychiatrie'],
      NEURO_CAC_CODES,
      'neurologie ou neuropsychiatrie pour cumul CAC avec consultation',
      'REM #32 pt 1 / PDF l. 2675-2678',
    ),
  ),
  cited(
    'L2-CTX-AGE',
    'PDF l. 3359-3361',
    'QZQ16',
    flag(
      where('QZQ16', (_, { age }) => !isAge(age)),
      'QZQ16 : âge du patient utile pour vérifier la catégorie « patients mineurs » ; si le patient est majeur, vérifier incapacité/démence/troubles psychiatriques/handicap hors mémoire (PDF l. 3359-3361).',
      { sev: 'warning' },
    ),
    flag(
      where('QZQ16', (_, { age }) => isAge(age) && age >= 18),
      "QZQ16 : patient {age} — la catégorie « mineur » ne s'applique pas ; vérifier incapacité majeure, démence, troubles psychiatriques ou handicap hors mémoire (PDF l. 3359-3361).",
      { sev: 'warning' },
    ),
  ),
  SPECIALTY_RULES,
  ESTABLISHMENT_RULES,
  AGE_RULES,
  FORBIDDEN_ESTABLISHMENT_RULES,
  REQUIRED_ESTABLISHMENT_RULES,
  NETWORK_RULES,
  PROGRAMME_RULES,
);
