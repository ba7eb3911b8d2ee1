import type { TFunction } from 'i18next';
import { text } from '../data/text.ts';

/** The names of the boards, columns and labels that come with the application, until somebody renames them. */
const defaultNames = new Map(
  [
    text('tasks.defaults.boards.results', 'Résultats et courrier'),
    text('tasks.defaults.boards.practice', 'Cabinet'),
    text('tasks.defaults.columns.new', 'Nouveau'),
    text('tasks.defaults.columns.todo', 'À faire'),
    text('tasks.defaults.columns.doing', 'En cours'),
    text('tasks.defaults.columns.waiting', 'En attente'),
    text('tasks.defaults.labels.urgent', 'Urgent'),
    text('tasks.defaults.labels.call', 'À rappeler'),
    text('tasks.defaults.labels.prescription', 'Ordonnance'),
    text('tasks.defaults.labels.mail', 'Courrier'),
    text('tasks.defaults.labels.cmcm', 'CMCM'),
    text('tasks.defaults.labels.partial', 'Résultat partiel'),
  ].map((name) => [name.key, name]),
);

/** How a board, column or label is called on screen. */
export function nameOf({ name, nameKey }: { name: string | null; nameKey?: string }, t: TFunction): string {
  const known = defaultNames.get(nameKey ?? '');
  return name ?? (known ? t(known.key, known.french) : '');
}
