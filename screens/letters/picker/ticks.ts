/*
 * Translates between ticks and lines of the composer's text. An analysis is ticked if a line
 * equals its name once trimmed; ticking appends lines and unticking removes them. The target for
 * dictation builds on the same functions, so its changes can be undone line by line.
 */
import i18next from 'i18next';
import type { Composer } from '../../prescriptions/composer/store.ts';
import type { FillTarget } from '../../record/extension-points.ts';
import { alreadyFilled, nothingToFill } from '../../record/fill/fill-text.ts';
import { becomesRequest, catalogue, type Entry } from './catalogue.ts';

/* The composer's text alone says which analyses are ticked. */

const linesOf = (composer: Composer) => composer.text.split('\n').map((line) => line.trim());

export const isTicked = (composer: Composer, { textLine }: Entry): boolean =>
  linesOf(composer).includes(textLine);

export function tick(composer: Composer, textLines: readonly string[]): void {
  // Must be asked before the text changes: a dictated name that the catalogue lacks would, once
  // written, turn the answer to no.
  const isRequest = becomesRequest(linesOf(composer), composer.state.isLetter);
  // An empty text is dropped, so the first analysis does not start on a second line. Blank space
  // at the end goes too: 'A' with two line breaks and a new 'B' become two adjacent lines.
  composer.setText([composer.text.trimEnd(), ...textLines].filter(Boolean).join('\n'));
  if (isRequest) composer.set({ isAnalys: true });
}

/**
 * Removes every line that equals one of the names, repeated ones included, and leaves the others
 * as they were typed.
 */
export function untick(composer: Composer, textLines: readonly string[]): void {
  const { textLines: lines } = composer.state;
  composer.setText(
    lines
      .map(({ line_text }) => line_text)
      .filter((line) => !textLines.includes(line.trim()))
      .join('\n'),
  );
}

/** Ticks what was dictated, and writes down the analyses that the catalogue lacks. */
export const analysesTarget = (composer: Composer, onFilled: (textLines: string[]) => void): FillTarget => ({
  ...{ patientId: composer.patientId, key: 'labs', place: 'labs', owner: () => composer.keyOf('text') },
  slot: { kind: 'labs', name: i18next.t('aiDictation.places.labs', 'Analyses') },
  read: () => ({
    text: catalogue
      .flatMap(({ entries }) => entries)
      .flatMap((entry) => (isTicked(composer, entry) ? entry.textLine : []))
      .join('\n'),
    snapshot: null,
  }),
  apply(answer) {
    if (answer.kind !== 'labs' || !(answer.tests.length + answer.other.length)) return nothingToFill();
    const tests = catalogue
      .flatMap(({ entries }) => entries)
      .flatMap(({ id, textLine }) => (answer.tests.includes(id) ? textLine : []));
    const present = linesOf(composer);
    // The set drops names that were dictated twice, and the filter drops blank ones and those
    // already in the text. What remains is exactly what undo may remove.
    const added = [...new Set([...tests, ...answer.other.map((name) => name.trim())])].filter(
      (line) => line && !present.includes(line),
    );
    if (!added.length) return alreadyFilled();
    tick(composer, added);
    onFilled(added);
    return {
      ...{ kind: 'ok', text: '' },
      applied: {
        ticked: added.filter((line) => tests.includes(line)),
        lines: added.filter((line) => !tests.includes(line)),
      },
      // True as long as at least one of the added lines is still in the text.
      holds: () => linesOf(composer).some((line) => added.includes(line)),
      undo: () => untick(composer, added),
    };
  },
});
