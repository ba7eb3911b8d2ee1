/*
 * Connects dictation to the composer through two fill targets, one for medicines and one for text.
 * Each target can read what is there, apply an answer, tell whether the result still stands and
 * undo it. Applying writes to the composer directly, and undoing spares whatever was changed in
 * the meantime.
 */
import i18next from 'i18next';
import { matchAiMedicine } from '#shared/prescriptions/match-medicine.ts';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import type { FillTarget } from '../../record/extension-points.ts';
import { alreadyFilled, nothingToFill } from '../../record/fill/fill-text.ts';
import { nothingFound, productOf, type useDrugSearch } from '../lines/use-search.ts';
import type { Composer, EditedBlock } from './store.ts';

const common = (composer: Composer, key: 'medications' | 'text') => ({
  patientId: composer.patientId,
  // A function, so that the key is asked for when it is needed and not when the target is built.
  owner: () => composer.keyOf(key),
});

/** Adds the spoken medicines, each as the product of the drug list that it can only be, or with the possible ones. */
export function medicinesTarget(
  composer: Composer,
  { drugs = [], search = () => nothingFound }: ReturnType<typeof useDrugSearch>,
): FillTarget {
  const add = (lines: readonly EditedBlock[]) => {
    const { blocks } = composer.state;
    // A last block with `tmp` stays last: B added to [A, tmp] gives [A, B, tmp], while [A] becomes
    // [A, B].
    composer.set({ blocks: blocks.toSpliced(blocks.at(-1)?.tmp ? -1 : blocks.length, 0, ...lines) });
  };
  return {
    ...{ ...common(composer, 'medications'), key: 'medicines', place: 'medicines' },
    slot: { kind: 'medicines', name: i18next.t('aiDictation.places.medicines', 'Médicaments') },
    // Leaves out `tmp` blocks and joins the rest one per line, such as `Amlodipine — 1 par jour`,
    // without the dash when the second line is empty.
    read: () => ({
      text: namedBlocks(composer.state.blocks)
        .filter(({ tmp }) => !tmp)
        .map(({ line1, line2 }) => [line1, line2].filter(Boolean).join(' — '))
        .join('\n'),
      snapshot: null,
    }),
    apply(answer) {
      if (answer.kind !== 'medicines' || !answer.medicines.length) return nothingToFill();
      const lines: EditedBlock[] = [];
      for (const medicine of answer.medicines) {
        const { picked, choices } = matchAiMedicine(drugs, medicine, search);
        const { name, strength, form, posology } = medicine;
        // Without a certain match the line is put together from what was said, skipping the parts
        // that are missing.
        const line1 = picked?.full_name ?? [name, strength, form].filter(Boolean).join(' ');
        // Compares with the lines of this answer as well, so a medicine spoken twice is added
        // once. Only the name counts: one that is already there keeps its posology even if another
        // was dictated.
        if ([...composer.state.blocks, ...lines].some((line) => line.line1 === line1)) continue;
        const aiAlternatives = choices.map(productOf);
        // The ids come from the choice that bears the picked name. Without one, `medicationId` is
        // null and the line is reported as not found.
        const ids = aiAlternatives.find((choice) => choice.line1 === picked?.full_name) ?? {
          medicationId: null,
        };
        // The dictated posology replaces any second line of the product. Alternatives are kept
        // only if at least one differs from the line itself, as there would be nothing to choose
        // otherwise.
        lines.push({
          ...{ ...ids, line1, line2: posology },
          ...(aiAlternatives.some((choice) => choice.line1 !== line1) && { aiAlternatives }),
        });
      }
      if (!lines.length) return alreadyFilled();
      add(lines);
      // The composer keeps a line as it is until it is edited.
      const untouched = () => composer.state.blocks.filter((block) => lines.includes(block));
      return {
        ...{ kind: 'ok', text: '' },
        applied: lines.map(({ line1, line2, medicationId, aiAlternatives = [] }) => ({
          ...{ name: line1, posology: line2, isFound: !!medicationId },
          alternatives: aiAlternatives.map((choice) => choice.line1),
        })),
        // One untouched line is enough. If two were added and one was edited since, undo removes
        // the other and keeps the edited one.
        holds: () => untouched().length > 0,
        undo() {
          const filled = untouched();
          composer.set({ blocks: composer.state.blocks.filter((block) => !filled.includes(block)) });
        },
      };
    },
  };
}

/** Goes on with the text that the doctor has begun. */
export const textTarget = (composer: Composer): FillTarget => ({
  ...{ ...common(composer, 'text'), key: 'text', place: 'text' },
  slot: { kind: 'continue', name: i18next.t('aiDictation.places.text', 'Texte') },
  read: () => ({ text: composer.text, snapshot: null }),
  apply(answer) {
    // Kept exactly as it was, trailing spaces included, for undo to restore.
    const before = composer.text;
    if (answer.kind !== 'continue') return nothingToFill();
    if (!before.trim())
      return {
        kind: 'info',
        text: i18next.t('aiDictation.cue.startWriting', 'Écrivez d’abord le début'),
      };
    const continuation = answer.continuation.trimStart();
    if (!continuation) return nothingToFill();
    // Puts in a space only where none is: `Repos` and `strict` give `Repos strict`, while text
    // that ends in a line break goes on directly.
    const filled = before + (/\s$/.test(before) ? '' : ' ') + continuation;
    composer.setText(filled);
    const holds = () => composer.text === filled;
    return {
      ...{ kind: 'ok', text: '', applied: { continuation }, holds },
      // Does nothing once the text differs from the filled one, or later typing would be lost.
      undo: () => holds() && composer.setText(before),
    };
  },
});
