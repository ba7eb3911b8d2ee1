import i18next from 'i18next';
import { mergeDrafts } from '#shared/changes.ts';
import { mergeDictatedText } from '#shared/records/dictated-text.ts';
import type { FillOutcome, FillTarget } from '../extension-points.ts';

/** For an answer that holds nothing for the block. */
export const nothingToFill = (): FillOutcome => ({
  kind: 'info',
  text: i18next.t('aiDictation.cue.nothing', 'Rien pour ce champ'),
});

/** For an answer that the block holds already. */
export const alreadyFilled = (): FillOutcome => ({
  kind: 'info',
  text: i18next.t('aiDictation.cue.already', 'Déjà noté'),
});

/** Fills a text, given how to read and write it. */
export const fillText = (
  read: () => string,
  write: (text: string) => void,
): Pick<FillTarget, 'read' | 'apply'> => ({
  read: () => ({ text: read(), snapshot: null }),
  apply(answer) {
    if (answer.kind !== 'text' || !(answer.add.trim() || answer.replace.length)) return nothingToFill();
    const before = read();
    const filled = mergeDictatedText(before, answer);
    if (filled === before) return alreadyFilled();
    write(filled);
    return {
      kind: 'ok',
      text: '',
      applied: { text: filled },
      holds: () => read() === filled,
      // What was typed since stays.
      undo: () => write(mergeDrafts(filled, before, read())),
    };
  },
});
