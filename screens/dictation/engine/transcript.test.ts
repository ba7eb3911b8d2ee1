/*
 * Checks that words and marks join into sentences, and that partial words of the same speaker
 * don't join a finished sentence.
 */
import { expect, test } from 'vitest';
import { type SpeechResult, transcriptText, withPartial, withResults } from './transcript.ts';

/**
 * Splits at spaces, so a mark must stand alone, as in "encore ?", to attach to the word before.
 */
const said = (speaker: string, text: string): SpeechResult[] =>
  text.split(' ').map((content) => ({
    alternatives: [{ content, speaker }],
    ...(/^[.,?]$/.test(content) && { attaches_to: 'previous' as const }),
  }));

test('words go on in their sentence until it ends or somebody else speaks', () => {
  const first = withResults([], said('S1', 'Vous toussez'));
  const all = withResults(first, [...said('S1', 'encore ? Bien .'), ...said('S2', 'Non , merci')]);
  expect(transcriptText(all)).toBe('S1: Vous toussez encore?\nBien.\nS2: Non, merci');
  expect(withPartial(all, withResults([], said('S2', 'docteur .')))).toHaveLength(3);
});
