import { type Handler, json } from './harness.ts';

/** An entry of a folder. A document has a PDF, or null if the tablet only renders a placeholder. */
interface Entry {
  ID: string;
  VissibleName?: string;
  ModifiedClient?: string;
  /** The folder's entries. */
  inside?: Entry[];
  pdf?: string | null;
}

/** An e-paper tablet with its web interface switched on. */
export function tablet(root: Entry[]): Handler {
  const entries = (list: Entry[]): Entry[] =>
    list.flatMap((entry) => [entry, ...entries(entry.inside ?? [])]);
  const find = (id: string | undefined) => entries(root).find(({ ID }) => ID === id);
  const listing = (list: Entry[]) =>
    json(
      list.map(({ ID, VissibleName, ModifiedClient, inside }) => ({
        ...{ ID, VissibleName, ModifiedClient },
        Type: inside ? 'CollectionType' : 'DocumentType',
      })),
    );
  return ({ url }) => {
    const [, what, id, form] = url.pathname.split('/');
    if (what === 'documents') return listing(id ? (find(id)?.inside ?? []) : root);
    const pdf = find(id)?.pdf;
    if (what !== 'download' || pdf === undefined) return undefined;
    if (form === 'pdf') return pdf === null ? undefined : { body: pdf };
    return form === 'placeholder' ? { body: '%PDF-placeholder' } : undefined;
  };
}
