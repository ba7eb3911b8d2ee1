/**
 * Joins what several doctors note. A text or list that stands in those before isn't repeated. Single lines are never left
 * out: "1 le matin" may follow each medicine.
 */
export const joinNotes = (notes: readonly string[]): string =>
  notes
    .map((note) => note.trim())
    .filter(Boolean)
    .reduce((told, note) => (`\n${told}\n`.includes(`\n${note}\n`) ? told : `${told}\n${note}`), '')
    .trim();
