const BY_COLLEAGUE = 'Noté par un confrère du cabinet :';

/**
 * Joins what a doctor notes with what each colleague adds. A line says where a colleague's notes begin: two doses of one
 * medicine would read as both being taken. A text or list that stands in those before isn't repeated. Single lines are
 * never left out: "1 le matin" may follow each medicine.
 */
export function joinNotes(own: readonly string[], colleagues: readonly (readonly string[])[]): string {
  const told: string[] = [];
  for (const notes of [own, ...colleagues]) {
    const added: string[] = [];
    for (const note of notes.map((text) => text.trim()))
      if (note && !`\n${[...told, ...added].join('\n')}\n`.includes(`\n${note}\n`)) added.push(note);
    if (added.length > 0) told.push(...(notes === own ? [] : [BY_COLLEAGUE]), ...added);
  }
  return told.join('\n');
}
