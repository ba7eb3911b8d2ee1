const BY_COLLEAGUE = 'Noté par un confrère du cabinet :';

/** A text, or a list of treatments, whose name may say "Arrêtés" or "En cas de crise". */
export interface Note {
  name?: string | null;
  text: string;
}

/**
 * Joins what a doctor notes with what each colleague adds. A line says where a colleague's notes begin: two doses of one
 * medicine would read as both being taken. What stands in the notes before, under the same name, isn't repeated. Single
 * lines are never left out: "1 le matin" may follow each medicine.
 */
export function joinNotes(own: readonly Note[], colleagues: readonly (readonly Note[])[]): string {
  const told: string[] = [];
  const toldUnder = new Map<string, string>();
  for (const notes of [own, ...colleagues]) {
    const added: string[] = [];
    const trimmed = notes.map(({ name, text }) => ({ name: name?.trim() ?? '', text: text.trim() }));
    // What has no name comes first, since it would read as part of the list above it.
    for (const { name, text } of trimmed.sort((one, other) => Number(!!one.name) - Number(!!other.name))) {
      const before = toldUnder.get(name) ?? '\n';
      if (!text || before.includes(`\n${text}\n`)) continue;
      toldUnder.set(name, `${before}${text}\n`);
      added.push(...(name ? [`${name.replace(/\s*:$/, '')} :`] : []), text);
    }
    if (added.length > 0) told.push(...(notes === own ? [] : [BY_COLLEAGUE]), ...added);
  }
  return told.join('\n');
}
