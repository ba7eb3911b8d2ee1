import Papa from 'papaparse';
import { fold } from '#shared/text.ts';
import type { ImportedTextTemplate } from '../../prescriptions/prescriptions.ts';

/** The templates in a text file of Gecamed, found by the words in its headings. Returns null for any other file. */
export function readTemplatesFile(text: string): ImportedTextTemplate[] | null {
  const [header = [], ...rows] = Papa.parse<string[]>(text.replace(/^\ufeff/, ''), { delimiter: ',' }).data;
  const column = (word: string) => header.findIndex((name) => fold(name).includes(word));
  const [shortcut, description, type, content] = ['shortcut', 'description', 'type', 'text'].map(column) as [
    ...[number, number, number, number],
  ];
  if (shortcut < 0 || content < 0) return null;
  return rows.flatMap((cells) => {
    const cell = (at: number) => cells[at]?.trim() ?? '';
    if (cells.length < header.length || !cell(shortcut) || !cell(content)) return [];
    const name = [cell(shortcut), cell(description)].filter(Boolean).join(' - ');
    return { name, text: cell(content), category: cell(type) || 'General' };
  });
}
