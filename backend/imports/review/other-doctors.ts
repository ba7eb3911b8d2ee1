import type { ImportChoices, ImportSource, SourcePerson, Staged } from '../source.ts';

/** What stays behind because its doctor wasn't chosen. */
export type OtherDoctors =
  /** The patient of none of the export's doctors. */
  | 'patient-of-nobody'
  /** When a practice moves in without some of its doctors. */
  | 'patient-of-others'
  /** What they have written for patients who come. */
  | 'written-by-others';

/** What the chosen doctors take of a person, for each of them. */
export interface Taken {
  isOwn: boolean;
  counts: readonly SourcePerson['counts'][];
}

/** Compares what is taken with all that the export has. A colleague's patients stay behind on purpose: nobody has to know. */
export function* ofOtherDoctors(
  staged: Staged,
  source: ImportSource,
  doctors: readonly ImportChoices[],
  taken: ReadonlyMap<string, Taken>,
): Generator<{ person: SourcePerson; because: OtherDoctors; what: string; count?: number }> {
  const [choices] = doctors;
  if (!choices || doctors.some(({ ownerIds }) => !ownerIds.length) || isCompletion(source, choices)) return;
  const sizeOf = ({ records, documents, invoices }: SourcePerson['counts']) =>
    records + documents + (choices.withInvoices ? invoices : 0);
  for (const person of source.people(staged, { ...choices, ownerIds: [], practice: null })) {
    const { isOwn, counts } = taken.get(person.reference) ?? {};
    const what = person.card.matricule ?? '';
    if (!counts) {
      if (choices.practice) yield { person, because: 'patient-of-others', what };
      else if (!person.ownerId) yield { person, because: 'patient-of-nobody', what };
      continue;
    }
    const count = sizeOf(person.counts) - counts.reduce((sum, each) => sum + sizeOf(each), 0);
    if (isOwn && count > 0) yield { person, because: 'written-by-others', what: '', count };
  }
}

/** It takes what an earlier import has left, and nothing else. */
const isCompletion = ({ ownChoices }: ImportSource, { own }: ImportChoices): boolean =>
  Array.isArray(ownChoices.scope) && own.scope !== undefined && own.scope !== ownChoices.scope[0];
