import { groupBy } from '../group-by.ts';
import { asArray, parseJson } from '../json.ts';

interface Delivered {
  regibox_lab: string | null;
  regibox_reference: string | null;
  regibox_examination_status: string | null;
  regibox_titles: string | null;
}

/**
 * Once a lab result is complete, its other deliveries are no longer listed. The files come newest first. Each
 * laboratory numbers its own requests, so a reference alone doesn't name one.
 */
export function withoutSuperseded<File extends Delivered>(files: readonly File[]): File[] {
  const keyOf = (file: File) => JSON.stringify([file.regibox_lab, file.regibox_reference]);
  const isComplete = (file: File) => file.regibox_reference && file.regibox_examination_status === 'Complet';
  const complete = groupBy(files.filter(isComplete), keyOf);
  return files.filter((file) => {
    const others: readonly File[] = complete.get(keyOf(file)) ?? [];
    const newer = isComplete(file) ? others.slice(0, others.indexOf(file)) : others;
    return !newer.some((other) => coversTitles(other.regibox_titles, file.regibox_titles));
  });
}

/** Haematology and bacteriology come apart under one reference, so a result stands in only for what it holds itself. */
export function coversTitles(titles: string | null, earlier: string | null): boolean {
  const held = asArray(parseJson(titles));
  return asArray(parseJson(earlier)).every((title) => held.includes(title));
}
