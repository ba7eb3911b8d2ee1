/*
 * Declares the exclusions of the urology chapter as remarks built from the shared point helpers,
 * with one function for the case where the excluding act has to be named in the message. Acts are
 * picked by code, by chapter through isUrology, or by the section in their info.
 */
import { isUrology } from '../acts.ts';
import { among, beside, flag, type PointFinding, tell, when } from '../points.ts';
import { carrying, choose, except, where } from '../rows.ts';
import { remark } from '../rule.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/**
 * Remarks 92 and 95 both read this list, for the mutual exclusion and for the ban on suffix L, so
 * an edit changes both rules.
 */
const URINARY_ENDOSCOPY_CODES = 'MDE11 MDE12 MDE13 MDE14 MPE16 MZE11';
const BLADDER_EXCLUSIVE_CODES = 'MND11 MNQ12 MND13 MND17';

/** Chapter 5 of the technical acts. */
export const UROLOGY_REMARKS = [
  remark(91, 6482, 'MAQ-NO-CUMUL', [
    among('MAQ11 MAQ12 MAQ13', '{code} : MAQ11-MAQ13 non cumulables entre eux (PDF l. 6482).'),
    beside(
      except(isUrology, 'MAQ11 MAQ12 MAQ13 MAQ11X MAQ12X MAQ13X'),
      'MAQ11 MAQ12 MAQ13',
      '{code} : non cumulable avec MAQ11/MAQ12/MAQ13 (PDF l. 6482).',
    ),
  ]),
  remark(92, 6511, 'ENDO-URINAIRE', [
    among(
      URINARY_ENDOSCOPY_CODES,
      '{code} : MDE11-MDE14/MPE16/MZE11 non cumulables entre eux (PDF l. 6511 pt 2).',
    ),
    flag(
      carrying('L', URINARY_ENDOSCOPY_CODES),
      '{code}L : anesthésie locale déjà comprise — suffixe L interdit (PDF l. 6511 pt 1).',
    ),
  ]),
  remark(93, 6529, 'MGD11-MGQ16', [
    beside(
      isUrology,
      'MGD11 MGQ16',
      '{code} : non cumulable avec MGD11/MGQ16 (autre position du chapitre 5) (PDF l. 6529).',
    ),
  ]),
  remark(94, 6678, 'VESSIE', [
    when(BLADDER_EXCLUSIVE_CODES, besideBladderAct),
    beside(
      where(isUrology, isOutsideBladderSections),
      'MND12',
      '{code} : non cumulable avec MND12 (sections 1, 2, 3, 7, 8, 9 du Ch.5) — PDF l. 6678 pt 1.',
    ),
  ]),
  remark(95, 6711, 'URETRE-ENDO', [
    flag(
      carrying('L', URINARY_ENDOSCOPY_CODES),
      "{code}L : anesthésie locale déjà comprise dans l'acte — suffixe L interdit (PDF l. 6711 pt 1).",
    ),
    among(
      URINARY_ENDOSCOPY_CODES,
      '{code} : MDE11-MDE14/MPE16/MZE11 non cumulables entre eux (PDF l. 6711 pt 2).',
    ),
  ]),
];

/** A urology act gets a finding for every bladder act that excludes it. */
function besideBladderAct(acts: Act[], context: RuleContext): PointFinding[] {
  // Exclusion works in both directions within the list: with MND11 and MNQ12 together, MND11
  // reports MNQ12 and MNQ12 reports MND11. Rows of the same code are spared here.
  return choose(BLADDER_EXCLUSIVE_CODES)
    .of(acts, context)
    .flatMap(({ code }) =>
      tell(
        acts.filter((act) => isUrology(act) && act.code !== code),
        `{code} : non cumulable avec ${code} (PDF l. 6678 pt 2).`,
        context,
      ),
    );
}

function isOutsideBladderSections({ info }: RuleRow): boolean {
  // The lookahead stops Section 12 from matching as Section 1. Sections 4, 5 and 6 fail the test,
  // and so does a row without a section.
  return /^Section [123789](?!\d)/.test(info?.se ?? '');
}
