/*
 * Turns an assignee into the avatar and the text that stand for it. Both functions decide in the
 * same order: the AI first, then a person looked up among those given, then nobody.
 */
import type { TFunction } from 'i18next';
import type { TaskPerson } from '#shared/tasks/task.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import type { AvatarKind } from '../board/task-pieces.tsx';
import type { TaskSettings } from '../data/board.ts';
import { nameOf, personName } from '../names.ts';

/**
 * Undefined for nobody, for the AI, and also for a person who isn't in `people`: such a task then
 * looks unassigned, though its assignee is still set.
 */
const personOf = (assignee: Assignee, people: readonly TaskPerson[]) =>
  assignee && 'person' in assignee ? people.find(({ uuid }) => uuid === assignee.person) : undefined;

export function avatarOfAssignee(assignee: Assignee, people: readonly TaskPerson[]): AvatarKind {
  if (assignee && 'ai' in assignee) return { kind: 'ai' };
  const person = personOf(assignee, people);
  return person ? { kind: 'person', name: person.name } : { kind: 'none' };
}

/** "Marie", or "IA · Classer le courrier scanné". */
export function assigneeText(
  assignee: Assignee,
  people: readonly TaskPerson[],
  { instructions }: Pick<TaskSettings, 'instructions'>,
  t: TFunction,
): string {
  if (assignee && 'ai' in assignee) {
    // A missing instruction doesn't make the task look unassigned: it still reads as the AI's, as
    // in "IA · consigne supprimée".
    const instruction = instructions.find(({ uuid }) => uuid === assignee.ai);
    const name = instruction ? nameOf(instruction) : t('tasks.board.noInstruction', 'consigne supprimée');
    return `${t('tasks.board.aiShort', 'IA')} · ${name}`;
  }
  const person = personOf(assignee, people);
  return person ? personName(person.name, t) : t('tasks.board.unassigned', 'Personne');
}
