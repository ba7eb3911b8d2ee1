/*
 * Decides whether an act stays out of the ranking, either by its code alone or because a matching
 * act is billed with it. The applicator and endoluminal pairs work both ways, whereas a
 * complication is exempt beside a delivery and not the reverse.
 */
import { isEndoluminalAct, isVascularSurgeryAct } from '../acts.ts';
import {
  APPLICATOR_CODES,
  BRACHYTHERAPY_CODES,
  COMPLICATION_CODES,
  codes,
  DELIVERY_CODES,
  FULL_RATE_PARTNERS,
} from '../codes.ts';
import type { Act } from '../types.ts';

const CUMUL_EXEMPT_CODES = new Set(codes('LRE12 LRE13 7A21-7A24 7A61 7A62 7A71-7A76 7A80-7A85'));
const complications = new Set(codes(COMPLICATION_CODES));
const deliveries = new Set(codes(DELIVERY_CODES));
const applicators = new Set(codes(APPLICATOR_CODES));
const brachytherapies = new Set(codes(BRACHYTHERAPY_CODES));

/** The act is billed in full beside the others, and takes no place in the order of technical acts. */
export function isCumulExempt(act: Act, acts: Act[]): boolean {
  // The list may be undefined, as most lookups in a partner map can miss; that counts as no
  // partner.
  const anyOf = (list?: ReadonlySet<string>) => list !== undefined && acts.some(({ code }) => list.has(code));
  return (
    CUMUL_EXEMPT_CODES.has(act.code) ||
    (complications.has(act.code) && anyOf(deliveries)) ||
    anyOf(FULL_RATE_PARTNERS.get(act.code)?.codes) ||
    (applicators.has(act.code) && anyOf(brachytherapies)) ||
    (brachytherapies.has(act.code) && anyOf(applicators)) ||
    (isEndoluminalAct(act) && acts.some(isVascularSurgeryAct)) ||
    (isVascularSurgeryAct(act) && acts.some(isEndoluminalAct))
  );
}
