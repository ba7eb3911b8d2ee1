import { fuzzySearch } from '#shared/fuzzy-search.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { fold } from '#shared/text.ts';
import type { EditedBlock } from '../composer/store.ts';

/**
 * Gives a line another name. Its instructions stay only if that is the same medicine. Otherwise the line remembers them, in
 * case the former name comes back. It also remembers a product while another name is typed, for its strength.
 */
export function renamed(line: EditedBlock, name: MedicationBlock): EditedBlock {
  const { line1, line2, medicationId, esanteId, cnsId, isProposed } = line;
  const former =
    line.former ??
    (line2?.trim() || !isTyped(line)
      ? { line1, line2, medicationId, esanteId, cnsId, isProposed }
      : undefined);
  if (!former) return name;
  if (!(former.isProposed ? isSameProduct(former, name) : isSameMedicine(former, name)))
    return name.medicationId && !hasTypedDose(former)
      ? { ...name, line2: '' }
      : { ...name, line2: '', former };
  const own = { ...name, line2: former.line2, isProposed: former.isProposed };
  // While a name is typed, it is compared with the one that had the instructions, not with that of a letter ago.
  return name.medicationId ? own : { ...own, former };
}

/** Proposed instructions are asked for again. */
export const hasTypedDose = ({ line2, isProposed }: EditedBlock): boolean => !!line2?.trim() && !isProposed;

/** The former medicine, if its instructions are neither taken over nor replaced yet. */
export const undecided = ({ line1, line2, former }: EditedBlock): EditedBlock['former'] =>
  line1?.trim() && !line2?.trim() && former && hasTypedDose(former) ? former : undefined;

const isTyped = ({ esanteId, cnsId }: MedicationBlock): boolean => !esanteId && !cnsId;

export function isSameMedicine(former: MedicationBlock, name: MedicationBlock): boolean {
  const medicine = medicineIn(former);
  // A typed name may begin with something else, such as "Gel".
  const words = isTyped(name) ? wordsIn(name) : medicineIn(name);
  if (!isTyped(former)) return medicine.every((word) => words.includes(word));
  // It may have been begun only, or have a typing error.
  const search = fuzzySearch([words.join(' ')], String, { kind: 'product', forgivesShort: true });
  return search(medicine.join(' '), 0).isSure;
}

const isSameProduct = (former: MedicationBlock, name: MedicationBlock): boolean =>
  name.medicationId
    ? name.medicationId === former.medicationId
    : isSameMedicine(former, name) && String(numbersIn(former)) === String(numbersIn(name));

const numbersIn = ({ line1 }: MedicationBlock) => line1?.match(/\d+/g) ?? [];

/** What a combination contains besides comes after a slash. */
const wordsIn = ({ line1 }: MedicationBlock): string[] =>
  fold(line1 ?? '')
    .split('/', 1)[0]!
    .match(/\p{L}[\p{L}\d-]*['’]?/gu) ?? [];

const isNoName = /^(ns|gel|creme|pommade|sirop|collyre|gouttes)$/;
const isHalfName = /^(acide|insuline?|vitamine?|chlorure)$/;
const isOf = /^(de|du|d['’])$/;

/** The words that name the medicine: the first one, or two as in "acide folique" and "carbonate de calcium". */
function medicineIn(line: MedicationBlock): string[] {
  const [first = '', next = '', last = ''] = wordsIn(line).filter((word) => !isNoName.test(word));
  if (isOf.test(next)) return [first, last];
  return isHalfName.test(first) && next ? [first, next] : [first];
}
