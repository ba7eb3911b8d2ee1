/*
 * Wraps another check so that it allows for the first two days in hospital. The invoice is
 * classified from the physician's specialty and the labels of its hospital rows; the wrapper then
 * narrows the acts, softens the findings or runs the check unchanged. An unknown specialty or an
 * invoice without hospital rows leaves the check as it was.
 */
import { HOSPITAL_TREATMENT, isMedical } from '../acts.ts';
import type { Check } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

const HOSPITAL_DAY_SPECIALTIES = [
  'medecine-interne',
  'oncologie',
  'immunologie',
  'maladies-contagieuses',
  'cardiologie',
  'neurologie',
  'psychiatrie',
  'neuropsychiatrie',
  'endocrinologie',
  'gastro-entero',
  'pneumologie',
  'pediatrie',
  'hematologie',
  'nephrologie',
  'rhumatologie',
  'reeducation-fonct',
  'dermatologie',
  'radiotherapie',
  'geriatrie',
  'allergologie',
  'generaliste',
];
const HOSPITAL_SECTION12_SPECIALTIES = [
  'anesthesie-rea',
  'medecine-interne',
  'oncologie',
  'nephrologie',
  'maladies-contagieuses',
  'cardiologie',
  'gastro-entero',
  'geriatrie',
  'pneumologie',
  'hematologie',
  'pediatrie',
];

/** On the first two days in hospital, technical acts are paid in full and without limit, psychotherapy apart. */
export const withHospitalDayRule =
  (check: Check): Check =>
  (acts, context) => {
    switch (hospitalDayKind(acts, context)) {
      case 'certain':
        // The wrapped check sees psychotherapy rows alone, so the other acts are neither flagged
        // nor counted towards its limits.
        return check(acts.filter(isPsychotherapy), context);
      case 'possible':
        // The day can't be settled from the label, so an error drops to a warning and the message
        // states the exception. Other severities stay as they are.
        return check(acts, context).map((finding) => ({
          ...finding,
          sev: finding.sev === 'error' ? 'warning' : finding.sev,
          msg: `${finding.msg} Sauf pendant les deux premiers jours d'hospitalisation : actes techniques à plein tarif et sans limitation (Art. 10 al. 1er pt 7).`,
        }));
      default:
        return check(acts, context);
    }
  };

/** Whether the invoice is one of the first two days of a stay in hospital. */
function hospitalDayKind(acts: Act[], { specialty }: RuleContext): 'certain' | 'possible' | null {
  const stays = acts.filter(
    (act) => isMedical(act) && act.info?.ch === HOSPITAL_TREATMENT && !['F93', 'F94'].includes(act.code),
  );
  if (!specialty || !stays.length) return null;
  const inSection12 = stays.some((stay) => stay.info?.se?.startsWith('Section 12 - '));
  // Tested before the general list because anesthesie-rea is on the section 12 list alone. The day
  // in the label plays no part in this case.
  if (inSection12 && HOSPITAL_SECTION12_SPECIALTIES.includes(specialty)) return 'certain';
  if (!HOSPITAL_DAY_SPECIALTIES.includes(specialty)) return null;
  if (stays.some((stay) => /^1er jour(?!\p{L})/iu.test(stay.info?.d ?? ''))) return 'certain';
  // A label without a day counts as day 1, so it gives "possible" rather than ruling the exception
  // out. "du 3e au 5e jour" gives 3 and no exception.
  return stays.some((stay) => (dayOfStay(stay) ?? 1) <= 2) ? 'possible' : null;
}

/** "du 2e au 5e jour" is day 2. */
function dayOfStay({ info }: RuleRow): number | null {
  // "à partir du 6e jour" gives 6. The lookahead keeps a number followed by an ordinary word, as
  // in "2 examens", from being read as an ordinal.
  const day = /^(?:du |[àa] partir du )?(\d+)\s*(?:er|ème|ième|e)(?!\p{L})/iu.exec(info?.d ?? '')?.[1];
  return day ? Number(day) : null;
}

const isPsychotherapy = ({ info }: RuleRow) => /psychoth[ée]rapie/i.test(info?.d ?? '');
