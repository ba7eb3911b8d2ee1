import { desktop } from '../core/processes/desktop.ts';

const places = {
  pdf: { title: 'Enregistrer le dossier patient (PDF)', filter: 'PDF' },
  docx: { title: 'Enregistrer le dossier patient (Word)', filter: 'Document Word' },
  zip: { title: 'Enregistrer les fichiers du patient (ZIP)', filter: 'ZIP' },
};
type Extension = keyof typeof places;

/** Returns where a part of the export goes, or null if the user doesn't want it. */
export type ChoosePlace = (extension: Extension, name: string) => Promise<string | null>;

export const askForPlace: ChoosePlace = (extension, name) =>
  desktop().dialogs.save({
    title: places[extension].title,
    name: `${name}.${extension}`,
    filters: [{ name: places[extension].filter, extensions: [extension] }],
  });

/** Such as "dossier-Thill-Jos-20260131". The files' archive ends in "-fichiers". */
export const archiveName = (name: string): string => `${name}-fichiers`;
